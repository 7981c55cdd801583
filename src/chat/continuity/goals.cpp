/*
 * Keeps one goal per session in a saved document and tells listeners of each change. Only
 * activation makes a goal; the other commands change, read or clear what is there. Those that
 * write alter the record within change() and emit the event after it has returned, so a listener
 * that asks back finds the new state.
 */
#include "chat/continuity/goals.h"

#include "base/crypto/random.h"
#include "base/json/record_code.h"
#include "base/time/wall_clock.h"
#include "sessions/records/session_id.h"
#include "sessions/store/session_store.h"

namespace brask {

template struct RecordCode<SessionThreadGoalRecord>;
template struct RecordCode<SessionGoalsFile>;

namespace {

std::string session_of(const Call& call) { return call.deciding_text("sessionId", "session_id"); }

// A null goal says that it was cleared.
void tell(const Call& call, const std::string& session, const Json& goal) {
  call.events().emit("agentic://thread-goal-updated", {{"sessionId", session}, {"goal", goal}});
}

// Sets one member of a goal, which has to exist.
Json change_goal(Call& call, SessionGoals& goals, const char* parameter,
                 std::string SessionThreadGoalRecord::*member) {
  const std::string session = session_of(call);
  const std::string text = call.deciding_text(parameter);
  // Throwing in here leaves before any goal is altered, and no event goes out.
  const auto goal = goals.change([&](SessionGoalsFile& all) {
    const auto found = all.goals.find(session);
    if (found == all.goals.end()) throw Failure("No active goal for session '" + session + "'");
    // `member` chooses the field, so status and objective share this code. The text is taken as it
    // is: there is no list of allowed statuses.
    found->second.*member = text;
    found->second.updated_at = now_ms();
    return found->second;
  });
  Json changed = to_json(goal);
  tell(call, session, changed);
  return changed;
}

Json activate_goal(Call& call, SessionGoals& goals, SessionStore& store) {
  const std::string session = session_of(call);
  // The application knows the session with which the user steers it before anything is said there.
  if (!is_control_session_id(session) && !store.find_metadata(session, SessionScope::of(call)) &&
      !std::filesystem::exists(store.engine_sessions().of(session).directory())) {
    // Reached only when neither the metadata nor a directory of the engine knows the session and
    // it isn't a control session.
    throw Failure("Session not found: " + session);
  }
  const std::string objective =
      call.optional_deciding_text("userHint", "user_hint", "objective").value_or("Session goal");
  const auto goal = goals.change([&](SessionGoalsFile& all) {
    const std::uint64_t now = now_ms();
    // Finds the goal or makes an empty one. An existing goal keeps its id, its creation time and
    // its token and time counts.
    const auto [place, is_new] = all.goals.try_emplace(session);
    SessionThreadGoalRecord& goal = place->second;
    if (is_new) {
      goal.created_at = now;
      goal.goal_id = "goal-" + new_hex_id();
      goal.session_id = session;
    }
    // Set on each activation: one without any hint puts 'Session goal' in place of an earlier
    // objective.
    goal.objective = objective;
    goal.status = "active";
    goal.updated_at = now;
    return goal;
  });
  const Json active = to_json(goal);
  tell(call, session, active);
  return {{"success", true}, {"goal", active}};
}

}  // namespace

constexpr Taking kSavesGoal = saves("goal", {"sessionId", "session_id"});

void add_goal_commands(Router& router, SessionGoals& goals, SessionStore& store) {
  router.add("activate_session_goal", kSavesGoal,
             [&](Call& call) { return activate_goal(call, goals, store); });
  router.add("get_session_thread_goal", [&](Call& call) -> Json {
    // Held in a variable because `found` points into it.
    const auto all = goals.get();
    const auto found = all->goals.find(session_of(call));
    return {{"goal", found == all->goals.end() ? Json() : to_json(found->second)}};
  });
  router.add("clear_session_thread_goal", kSavesGoal, [&](Call& call) -> Json {
    const std::string session = session_of(call);
    // Clearing a goal that isn't there is no failure: the event and the null answer come all the
    // same.
    goals.change([&](SessionGoalsFile& all) { all.goals.erase(session); });
    tell(call, session, nullptr);
    return nullptr;
  });
  router.add("set_session_thread_goal_status", kSavesGoal, [&](Call& call) {
    return change_goal(call, goals, "status", &SessionThreadGoalRecord::status);
  });
  router.add("update_session_thread_goal_objective", kSavesGoal, [&](Call& call) {
    return change_goal(call, goals, "objective", &SessionThreadGoalRecord::objective);
  });
}

}  // namespace brask
