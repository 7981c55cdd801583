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
#include "sessions/events/journal_event.h"

namespace brask {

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
  constexpr std::size_t kMost = 64 * 1024;
  keep_beginnings(value);
  if (memory_of(value) > kMost) value = nullptr;
}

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

void TurnStream::publish(std::string_view name, Json payload) const {
  record_and_attach(*journal_, name, payload);
  events_.emit(name, std::move(payload));
}

void TurnStream::tell(const AgenticEvent& event, std::string_view name, Json payload) {
  apply_event(turn_, event, static_cast<std::uint64_t>(unix_milliseconds()));
  publish(name, std::move(payload));
}

void TurnStream::begin_round() {
  end_round();
  round_ = "round_" + std::to_string(unix_milliseconds()) + '_' + new_uuid();
  had_tools_ = text_is_cut_ = false;
  final_text_.clear();
  const std::uint64_t index = rounds_++;
  tell(events::ModelRoundStarted{.round_id = round_, .round_index = index},
       "agentic://model-round-started",
       payload({{"roundId", round_},
                {"roundIndex", index},
                {"renderHints", {{"disableExploreGrouping", true}}}}));
}

void TurnStream::end_round() {
  while (!held_.empty()) tell_held(held_.begin()->first);
  if (round_.empty()) return;
  const std::string round = std::exchange(round_, {});
  tell(events::ModelRoundCompleted{.round_id = round, .has_tool_calls = had_tools_},
       "agentic://model-round-completed",
       payload({{"roundId", round}, {"hasToolCalls", had_tools_}}));
}

void TurnStream::add_text(const acp::ContentBlock& content, bool thinking) {
  const std::string said = text_of(content);
  if (text_size_ > kMostText) return;
  std::string text(first_bytes(said, kMostText - text_size_));
  text_size_ += said.size();
  if (text_size_ > kMostText) text += kTextLeftOut;
  // What is said after a tool has answered is the next reply of the model.
  if (round_.empty() || had_tools_) begin_round();
  if (thinking) {
    return tell(events::ThinkingChunk{.round_id = round_, .content = text}, "agentic://text-chunk",
                payload({{"roundId", round_},
                         {"text", text},
                         {"contentType", "thinking"},
                         {"isThinkingEnd", false}}));
  }
  constexpr std::size_t kMostFinalText = 4096;
  if (!text_is_cut_) {
    const auto kept = first_bytes(text, kMostFinalText - final_text_.size());
    text_is_cut_ = kept.size() < text.size();
    final_text_ += kept;
  }
  tell(events::TextChunk{.round_id = round_, .text = text}, "agentic://text-chunk",
       payload({{"roundId", round_}, {"text", text}}));
}

void TurnStream::add_note(const std::string& text) {
  add_text(acp::TextContent{text}, false);
  end_round();
}

// Leaves of a step what there is room for. It takes the place of what its card has held.
void TurnStream::fit(ToolEventData& step) {
  constexpr std::size_t kLeast = 1024;  // for its place in the lists
  const bool is_full = size_of_tools() > kMostOfTools;
  const auto [found, is_new] = cards_.try_emplace(step.tool().tool_id);
  Card& card = found->second;
  if (is_new) tools_size_ += kLeast + step.tool().tool_id.size() + step.tool().tool_name.size();
  const auto hold = [&](std::size_t& size, std::size_t now) {
    tools_size_ += now - std::exchange(size, now);
  };
  if (auto* failed = std::get_if<tool_events::Failed>(&step)) {
    if (is_full) failed->error = first_bytes(failed->error, kBeginning);
    hold(card.result_size, failed->error.size());
    return;
  }
  auto* started = std::get_if<tool_events::Started>(&step);
  auto* completed = std::get_if<tool_events::Completed>(&step);
  if (!started && !completed) return;
  Json& said = started ? started->params : completed->result;
  if (is_full) shorten(said);
  hold(started ? card.input_size : card.result_size, memory_of(said));
}

void TurnStream::add_steps(const std::string& call, std::vector<ToolEventData> steps,
                           ToldWith told) {
  told.is_over = !steps.empty() && !steps.back().as<tool_events::Started>();
  for (ToolEventData& step : steps) add_step(std::move(step), told);
  if (size_of_tools() <= kMostOfTools) return;
  calls_.forget_outcome(call);
  if (tools_size_ > 2 * kMostOfTools) {
    calls_.by_id.erase(call);
  } else if (auto& input = calls_.by_id[call].raw_input) {
    shorten(*input);
  }
}

void TurnStream::add_step(ToolEventData step, const ToldWith& with) {
  if (see_tool_) see_tool_(step, with);
  const std::string call = step.tool().tool_id;
  auto* const started = std::get_if<tool_events::Started>(&step);
  if (!started) {
    tell_held(call);
    return tell_step(std::move(step));
  }
  held_.erase(call);
  const auto card = cards_.find(call);
  if (card != cards_.end() && card->second.shown) {
    const tool_events::Started& shown = *card->second.shown;
    if (shown.tool.tool_name == started->tool.tool_name && shown.params == started->params) return;
    if (Clock::now() < card->second.next_change) {
      held_.emplace(call, std::move(*started));
      return;
    }
  }
  tell_step(std::move(step));
}

void TurnStream::tell_held(const std::string& call) {
  if (auto held = held_.extract(call)) tell_step(std::move(held.mapped()));
}

Deadline TurnStream::next_change() const {
  Deadline next = kNever;
  for (const auto& [call, step] : held_) next = std::min(next, cards_.at(call).next_change);
  return next;
}

void TurnStream::tell_changes() {
  const Deadline now = Clock::now();
  std::vector<std::string> due;
  for (const auto& [call, step] : held_) {
    if (cards_.at(call).next_change <= now) due.push_back(call);
  }
  for (const std::string& call : due) tell_held(call);
}

void TurnStream::tell_step(ToolEventData step) {
  constexpr auto kOften = std::chrono::milliseconds(250);
  constexpr std::size_t kMostInThatTime = 64 * 1024;
  if (tools_size_ > 2 * kMostOfTools) return;
  fit(step);
  Card& card = cards_.at(step.tool().tool_id);
  card.shown.reset();
  if (const auto* started = step.as<tool_events::Started>()) {
    card.shown = *started;
    card.next_change = after(kOften * (1 + card.input_size / kMostInThatTime));
  }
  if (round_.empty()) begin_round();
  had_tools_ = true;
  Json told = payload({{"roundId", round_}, {"toolEvent", to_json(step)}});
  tell(events::ToolEvent{.round_id = round_, .tool_event = std::move(step)}, "agentic://tool-event",
       std::move(told));
}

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
                 of_session({{"commands", to_json(available_commands(commands->commands))}}));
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

std::string TurnStream::final_text() const { return std::string(trim(final_text_)); }

std::optional<std::string> TurnStream::last_words() const {
  if (had_tools_ || text_is_cut_) return std::nullopt;
  return final_text_;
}

void TurnStream::end(const AgenticEvent& event, std::string_view name, JsonObject members) {
  end_round();
  apply_event(turn_, event, static_cast<std::uint64_t>(unix_milliseconds()));
  end_name_ = name;
  end_payload_ = payload(std::move(members));
}

// The agent has ended its turn in good order, and with it whatever it never told the end of.
void TurnStream::end_tools() {
  std::vector<std::string> open;
  for (const auto& [call, known] : calls_.by_id) {
    if (!known.has_ended() && cards_.contains(call)) open.push_back(call);
  }
  for (const std::string& call : open) {
    take(acp::ToolCallUpdate{.id = call, .status = acp::ToolStatus::completed});
  }
}

void TurnStream::complete() {
  end_tools();
  const std::string text = final_text();
  end(events::DialogTurnCompleted(), "agentic://dialog-turn-completed",
      {{"partialRecoveryReason", nullptr}, {"finalText", text.empty() ? Json() : Json(text)}});
}

void TurnStream::cancel() {
  end(events::DialogTurnCancelled(), "agentic://dialog-turn-cancelled",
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
  events::DialogTurnFailed event{.error = error, .error_detail = detail};
  if (detail) event.error_category = detail->category;
  end(event, "agentic://dialog-turn-failed", std::move(members));
}

void TurnStream::tell_end(const std::optional<std::string>& save_error) {
  if (save_error) end_payload_.set("acpHistorySaveError", *save_error);
  publish(end_name_, std::move(end_payload_));
}

}  // namespace brask
