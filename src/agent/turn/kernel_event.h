// KernelEvent: what an agent session tells while it works.
#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <variant>

#include "agent/history/session_entry.h"
#include "agent/tool.h"
#include "agent/turn/model_call_usage.h"
#include "models/wire/model_call.h"

namespace brask {

namespace kernel {

// A remark for people who look closely.
struct Notice {
  std::string text;
};
struct TurnStarted {
  std::string turn_id;
  std::uint64_t turn = 0;      // from 1
  bool is_compaction = false;  // which the user has asked for
  std::string notice = {};     // beside the user's message
};
struct RoundStarted {
  std::string turn_id;
  std::string model;
  std::uint64_t round = 0;  // from 1
};
// The attempt failed and another follows: what it had streamed is void.
struct AttemptSuperseded {
  ModelRetry retry;
};
// The model can't be asked, and another one answers instead.
struct ModelReplaced {
  std::string from;
  std::string to;
  std::string reason;
};
struct Usage {
  ReplyUsage tokens;
  std::optional<std::string> catalog_model_id;
  bool is_subagent = false;
  std::uint64_t context_tokens = 0;
  std::optional<std::uint64_t> context_window;
  std::optional<std::uint64_t> compaction_threshold;  // nothing when it is off
  std::optional<double> session_cost = {};  // in US dollars so far; nothing when not all is known
};
// Of the next three, `effective_name` tells which deferred tool runs, when the model has
// called one.
struct ToolStarted {
  std::string call_id;
  std::string name;
  std::optional<std::string> effective_name;
  std::string description;
  Json arguments;
};
struct ToolUpdated {
  std::string call_id;
  std::string name;
  std::optional<std::string> effective_name;
  ToolUpdate update;
};
struct ToolFinished {
  enum class How { completed, failed, rejected };

  std::string call_id;
  std::string name;
  std::optional<std::string> effective_name = {};
  How how{};
  std::string text;  // what the model gets
  std::optional<Json> result;
  std::uint64_t duration_ms = 0;
};
struct SteeringInjected {
  std::string id;
  std::string text;
};
// The older part of the conversation is being replaced by a summary. One of the last two
// follows in any case.
struct CompactionStarted {
  std::string id;
  CompactionTrigger trigger{};
  std::uint64_t tokens_before = 0;
  std::uint64_t context_window = 0;
};
struct CompactionProgress {
  std::string id;
  std::string stage;  // "summarizing", then "persisting"
};
struct CompactionCompleted {
  CompactionReceipt receipt;
  std::string summary;
  std::uint64_t count = 0;  // of compactions of this conversation so far
  std::uint64_t tokens_before = 0;
};
struct CompactionFailed {
  std::string id;
  std::string error;
};
// The conversation goes on from another entry of its history.
struct BranchSwitched {
  std::string leaf_id;
};
struct PresetSwitched {
  std::string from;
  std::string to;
};
// The service has read much less of the conversation from its cache than the last time.
struct CacheBroken {
  std::uint64_t turn = 0;             // from 1
  std::uint64_t previous_tokens = 0;  // that came from the cache
  std::uint64_t current_tokens = 0;
  std::string reason;
};
// The turn ends since it has had as many rounds as it may.
struct RoundsUsedUp {
  std::string turn_id;
  std::uint64_t rounds = 0;
};
struct TurnFinished {
  std::string turn_id;
  std::string status;
  std::string text;
  bool has_begun = true;  // else another process may be at work in the session
};

}  // namespace kernel

using KernelEvent =
    std::variant<kernel::Notice, kernel::TurnStarted, kernel::RoundStarted, StreamEvent,
                 kernel::AttemptSuperseded, kernel::ModelReplaced, kernel::Usage,
                 kernel::ToolStarted, kernel::ToolUpdated, kernel::ToolFinished,
                 kernel::SteeringInjected, kernel::CompactionStarted, kernel::CompactionProgress,
                 kernel::CompactionCompleted, kernel::CompactionFailed, kernel::BranchSwitched,
                 kernel::PresetSwitched, kernel::CacheBroken, kernel::RoundsUsedUp,
                 kernel::TurnFinished>;

class EventSinkPort {
 public:
  virtual ~EventSinkPort() = default;
  // From any thread; returns soon.
  virtual void emit(KernelEvent event) = 0;
  // Hears of every request that a model has answered, from any thread as well.
  virtual void record_model_usage(ModelCallUsage) {}
};

}  // namespace brask
