// SessionCore: what an agent session keeps from one turn to the next. Its turns, their requests to
// the model and its compactions work on it.
#pragma once

#include <filesystem>
#include <functional>
#include <map>
#include <memory>
#include <string>
#include <utility>
#include <vector>

#include "agent/history/session_tree.h"
#include "agent/turn/accepted_inputs.h"
#include "agent/turn/agent_mode.h"
#include "agent/turn/call_trace.h"
#include "agent/turn/input_queue.h"
#include "agent/turn/late_limit.h"
#include "agent/turn/prompt_cache_watch.h"
#include "agent/turn/session_meta.h"
#include "base/async/deadline.h"
#include "base/async/guarded.h"
#include "models/engine_settings.h"

namespace brask {

// Used by one task at a time, but for what says that others may reach it.
struct SessionCore {
  const std::filesystem::path directory;
  const std::string id;
  const KernelPorts ports;
  EngineSettings config;
  SessionTree tree;
  SessionMeta meta;
  AgentMode mode = {};
  ToolSet tools;
  ExtensionRuntime extensions;
  std::string instructions;  // the whole system prompt

  // For any thread.
  AcceptedInputs accepted{directory};
  const std::shared_ptr<DualInputQueue> queue = std::make_shared<DualInputQueue>();
  const std::shared_ptr<LateLimit> late_limit = std::make_shared<LateLimit>();
  // Commands that have failed while the system let them do nothing but look around. They aren't
  // tried like that again.
  const std::shared_ptr<Guarded<std::vector<ExecShellIntent>>> looked_in_vain =
      std::make_shared<Guarded<std::vector<ExecShellIntent>>>();

  std::string noted_mode = {};  // as the history has it

  RejectedMembers rejected;
  std::string refused_seals = {};  // the last entry when the service refused what it had sealed
  PromptCacheWatch prompt_cache;
  CallTrace trace{CallTrace::directory_of(directory)};
  // Models for which others had to stand in a moment ago, and why.
  struct FailedModel {
    Deadline end;
    std::string reason;
  };
  std::map<std::string, FailedModel> failed_models;  // by model, address and key
  // After summaries that failed or didn't help there is none for a while.
  struct {
    Deadline end{};
    std::uint32_t failures = 0;  // in a row
  } summary_pause;

  void emit(KernelEvent event) const { ports.events->emit(std::move(event)); }
  // Does what a turn can end without. When it fails, an event says "Failed to" do what.
  void attempt(const char* what, const std::function<void()>& work) const;
  void save_meta() const;
  // Waits for the end of commands that were stopped.
  void await_rests() const;

  // Takes in what other processes have added to the conversation.
  void catch_up();
  // Notes in the history which mode and which model go on with it, when these are new ones.
  void note_choices();
  // Makes the system prompt anew, of what the mode and the extensions say by now.
  void write_instructions();

  // A request that sends these items.
  ModelRequest request(const WireItems& items) const;
  // Keeps a trace of all that is sent to a model.
  std::function<void(const SentRequest&)> tracer() {
    return [this](const SentRequest& request) { trace.record(request, meta.turn); };
  }
};

// What the session has counted. That may be older than the history: a crash can come between the
// two.
SessionMeta load_counters(const std::filesystem::path& directory, const std::string& id,
                          const SessionTree& history);

}  // namespace brask
