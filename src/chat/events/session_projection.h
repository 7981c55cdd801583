// What the desktop application hears of an agent session: host events made of the
// session's own.
#pragma once

#include <cstdint>
#include <functional>
#include <map>
#include <optional>
#include <string>
#include <vector>

#include "agent/turn/kernel_event.h"
#include "base/async/deadline.h"
#include "base/rpc/event_bus.h"
#include "chat/events/turn_metadata.h"

namespace brask {

// Follows the turns of one session. Used by one thread at a time.
class SessionProjection {
 public:
  // `is_busy` says whether another process has a turn there.
  explicit SessionProjection(
      std::string session_id, std::function<bool()> is_busy = [] { return false; })
      : session_id_(std::move(session_id)), is_busy_(std::move(is_busy)) {}

  // Belongs to the turn of that id, which is about to start.
  void expect(std::string turn_id, TurnMetadata metadata) {
    expected_ = {std::move(turn_id), std::move(metadata)};
  }

  std::vector<HostEvent> project(KernelEvent event);

  // The ids of the turn that runs and of its round; empty when none does.
  const std::string& active_turn() const { return turn_; }
  const std::string& active_round() const { return round_; }
  std::uint64_t turns_ended() const { return turns_ended_; }
  const std::optional<std::string>& workspace() const { return metadata_.workspace_id; }
  // What is known of a turn that starts.
  TurnMetadata metadata_of(const kernel::TurnStarted& event) const;

  // What follows each end of a turn. One that hasn't begun may have waited for that of another
  // process, which goes on.
  std::vector<HostEvent> idle(const std::string& turn_id, bool has_begun) const;

 private:
  using HostEvents = std::vector<HostEvent>;

  // A shell command that a tool runs, as the application lists them.
  struct Command {
    std::string command;
    std::optional<std::string> workdir;
    bool tty = false;
    std::int64_t started_at = 0;
    std::uint32_t id = 0;
  };
  struct Expected {
    std::string turn_id;
    TurnMetadata metadata;
  };

  HostEvents on(kernel::Notice) { return {}; }
  HostEvents on(const kernel::CacheBroken&) { return {}; }
  HostEvents on(const kernel::TurnStarted& event);
  HostEvents on(const kernel::RoundStarted& event);
  HostEvents on(StreamEvent event);
  HostEvents on(const kernel::AttemptSuperseded& event);
  HostEvents on(const kernel::ModelReplaced& event);
  HostEvents on(const kernel::Usage& event);
  HostEvents on(kernel::ToolStarted event);
  HostEvents on(kernel::ToolUpdated event);
  HostEvents on(kernel::ToolFinished event);
  HostEvents on(const kernel::SteeringInjected& event);
  HostEvents on(const kernel::CompactionStarted& event);
  HostEvents on(const kernel::CompactionProgress& event);
  HostEvents on(const kernel::CompactionCompleted& event);
  HostEvents on(const kernel::CompactionFailed& event);
  HostEvents on(const kernel::BranchSwitched& event);
  HostEvents on(const kernel::PresetSwitched& event);
  HostEvents on(const kernel::RoundsUsedUp& event);
  HostEvents on(const kernel::TurnFinished& event);

  HostEvent round_completed(const std::string& turn_id) const;
  HostEvent tool_event(Json tool_event) const;
  HostEvent command_event(const Command& command, std::string_view status,
                          std::optional<std::int64_t> exit_code, bool ended) const;
  HostEvent compression_event(const char* name, const std::string& id, Json::Members more) const;
  // The members that every event of a round has, and some more.
  Json in_round(Json::Members more) const;

  const std::string session_id_;
  const std::function<bool()> is_busy_;
  std::string turn_;
  std::string round_;
  std::uint64_t round_index_ = 0;
  std::string model_;
  std::uint64_t turns_ended_ = 0;
  std::optional<Deadline> turn_start_;
  std::optional<Deadline> round_start_;
  std::optional<std::int64_t> first_token_ms_;
  bool round_has_tools_ = false;
  bool is_subagent_ = false;
  Expected expected_;
  TurnMetadata metadata_;
  std::map<std::string, Command> commands_;  // that run now, by the call
};

}  // namespace brask
