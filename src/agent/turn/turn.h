// Turn: what becomes of one thing that the user says to a session, up to the model's last word.
#pragma once

#include <cstdint>
#include <functional>
#include <optional>
#include <string>
#include <vector>

#include "agent/turn/model_rounds.h"
#include "agent/turn/turn_batch_tracker.h"
#include "agent/turn/turn_checkpoints.h"
#include "agent/turn/turn_log.h"

namespace brask {

// Used once, by one task. Nobody else uses the session meanwhile, but for what others may reach.
class Turn {
 public:
  Turn(SessionCore& session, TurnInput input);
  Turn(const Turn&) = delete;
  Turn& operator=(const Turn&) = delete;

  // Waits for the turns of other processes and lets the model work until it has an answer. `epoch`
  // is the queue's at the moment when the input was accepted. Whatever happens is told by the
  // events, and the outcome; a cancel ends the turn in good order, and the next wait throws.
  TurnOutcome run(std::uint64_t epoch);

  // The same, but all that the model has to do is to sum up the older part of the conversation.
  TurnOutcome compact(std::uint64_t epoch);

 private:
  // Gives how the turn ends, if it does.
  using End = std::optional<TurnOutcome>;

  TurnOutcome run(std::uint64_t epoch, const std::function<TurnOutcome()>& work);
  bool is_stopped() const;
  void begin();
  std::string waited_in_vain() const;
  void take_left_answer();
  void note_left_inputs();
  void finish(const TurnOutcome& outcome, bool has_begun);
  void keep_states();

  End hear();
  void keep_input(const std::vector<std::string>& context);
  bool begins_again() const;
  End run_round();
  void tell_delay();
  End reached_limit() const;
  End heard_nothing();
  bool is_work() const;
  End heard_call_in_words(std::string answer);
  End call_tools(const std::vector<ExtractedToolCall>& calls);
  End settle(std::string answer);
  std::string note_on_window() const;
  SettlementDecision ask_extensions(const std::string& answer);

  bool inject_steering(bool may_end = false);
  void steer(const DualInputQueue::Inputs& inputs);

  SessionCore& session_;
  const TurnInput input_;
  Laps laps_;  // until the model is asked
  bool is_compaction_ = false;
  bool is_kept_ = false;  // the history has what was said
  std::string notice_;    // what there is to say before the turn, to the user and the model
  TurnLog log_;
  TurnCheckpoints checkpoints_{log_};
  ModelRounds model_{log_};
  std::uint64_t round_ = 0;  // from 1
  TurnBatchTracker tracker_;
  int futile_rounds_ = 0;   // in a row, whose calls have reached no tool
  bool was_empty_ = false;  // the model's last answer
  bool was_call_in_words_ = false;
  std::size_t unseen_images_ = 0;  // the first ones of what the user has shown
};

}  // namespace brask
