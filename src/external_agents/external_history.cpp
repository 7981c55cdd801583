/*
 * Records the turns of external agents so that a crash at any step leaves a trace to go on from. A
 * turn begins either among the stored turns, marked as yet to send, or as a pending entry in the
 * session's record when its place isn't known. Placing moves a pending turn into the history,
 * ending stores its outcome, and settling deals with what an earlier process left pending. Steps
 * are ordered so that a turn is saved before its pending entry is erased.
 */
#include "external_agents/external_history.h"

#include <utility>

#include "agent/turn/late_words.h"
#include "base/log/log.h"
#include "base/text/fill_in.h"
#include "base/text/trim.h"
#include "base/time/wall_clock.h"
#include "external_agents/sessions/custom_fields.h"
#include "external_agents/sessions/history_seed.h"
#include "external_agents/sessions/transcript.h"
#include "external_agents/turns/history_repair.h"

namespace brask {

namespace {

// What the user has said last, and the agent hasn't heard. That is behind everything that it has.
std::optional<std::string> unheard_before(std::string_view next, SessionTurns& turns,
                                          const std::string& session_id,
                                          const SessionScope& scope) {
  // Loads 1 turn, then 9, then 73, for as long as the list comes back full and its front turn is
  // unheard too. A short list ends the search, as there is nothing more to load; an empty one is
  // short as well, so front() isn't called on it.
  std::vector<DialogTurnData> latest;
  std::uint64_t count = 0;
  do {
    count = 8 * count + 1;
    latest = turns.load(session_id, scope, count);
  } while (latest.size() == count && is_unheard(latest.front()));
  return unheard_words(latest, next);
}

// As our own engine says it.
std::string waited_in_vain(const std::optional<SessionLastTurn>& last, std::uint64_t written_at) {
  // A message needs a time of writing to have waited. If it was written at 1000 and the last turn
  // ended at 5000, the agent is told; if that turn ended at 900, the message came afterwards and
  // there is nothing to tell.
  if (written_at == 0 || !last || last->status == TurnStatus::completed) return "";
  // A turn without an end time counts as ending now.
  const std::uint64_t ended_at = last->end_time.value_or(now_ms());
  if (ended_at <= written_at) return "";
  const bool has_failed = last->status == TurnStatus::error;
  return told_late(has_failed ? "has failed" : "was stopped", ended_at, written_at);
}

void forget_pending(const ExternalParts& parts, const std::string& session_id,
                    const SessionScope& scope) {
  change_custom(parts.store, session_id, scope,
                [](JsonObject& custom) { custom.erase(kPendingTurn); });
}

// The daemon may end before the agent hears of it.
void save_unsent(const ExternalParts& parts, const SessionScope& scope, DialogTurnData turn) {
  // The mark is set on a copy. The caller's turn stays without it, so that end_turn() can later
  // store the same turn unmarked.
  turn.others.set(kYetToSend, true);
  parts.turns.save_external(std::move(turn), scope);
}

}  // namespace

bool is_pending(const ExternalParts& parts, const SessionScope& scope,
                const std::string& session_id, const std::string& turn_id) {
  const auto metadata = parts.store.find_metadata(session_id, scope);
  // Without a pending turn there is no id to read, and a missing id equals no turn_id.
  return metadata && metadata->custom(kPendingTurn)["turnId"].text() == turn_id;
}

std::optional<BegunTurn> begin_turn(const ExternalParts& parts, const AgentSession& agent,
                                    const SessionScope& scope, const AgentPrompt& prompt,
                                    bool runs) {
  const std::string& session = agent.id;
  // Tells both whether this id is stored already and which index the turn has or would get.
  const auto where = parts.turns.place_of(session, scope, prompt.turn_id);
  const auto metadata = parts.store.find_metadata(session, scope);
  if (!metadata) {
    throw AgentFailure(AgentFault::not_found, "ACP session record not found: " + session);
  }
  const AgentFields fields(*metadata);
  const auto from = metadata->custom(kRuntimeFromTurn).natural();
  // An id stands for one message. Sending the same again is harmless, but other words under a used
  // id are an error, not a new turn.
  const auto expect_same = [&](std::string_view said) {
    if (said == prompt.shown) return;
    throw AgentFailure(AgentFault::validation, "ACP turn id was already used with different input");
  };
  if (where.stored) {
    const auto window = parts.turns.load_window(session, scope, TurnsAround{where.index});
    if (window && !window->turns.empty()) expect_same(window->turns[0].user_message.content);
    // Its daemon has died, or our own engine has left it unfinished before the session had this
    // agent. Whoever asks for it again wants it done.
    const bool was_cut_short =
        where.stored->status == TurnStatus::inprogress || where.stored->finish_reason == kCutShort;
    // A turn that has ended, or is at work right now, isn't begun twice. One that was cut short
    // falls through and begins again at its old index.
    if (!was_cut_short || runs) return std::nullopt;
  } else if (runs) {  // that very turn, which waits for its place
    const Json& pending = metadata->custom(kPendingTurn);
    // If the pending entry has no readable text, the prompt is compared with itself and passes.
    expect_same(pending["userMessage"]["content"].text().value_or(prompt.shown));
    return std::nullopt;
  } else if (metadata->last_turn && metadata->last_turn->status == TurnStatus::inprogress) {
    throw AgentBusy();  // in another process, or it would be settled by now
  }

  std::optional<Json> told = prompt.metadata;
  // The history shows what the user sees. What the agent really gets is kept beside it when the
  // two differ.
  if (prompt.text != prompt.shown) {
    // set() needs an object, so metadata of another kind is replaced by an empty one.
    if (!told || !told->object()) told = JsonObject();
    told->set("acpPromptText", prompt.text);
  }
  const std::string notice = waited_in_vain(metadata->last_turn, prompt.written_at);
  if (!notice.empty()) {
    if (!told || !told->object()) told = JsonObject();
    told->set(kLateNotice, notice);
  }
  // A turn has to wait for its place only if the history has a gap and the session is bound to one
  // of the agent's own. With no such binding there is nothing to fill the gap from, and the turn
  // is placed at once.
  BegunTurn begun{.turn = start_turn(session, prompt.turn_id, where.index, agent.client_id,
                                     prompt.shown, std::move(told)),
                  .has_place = !fields.has_history_gap() || !fields.binding().session_id,
                  .is_first = !fields.has_history(),
                  .previous = metadata->last_turn ? metadata->last_turn->turn_id : "",
                  .notice = notice};
  // After a completed turn nothing can be unheard, which spares the loading of older turns.
  if (metadata->last_turn && metadata->last_turn->status != TurnStatus::completed) {
    begun.unheard = unheard_before(prompt.shown, parts.turns, session, scope);
  }
  const auto& shown = begun.turn.user_message.metadata;
  const JsonArray* images = shown ? (*shown)["images"].array() : nullptr;
  // A first turn of images alone has no words from which a title could come.
  const bool only_images = where.index == 0 && is_blank(prompt.shown) && images && !images->empty();
  // The record is written only if something in it changes. An ordinary later turn, with a place
  // and a known first index, skips this.
  if (!from || !begun.has_place || only_images) {
    parts.store.change_session(session, scope, [&](SessionMetadata& now) {
      const bool names_itself = only_images && now.has_default_title();
      if (names_itself) now.session_name = kImageTitle;
      change_custom(now, [&](JsonObject& custom) {
        if (names_itself) {  // the marks of the default title would hide it
          custom.set("titleSource", "generated");
          custom.erase("titleKey");
          custom.erase("titleParams");
        }
        // Looked up again in the record being changed, so that the index of the first turn with
        // this agent is set once and then stays.
        if (!custom.find(kRuntimeFromTurn)) custom.set(kRuntimeFromTurn, where.index);
        if (begun.has_place) return;
        // Until it has a place, the turn exists only here, in the session's record.
        custom.set(kPendingTurn, to_json(begun.turn));
        custom.set(kHistoryGap, true);
      });
      return true;
    });
  }
  if (begun.has_place) save_unsent(parts, scope, begun.turn);
  return begun;
}

void settle_pending(const ExternalParts& parts, const std::string& session_id,
                    const SessionScope& scope, const std::string& next_turn) {
  const auto metadata = parts.store.find_metadata(session_id, scope);
  if (!metadata || !metadata->custom(kPendingTurn).object()) return;
  // The caller is about to begin that very turn, so its entry is left alone.
  if (metadata->custom(kPendingTurn)["turnId"].text() == next_turn) return;
  if (auto turn = unsent_turn(*metadata)) {
    const auto where = parts.turns.place_of(session_id, scope, turn->turn_id);
    // A turn stored with its outcome needs no place any more: only the entry is left over. One
    // that is missing or still in progress is placed, which erases the entry too.
    const bool has_ended = where.stored && where.stored->status != TurnStatus::inprogress;
    if (!has_ended) return place_turn(parts, scope, *turn);
  } else {
    log_warning("acp", fill_in("The pending turn of {} can't be read, and is lost", session_id));
  }
  forget_pending(parts, session_id, scope);
}

void place_turn(const ExternalParts& parts, const SessionScope& scope, DialogTurnData& turn) {
  if (!is_pending(parts, scope, turn.session_id, turn.turn_id)) return;
  // Asked anew, since other turns may have been stored since this one began.
  turn.turn_index = parts.turns.place_of(turn.session_id, scope, turn.turn_id).index;
  // Saved before the entry is erased. A process that dies in between leaves the turn in both
  // places, which settle_pending() can sort out, and not in neither.
  save_unsent(parts, scope, turn);
  forget_pending(parts, turn.session_id, scope);
}

void end_turn(const ExternalParts& parts, const SessionScope& scope, DialogTurnData& turn) {
  // A turn may end while it is still pending. For one that has its place this does nothing.
  place_turn(parts, scope, turn);
  if (turn.finish_reason == kOutcomeUnknown) {  // first, or a crash would hide that
    change_custom(parts.store, turn.session_id, scope,
                  [](JsonObject& custom) { custom.set(kHistoryGap, true); });
  }
  parts.turns.save_external(turn, scope);
}

}  // namespace brask
