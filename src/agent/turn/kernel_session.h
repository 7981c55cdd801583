// KernelSession: a conversation with a model that works with tools.
#pragma once

#include <filesystem>
#include <functional>
#include <memory>
#include <optional>
#include <string>
#include <vector>

#include "agent/history/session_tree.h"
#include "agent/turn/input_queue.h"
#include "agent/turn/prompt_cache_watch.h"
#include "agent/turn/session_meta.h"
#include "agent/turn/tool_calls.h"
#include "agent/turn/tool_set.h"
#include "agent/turn/turn_batch_tracker.h"
#include "base/async/deadline.h"
#include "models/engine_config.h"

namespace brask {

// What makes an agent this kind of agent.
struct AgentMode {
  std::string id;
  std::string system_prompt;
  std::vector<ToolSet::Tool> tools;
};

struct TurnInput {
  std::string text;
  std::vector<Json> images = {};
  std::string turn_id = {};  // made up when blank
};

// Its history lies in "session.jsonl" in the directory of the session, its counters in
// ".state". Used by one task at a time; others reach it through its queue.
class KernelSession {
 public:
  // Makes the session, or goes on with it. Throws SessionTreeError and Failure.
  KernelSession(std::filesystem::path directory, std::string session_id, AgentMode mode,
                CorvaleConfig config, KernelPorts ports);

  // Runs a turn and, as long as each completes, those that were queued behind it. Gives
  // the outcome of the last. `epoch` is the queue's at the moment when the input was
  // accepted. Whatever happens is told by the events; only a cancel of the calling task
  // passes, and only after the turn has ended in good order.
  TurnOutcome run(TurnInput input, std::uint64_t epoch);

  // Has the model sum up the older part of the conversation, as a turn of its own. The outcome
  // is an error when that is not possible.
  TurnOutcome compact(const std::string& turn_id, std::uint64_t epoch);

  const std::shared_ptr<DualInputQueue>& queue() const { return queue_; }
  const std::string& id() const { return id_; }
  const CorvaleConfig& config() const { return config_; }
  const AgentMode& mode() const { return mode_; }
  const SessionTree& history() const { return tree_; }
  // Where others than the mode add tools, between turns.
  ToolSet& tools() { return tools_; }

  // Both hold from the next turn on, and are noted in the history.
  void set_config(CorvaleConfig config);
  void set_mode(AgentMode mode);

 private:
  struct Turn {
    std::string id;
    std::uint64_t number;
    bool is_compaction = false;
  };
  // After summaries that failed or didn't help there is none for a while.
  struct CompactionBackoff {
    Deadline until{};
    std::uint32_t failures = 0;

    void failed();
  };

  Turn next_turn(std::string_view id) const;
  TurnOutcome run_turn(const Turn& turn, std::uint64_t epoch,
                       const std::function<TurnOutcome()>& work);
  TurnOutcome run_rounds(const Turn& turn, const TurnInput& input);
  std::optional<TurnOutcome> reached_limit(std::uint64_t round) const;
  ReplyDigest ask_model(const Turn& turn, std::uint64_t round);
  ReplyDigest send(const Turn& turn, std::uint64_t round, const WireItems& items);
  ModelContext visible_context(const Turn& turn) const;
  WireItems items_to_send(const Turn& turn);
  std::uint64_t size_of(const WireItems& items,
                        const std::optional<CompactionUsageCheckpoint>& last = {}) const;
  void fold_outputs(WireItems& items);
  bool make_room(const Turn& turn, std::uint64_t size);
  bool run_compaction(const Turn& turn, CompactionTrigger trigger, std::uint64_t tokens_before);
  void replace_by_summary(const Turn& turn, const ModelContext& context, std::size_t end,
                          CompactionCut cut);
  void count(const ModelReply& reply);
  void note_usage(const Turn& turn, const ModelRequest& request, const ReplyUsage& usage);
  void watch_cache(std::uint64_t round, const ModelReply& reply);
  std::vector<BatchObservation> run_tools(const Turn& turn,
                                          const std::vector<ExtractedToolCall>& calls);
  void intervene(const Turn& turn, const std::string& advice);
  bool inject_steering(const Turn& turn);
  void end_turn(const Turn& turn, const TurnOutcome& outcome);
  void save_meta();

  void capture(const Turn& turn, CheckpointPort::Boundary boundary);
  // `what` stands in the failure when it can't be kept.
  void append_item(const Turn& turn, Json item, DisplayHint hint, const std::string& what,
                   std::optional<FactReceipt> facts = {});
  void append_user(const Turn& turn, const std::string& text, const std::vector<Json>& images,
                   const std::string& what);
  void emit(KernelEvent event) const { ports_.events->emit(std::move(event)); }

  const std::filesystem::path directory_;
  const std::string id_;
  const KernelPorts ports_;
  const std::shared_ptr<DualInputQueue> queue_ = std::make_shared<DualInputQueue>();
  AgentMode mode_;
  const ToolSet::Scope mode_scope_ = ToolSet::new_scope();
  ToolSet tools_;
  CorvaleConfig config_;
  SessionTree tree_;
  SessionMeta meta_;
  CompactionBackoff compaction_backoff_;
  RejectedMembers rejected_;
  PromptCacheWatch prompt_cache_;
};

}  // namespace brask
