// KernelPorts: the way out of a session: to files, to the user, to whoever listens.
#pragma once

#include <atomic>
#include <cstdint>
#include <functional>
#include <memory>
#include <optional>
#include <string>
#include <vector>

#include "agent/permission.h"
#include "agent/tool.h"
#include "agent/turn/kernel_event.h"
#include "base/async/guarded.h"

namespace brask {

class SessionTree;
struct TurnReceipt;

// Keeps the turns of a session as people see them, and gives each its place.
class TurnsPort {
 public:
  virtual ~TurnsPort() = default;
  // A turn begins, behind all that `history` has. Gives its place among the turns of the chat, from
  // 0. Nothing when it can't be kept; then the session counts by itself.
  virtual std::optional<std::uint64_t> begin(const kernel::TurnStarted& turn,
                                             const SessionTree& history) = 0;
  // The turn has ended, in whatever way. `history` has what was said in it.
  virtual void end(const TurnReceipt& turn, const SessionTree& history) = 0;
};

// What stopped commands still do. Dropping one waits for its end.
using Rests = Guarded<std::vector<std::shared_ptr<void>>>;

struct KernelPorts {
  std::shared_ptr<WorkspacePort> workspace;
  std::shared_ptr<PermissionPort> permissions;
  std::shared_ptr<EventSinkPort> events;
  std::shared_ptr<CheckpointPort> checkpoints = nullptr;  // may be missing, like the next ones
  std::shared_ptr<FileMutationPort> mutations = nullptr;
  std::shared_ptr<UserInputPort> user_input = nullptr;
  std::shared_ptr<TurnsPort> turns = nullptr;
  // Whether something will wake that session, so that its agent needn't stay at work until then.
  std::function<bool(const std::string& session_id)> will_be_woken = nullptr;
  // Whether somebody else is to begin the turn of that id, so that nobody else may take its words.
  std::function<bool(const std::string& turn_id)> will_begin = nullptr;
  // How many seconds a call of a tool may take, if the user has said so. What it waits for him
  // doesn't count.
  std::function<std::optional<std::uint64_t>()> tool_seconds = nullptr;
  // Of the session, and of the agents that help it.
  std::shared_ptr<Rests> rests = std::make_shared<Rests>();
  // What they have used up together since the turn began that they work for.
  std::shared_ptr<std::atomic<std::uint64_t>> turn_tokens =
      std::make_shared<std::atomic<std::uint64_t>>(0);
};

}  // namespace brask
