/*
 * Lays the prompts stored for a session beside those that its agent replays, and mends the stored
 * turns from that. HistoryMatch does its work in the constructor: by pieces when a replayed
 * message has several, else by order, and by text when the order fails. repair_history then walks
 * the replay once, fills up stored turns, adds new ones, and goes on counting in the match's own
 * `accounted` and `clean`. The mark of the gap is erased when nothing is in doubt and every stored
 * turn is accounted for.
 */
#include "external_agents/turns/history_repair.h"

#include <algorithm>

#include "base/log/log.h"
#include "external_agents/sessions/custom_fields.h"
#include "external_agents/sessions/history_seed.h"
#include "external_agents/sessions/transcript.h"

namespace brask {

// Keeps references to both lists, so they must outlive the match.
HistoryMatch::HistoryMatch(const std::vector<Stored>& stored, const ReplayedHistory& replayed,
                           std::optional<std::uint64_t> runtime_from)
    : places(replayed.turns().size()),
      stored_(stored),
      replayed_(replayed.turns()),
      runtime_from_(runtime_from) {
  for (std::size_t at = 0; at < replayed_.size(); ++at) {
    if (replayed_[at].message_id) by_message_[*replayed_[at].message_id] = at;
  }
  // Several pieces in one message may be several stored prompts that the agent has joined, so
  // whole texts can't be compared then.
  const auto has_pieces = [](const auto& turn) { return turn.ends.size() > 1; };
  if (std::ranges::any_of(replayed_, has_pieces)) {
    place_in_chunks();
  } else {
    place_in_order();
  }
}

// An id that the agent repeats settles the matter alone. Otherwise a replayed turn with an id of
// its own can stand only for turns before runtime_from_: with 5 there, the stored turn 4 may match
// and 5 may not.
bool HistoryMatch::may_stand_for(std::size_t stored, std::size_t replayed) const {
  const Stored& turn = stored_[stored];
  if (const auto found = by_message_.find(turn.message_id); found != by_message_.end()) {
    return found->second == replayed;
  }
  return !replayed_[replayed].message_id || !runtime_from_ || turn.turn_index < *runtime_from_;
}

// Stored turns that were folded into one message of the agent need no place of their own.
void HistoryMatch::note_folded(std::size_t first, std::size_t end) {
  accounted += end - first;
  for (std::size_t at = first; at < end; ++at) {
    // A folded turn gets no place, so nothing will complete it later; one that isn't completed
    // leaves a doubt.
    clean = clean && stored_[at].status == TurnStatus::completed;
  }
}

// Lays the stored prompts, from the first on, over the pieces of what the agent has told. With a
// walk it also notes what was placed.
HistoryMatch::Fit HistoryMatch::fit_from(Place from, Walk* walk) {
  std::size_t prompt = 0;
  std::size_t matched = 0;  // of it, in bytes
  for (std::size_t turn = from.turn; turn < replayed_.size(); ++turn) {
    const bool is_last = turn + 1 == replayed_.size();
    const std::string& said = replayed_[turn].turn.user_message.content;
    const std::vector<std::size_t>& ends = replayed_[turn].ends;
    const std::size_t first = prompt;
    bool ended = false;  // with the last piece
    for (std::size_t piece = turn == from.turn ? from.chunk : 0; piece < ends.size(); ++piece) {
      const std::size_t begin = piece == 0 ? 0 : ends[piece - 1];
      const std::string_view text = std::string_view(said).substr(begin, ends[piece] - begin);
      if (!may_stand_for(prompt, turn)) return Fit::none;
      const std::string& wanted = stored_[prompt].prompt;
      if (wanted.empty() && ends.size() > 1) return Fit::none;
      // A piece that reaches past the end of the prompt fails here, as the rest of the prompt is
      // shorter: "abcd" doesn't fit "abc".
      if (std::string_view(wanted).substr(matched, text.size()) != text) return Fit::none;
      matched += text.size();
      ended = matched == wanted.size();
      if (!ended) continue;
      ++prompt;
      matched = 0;
      if (prompt < stored_.size()) continue;
      const bool whole = piece + 1 == ends.size();
      if (walk) {
        *walk = {turn + 1, whole};
        // The prompt that ends the message gets the place and is counted by repair_history, so it
        // is left out here. If pieces remain, no prompt gets the place and all are counted as
        // folded.
        note_folded(first, whole ? prompt - 1 : prompt);
        if (whole) places[turn] = prompt - 1;
      }
      return is_last && whole ? Fit::to_the_end : Fit::inside;
    }
    // The message ended within a prompt. That is excused only for the last one without an answer,
    // where the replay may have been cut short.
    if (!ended) {
      return is_last && replayed_[turn].turn.model_rounds.empty() ? Fit::beyond : Fit::none;
    }
    if (walk) {
      *walk = {turn + 1, true};
      note_folded(first, prompt - 1);
      places[turn] = prompt - 1;
    }
  }
  return Fit::beyond;
}

// Tries every piece as the beginning and accepts a place only if it is the only one. Two places
// are a lasting doubt, unless the last message has no answer yet.
std::optional<HistoryMatch::Place> HistoryMatch::only_place(RepairOutcome& failure) {
  failure = RepairOutcome::unrepairable;
  if (stored_.empty() || replayed_.empty()) return std::nullopt;
  const bool unanswered = replayed_.back().turn.model_rounds.empty();
  const auto doubt = unanswered ? RepairOutcome::inconclusive : RepairOutcome::unrepairable;
  std::optional<Place> found;
  Fit fit = Fit::none;
  bool any_beyond = false;
  for (std::size_t turn = 0; turn < replayed_.size(); ++turn) {
    for (std::size_t chunk = 0; chunk < replayed_[turn].ends.size(); ++chunk) {
      const Fit now = fit_from({turn, chunk}, nullptr);
      any_beyond |= now == Fit::beyond;
      if (now != Fit::inside && now != Fit::to_the_end) continue;
      if (found) {
        failure = doubt;
        return std::nullopt;
      }
      found = {turn, chunk};
      fit = now;
    }
  }
  if (!found) {
    if (any_beyond) failure = RepairOutcome::inconclusive;
    return std::nullopt;
  }
  // A start that runs beyond the replay is a rival. It is outweighed only if the last turn is
  // answered and the found place reaches the end: stored "a", "b", "a" over the same three pieces
  // fits from the first, though the last "a" alone runs beyond.
  if (!any_beyond || (!unanswered && fit == Fit::to_the_end)) return found;
  failure = RepairOutcome::inconclusive;
  return std::nullopt;
}

void HistoryMatch::place_in_chunks() {
  RepairOutcome failure{};
  const auto place = only_place(failure);
  if (!place) {
    clean = false;
    otherwise = failure;
    // With ids from the agent, repair_history can still find places by them.
    is_hopeless = by_message_.empty();
    return;
  }
  // Pieces before the place are something that isn't stored.
  clean = place->turn == 0 && place->chunk == 0;
  Walk walk{.next = place->turn};
  // The second pass over the same place, now with a walk, fills in `places` and `accounted`.
  fit_from(*place, &walk);
  const auto is_whole = [](const auto& turn) { return turn.ends.size() == 1; };
  const auto rest = replayed_.begin() + static_cast<std::ptrdiff_t>(walk.next);
  // What follows can be added as new turns only if each message is one piece and the last matched
  // one was used up; otherwise the borders between prompts are unknown.
  if (walk.complete && std::all_of(rest, replayed_.end(), is_whole)) {
    new_from = walk.next;
  } else {
    clean = false;
    otherwise = RepairOutcome::unrepairable;
  }
}

void HistoryMatch::place_in_order() {
  const std::size_t count = stored_.size();
  const auto fits = [&](std::size_t stored, std::size_t replayed) {
    return stored_[stored].prompt == replayed_[replayed].turn.user_message.content &&
           may_stand_for(stored, replayed);
  };
  // With nothing stored this holds at once, and all replayed turns count as new.
  bool in_order = replayed_.size() >= count;
  for (std::size_t at = 0; in_order && at < count; ++at) in_order = fits(at, at);
  if (!in_order) return place_by_text();

  // Where the same was said several times, the agent may have forgotten the beginning.
  if (count > 0 && replayed_.size() > count) {
    const std::size_t last = replayed_.size() - 1;
    // The replay is longer than the stored list, so `start` stays above 0 and can't wrap. With
    // "go", "stop" stored and "go", "stop", "go" replayed, the last "go" may be the first stored
    // turn or a new one; so nothing is placed.
    for (std::size_t start = last; start >= replayed_.size() - count; --start) {
      const bool answered = !replayed_[last].turn.model_rounds.empty();
      if (answered && !fits(last - start, last)) continue;
      if (fit_from({start, 0}, nullptr) != Fit::beyond) continue;
      clean = false;
      return;
    }
  }
  bool recurs = false;
  // If the last stored prompt comes again, the end of the stored part is unclear: "a", "b" against
  // "a", "b", "b".
  for (std::size_t at = count; count > 0 && at < replayed_.size(); ++at) {
    recurs |= fits(count - 1, at);
  }
  if (recurs) {
    otherwise = RepairOutcome::unrepairable;
    return place_by_text();
  }
  for (std::size_t at = 0; at < count; ++at) places[at] = at;
  new_from = count;
}

// Pairs texts that occur once on either side; a repeated one is dropped, as any choice would be a
// guess. Sets no new_from, so no turns are added after this.
void HistoryMatch::place_by_text() {
  std::map<std::string_view, std::optional<std::size_t>> by_text;  // nothing for what was repeated
  for (std::size_t at = 0; at < replayed_.size(); ++at) {
    const std::string_view text = replayed_[at].turn.user_message.content;
    if (text.empty()) continue;
    const auto [found, is_new] = by_text.emplace(text, at);
    if (!is_new) found->second.reset();
  }
  std::map<std::size_t, std::optional<std::size_t>> taken;
  for (std::size_t at = 0; at < stored_.size(); ++at) {
    const auto found = by_text.find(stored_[at].prompt);
    if (found == by_text.end() || !found->second || !may_stand_for(at, *found->second)) continue;
    const auto [place, is_new] = taken.emplace(*found->second, at);
    if (!is_new) place->second.reset();
  }
  for (const auto& [replayed, stored] : taken) places[replayed] = stored;
}

namespace {

// A replay doesn't confirm how a turn ended, so the turn is kept as an error of unknown outcome,
// while its rounds count as over.
DialogTurnData restored(DialogTurnData turn, std::uint64_t index) {
  turn.turn_index = index;
  turn.status = TurnStatus::error;
  turn.finish_reason = kOutcomeUnknown;
  turn.error = "ACP history was restored without a confirmed turn outcome.";
  for (ModelRoundData& round : turn.model_rounds) round.status = "completed";
  return turn;
}

}  // namespace

RepairOutcome repair_history(SessionStore& store, SessionTurns& stored_turns,
                             const SessionScope& scope, const std::string& session_id,
                             const ReplayedHistory& replayed) {
  if (replayed.turns().empty()) return RepairOutcome::inconclusive;
  const auto metadata = store.find_metadata(session_id, scope);
  if (!metadata || !AgentFields(*metadata).has_history_gap()) return RepairOutcome::settled;
  const auto change = [&](auto edit) {
    store.change_session(session_id, scope, [&](SessionMetadata& now) {
      change_custom(now, [&](JsonObject& custom) { edit(custom, now); });
      return true;
    });
  };

  std::vector<DialogTurnData> turns = stored_turns.load_whole(session_id, scope);
  const auto pending = metadata->custom(kPendingTurn)["turnId"].text();
  // One that a crash has cut short, and that begins again, the agent has heard before.
  const bool is_at_work = !turns.empty() && turns.back().status == TurnStatus::inprogress;
  // If it stayed, it would want a place in the replay and keep the repair from settling.
  if (pending && is_at_work && turns.back().turn_id == *pending) turns.pop_back();
  const std::string& any_new = replayed.turns().front().turn.turn_id;
  std::uint64_t next_index = stored_turns.place_of(session_id, scope, any_new).index;
  std::erase_if(turns, [](const auto& it) { return it.kind != DialogTurnKind::user_dialog; });
  // Must be asked before the unheard turns are erased. If it holds, no replayed turn is added.
  const bool last_not_sent = !turns.empty() && is_unheard(turns.back());
  std::erase_if(turns, is_unheard);
  std::vector<HistoryMatch::Stored> stored;
  std::map<std::string, std::size_t> by_message;
  for (const DialogTurnData& turn : turns) {
    by_message.emplace(turn.user_message.id, stored.size());
    // Both lists must keep the same order and length, since places found in `stored` are used as
    // indexes into `turns`.
    stored.push_back({prompt_text(turn), turn.user_message.id, turn.turn_index, turn.status});
  }

  HistoryMatch match(stored, replayed, metadata->custom(kRuntimeFromTurn).natural());
  std::optional<std::size_t> last;
  for (std::size_t at = 0; at < replayed.turns().size() && !match.is_hopeless; ++at) {
    const ReplayedHistory::Turn& told = replayed.turns()[at];
    std::optional<std::size_t> place = match.places[at];
    const auto known = by_message.find(told.message_id.value_or(""));
    // A known message id outweighs the place that the match has found.
    if (known != by_message.end()) place = known->second;
    if (!place) {
      // Added only once every stored turn is accounted for, so the replay has to be walked in
      // order.
      const bool is_new = match.new_from && at >= *match.new_from && !last_not_sent &&
                          match.accounted == stored.size();
      if (is_new) stored_turns.save_external(restored(told.turn, next_index++), scope);
      match.clean = match.clean && is_new;
      continue;
    }
    // Places must rise: after 2, another 2 or a 1 is skipped and leaves a doubt.
    if (last && *place <= *last) {
      match.clean = false;
      continue;
    }
    last = place;
    ++match.accounted;
    const DialogTurnData& before = turns[*place];
    if (before.status == TurnStatus::completed) continue;
    // Merging works on a copy, so a merge that fails leaves nothing behind in the store.
    DialogTurnData whole = before;
    const bool merged = before.status != TurnStatus::inprogress &&
                        !told.turn.model_rounds.empty() &&
                        merge_rounds(whole, told.turn.model_rounds);
    if (merged) whole.has_final_response = has_final_text(whole);
    match.clean = match.clean && merged;
    if (merged && to_json(whole) != to_json(before)) stored_turns.save_external(whole, scope);
  }

  if (match.clean && match.accounted == stored.size()) {
    change([](JsonObject& custom, const SessionMetadata&) {
      custom.erase(kHistoryGap);
      custom.erase(kRepairAttempt);
    });
    return RepairOutcome::settled;
  }
  log(LogLevel::info, "acp",
      "Preserved local ACP history after partial replay: session_id=" + session_id);
  // An inconclusive repair leaves no fingerprint, as the next replay may tell more.
  if (match.otherwise == RepairOutcome::unrepairable) {
    change([](JsonObject& custom, const SessionMetadata& now) {
      custom.set(kRepairAttempt, AgentFields(now).repair_fingerprint());
    });
  }
  return match.otherwise;
}

}  // namespace brask
