/*
 * Brings the stored turns of a chat together with those the engine tells of. merge_turns drops
 * doubles, appends finished turns that the engine has behind the last common one, and then settles
 * the stored turns that was_left picks out; that comes last, as an appended turn changes which one
 * counts as the last. are_merged asks about doubles and left turns with the same helpers, but
 * without the engine's turns.
 */
#include "sessions/store/merge_turns.h"

#include <algorithm>
#include <ranges>
#include <set>
#include <string_view>

#include "sessions/store/turn_repair.h"

namespace brask {

namespace {

// Earlier versions have stored a turn at two places now and then, and the window has saved the
// later one.
std::vector<std::size_t> doubles_in(const std::vector<ViewTurn>& turns) {
  // Walks from the back, so the last place of an id is kept and earlier ones come out in
  // descending order: three times "a" gives 1, 0. merge_turns can therefore erase them one by one
  // without shifting those still to come.
  std::set<std::string_view> seen;
  std::vector<std::size_t> doubles;
  for (std::size_t at = turns.size(); at-- > 0;) {
    const std::string& id = turns[at].turn.turn_id;
    if (!id.empty() && !seen.insert(id).second) doubles.push_back(at);
  }
  return doubles;
}

// Whether nobody will go on with it.
bool was_left(const ViewTurn& view, const OpenTurns& open, bool is_last) {
  const DialogTurnData& turn = view.turn;
  const auto known = open.find(turn.turn_id);
  if (!is_running(turn) || turn.recovery || known == open.end()) return false;
  using enum OpenTurn::Worker;
  switch (known->second.worker) {
    case alive:
      return false;
    case gone:
      return true;
    case ours:  // The engine may know its end, where that couldn't be stored.
      return !is_last || view.is_draft;
    case unknown:
      return !is_last;
  }
  return false;
}

}  // namespace

bool is_running(const DialogTurnData& turn) { return turn.status == TurnStatus::inprogress; }

const ViewTurn* find_turn(const std::vector<ViewTurn>& turns, const std::string& turn_id) {
  const auto found = std::find_if(turns.rbegin(), turns.rend(), [&](const ViewTurn& it) {
    return engine_turn_id(it.turn) == turn_id;
  });
  return found == turns.rend() ? nullptr : &*found;
}

bool are_merged(const std::vector<ViewTurn>& stored, const OpenTurns& open) {
  return doubles_in(stored).empty() && std::ranges::none_of(stored, [&](const ViewTurn& it) {
           return was_left(it, open, &it == &stored.back());
         });
}

MergedTurns merge_turns(std::vector<ViewTurn> stored, const OpenTurns& open,
                        std::vector<EngineTurn> told, std::optional<std::uint64_t> next) {
  MergedTurns merged{.turns = std::move(stored)};
  auto& turns = merged.turns;
  for (const std::size_t at : doubles_in(turns)) {
    merged.doubles.push_back(std::move(turns[at].file));
    turns.erase(turns.begin() + static_cast<std::ptrdiff_t>(at));
  }

  // base() stands one behind the last told turn that is stored, so gaps before it aren't filled:
  // stored "a c" and told "a b c" add nothing. Without a match it is the beginning.
  auto unknown = std::find_if(told.rbegin(), told.rend(), [&](const EngineTurn& it) {
                   return find_turn(turns, it.turn_id) != nullptr;
                 }).base();
  // Stops at the first turn still running, even if finished ones follow. With `next` at 7, "b c
  // d..." adds b as 7 and c as 8.
  for (; next && unknown != told.end() && !is_running(*unknown); ++unknown) {
    DialogTurnData& turn = *unknown;
    turn.turn_index = (*next)++;
    merged.added.push_back(std::move(turn));
  }

  for (std::size_t at = 0; at < turns.size(); ++at) {
    ViewTurn& view = turns[at];
    const bool is_last = at + 1 == turns.size() && merged.added.empty();
    if (!was_left(view, open, is_last)) continue;
    if (is_external_turn(view.turn)) {
      interrupt_external_turn(view.turn);
    } else {
      const OpenTurn& known = open.at(view.turn.turn_id);
      auto same = told | std::views::filter(
                             [&](const EngineTurn& it) { return it.turn_id == view.turn.turn_id; });
      auto receipt = known.receipt;
      for (const EngineTurn& it : same) {
        if (it.receipt) receipt = it.receipt;
      }
      const bool may_begin = known.worker == OpenTurn::Worker::ours && is_last;
      // Here the last turn is a draft of this process. Without a receipt it stays in progress and
      // out of `ended`.
      if (may_begin && !receipt) continue;
      for (const EngineTurn& it : same) take_over(view.turn, it);
      settle_interrupted_turn(view.turn, receipt);
    }
    view.persistence_writer.reset();
    merged.ended.push_back(at);
  }
  return merged;
}

}  // namespace brask
