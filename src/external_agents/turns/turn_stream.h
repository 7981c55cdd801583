// TurnStream: what an agent tells during a turn, as the application hears of it, and as it is
// stored.
#pragma once

#include <cstddef>
#include <cstdint>
#include <functional>
#include <map>
#include <memory>
#include <optional>
#include <string>
#include <vector>

#include "base/async/deadline.h"
#include "base/rpc/event_bus.h"
#include "external_agents/client/acp_turns.h"
#include "external_agents/turns/tool_cards.h"
#include "sessions/events/session_event_journal.h"
#include "sessions/records/dialog_turn.h"

namespace brask {

// What an agent tells in one message with the step of a tool.
struct ToldWith {
  std::vector<std::string> files = {};  // that it names
  bool is_over = false;                 // whether the tool has ended by then
  std::uint64_t came_at_ms = 0;         // when we got the message; 0 if nobody has noted that
};

// Used by the task of the turn.
class TurnStream {
 public:
  // Gets each step of a tool before anybody hears of it, and may add to it.
  using SeeTool = std::function<void(ToolStep& step, const ToldWith& told)>;

  TurnStream(DialogTurnData turn, std::string client_id,
             std::shared_ptr<SessionEventJournal> journal, EventBus events, SeeTool see_tool);

  // For Antigravity's agent, which has names of its own for what its tools get.
  void expect_antigravity() { calls_.antigravity_names = true; }
  // `came_at_ms` as a ToldWith has it.
  void take(const acp::Update& update, std::uint64_t came_at_ms = 0);
  // The agent asks whether a tool may run. Some say only then what it is about.
  void take_question(acp::ToolCallUpdate about);
  // It may not.
  void refuse(const std::string& call);

  // Something that the user has to know before he reads the answer.
  void add_note(const std::string& text);

  // Some agents tell what a tool gets while they write it, a few characters at a time. Cards show
  // that a few times a second at most: what waits for this is told here, and at that moment.
  Deadline next_change() const;
  void tell_changes();

  // The turn as far as it has come. Whoever stores it may change its place and its reason.
  DialogTurnData& turn() { return turn_; }

  // The beginning of the last answer, for those who wait for the turn.
  std::string final_text() const;
  // The whole last answer, if no tool came after it or before it in the same round.
  std::optional<std::string> last_words() const;

  // Ends the turn, in what turn() gives. Windows hear of it with tell_end(), when it's stored:
  // whoever hears that a turn has ended will find it.
  void complete();
  void cancel();
  void fail(const std::exception& failure);
  void tell_end(const std::optional<std::string>& save_error);

 private:
  void tell(std::string_view name, Json payload) const;
  void begin_round();
  void end_round();
  void add_text(const acp::ContentBlock& content, bool thinking);
  void add_steps(const std::string& call, std::vector<ToolStep> steps, ToldWith told);
  std::size_t size_of_tools() const { return tools_size_ + calls_.outcomes_size; }
  void add_step(ToolStep step, const ToldWith& with);
  void tell_step(ToolStep step);
  void tell_held(const std::string& call);
  void fit(ToolStep& step);
  Json payload(JsonObject members) const;
  void end_tools();
  void end(TurnStatus status, std::string_view name, JsonObject members);

  DialogTurnData turn_;
  const std::string client_id_;
  const std::shared_ptr<SessionEventJournal> journal_;
  const EventBus events_;
  const SeeTool see_tool_;
  ToolCalls calls_;
  std::uint64_t rounds_ = 0;
  std::size_t text_size_ = 0;  // of all rounds
  struct Card {
    std::size_t input_size = 0;  // in memory
    std::size_t result_size = 0;
    std::optional<ToolStep> shown;  // while the tool is at work
    Deadline next_change = {};
  };
  std::map<std::string, Card> cards_;     // by calls
  std::map<std::string, ToolStep> held_;  // later states of them
  std::size_t tools_size_ = 0;            // what all cards hold
  std::string round_;                     // that is open
  bool had_tools_ = false;                // in this round
  std::string final_text_;
  bool text_is_cut_ = false;
  std::string end_name_;
  Json end_payload_;
};

}  // namespace brask
