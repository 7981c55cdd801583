// KernelSession: a conversation with a model that works with tools.
#pragma once

#include <cstdint>
#include <filesystem>
#include <memory>
#include <string>
#include <string_view>

#include "agent/turn/session_core.h"

namespace brask {

// Its history lies in "session.jsonl" in the directory of the session, its counters in
// ".state". Used by one task at a time; others reach it through its queue. Several processes
// may have the session open: their turns wait for each other and go on from one history.
class KernelSession {
 public:
  // Makes the session, or goes on with it. `extensions` join it whatever its mode. Throws
  // SessionTreeError and Failure.
  KernelSession(std::filesystem::path directory, std::string session_id, AgentMode mode,
                EngineSettings config, KernelPorts ports,
                const ExtensionRuntime::Extensions& extensions = {});
  ~KernelSession();

  // Runs a turn. `epoch` is the queue's at the moment when the input was accepted. Whatever
  // happens is told by the events; only a cancel of the calling task passes, and only after the
  // turn has ended in good order.
  TurnOutcome run(TurnInput input, std::uint64_t epoch);

  // Has the model sum up the older part of the conversation, as a turn of its own. The outcome
  // is an error when that is not possible.
  TurnOutcome compact(const std::string& turn_id, std::uint64_t epoch);

  // Lets the conversation go on from another entry of its history. What happened on the branch
  // that is left is told to the model, if there is a summary of it. Throws Failure, also while
  // another process runs a turn.
  void switch_branch(const std::string& entry_id, std::string_view summary);

  const std::shared_ptr<DualInputQueue>& queue() const { return core_.queue; }
  // Where an input waits for its turn. For any thread.
  AcceptedInputs& accepted() { return core_.accepted; }
  const std::shared_ptr<LateLimit>& late_limit() const { return core_.late_limit; }
  const std::string& id() const { return core_.id; }
  const std::filesystem::path& directory() const { return core_.directory; }
  const EngineSettings& config() const { return core_.config; }
  const AgentMode& mode() const { return core_.mode; }
  const SessionTree& history() const { return core_.tree; }
  const SessionMeta& counters() const { return core_.meta; }

  // Both hold from the next turn on, which notes them in the history. A mode that can't be
  // taken throws, and the old one stays.
  void set_config(EngineSettings config) { core_.config = std::move(config); }
  void set_mode(AgentMode mode);

 private:
  ExtensionMountCtx place() const;

  SessionCore core_;
  const ExtensionRuntime::Extensions host_extensions_;  // mounted unless the mode wants none
  ToolSet::Scope mode_scope_ = ToolSet::new_scope();
  const ToolSet::Scope host_scope_ = ToolSet::new_scope();
};

}  // namespace brask
