// CorvaleUpdates: tells a client of the protocol, and the logs of the session, what the engine
// does.
#pragma once

#include <functional>
#include <map>
#include <string>

#include "agent/turn/kernel_ports.h"
#include "base/async/guarded.h"
#include "base/rpc/json_rpc_peer.h"
#include "external_agents/client/acp_turns.h"
#include "external_agents/corvale/session_log.h"

namespace brask {

// Where the updates of one session go. For any thread; never waits.
struct CorvaleClient {
  JsonRpcPeer& peer;
  std::string session_id;
  // Whether the client wants to judge each command now, though the session's own policy would let
  // it run. Empty for one that never does.
  std::function<bool()> judges_all = {};
  // The chat of the application that the session belongs to; empty for other clients, who hear
  // again what was said in a session that they open.
  std::string chat = {};

  void tell(acp::Update update) const;
  // As the agent's own words. Nothing is sent for an empty text.
  void say(std::string text) const;
};

class CorvaleUpdates final : public EventSinkPort {
 public:
  CorvaleUpdates(CorvaleClient client, std::string workdir, CorvaleLog log)
      : client_(std::move(client)), workdir_(std::move(workdir)), log_(std::move(log)) {}

  void emit(KernelEvent event) override;

 private:
  void take(const kernel::Notice& it);
  void take(const StreamEvent& it);
  void take(const kernel::AttemptSuperseded& it);
  void take(const kernel::Usage& it);
  void take(const kernel::ToolStarted& it);
  void take(const kernel::ToolFinished& it);
  void take(const kernel::CompactionStarted& it);
  void take(const kernel::CompactionCompleted& it);
  void take(const kernel::CompactionFailed& it);
  void take(const kernel::CacheBroken& it);
  void take(const auto&) {}
  void think(std::string text) const;

  struct Running {
    std::string command;
    std::string description;
  };

  const CorvaleClient client_;
  const std::string workdir_;
  const CorvaleLog log_;
  Guarded<std::map<std::string, Running>> running_;  // by call
};

}  // namespace brask
