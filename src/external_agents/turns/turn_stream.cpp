/*
 * Turns the updates of an agent into events for the application and into the stored turn. take()
 * sorts them: text goes through add_text(), steps of tools through add_steps(), add_step() and
 * tell_step(), and both open a model round when they need one. Steps that come too fast wait in
 * held_ until tell_changes(), the end of the tool or the end of the round. Counters of text and of
 * tool data limit what is kept. One of complete(), cancel() and fail() closes the turn and
 * prepares the last event, which tell_end() then sends.
 */
#include "external_agents/turns/turn_stream.h"

#include <algorithm>
#include <chrono>
#include <utility>

#include "base/crypto/random.h"
#include "base/json/memory_of.h"
#include "base/text/first_bytes.h"
#include "base/text/shortened.h"
#include "base/text/trim.h"
#include "base/time/wall_clock.h"
#include "external_agents/client/agent_failure.h"
#include "external_agents/sessions/session_options.h"
#include "external_agents/sessions/transcript.h"
#include "external_agents/turns/tool_results.h"
#include "models/ai_error.h"

namespace brask {

using enum ToolStep::Kind;

namespace {

// An agent may say as much as this in one turn, its thoughts included. All of it stays in memory
// and is stored with the turn.
constexpr std::size_t kMostText = std::size_t{16} << 20;
constexpr std::string_view kTextLeftOut =
    "\n\n[The agent has said too much in this turn. The rest is left out.]";

// What an agent gives its tools, and gets from them, is told in full until it takes that much
// memory. Then of each text only the beginning is, and from twice as much on nothing.
constexpr std::size_t kMostOfTools = std::size_t{128} << 20;

constexpr std::size_t kBeginning = 1000;

// Works in place and goes down through lists and objects. Names of members stay as they are, and
// so do numbers and other plain values.
void keep_beginnings(Json& value) {
  if (const auto text = value.text()) {
    if (text->size() > kBeginning) value = shortened(*text, kBeginning);
  } else if (JsonArray* items = value.array()) {
    for (Json& item : *items) keep_beginnings(item);
  } else if (JsonObject* members = value.object()) {
    for (auto& [name, member] : *members) keep_beginnings(member);
  }
}

// The same for a value that may have any number of texts.
void shorten(Json& value) {
  // Short texts pass keep_beginnings() whole, so their number has to be limited too: 100 texts of
  // 1000 bytes are untouched by it, but take more than these 65536 bytes, and the whole value
  // becomes null.
  constexpr std::size_t kMost = 64 * 1024;
  keep_beginnings(value);
  if (memory_of(value) > kMost) value = nullptr;
}

// Files of diffs come first, then the locations. A file that is in both is listed twice.
std::vector<std::string> files_in(const std::vector<acp::ToolContent>& content,
                                  const std::vector<acp::ToolLocation>& locations) {
  std::vector<std::string> files;
  for (const acp::ToolContent& item : content) {
    if (const auto* diff = item.as<acp::ToolDiff>()) files.push_back(shown_path(diff->path));
  }
  for (const acp::ToolLocation& location : locations) files.push_back(shown_path(location.path));
  return files;
}

// What the application is told of a failure besides its text; nothing where the text says it all.
std::optional<AiErrorDetail> detail_of(const std::exception& error, const std::string& client_id) {
  // AgentFailure has to be looked at first, since its fault decides whether there is a detail. An
  // AiFailure gives its detail unchanged, and other exceptions give none.
  const auto* failure = dynamic_cast<const AgentFailure*>(&error);
  if (!failure) {
    return dynamic_cast<const AiFailure*>(&error) ? std::optional(error_detail(error))
                                                  : std::nullopt;
  }
  AiErrorDetail detail = error_detail(error);
  if (failure->fault == AgentFault::session) {
    detail.provider = "acp:" + client_id;
    detail.provider_message = failure->message;
    return detail;
  }
  if (failure->fault != AgentFault::unknown_outcome) return std::nullopt;
  // fail() looks for this very constraint to mark the outcome of the turn as unknown.
  detail.recovery_constraint = std::string(kStopUnconfirmed);
  detail.retryable = false;
  detail.action_hints = {"copy_diagnostics"};
  return detail;
}

}  // namespace

TurnStream::TurnStream(DialogTurnData turn, std::string client_id,
                       std::shared_ptr<SessionEventJournal> journal, EventBus events,
                       SeeTool see_tool)
    : turn_(std::move(turn)),
      client_id_(std::move(client_id)),
      journal_(std::move(journal)),
      events_(std::move(events)),
      see_tool_(std::move(see_tool)) {}

Json TurnStream::payload(JsonObject members) const {
  members.set("sessionId", turn_.session_id);
  members.set("turnId", turn_.turn_id);
  members.set("subagentParentInfo", nullptr);
  return members;
}

void TurnStream::tell(std::string_view name, Json payload) const {
  // The journal comes first because the payload is moved away in the next step.
  journal_->record(name, payload);
  events_.emit(name, std::move(payload));
}

// Closes the round that is open, if any, and clears what belongs to one round. That is why
// final_text() and last_words() speak of the last round alone. The first round has index 0.
void TurnStream::begin_round() {
  end_round();
  round_ = "round_" + std::to_string(unix_milliseconds()) + '_' + new_uuid();
  had_tools_ = text_is_cut_ = false;
  final_text_.clear();
  const std::uint64_t index = rounds_++;
  start_round(turn_, round_, index, now_ms());
  tell("agentic://model-round-started",
       payload({{"roundId", round_},
                {"roundIndex", index},
                {"renderHints", {{"disableExploreGrouping", true}}}}));
}

void TurnStream::end_round() {
  while (!held_.empty()) tell_held(held_.begin()->first);
  if (round_.empty()) return;
  // The name is taken out first, so that the round counts as closed from here on, while the event
  // below can still carry it.
  const std::string round = std::exchange(round_, {});
  end_last_round(turn_, now_ms());
  tell("agentic://model-round-completed",
       payload({{"roundId", round}, {"hasToolCalls", had_tools_}}));
}

void TurnStream::add_text(const acp::ContentBlock& content, bool thinking) {
  const std::string said = text_of(content);
  // Once the limit is passed, later text is dropped without a further notice. This check also
  // keeps the subtraction below from going under zero.
  if (text_size_ > kMostText) return;
  std::string text(first_bytes(said, kMostText - text_size_));
  // Counts what was said, not what was kept, which takes the counter past the limit and adds the
  // notice just once. With 10 bytes of room and 30 said, 10 are kept and the counter ends 20 above
  // the limit. Text that fills the limit exactly gets no notice yet.
  text_size_ += said.size();
  if (text_size_ > kMostText) text += kTextLeftOut;
  // What is said after a tool has answered is the next reply of the model.
  if (round_.empty() || had_tools_) begin_round();
  append_chunk(turn_.model_rounds.back(), text, thinking, now_ms());
  if (thinking) {
    return tell("agentic://text-chunk", payload({{"roundId", round_},
                                                 {"text", text},
                                                 {"contentType", "thinking"},
                                                 {"isThinkingEnd", false}}));
  }
  constexpr std::size_t kMostFinalText = 4096;
  // After the first cut nothing more is added, or a later short chunk would follow a gap. With
  // 4000 bytes kept and 200 new ones, at most 96 are added and the text counts as cut. Thoughts
  // have returned above and are no part of it.
  if (!text_is_cut_) {
    const auto kept = first_bytes(text, kMostFinalText - final_text_.size());
    text_is_cut_ = kept.size() < text.size();
    final_text_ += kept;
  }
  tell("agentic://text-chunk", payload({{"roundId", round_}, {"text", text}}));
}

// Closing the round makes the answer that follows start a new one, which clears the note from the
// final text.
void TurnStream::add_note(const std::string& text) {
  add_text(acp::TextContent{text}, false);
  end_round();
}

// Leaves of a step what there is room for. It takes the place of what its card has held.
void TurnStream::fit(ToolStep& step) {
  constexpr std::size_t kLeast = 1024;  // for its place in the lists
  // Measured before this step is counted, so the step that crosses the limit is still kept in
  // full.
  const bool is_full = size_of_tools() > kMostOfTools;
  const auto [found, is_new] = cards_.try_emplace(step.id);
  Card& card = found->second;
  if (is_new) tools_size_ += kLeast + step.id.size() + step.name.size();
  if (is_full) shorten(step.said);
  std::size_t& size = step.kind == started ? card.input_size : card.result_size;
  const std::size_t now = memory_of(step.said);
  // A smaller value makes the difference wrap around, and the unsigned sum still comes out right:
  // with 5000 in total, 3000 before and 1000 now, 3000 remain.
  tools_size_ += now - std::exchange(size, now);
}

void TurnStream::add_steps(const std::string& call, std::vector<ToolStep> steps, ToldWith told) {
  // Looks at the last step, so a start that comes in the same message as the end already says that
  // the tool is over.
  told.is_over = !steps.empty() && steps.back().kind != started;
  for (ToolStep& step : steps) add_step(std::move(step), told);
  // The steps have been told by now, so the call can give up what it remembers: first its outcome,
  // then all but the beginnings of its input. When the cards alone pass twice the limit, the whole
  // call is forgotten.
  if (size_of_tools() <= kMostOfTools) return;
  calls_.forget_outcome(call);
  if (tools_size_ > 2 * kMostOfTools) {
    calls_.by_id.erase(call);
  } else if (auto& input = calls_.by_id[call].raw_input) {
    shorten(*input);
  }
}

void TurnStream::add_step(ToolStep step, const ToldWith& with) {
  // Comes before anything is held back, dropped or shortened, so the callback gets states that no
  // window will see, and in full.
  if (see_tool_) see_tool_(step, with);
  const std::string call = step.id;
  if (step.kind != started) {
    // A waiting input has to be told before the result, or the card would end with an older input.
    tell_held(call);
    return tell_step(std::move(step));
  }
  // The new state replaces the waiting one, even if it equals what is shown: when A is shown and B
  // waits, a new A drops B and nothing is told.
  held_.erase(call);
  const auto card = cards_.find(call);
  if (card != cards_.end() && card->second.shown) {
    const ToolStep& shown = *card->second.shown;
    if (shown.name == step.name && shown.said == step.said) return;
    if (Clock::now() < card->second.next_change) {
      held_.emplace(call, std::move(step));
      return;
    }
  }
  tell_step(std::move(step));
}

void TurnStream::tell_held(const std::string& call) {
  // The step leaves held_ even if tell_step() then drops it. The loop in end_round() relies on
  // that to come to its end.
  if (auto held = held_.extract(call)) tell_step(std::move(held.mapped()));
}

Deadline TurnStream::next_change() const {
  Deadline next = kNever;
  // Steps are held only for calls that have a card, and cards are not removed, so at() finds one.
  // With nothing held the result is kNever.
  for (const auto& [call, step] : held_) next = std::min(next, cards_.at(call).next_change);
  return next;
}

void TurnStream::tell_changes() {
  const Deadline now = Clock::now();
  // The calls are gathered first, since tell_held() takes entries out of the map that this loop
  // goes through.
  std::vector<std::string> due;
  for (const auto& [call, step] : held_) {
    if (cards_.at(call).next_change <= now) due.push_back(call);
  }
  for (const std::string& call : due) tell_held(call);
}

void TurnStream::tell_step(ToolStep step) {
  constexpr auto kOften = std::chrono::milliseconds(250);
  constexpr std::size_t kMostInThatTime = 64 * 1024;
  if (tools_size_ > 2 * kMostOfTools) return;
  fit(step);
  Card& card = cards_.at(step.id);
  // After a result there is no shown input, so if the same call starts again, that is told without
  // delay.
  card.shown.reset();
  if (step.kind == started) {
    card.shown = step;
    // Large inputs wait longer, as each change sends the whole input again: below 64 KiB it is 250
    // ms, and with 200 KiB the factor is 1 + 3, which gives a second.
    card.next_change = after(kOften * (1 + card.input_size / kMostInThatTime));
  }
  if (round_.empty()) begin_round();
  // From now on the next text opens a new round.
  had_tools_ = true;
  // The namespace is needed because the member add_step() hides the free function.
  brask::add_step(turn_, step, now_ms());
  tell("agentic://tool-event", payload({{"roundId", round_}, {"toolEvent", step.told()}}));
}

// Text and tools change the stored turn and go through the journal. Plans, commands, options and
// usage go to the event bus alone. Other kinds of update are ignored.
void TurnStream::take(const acp::Update& update, std::uint64_t came_at_ms) {
  const auto of_session = [&](JsonObject members) {
    members.set("sessionId", turn_.session_id);
    members.set("clientId", client_id_);
    return Json(std::move(members));
  };
  if (const auto* message = update.as<acp::MessageChunk>()) {
    add_text(message->content, false);
  } else if (const auto* thought = update.as<acp::ThoughtChunk>()) {
    add_text(thought->content, true);
  } else if (const auto* call = update.as<acp::ToolCall>()) {
    add_steps(call->id, tool_steps(*call, calls_),
              {.files = files_in(call->content, call->locations), .came_at_ms = came_at_ms});
  } else if (const auto* change = update.as<acp::ToolCallUpdate>()) {
    add_steps(change->id, tool_steps(*change, calls_),
              {.files = files_in(change->content.value_or(std::vector<acp::ToolContent>()),
                                 change->locations.value_or(std::vector<acp::ToolLocation>())),
               .came_at_ms = came_at_ms});
  } else if (const auto* plan = update.as<acp::Plan>()) {
    events_.emit("agentic://acp-plan-updated",
                 of_session({{"turnId", turn_.turn_id}, {"entries", to_json(plan->entries)}}));
  } else if (const auto* commands = update.as<acp::CommandsUpdate>()) {
    events_.emit("agentic://acp-available-commands-updated",
                 of_session({{"commands", available_commands(commands->commands)}}));
  } else if (update.as<acp::OptionsUpdate>()) {
    events_.emit("agentic://acp-session-options-changed", of_session({}));
  } else if (const auto* usage = update.as<acp::UsageUpdate>()) {
    Json told = payload({{"clientId", client_id_},
                         {"used", usage->used},
                         {"size", usage->size},
                         {"cost", to_json(usage->cost)}});
    events_.emit("agentic://acp-context-usage-updated", std::move(told));
  }
}

void TurnStream::take_question(acp::ToolCallUpdate about) {
  about.status = acp::ToolStatus::pending;
  about.raw_output.reset();
  const auto found = calls_.by_id.find(about.id);
  // For a call still at work the question may only fill gaps. If its input is known but its
  // content isn't, the input of the question is dropped and its content taken. A call that is new
  // or has ended starts as pending instead.
  if (found != calls_.by_id.end() && !found->second.has_ended()) {
    // The question may have a title of its own, and explain itself in its content.
    const ToolCalls::Known& known = found->second;
    about.title.reset();
    about.kind.reset();
    about.status = known.status;
    if (known.raw_input) about.raw_input.reset();
    if (!known.content.empty()) about.content.reset();
    if (!known.locations.empty()) about.locations.reset();
    if (!about.raw_input && !about.content && !about.locations) return;
  }
  take(about);
}

// Does nothing for a call that is unknown or has ended, so a result that is already there stays.
void TurnStream::refuse(const std::string& call) {
  const auto found = calls_.by_id.find(call);
  if (found == calls_.by_id.end() || found->second.has_ended()) return;
  take(acp::ToolCallUpdate{
      .id = call, .status = acp::ToolStatus::failed, .raw_output = Json("It wasn't allowed")});
}

std::string TurnStream::final_text() const { return std::string(trim(final_text_)); }

// Gives the text untrimmed, unlike final_text(), and nothing if a part was cut off, as the whole
// could not be given.
std::optional<std::string> TurnStream::last_words() const {
  if (had_tools_ || text_is_cut_) return std::nullopt;
  return final_text_;
}

void TurnStream::end(TurnStatus status, std::string_view name, JsonObject members) {
  // Tells the steps still held and closes the round while the turn is open. The last event is only
  // prepared here.
  end_round();
  end_turn(turn_, status, now_ms());
  end_name_ = name;
  end_payload_ = payload(std::move(members));
}

// The agent has ended its turn in good order, and with it whatever it never told the end of.
void TurnStream::end_tools() {
  // Gathered first, because take() may erase from the map of calls. Calls without a card have
  // nothing to complete.
  std::vector<std::string> open;
  for (const auto& [call, known] : calls_.by_id) {
    if (!known.has_ended() && cards_.contains(call)) open.push_back(call);
  }
  for (const std::string& call : open) {
    take(acp::ToolCallUpdate{.id = call, .status = acp::ToolStatus::completed});
  }
}

void TurnStream::complete() {
  // Comes before the text is read, because completing a tool may open a new round and clear it.
  end_tools();
  const std::string text = final_text();
  end(TurnStatus::completed, "agentic://dialog-turn-completed",
      {{"partialRecoveryReason", nullptr}, {"finalText", text.empty() ? Json() : Json(text)}});
}

void TurnStream::cancel() {
  end(TurnStatus::cancelled, "agentic://dialog-turn-cancelled",
      {{"partialRecoveryReason", nullptr}, {"finalText", nullptr}});
}

void TurnStream::fail(const std::exception& failure) {
  const std::string error = failure.what();
  const auto detail = detail_of(failure, client_id_);
  JsonObject members{{"error", error},
                     {"errorCategory", detail ? Json(to_word(detail->category)) : Json()},
                     {"errorDetail", to_json(detail)}};
  if (const std::string said(trim(prompt_text(turn_))); !said.empty()) {
    members.set("userInput", said);
  }
  turn_.error = error;
  turn_.error_detail = to_json(detail);
  // Relies on detail_of(), which sets this constraint when the agent's outcome is unknown.
  if (detail && detail->recovery_constraint == kStopUnconfirmed) {
    turn_.finish_reason = kOutcomeUnknown;
  }
  end(TurnStatus::error, "agentic://dialog-turn-failed", std::move(members));
}

// Has to follow complete(), cancel() or fail(), and just once, since the payload is moved out.
void TurnStream::tell_end(const std::optional<std::string>& save_error) {
  if (save_error) end_payload_.set("acpHistorySaveError", *save_error);
  tell(end_name_, std::move(end_payload_));
}

}  // namespace brask
