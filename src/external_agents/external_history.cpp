// How the ExternalSessions store what is said, and bring it in line with what agents remember.
#include <algorithm>
#include <optional>
#include <utility>

#include "base/log/log.h"
#include "base/text/fill_in.h"
#include "base/text/trim.h"
#include "external_agents/external_chat.h"
#include "external_agents/external_sessions.h"
#include "external_agents/sessions/custom_fields.h"
#include "external_agents/sessions/history_seed.h"
#include "external_agents/sessions/transcript.h"
#include "external_agents/turns/history_repair.h"

namespace brask {

namespace {

constexpr const char* kLog = "acp";

// What the user has said last, and the agent hasn't heard. That is behind everything that it has.
std::optional<std::string> unheard_before(std::string_view next, SessionTurns& turns,
                                          const std::string& session_id,
                                          const SessionScope& scope) {
  std::vector<DialogTurnData> latest;
  std::uint64_t count = 0;
  do {
    count = 8 * count + 1;
    latest = turns.load(session_id, scope, count);
  } while (latest.size() == count && latest.front().finish_reason == kNotSent);
  return unheard_words(latest, next);
}

}  // namespace

// Stores the turn that is to begin. Nothing when it has begun before.
std::optional<ExternalSessions::Admitted> ExternalSessions::admit(Chat& chat,
                                                                  const AgentPlace& place,
                                                                  const AgentPrompt& prompt) {
  SessionStore& store = parts_.store;
  const std::string& session = chat.agent->id;
  const auto where = parts_.turns.place_of(session, place.scope, prompt.turn_id);
  const auto metadata = store.find_metadata(session, place.scope);
  if (!metadata) {
    throw AgentFailure(AgentFault::not_found, "ACP session record not found: " + session);
  }
  const AgentFields fields(*metadata);
  const auto from = metadata->custom(kRuntimeFromTurn).natural();
  const auto expect_same = [&](std::string_view said) {
    if (said == prompt.shown) return;
    throw AgentFailure(AgentFault::validation, "ACP turn id was already used with different input");
  };
  if (where.stored) {
    const auto window = parts_.turns.load_window(session, place.scope, TurnsAround{where.index});
    if (window && !window->turns.empty()) expect_same(window->turns[0].user_message.content);
    // Its daemon has died, or our own engine has left it unfinished before the session had this
    // agent. Whoever asks for it again wants it done.
    const bool was_cut_short =
        where.stored->status == TurnStatus::inprogress || where.stored->finish_reason == kCutShort;
    if (!was_cut_short || chat.turn.get()) return std::nullopt;
  } else if (chat.turn.get()) {  // that very turn, which waits for its place
    const Json& pending = metadata->custom(kPendingTurn);
    expect_same(pending["userMessage"]["content"].text().value_or(prompt.shown));
    return std::nullopt;
  } else if (metadata->last_turn && metadata->last_turn->status == TurnStatus::inprogress) {
    throw AgentBusy();  // in another process, or it would be settled by now
  }

  std::optional<Json> told = prompt.metadata;
  if (prompt.text != prompt.shown) {
    if (!told || !told->object()) told = JsonObject();
    told->set("acpPromptText", prompt.text);
  }
  Admitted admitted{.turn = start_turn(session, prompt.turn_id, where.index, chat.agent->client_id,
                                       prompt.shown, std::move(told)),
                    .has_place = !fields.has_history_gap() || !fields.binding().session_id,
                    .is_first = !fields.has_history(),
                    .previous = metadata->last_turn ? metadata->last_turn->turn_id : ""};
  if (metadata->last_turn && metadata->last_turn->status != TurnStatus::completed) {
    admitted.unheard = unheard_before(prompt.shown, parts_.turns, session, place.scope);
  }
  const auto& shown = admitted.turn.user_message.metadata;
  const JsonArray* images = shown ? (*shown)["images"].array() : nullptr;
  const bool only_images = where.index == 0 && is_blank(prompt.shown) && images && !images->empty();
  if (!from || !admitted.has_place || only_images) {
    store.change_session(session, place.scope, [&](SessionMetadata& now) {
      const bool names_itself = only_images && now.has_default_title();
      if (names_itself) now.session_name = kImageTitle;
      change_custom(now, [&](JsonObject& custom) {
        if (names_itself) {  // the marks of the default title would hide it
          custom.set("titleSource", "generated");
          custom.erase("titleKey");
          custom.erase("titleParams");
        }
        if (!custom.find(kRuntimeFromTurn)) custom.set(kRuntimeFromTurn, where.index);
        if (admitted.has_place) return;
        custom.set(kPendingTurn, to_json(admitted.turn));
        custom.set(kHistoryGap, true);
      });
      return true;
    });
  }
  if (admitted.has_place) parts_.turns.save_external(admitted.turn, place.scope);
  return admitted;
}

// A dead process has left a turn that had no place yet: its agent has never got it. If it comes
// again, under its id, it is begun as if it were new.
void ExternalSessions::settle_pending(const std::string& session_id, const SessionScope& scope,
                                      const std::string& next_turn) {
  const auto metadata = parts_.store.find_metadata(session_id, scope);
  if (!metadata || !metadata->custom(kPendingTurn).object()) return;
  if (metadata->custom(kPendingTurn)["turnId"].text() == next_turn) return;
  if (auto turn = unsent_turn(*metadata)) {
    const auto where = parts_.turns.place_of(session_id, scope, turn->turn_id);
    const bool has_ended = where.stored && where.stored->status != TurnStatus::inprogress;
    if (!has_ended) return place_pending(scope, *turn);
  } else {
    log_warning(kLog, fill_in("The pending turn of {} can't be read, and is lost", session_id));
  }
  change_custom(parts_.store, session_id, scope,
                [](JsonObject& custom) { custom.erase(kPendingTurn); });
}

void ExternalSessions::place_pending(const SessionScope& scope, DialogTurnData& turn) {
  turn.turn_index = parts_.turns.place_of(turn.session_id, scope, turn.turn_id).index;
  parts_.turns.save_external(turn, scope);
  change_custom(parts_.store, turn.session_id, scope,
                [](JsonObject& custom) { custom.erase(kPendingTurn); });
}

// What the agent remembers, and isn't stored here, comes before the turn that is about to begin.
void ExternalSessions::mend_history(const AgentSession& agent, const SessionScope& scope,
                                    const ReplayedUpdates& told) try {
  if (told.empty()) return;
  const auto alone = gates_.lock(agent.id);
  repair_history(parts_.store, parts_.turns, scope, agent.id,
                 ReplayedHistory(agent.id, agent.client_id, agent.is_antigravity(), told));
} catch (const JsonError& error) {
  log_warning(kLog, fill_in("The agent of {} tells its history in a way that nobody can read: {}",
                            agent.id, error.what()));
}

void ExternalSessions::save_progress(const DialogTurnData& turn, const SessionScope& scope) try {
  parts_.turns.save_external(turn, scope);
} catch (const std::exception& failure) {
  log_warning(kLog, fill_in("Turn of {} not stored: {}", turn.session_id, failure.what()));
}

// Stores a turn that has ended.
void ExternalSessions::save(const SessionScope& scope, Ended& ended) {
  if (!ended.has_place) place_pending(scope, ended.turn);
  ended.has_place = true;
  if (ended.turn.finish_reason == kOutcomeUnknown) {  // first, or a crash would hide that
    change_custom(parts_.store, ended.turn.session_id, scope,
                  [](JsonObject& custom) { custom.set(kHistoryGap, true); });
  }
  parts_.turns.save_external(ended.turn, scope);
}

bool ExternalSessions::has_taken(const std::string& session_id, const std::string& turn_id) {
  const auto chat = find(session_id);
  const auto running = chat ? chat->turn.get() : nullptr;
  if (running && running->id == turn_id) return true;
  if (parts_.turns.place_of(session_id, {}, turn_id).stored) return true;
  const auto metadata = parts_.store.find_metadata(session_id);
  return metadata && metadata->custom(kPendingTurn)["turnId"].text() == turn_id;
}

}  // namespace brask
