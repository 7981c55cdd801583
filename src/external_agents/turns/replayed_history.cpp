/*
 * Builds turns from the updates with which an agent repeats a conversation, and completes stored
 * turns with such a reply. The constructor takes the updates in order: a chunk of the user opens a
 * turn or goes on with the last one, and what else comes is added to the last turn. calls_ and
 * had_tools_ say how far its reply has come, and start afresh with each new turn. merge_rounds()
 * needs none of that state; it compares rounds by their place.
 */
#include "external_agents/turns/replayed_history.h"

#include <algorithm>

#include "base/crypto/random.h"
#include "external_agents/client/words_before.h"
#include "external_agents/sessions/transcript.h"

namespace brask {

namespace {

// What we have of a text has to be the beginning of what the agent has.
template <class Item>
bool merge_items(std::vector<Item>& items, const std::vector<Item>& replayed) {
  // Stored ["be"] and replayed ["better", "more"] give ["better", "more"]. Stored ["bx"] is
  // another reply, and so is a longer list than the agent's.
  if (items.size() > replayed.size()) return false;
  for (std::size_t at = 0; at < items.size(); ++at) {
    const Item& whole = replayed[at];
    // An index that is missing on either side fits any place.
    const bool same_place =
        !items[at].order_index || !whole.order_index || items[at].order_index == whole.order_index;
    if (!same_place || !whole.content.starts_with(items[at].content)) return false;
    items[at].content = whole.content;
  }
  // The size is still that of the stored items here, so only what lies beyond them is added.
  items.insert(items.end(), replayed.begin() + static_cast<std::ptrdiff_t>(items.size()),
               replayed.end());
  return true;
}

auto find_call(auto& items, const ToolItemData& item) {
  return std::ranges::find(items, item.tool_call.id,
                           [](const ToolItemData& it) { return it.tool_call.id; });
}

bool merge_tools(std::vector<ToolItemData>& items, const std::vector<ToolItemData>& replayed) {
  for (ToolItemData& item : items) {
    // Calls are matched by id, not by place as texts are. One that the agent doesn't know means
    // another reply.
    const auto whole = find_call(replayed, item);
    if (whole == replayed.end()) return false;
    // A stored result stays even if the agent tells another. Only a missing one is filled in,
    // together with the status that belongs to it.
    if (item.tool_result || !whole->tool_result) continue;
    item.tool_result = whole->tool_result;
    item.status = whole->status;
  }
  for (const ToolItemData& item : replayed) {
    if (find_call(items, item) == items.end()) items.push_back(item);
  }
  return true;
}

}  // namespace

ReplayedHistory::ReplayedHistory(const std::string& session_id, const std::string& client_id,
                                 bool is_antigravity, const ReplayedUpdates& updates)
    : session_id_(session_id), client_id_(client_id), is_antigravity_(is_antigravity) {
  for (const Json& params : updates) {
    const auto update = acp::read_session_update(params);
    if (!update) continue;
    if (const auto* chunk = update->update.as<acp::UserChunk>()) {
      add_user_chunk(*chunk);
    } else if (!turns_.empty()) {
      // A reply before the first message of the user has no turn to go to, and is left out.
      add_reply(update->update);
    }
  }
}

void ReplayedHistory::add_user_chunk(const acp::UserChunk& chunk) {
  const auto* content = chunk.content.as<acp::TextContent>();
  const std::string text(content ? without_words_before(content->text) : "");
  if (text.empty() && content && !content->text.empty()) return;  // the user has said nothing of it
  Turn* last = turns_.empty() ? nullptr : &turns_.back();
  // Chunks with an id belong together when it's the same one. Without ids they do until a reply
  // has begun: "A", "B", answer, "C" gives one message of two pieces, and a second turn for "C".
  const bool goes_on = last && last->message_id == chunk.message_id &&
                       (chunk.message_id || last->turn.model_rounds.empty());
  if (!goes_on) {
    Turn next{.turn = start_turn(session_id_, new_uuid(), turns_.size(), client_id_, text, {}),
              .message_id = chunk.message_id,
              .ends = {text.size()}};
    if (chunk.message_id) next.turn.user_message.id = *chunk.message_id;
    turns_.push_back(std::move(next));
    calls_ = {.antigravity_names = is_antigravity_};
    had_tools_ = false;
    return;
  }
  if (!content) return;
  std::string& said = last->turn.user_message.content;
  said += text;
  // With an id the chunks are parts of one piece, so its end moves: "ab" and "cd" leave {4}.
  // Without one each chunk may be a prompt of its own, and both ends stay, {2, 4}.
  if (chunk.message_id) last->ends.pop_back();
  last->ends.push_back(said.size());
}

void ReplayedHistory::add_reply(const acp::Update& update) {
  DialogTurnData& turn = turns_.back().turn;
  // The whole reply gets the time at which its turn was built here.
  const std::uint64_t then = turn.timestamp;
  const auto begin_round = [&] {
    start_round(turn, "round_" + new_uuid(), turn.model_rounds.size(), then);
    had_tools_ = false;
  };
  const auto add_text = [&](const acp::ContentBlock& content, bool thinking) {
    // Text or a thought after a tool opens a new round, while a tool joins the round that is
    // there: text, tool, tool, text makes two rounds.
    if (turn.model_rounds.empty() || had_tools_) begin_round();
    append_chunk(turn.model_rounds.back(), text_of(content), thinking, then);
  };
  const auto add_steps = [&](const std::vector<ToolStep>& steps) {
    for (const ToolStep& step : steps) {
      if (turn.model_rounds.empty()) begin_round();
      had_tools_ = true;
      add_step(turn, step, then);
    }
  };
  if (const auto* message = update.as<acp::MessageChunk>()) add_text(message->content, false);
  if (const auto* thought = update.as<acp::ThoughtChunk>()) add_text(thought->content, true);
  if (const auto* call = update.as<acp::ToolCall>()) add_steps(tool_steps(*call, calls_));
  if (const auto* change = update.as<acp::ToolCallUpdate>()) add_steps(tool_steps(*change, calls_));
}

bool merge_rounds(DialogTurnData& turn, const std::vector<ModelRoundData>& replayed) {
  // The agent has to know at least as many rounds as are stored; those it has beyond them are
  // added below.
  if (replayed.size() < turn.model_rounds.size()) return false;
  for (std::size_t at = 0; at < replayed.size(); ++at) {
    if (at == turn.model_rounds.size()) {
      ModelRoundData& added = turn.model_rounds.emplace_back(replayed[at]);
      // The copy still names the turn of the replay, which has an id of its own.
      added.turn_id = turn.turn_id;
      added.status = "completed";
      continue;
    }
    ModelRoundData& round = turn.model_rounds[at];
    if (!merge_items(round.text_items, replayed[at].text_items) ||
        !merge_items(round.thinking_items, replayed[at].thinking_items) ||
        !merge_tools(round.tool_items, replayed[at].tool_items)) {
      return false;
    }
  }
  return true;
}

}  // namespace brask
