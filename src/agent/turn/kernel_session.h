// KernelSession: a conversation with a model that works with tools.
#pragma once

#include <filesystem>
#include <functional>
#include <memory>
#include <optional>
#include <string>
#include <vector>

#include "agent/turn/accepted_inputs.h"
#include "agent/turn/compaction.h"
#include "agent/turn/input_queue.h"
#include "agent/turn/session_core.h"
#include "agent/turn/turn_batch_tracker.h"
#include "base/async/task.h"

namespace brask {

// What the user forbids while a turn runs already: asked about each call from then on, also about
// those of agents that help. For any thread; null when there is nothing.
using LateLimit = std::shared_ptr<Guarded<std::shared_ptr<KernelExtension>>>;

// What makes an agent this kind of agent.
struct AgentMode {
  std::string id;
  std::string system_prompt;
  std::vector<ToolSet::Tool> tools;
  ExtensionRuntime::Extensions extensions = {};  // new ones, for one session
  // The model is on its own: no other extensions join it, it hears after each round how full its
  // context is, and unless the workspace is remote it makes room there itself.
  bool on_its_own = false;
  bool is_compacted = false;              // all the same, when the context is full
  bool only_reads = false;                // it leaves the user's files as they are
  bool wants_instructions = true;         // those that the project has for agents
  std::vector<std::string> helpers = {};  // the only agents that may help it, if any are named
  HelperLimits helper_limits = {};        // may be missing
  // What the mode was made from: the settings that its tools and extensions follow, and the user's
  // description. When that differs, the session takes the mode anew.
  std::string settings = {};
};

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

  // Keeps the turns of all processes out of the session in that directory, which has to exist.
  // Nothing while one runs.
  static std::optional<FileLock> try_lock(const std::filesystem::path& directory);

  // Runs a turn and, as long as each completes, those that were queued behind it. Gives
  // the outcome of the last. `epoch` is the queue's at the moment when the input was
  // accepted. Whatever happens is told by the events; only a cancel of the calling task
  // passes, and only after the turn has ended in good order.
  TurnOutcome run(TurnInput input, std::uint64_t epoch);

  // Has the model sum up the older part of the conversation, as a turn of its own. The outcome
  // is an error when that is not possible.
  TurnOutcome compact(const std::string& turn_id, std::uint64_t epoch);

  // Lets the conversation go on from another entry of its history. What happened on the branch
  // that is left is told to the model, if there is a summary of it. Throws Failure, also while
  // another process runs a turn.
  void switch_branch(const std::string& entry_id, std::string_view summary);

  const std::shared_ptr<DualInputQueue>& queue() const { return queue_; }
  // Where an input waits for its turn. For any thread.
  AcceptedInputs& accepted() { return accepted_; }
  const LateLimit& late_limit() const { return late_limit_; }
  const std::string& id() const { return core_.id; }
  const EngineSettings& config() const { return core_.config; }
  const AgentMode& mode() const { return mode_; }
  const SessionTree& history() const { return core_.tree; }
  const SessionMeta& counters() const { return core_.meta; }

  // Both hold from the next turn on, which notes them in the history. A mode that can't be
  // taken throws, and the old one stays.
  void set_config(EngineSettings config) { core_.config = std::move(config); }
  void set_mode(AgentMode mode);

 private:
  using Rounds = std::function<TurnOutcome(const SessionTurn&)>;

  // The ends of the history before and after it was noted that a service has refused images.
  struct ImageRefusal {
    std::string before, noted;
  };

  ExtensionMountCtx place() const;
  ToolCallScope scope(const SessionTurn& turn) const;
  SessionTurn next_turn(std::string_view id, bool is_compaction) const;
  TurnOutcome run_turn(SessionTurn turn, std::uint64_t epoch, const Rounds& work);
  bool is_stopped(const SessionTurn& turn) const;
  void begin(SessionTurn& turn);
  void read_history();
  void note_choices();
  void note_left_inputs(const SessionTurn& turn);
  void write_instructions();
  std::optional<TurnOutcome> hear(const SessionTurn& turn, const TurnInput& input);
  TurnOutcome run_rounds(const SessionTurn& turn, const TurnInput& input);
  bool goes_on_without_images(const SessionTurn& turn, const TurnInput& input,
                              const ModelError& error, ImageRefusal& refusal);
  std::optional<TurnOutcome> reached_limit(const SessionTurn& turn, std::uint64_t round) const;

  ReplyDigest ask_model(const SessionTurn& turn, std::uint64_t round);
  ReplyDigest ask_this_model(const SessionTurn& turn, std::uint64_t round);
  bool move_to_stand_in(const ModelError& error);
  ReplyDigest send(const SessionTurn& turn, std::uint64_t round, WireItems items);
  ReplyDigest send_as_is(const SessionTurn& turn, std::uint64_t round, const WireItems& items);
  bool edit(const SessionTurn& turn, std::uint64_t round, WireItems& items);
  void replace_history(const SessionTurn& turn, const WireItems& items);
  void append_note(const SessionTurn& turn, const std::string& text, std::string_view shown);
  void note_refused_edit(const SessionTurn& turn, const ModelError& error);
  void note_usage(const SessionTurn& turn, const ModelRequest& request, const ReplyUsage& usage);
  void tell_status(const SessionTurn& turn);
  void watch_cache(std::uint64_t round, const ModelReply& reply);

  std::vector<BatchObservation> run_tools(const SessionTurn& turn,
                                          const std::vector<ExtractedToolCall>& calls);
  SettlementDecision settle(const SessionTurn& turn, std::uint64_t round, const std::string& reply);
  void add_to_answer(std::string& answer, const std::string& note) const;
  void append_feedback(const SessionTurn& turn, const std::string& tag, const std::string& text);
  void append_input(const SessionTurn& turn, const std::string& text,
                    const std::vector<Json>& images, const std::string& what,
                    const std::vector<std::string>& before = {});
  void hear_news(const SessionTurn& turn);
  bool inject_steering(const SessionTurn& turn);
  void steer(const SessionTurn& turn, const QueuedInput& input);
  void close_steering(const SessionTurn& turn, TerminalStatus status);
  void keep_states(const SessionTurn& turn);
  void end_turn(const SessionTurn& turn, const TurnOutcome& outcome, bool has_begun);
  void start_checkpoint(const SessionTurn& turn);
  void finish_checkpoint(const SessionTurn& turn);
  void capture_end(const SessionTurn& turn);
  void note_checkpoint(const SessionTurn& turn, const std::optional<std::string>& id,
                       CheckpointPort::Boundary boundary);
  void emit(KernelEvent event) const { core_.emit(std::move(event)); }

  SessionCore core_;
  Compaction compaction_{core_};
  const std::shared_ptr<DualInputQueue> queue_ = std::make_shared<DualInputQueue>();
  AcceptedInputs accepted_;
  const LateLimit late_limit_ = std::make_shared<LateLimit::element_type>();
  AgentMode mode_;
  const ExtensionRuntime::Extensions host_extensions_;  // mounted unless the mode wants none
  ToolSet::Scope mode_scope_ = ToolSet::new_scope();
  const ToolSet::Scope host_scope_ = ToolSet::new_scope();
  Task<std::optional<std::string>> checkpoint_;  // of the files before the turn, while it's made
  // As the history has them.
  std::string noted_mode_;
  std::pair<ProviderKind, std::string> noted_model_;
  bool has_spoken_ = false;  // the model, in the request that runs or was the last
};

}  // namespace brask
