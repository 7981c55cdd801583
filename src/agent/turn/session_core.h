// SessionCore: the state of an agent session, on which its turns, its requests to the model and
// its compactions work.
#pragma once

#include <filesystem>
#include <optional>
#include <string>
#include <vector>

#include "agent/history/session_tree.h"
#include "agent/turn/call_trace.h"
#include "agent/turn/extension_runtime.h"
#include "agent/turn/prompt_cache_watch.h"
#include "agent/turn/session_meta.h"
#include "agent/turn/tool_calls.h"
#include "models/engine_settings.h"

namespace brask {

struct SessionTurn {
  std::string id;
  std::uint64_t number = 0;         // from 1
  bool is_compaction = false;       // which the user has asked for
  std::string follow_up = {};       // see kernel::TurnStarted
  std::uint64_t tokens_before = 0;  // which the session had used up when it began
};

// Used by one task at a time.
struct SessionCore {
  const std::filesystem::path directory;
  const std::string id;
  const KernelPorts ports;
  EngineSettings config;
  SessionTree tree;
  SessionMeta meta;
  std::string mode = {};  // its id
  ToolSet tools;
  ExtensionRuntime extensions;
  std::string instructions;  // the whole system prompt
  RejectedMembers rejected;
  std::string refused_seals = {};  // the last entry when the service refused what it had sealed
  PromptCacheWatch prompt_cache;
  CallTrace trace{CallTrace::directory_of(directory)};

  // A request that sends these items.
  ModelRequest request(const WireItems& items) const;
  // Keeps a trace of all that is sent to a model.
  std::function<void(const SentRequest&)> tracer() {
    return [this](const SentRequest& request) { trace.record(request, meta.turn); };
  }
  void emit(KernelEvent event) const { ports.events->emit(std::move(event)); }

  // A reply costs something, whatever it was for, and so does one that has broken off.
  void count(const SessionTurn& turn, const ModelReply& reply);
  void save_meta() const;

  // Both add to the history. `what` stands in the failure when that's not possible.
  void append_item(const SessionTurn& turn, Json item, DisplayHint hint, const std::string& what,
                   std::optional<FactReceipt> facts = {});
  void append_user(const SessionTurn& turn, const std::vector<Json>& parts, DisplayHint hint,
                   const std::string& what, std::optional<FactReceipt> facts = {});
};

// What the session has counted. That may be older than the history: a crash can come between the
// two.
SessionMeta load_counters(const std::filesystem::path& directory, const std::string& id,
                          const SessionTree& history);

// How an item is shown where there is little room.
DisplayHint display_hint(std::string role, std::string_view text,
                         std::optional<std::string> tool = std::nullopt);

}  // namespace brask
