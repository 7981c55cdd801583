// TavelBridge: lets cloud assistants take part in rooms. They are woken by a webhook, and answer at
// a server on this machine that speaks MCP.
#pragma once

#include <cstdint>
#include <filesystem>
#include <functional>
#include <optional>
#include <string>

#include "base/async/background_tasks.h"
#include "base/async/fair_guarded.h"
#include "base/log/attempt.h"
#include "base/net/http_server.h"
#include "base/rpc/event_bus.h"
#include "rooms/assistants/bridge_store.h"
#include "rooms/mentions/mention_runner.h"
#include "rooms/messages/chat_messages.h"
#include "rooms/store/rooms.h"
#include "settings/config/language.h"

namespace brask {

// How many times assistants have handed over to each other, and may.
inline constexpr Wording kTooManyHops = {
    "The assistants have handed over {} of {} times. They pause until a human says something or "
    "resets the count.",
    "已触达连续交接上限（{}/{}），已自动暂停云端 Tavel 接力，请人类介入（发言或重置跳数后恢复）。",
    "已觸達連續交接上限（{}/{}），已自動暫停雲端 Tavel 接力，請人類介入（發言或重設跳數後恢復）。"};

// For any number of tasks.
class TavelBridge {
 public:
  struct Host {
    Rooms& rooms;
    EventBus events;
    std::function<bool()> is_owner_online;
    // Tells the room and the application what an assistant has said.
    std::function<void(const std::string& room_id, const RoomNews&)> posted;
  };
  explicit TavelBridge(Host host)
      : host(std::move(host)),
        store(this->host.rooms.root / "tavel_bridge.sqlite3", this->host.rooms.seal) {}

  const Host host;
  TavelBridgeStore store;

  // All of these give how it is then, and throw Failure. Without a port the stored one holds; 0 is
  // any that is free.
  Json start(std::optional<std::uint16_t> port);
  Json stop();
  Json status();
  // In the background, if the user wants that, or it ran in the daemon that had it until now.
  void auto_start();
  // Another daemon has it.
  void wait_for_other() { *takes_over_.lock() = true; }
  void close();

  // Where it listens, or would.
  std::uint16_t port();

  void tell_change(Json what) const {
    host.events.emit("collab://tavel-bridge-updated", std::move(what));
  }
  void tell_progress(Json what) const {
    host.events.emit("collab://tavel-progress", std::move(what));
  }

  // Runs what only notes how something went that has happened already: it isn't worth a failure.
  static void note(auto work) { attempt(kLog, "collab_tavel_bridge: something isn't noted", work); }

  // Wakes the assistant that is mentioned, who answers later. Throws Failure.
  void dispatch_mention(const MentionInvocation& invocation);

 private:
  static constexpr std::string_view kLog = "brask_collab_room::tavel_bridge";

  Json listen(std::uint16_t port);
  std::optional<std::uint16_t> bound_port();
  // Says where the bridge listens, until somebody stops it.
  std::filesystem::path running() const { return host.rooms.root / "tavel_bridge.running"; }

  FairGuarded<std::optional<HttpServer>> server_;
  Guarded<std::optional<std::string>> last_error_;
  Guarded<bool> takes_over_;
  BackgroundTasks tasks_;
};

}  // namespace brask
