#include "external_agents/sessions/transcript.h"

#include <algorithm>
#include <array>

#include "base/crypto/random.h"
#include "base/text/fill_in.h"
#include "base/time/wall_clock.h"

namespace brask {

namespace {

std::uint64_t since(std::uint64_t start, std::uint64_t now) {
  return now > start ? now - start : 0;
}

std::uint64_t count_items(const ModelRoundData& round) {
  return round.text_items.size() + round.thinking_items.size() + round.tool_items.size();
}

void end_round(ModelRoundData& round, std::string_view status, std::uint64_t now) {
  round.status = status;
  round.end_time = now;
  round.duration_ms = since(round.start_time, now);
}

void end_turn(DialogTurnData& turn, std::uint64_t now) {
  turn.end_time = now;
  turn.duration_ms = since(turn.start_time, now);
  turn.has_final_response = has_final_text(turn);
}

void settle(DialogTurnData& turn, std::uint64_t now) {
  const std::string_view status = to_word(turn.status);
  for (ModelRoundData& round : turn.model_rounds) {
    if (round.status == "streaming") end_round(round, status, now);
    if (turn.status == TurnStatus::completed) continue;
    for (ToolItemData& item : round.tool_items) {
      if (item.status != "confirming" && item.status != "running") continue;
      item.status = status;
      item.end_time = now;
    }
  }
  end_turn(turn, now);
}

// The item of that call, in whatever round it is; made in the last one when there is none.
ToolItemData& item_of(DialogTurnData& turn, const ToolEventIdentity& tool, std::uint64_t now) {
  for (auto round = turn.model_rounds.rbegin(); round != turn.model_rounds.rend(); ++round) {
    const auto found =
        std::ranges::find(round->tool_items, tool.tool_id,
                          [](const ToolItemData& item) { return item.tool_call.id; });
    if (found != round->tool_items.end()) return *found;
  }
  ModelRoundData& last = turn.model_rounds.back();
  const std::uint64_t order = count_items(last);
  ToolItemData item;
  item.id = item.tool_call.id = tool.tool_id;
  item.tool_name = tool.tool_name;
  item.start_time = now;
  item.order_index = order;
  return last.tool_items.emplace_back(std::move(item));
}

void fail_item(ToolItemData& item, const std::string& why, std::optional<std::uint64_t> duration,
               const char* status) {
  item.tool_result = ToolResultData{.result = why, .error = why, .duration_ms = duration};
  item.status = status;
}

template <class Chunk>
void append(std::vector<Chunk>& items, const ModelRoundData& round, const char* kind,
            std::string_view text, std::uint64_t now) {
  const std::uint64_t order = count_items(round);
  if (!items.empty() && items.back().order_index && *items.back().order_index + 1 == order) {
    items.back().content += text;
    return;
  }
  Chunk item;
  item.id = round.id + kind + std::to_string(order);
  item.content = text;
  item.order_index = order;
  item.timestamp = now;
  items.push_back(std::move(item));
}

}  // namespace

DialogTurnData start_turn(const std::string& session_id, const std::string& turn_id,
                          std::uint64_t turn_index, const std::string& client_id,
                          const std::string& content, std::optional<Json> metadata) {
  const auto now = static_cast<std::uint64_t>(unix_milliseconds());
  DialogTurnData turn;
  turn.turn_id = turn_id;
  turn.turn_index = turn_index;
  turn.session_id = session_id;
  turn.timestamp = turn.start_time = now;
  turn.agent_type = "acp:" + client_id;
  turn.user_message.id = new_uuid();
  turn.user_message.content = content;
  turn.user_message.timestamp = now;
  turn.user_message.metadata = std::move(metadata);
  turn.status = TurnStatus::inprogress;
  return turn;
}

std::string text_of(const acp::ContentBlock& content) {
  struct Words {
    std::string operator()(const acp::TextContent& it) const { return it.text; }
    std::string operator()(const acp::ImageContent& it) const {
      return fill_in("\n[Image: {}]\n", it.uri.value_or(it.mime_type));
    }
    std::string operator()(const acp::AudioContent& it) const {
      return fill_in("\n[Sound: {}]\n", it.mime_type);
    }
    std::string operator()(const acp::ResourceLink& it) const {
      return fill_in("[{}]({})", it.title.value_or(it.name), it.uri);
    }
    std::string operator()(const acp::EmbeddedResource& it) const {
      return it.resource.text.value_or(fill_in("\n[File: {}]\n", it.resource.uri));
    }
  };
  return std::visit(Words(), content);
}

std::string prompt_text(const DialogTurnData& turn) {
  const auto& metadata = turn.user_message.metadata;
  const auto sent = metadata ? (*metadata)["acpPromptText"].text() : std::nullopt;
  return sent ? std::string(*sent) : turn.user_message.content;
}

void start_round(DialogTurnData& turn, const std::string& round_id, std::uint64_t round_index,
                 std::uint64_t now) {
  ModelRoundData round;
  round.id = round_id;
  round.turn_id = turn.turn_id;
  round.round_index = round_index;
  round.timestamp = round.start_time = now;
  round.status = "streaming";
  turn.model_rounds.push_back(std::move(round));
}

void append_chunk(ModelRoundData& round, std::string_view text, bool thinking, std::uint64_t now) {
  if (thinking) {
    append(round.thinking_items, round, "-thinking-", text, now);
    round.thinking_items.back().is_collapsed = true;
  } else {
    append(round.text_items, round, "-text-", text, now);
  }
}

void apply_tool_event(DialogTurnData& turn, const ToolEventData& event, std::uint64_t now) {
  if (turn.model_rounds.empty()) return;
  ToolItemData& item = item_of(turn, event.tool(), now);
  const auto begin = [&](const Json& params, const char* status) {
    if (!params.is_null()) item.tool_call.input = params;
    item.status = status;
  };
  if (const auto* started = event.as<tool_events::Started>()) {
    return begin(started->params, "running");
  }
  if (const auto* asked = event.as<tool_events::ConfirmationNeeded>()) {
    return begin(asked->params, "confirming");
  }
  if (event.as<tool_events::Rejected>()) {
    item.status = "rejected";
  } else if (const auto* done = event.as<tool_events::Completed>()) {
    ToolResultData result{.result = done->result,
                          .success = true,
                          .result_for_assistant = done->result_for_assistant,
                          .duration_ms = done->duration_ms};
    item.tool_result = std::move(result);
    item.duration_ms = done->duration_ms;
    item.status = "completed";
  } else if (const auto* failed = event.as<tool_events::Failed>()) {
    fail_item(item, failed->error, failed->duration_ms, "error");
  } else if (const auto* cancelled = event.as<tool_events::Cancelled>()) {
    fail_item(item, cancelled->reason, cancelled->duration_ms, "cancelled");
  } else {
    return;
  }
  item.end_time = now;
}

void apply_event(DialogTurnData& turn, const AgenticEvent& event, std::uint64_t now) {
  ModelRoundData* last = turn.model_rounds.empty() ? nullptr : &turn.model_rounds.back();
  if (event.as<events::DialogTurnCompleted>()) {
    turn.status = TurnStatus::completed;
  } else if (event.as<events::DialogTurnCancelled>()) {
    turn.status = TurnStatus::cancelled;
  } else if (const auto* failed = event.as<events::DialogTurnFailed>()) {
    turn.status = TurnStatus::error;
    turn.error = failed->error;
    turn.error_detail.reset();
    if (failed->error_detail) {
      turn.error_detail = to_json(*failed->error_detail);
      if (failed->error_detail->recovery_constraint == kStopUnconfirmed) {
        turn.finish_reason = kOutcomeUnknown;
      }
    }
  } else if (const auto* round = event.as<events::ModelRoundStarted>()) {
    start_round(turn, round->round_id, round->round_index, now);
  } else if (event.as<events::ModelRoundCompleted>()) {
    if (last) end_round(*last, "completed", now);
  } else if (const auto* text = event.as<events::TextChunk>()) {
    if (last) append_chunk(*last, text->text, false, now);
  } else if (const auto* thought = event.as<events::ThinkingChunk>()) {
    if (last) append_chunk(*last, thought->content, true, now);
  } else if (const auto* tool = event.as<events::ToolEvent>()) {
    apply_tool_event(turn, tool->tool_event, now);
  }
  if (turn.status != TurnStatus::inprogress) settle(turn, now);
}

}  // namespace brask
