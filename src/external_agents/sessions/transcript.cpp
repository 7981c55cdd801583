/*
 * Builds the stored record of a dialog turn while the agent works on it. start_turn() makes a turn
 * without rounds, start_round() adds one, append_chunk() and add_step() fill it, and
 * end_last_round() and end_turn() set states and times. Text, thinking and tool items lie in
 * separate lists but share one numbering within a round, which keeps the order in which they came.
 * Callers pass `now` in, except to start_turn(), which reads the clock itself.
 */
#include "external_agents/sessions/transcript.h"

#include <algorithm>
#include <array>

#include "base/crypto/random.h"
#include "base/json/text_of.h"
#include "base/text/fill_in.h"
#include "base/time/wall_clock.h"

namespace brask {

namespace {

std::uint64_t since(std::uint64_t start, std::uint64_t now) {
  // The times are unsigned, so a clock that was set back would wrap around: start 10 and now 8
  // give 0 instead.
  return now > start ? now - start : 0;
}

std::uint64_t count_items(const ModelRoundData& round) {
  // As each new item takes this count as its order_index, it is also the next free index of the
  // round.
  return round.text_items.size() + round.thinking_items.size() + round.tool_items.size();
}

void end_round(ModelRoundData& round, std::string_view status, std::uint64_t now) {
  round.status = status;
  round.end_time = now;
  round.duration_ms = since(round.start_time, now);
}

// The item of that call, in whatever round it is; made in the last one when there is none.
ToolItemData& item_of(DialogTurnData& turn, const ToolStep& step, std::uint64_t now) {
  // Searched from the newest round back, so that a result that arrives after a new round has begun
  // still reaches its call.
  for (auto round = turn.model_rounds.rbegin(); round != turn.model_rounds.rend(); ++round) {
    const auto found = std::ranges::find(
        round->tool_items, step.id, [](const ToolItemData& item) { return item.tool_call.id; });
    if (found != round->tool_items.end()) return *found;
  }
  // Needs at least one round, which add_step() makes sure of. The reference returned is good until
  // tool_items or model_rounds changes size.
  ModelRoundData& last = turn.model_rounds.back();
  const std::uint64_t order = count_items(last);
  ToolItemData item;
  item.id = item.tool_call.id = step.id;
  item.tool_name = step.name;
  item.start_time = now;
  item.order_index = order;
  return last.tool_items.emplace_back(std::move(item));
}

template <class Chunk>
void append(std::vector<Chunk>& items, const ModelRoundData& round, const char* kind,
            std::string_view text, std::uint64_t now) {
  const std::uint64_t order = count_items(round);
  // Text is added to the last item only while that is the newest of the whole round. With text at
  // 0 and a tool at 1 the count is 2, and 0 + 1 isn't 2, so a new item starts behind the tool,
  // with an id ending in "-text-2".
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

Json ToolStep::told() const {
  constexpr std::array kKinds = {"Started", "Completed", "Failed"};
  constexpr std::array kMembers = {"params", "result", "error"};
  // The kind indexes both arrays, so their order has to follow that of the enum.
  const auto at = static_cast<std::size_t>(kind);
  Json told = {{"event_type", kKinds[at]}, {"tool_id", id}, {"tool_name", name}};
  told.set(kMembers[at], said);
  if (kind == Kind::completed) told.set("duration_ms", 0);
  return told;
}

DialogTurnData start_turn(const std::string& session_id, const std::string& turn_id,
                          std::uint64_t turn_index, const std::string& client_id,
                          const std::string& content, std::optional<Json> metadata) {
  const std::uint64_t now = now_ms();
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
      // An image without an address is named by its type instead.
      return fill_in("\n[Image: {}]\n", it.uri.value_or(it.mime_type));
    }
    std::string operator()(const acp::AudioContent& it) const {
      return fill_in("\n[Sound: {}]\n", it.mime_type);
    }
    std::string operator()(const acp::ResourceLink& it) const {
      return fill_in("[{}]({})", it.title.value_or(it.name), it.uri);
    }
    std::string operator()(const acp::EmbeddedResource& it) const {
      // The embedded text itself is used where there is some, and a note with the address
      // otherwise.
      return it.resource.text.value_or(fill_in("\n[File: {}]\n", it.resource.uri));
    }
  };
  return std::visit(Words(), content);
}

std::string prompt_text(const DialogTurnData& turn) {
  const auto& metadata = turn.user_message.metadata;
  // What was sent to the agent may differ from what the user's message shows; it counts when the
  // metadata has it as a text.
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
  // end_turn() looks for this very word to find the rounds that are still open.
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

void add_step(DialogTurnData& turn, const ToolStep& step, std::uint64_t now) {
  // Without a round there is nowhere to put the item, so the step is dropped.
  if (turn.model_rounds.empty()) return;
  ToolItemData& item = item_of(turn, step, now);
  if (step.kind == ToolStep::Kind::started) {
    // A start that is told again without parameters keeps the input that came before.
    if (!step.said.is_null()) item.tool_call.input = step.said;
    item.status = "running";
    return;
  }
  if (step.kind == ToolStep::Kind::completed) {
    // A call whose start was never told is recorded as well: item_of() has just made its item,
    // with `now` as the start.
    item.tool_result = ToolResultData{.result = step.said, .success = true, .duration_ms = 0};
    item.duration_ms = 0;
    item.status = "completed";
  } else {
    item.tool_result = ToolResultData{.result = step.said, .error = text_of(step.said)};
    item.status = "error";
  }
  item.end_time = now;
}

void end_last_round(DialogTurnData& turn, std::uint64_t now) {
  if (!turn.model_rounds.empty()) end_round(turn.model_rounds.back(), "completed", now);
}

void end_turn(DialogTurnData& turn, TurnStatus status, std::uint64_t now) {
  turn.status = status;
  const std::string_view word = to_word(status);
  for (ModelRoundData& round : turn.model_rounds) {
    // Rounds that ended earlier keep their own status and times.
    if (round.status == "streaming") end_round(round, word, now);
    // After a completed turn, tools that still run are left as they are. Otherwise they take the
    // word of the turn's status, so that none seems to go on after it.
    if (status == TurnStatus::completed) continue;
    for (ToolItemData& item : round.tool_items) {
      if (item.status != "running") continue;
      item.status = word;
      item.end_time = now;
    }
  }
  turn.end_time = now;
  turn.duration_ms = since(turn.start_time, now);
  turn.has_final_response = has_final_text(turn);
}

}  // namespace brask
