/*
 * Rebuilds what users see of context compactions from the history that the engine keeps.
 * EngineStory::read takes the history apart into the turns and cuts of the active branch and into
 * what was left on other branches; show then applies that to the stored turns. It first removes
 * what belongs to left branches, then puts in cards for the cuts, making a turn where none is
 * stored, and last offers the counts of the latest model request. Cards are matched by id, so
 * showing the same story again replaces them and doesn't add more.
 */
#include "sessions/store/compaction_cards.h"

#include <algorithm>
#include <ranges>

#include "agent/history/session_tree.h"
#include "base/files/json_file.h"
#include "base/files/read_file.h"
#include "base/log/attempt.h"
#include "base/or_say.h"
#include "base/text/contains_any.h"
#include "base/text/trim.h"

namespace brask {

namespace fs = std::filesystem;

namespace {

constexpr const char* kCardName = "ContextCompression";
// card_of adds this to a card's id to name its round, and remove_cards takes it off again: c7 and
// c7_round.
constexpr std::string_view kRound = "_round";

// Stays at the largest value instead of wrapping to a small one. The check subtracts because a + b
// could itself overflow: with 5 as b, an a up to the maximum less 5 is still added.
std::uint64_t capped_sum(std::uint64_t a, std::uint64_t b) {
  return a > ~std::uint64_t{0} - b ? ~std::uint64_t{0} : a + b;
}

// What is said of the context: the latest counts.
void offer_context_usage(SessionMetadata& session, Json usage) {
  // Counts without a timestamp are as old as 0. On equal times the new ones win, so 100 replaces
  // 100 but 99 doesn't.
  const auto time_of = [](const Json& usage) { return usage["timestamp"].natural().value_or(0); };
  auto& current = session.current_context_usage;
  if (current && time_of(usage) < time_of(*current)) return;
  current = std::move(usage);
}

// The card, in a round of its own.
ModelRoundData card_of(const EngineStory::Compaction& compaction, const std::string& turn_id,
                       bool manual, std::uint64_t number) {
  const CompactionCut& cut = compaction.cut;
  const auto& receipt = cut.receipt;
  const std::uint64_t took = receipt ? receipt->duration_ms : 0;
  // Capped so that the unsigned time can't wrap: a cut at 5000 that took 1200 starts at 3800, one
  // that took 9000 starts at 0.
  const std::uint64_t start = compaction.at - std::min(took, compaction.at);
  const std::string id = receipt ? receipt->id : compaction.entry_id;
  const auto told = [&](auto CompactionReceipt::*member) {
    return receipt ? Json((*receipt).*member) : Json();
  };
  ToolItemData card{.id = id,
                    .tool_name = kCardName,
                    .start_time = start,
                    .end_time = compaction.at,
                    .status = "completed"};
  card.tool_call = {.input = {{"trigger", receipt  ? receipt->trigger
                                          : manual ? "manual"
                                                   : "auto"},
                              {"tokens_before", cut.tokens_before},
                              {"context_window", told(&CompactionReceipt::context_window)}},
                    .id = id};
  card.tool_result =
      ToolResultData{.result = {{"applied", true},
                                {"compression_count", number},
                                {"tokens_before", cut.tokens_before},
                                {"tokens_after", told(&CompactionReceipt::tokens_after)},
                                {"summary_content", cut.summary},
                                {"has_summary", true},
                                {"summary_source", told(&CompactionReceipt::summary_source)}},
                     .success = true};
  ModelRoundData round{.id = id + std::string(kRound),
                       .turn_id = turn_id,
                       .timestamp = start,
                       .start_time = start,
                       .end_time = compaction.at,
                       .status = "completed"};
  round.tool_items.push_back(std::move(card));
  return round;
}

// In the place of the card that tells of the same compaction, if there is one.
void put_card(DialogTurnData& turn, ModelRoundData round, bool legacy) {
  const ToolItemData& card = round.tool_items.front();
  for (ModelRoundData& known : turn.model_rounds) {
    for (ToolItemData& item : known.tool_items) {
      // A cut without a receipt goes by its entry's id, which the stored card may not share, so an
      // equal tokens_before also counts as a match.
      const bool same_count = legacy && is_compaction_card(item) &&
                              std::as_const(item.tool_call.input)["tokens_before"] ==
                                  std::as_const(card.tool_call.input)["tokens_before"];
      if (item.id != card.id && !same_count) continue;
      item = card;
      return;
    }
  }
  // Relies on rounds being sorted by start_time and keeps them so. Between equals the new one goes
  // first: 20 put into 10, 20, 30 lands before the old 20.
  const auto place = std::ranges::lower_bound(turn.model_rounds, round.start_time, {},
                                              &ModelRoundData::start_time);
  turn.model_rounds.insert(place, std::move(round));
}

void remove_cards(DialogTurnData& turn, const std::set<std::string>& ids) {
  std::erase_if(turn.model_rounds, [&](ModelRoundData& round) {
    const auto removed = std::erase_if(round.tool_items, [&](const ToolItemData& item) {
      return is_compaction_card(item) && ids.contains(item.id);
    });
    // A round goes once its last card is taken and nothing else is in it; one that was empty
    // before stays. A round named after a removed card goes whatever it still holds.
    const bool had_nothing_else = removed > 0 && round.tool_items.empty() &&
                                  round.text_items.empty() && round.thinking_items.empty();
    return had_nothing_else || (round.id.ends_with(kRound) &&
                                ids.contains(round.id.substr(0, round.id.size() - kRound.size())));
  });
}

std::optional<ModelUsageSnapshot> last_usage_of(const EngineSession& session) {
  std::optional<ModelUsageSnapshot> last;
  attempt<Failure>("sessions", "", [&] {
    last = read_json_file<SessionMeta>(SessionMeta::path(session))
               .value_or(SessionMeta())
               .last_model_usage;
  });
  return last;
}

}  // namespace

bool is_compaction_card(const ToolItemData& item) { return item.tool_name == kCardName; }

// Makes the cards of turn those of from and leaves its other items alone. If turn has a and b
// while from has b and c, a is removed, b is replaced where it stands and c is put in by its start
// time.
void take_over_cards(DialogTurnData& turn, const DialogTurnData& from) {
  const auto for_each_card = [](const DialogTurnData& turn, const auto& action) {
    for (const ModelRoundData& round : turn.model_rounds) {
      for (const ToolItemData& item : round.tool_items) {
        if (is_compaction_card(item)) action(round, item);
      }
    }
  };
  std::set<std::string> gone;
  for_each_card(turn, [&](const auto&, const auto& card) { gone.insert(card.id); });
  for_each_card(from, [&](const auto&, const auto& card) { gone.erase(card.id); });
  if (!gone.empty()) remove_cards(turn, gone);
  for_each_card(from, [&](const ModelRoundData& round, const ToolItemData& card) {
    ModelRoundData alone = round;
    alone.tool_items = {card};
    put_card(turn, std::move(alone), false);
  });
}

namespace {

// From the end, since one line tells it. A damaged one costs what stood in it.
std::string last_turn_in(std::string_view history) {
  for (std::size_t end = history.size(); end > 0;) {
    // end - 2 steps over the newline that closes this line. In "a\nbc\n" the end 5 gives begin 2;
    // then the end 2 finds no earlier newline, and npos + 1 wraps to 0.
    const std::size_t begin = end < 2 ? 0 : history.rfind('\n', end - 2) + 1;
    const std::string_view line = history.substr(begin, end - begin);
    end = begin;
    try {
      const SessionEntry entry = parse_entry(trim(line));
      if (entry.turn_id && entry.kind.as<WireItem>()) return *entry.turn_id;
    } catch (const JsonError&) {
    }
  }
  return "";
}

// The turns of other branches than the active one, unless one that goes on there has only told the
// model anew what was said before.
std::set<std::string> turns_left(const SessionTree& tree) {
  // Filled backwards, so an entry gets the turn of the nearest later entry that has one, and the
  // leaf gets an empty string. Entries of t1, t1, t2 get t1, t2 and nothing.
  std::map<const SessionEntry*, std::string> next;  // the turn that follows on the active branch
  std::set<std::string_view> known;
  std::string following;
  for (const SessionEntry* entry : tree.active_branch() | std::views::reverse) {
    next.emplace(entry, following);
    if (!entry->turn_id) continue;
    following = *entry->turn_id;
    known.insert(*entry->turn_id);
  }
  std::map<const SessionEntry*, const SessionEntry*> begins;  // of the branch of each entry
  std::map<const SessionEntry*, std::set<std::string>> left;  // by their beginnings
  // Needs parents to come before their children, as a child takes over the beginning its parent
  // was given. An entry whose parent is on the active branch begins a branch itself; one without a
  // known parent is skipped.
  for (const auto& entry : tree.entries()) {
    const SessionEntry* const parent = entry->parent_id ? tree.find(*entry->parent_id) : nullptr;
    if (!parent || next.contains(entry.get())) continue;
    const SessionEntry* const begin = next.contains(parent) ? entry.get() : begins[parent];
    begins.emplace(entry.get(), begin);
    if (begin && entry->turn_id) left[begin].insert(*entry->turn_id);
  }
  std::set<std::string> gone;
  for (const auto& [begin, turns] : left) {
    // If the active branch goes on with t2 from the fork, a left branch that has t2 as well is a
    // retelling and nothing of it is hidden, not even a t3. Without t2, its t3 is hidden unless
    // the active branch has t3 elsewhere.
    if (turns.contains(next[tree.find(*begin->parent_id)])) continue;
    for (const std::string& turn : turns) {
      if (!known.contains(turn)) gone.insert(turn);
    }
  }
  return gone;
}

}  // namespace

EngineStory EngineStory::read(const EngineSession& session) {
  const fs::path path = session.history();
  const auto text = read_file(path);
  if (!text) return {};
  EngineStory story;
  story.last_usage = last_usage_of(session);
  // Most histories are one long branch that was never made smaller. To look for the words is
  // much faster than to take it apart.
  if (!contains_any(*text, {"\"compaction\"", "\"leaf_pointer\""})) {
    const auto& usage = story.last_usage;
    if (usage && !contains_any(*text, {usage->leaf_id})) story.last_usage.reset();
    story.last_turn = last_turn_in(*text);
    // The rest stays empty, which show takes as no cuts to show and no branches to hide.
    return story;
  }

  const SessionTree tree =
      or_say("Failed to restore kernel history", [&] { return SessionTree::open(path, {}); });
  std::set<const SessionEntry*> active;
  bool knows_leaf = false;
  for (const SessionEntry* entry : tree.active_branch()) {
    active.insert(entry);
    knows_leaf |= story.last_usage && entry->id == story.last_usage->leaf_id;
    if (!entry->turn_id) continue;
    // The size is taken before the insertion, so turns are numbered from 0 by first appearance,
    // and a known one keeps its number.
    story.turns.try_emplace(*entry->turn_id, story.turns.size());
    if (const auto* cut = entry->kind.as<CompactionCut>()) {
      story.compactions.push_back({entry->id, *entry->turn_id, entry->timestamp_ms, *cut});
    }
    const auto* item = entry->kind.as<WireItem>();
    if (item || entry->kind.as<CompactionCut>()) story.last_turn = *entry->turn_id;
    if (item && item->display_hint && item->display_hint->role == "user") {
      story.said.try_emplace(*entry->turn_id, item->display_hint->preview.value_or(""));
    }
  }
  // Counts taken at a leaf off the active branch say nothing about the context that goes on.
  if (!knows_leaf) story.last_usage.reset();
  story.left_turns = turns_left(tree);
  for (const auto& entry : tree.entries()) {
    if (active.contains(entry.get())) continue;
    story.has_left_branches = true;
    const auto* cut = entry->kind.as<CompactionCut>();
    if (!cut || !cut->receipt) continue;
    story.left_cards.insert(cut->receipt->id);
    if (cut->receipt->trigger == "manual" && entry->turn_id &&
        !story.turns.contains(*entry->turn_id)) {
      story.left_manual_turns.insert(*entry->turn_id);
    }
  }
  return story;
}

void EngineStory::hide_left(std::vector<ViewTurn>& turns) const {
  std::erase_if(turns, [&](const ViewTurn& it) { return left_turns.contains(it.turn.turn_id); });
}

// The parameter turns holds the stored turns and hides the member of that name, the numbers given
// by read, which is why the latter needs this->.
void EngineStory::show(SessionMetadata& session, std::vector<ViewTurn>& turns,
                       std::optional<std::uint64_t> end) const {
  hide_left(turns);
  if (has_left_branches) {
    std::erase_if(turns, [&](const ViewTurn& it) {
      return it.turn.kind == DialogTurnKind::manual_compaction &&
             left_manual_turns.contains(it.turn.turn_id);
    });
    if (!left_cards.empty()) {
      for (ViewTurn& it : turns) remove_cards(it.turn, left_cards);
    }
    const Json usage = session.current_context_usage.value_or(Json());
    const auto of_turn = usage["turnId"].text();
    // Counts that name no turn are kept. Those of a turn off the active branch go, or a late
    // timestamp would let them win over the offers below.
    if (of_turn && !this->turns.contains(std::string(*of_turn))) {
      session.current_context_usage.reset();
    }
  }

  const auto find = [&](const std::string& id) {
    return std::ranges::find_if(turns, [&](const ViewTurn& it) { return it.turn.turn_id == id; });
  };
  std::uint64_t number = 0;
  for (const Compaction& compaction : compactions) {
    const auto& receipt = compaction.cut.receipt;
    const std::string& id = compaction.turn_id;
    auto found = find(id);
    const auto spoken = said.find(id);
    // The index of the stored turn comes first, then the receipt's, then the place on the branch.
    // at() finds the id because read numbers a turn before it keeps its cut.
    const std::uint64_t index = found != turns.end() ? found->turn.turn_index
                                : receipt            ? receipt->turn_index
                                                     : this->turns.at(id);
    // end is exclusive, and a skipped cut doesn't raise number.
    if (end && index >= *end) continue;
    // Without a receipt this is judged by the turn: one in which no user spoke, or that is stored
    // as manual, counts as manual.
    const bool manual =
        receipt ? receipt->trigger == "manual"
                : spoken == said.end() || (found != turns.end() &&
                                           found->turn.kind == DialogTurnKind::manual_compaction);
    ModelRoundData round = card_of(compaction, id, manual, ++number);
    if (found == turns.end()) {
      DialogTurnData made{.turn_id = id,
                          .turn_index = index,
                          .session_id = session.session_id,
                          .timestamp = round.start_time,
                          .start_time = round.start_time,
                          .end_time = round.end_time};
      made.user_message.id = id + "_input";
      made.user_message.timestamp = round.start_time;
      made.user_message.content = manual ? "/compact" : spoken != said.end() ? spoken->second : "";
      turns.push_back({std::move(made), {}, {}});
      // push_back may have moved the turns, so the old iterator is no longer valid.
      found = std::prev(turns.end());
    }
    DialogTurnData& turn = found->turn;
    if (manual) {
      turn.kind = DialogTurnKind::manual_compaction;
      turn.status = TurnStatus::completed;
      turn.end_time = round.end_time;
      turn.finish_reason = "complete";
    }
    put_card(turn, std::move(round), !receipt);
    if (receipt) {
      offer_context_usage(session, {{"turnId", id},
                                    {"source", "context_compression"},
                                    {"inputTokens", receipt->tokens_after},
                                    {"totalTokens", receipt->tokens_after},
                                    {"maxContextTokens", receipt->context_window},
                                    {"timestamp", compaction.at}});
    }
  }
  // A turn that isn't among those shown offers nothing. Otherwise the newer timestamp decides
  // between this and the counts already there.
  if (last_usage && find(last_usage->turn_id) != turns.end()) {
    offer_context_usage(
        session, {{"turnId", last_usage->turn_id},
                  {"source", "model_request"},
                  {"inputTokens", last_usage->input_tokens},
                  {"estimated", last_usage->estimated},
                  {"outputTokens", last_usage->output_tokens},
                  {"totalTokens", capped_sum(last_usage->input_tokens, last_usage->output_tokens)},
                  {"maxContextTokens", last_usage->context_window},
                  {"timestamp", last_usage->timestamp_ms}});
  }
  // Made turns were appended at the end, so this has to come after the loop.
  arrange_turns(turns, std::nullopt);
}

}  // namespace brask
