/*
 * Finds the mode for a session's next turn and keeps the choice in two places: the session's
 * record, which other windows see, and known_, which holds when the record couldn't be written. A
 * Known pairs the mode in use with what the record said at that time, so for_turn can tell a later
 * change of the record from its own. for_turn and choose both write through store, whose result
 * becomes that second half.
 */
#include "chat/live/session_mode.h"

#include "agent/modes/read_only_guard.h"
#include "base/log/attempt.h"
#include "base/log/log.h"
#include "base/text/trim.h"
#include "models/engine_settings.h"
#include "sessions/store/catalog_events.h"

namespace brask {

AgentMode SessionModes::for_turn(const std::string& session_id, const SessionScope& scope,
                                 const std::optional<SessionMetadata>& session,
                                 const TurnTerms& wish, const EngineSettings& config) {
  std::string type = session ? session->agent_type : "";
  // If mode A is known with B as stored, A goes on while the record says B. Once the record says
  // C, C is taken.
  if (const auto all = known_.lock(); all->contains(session_id)) {
    const Known& known = all->at(session_id);
    // What was stored since, another window has chosen.
    if (!known.stored || !session || known.stored == session->agent_type) type = known.mode;
  }
  if (wish.agent_type) type = *wish.agent_type;
  try {
    AgentMode mode = agent_mode(type, config);
    // Who names one that the standard mode has replaced only means the usual one, whatever that is.
    if (session && wish.agent_type && mode.id == "standard" && mode_id(type) != mode.id) {
      // This goes only one level deep, as the branch needs the name that is removed here.
      TurnTerms usual = wish;
      usual.agent_type.reset();
      return for_turn(session_id, scope, session, usual, config);
    }
    if (wish.is_passing && session) return mode;
    auto stored = store(session_id, scope, session, mode, config);
    if (session || wish.agent_type) {
      known_.lock()->insert_or_assign(session_id, Known{mode.id, std::move(stored)});
    }
    return mode;
  } catch (const UnknownMode& gone) {
    if (wish.agent_type) throw;
    log_warning("chat", session_id + " goes on in the standard mode: " + gone.what());
  }
  // Nothing is stored or noted on this path, so the session gets its own mode back as soon as
  // agent_mode knows it again.
  AgentMode mode = agent_mode("standard", config);
  if (!session) return mode;
  if (session->only_reads()) {
    mode.extensions.insert(mode.extensions.begin(), read_only_guard(type));
    mode.only_reads = true;
  }
  if (!session->mode_tools().is_null()) {
    limit(mode, from_json<ModeLimits>(session->mode_tools()));
  }
  mode.settings += " in place of " + type;
  return mode;
}

AgentMode SessionModes::choose(const std::string& session_id, const SessionScope& scope,
                               const std::string& mode, const WorkingDirectory& workdir,
                               const EventBus& events) {
  EngineSettings place;
  place.workdir = workdir;
  // This throws for an unknown mode, so it has to come before the record and known_ are touched.
  AgentMode chosen = agent_mode(mode, place);
  const auto session = store_.find_metadata(session_id, scope);
  auto stored = store(session_id, scope, session, chosen, place);
  // Other windows show it as well.
  if (session && stored != session->agent_type) emit_session_changed(events, session_id);
  known_.lock()->insert_or_assign(session_id, Known{mode, std::move(stored)});
  return chosen;
}

std::optional<std::string> SessionModes::store(const std::string& session_id,
                                               const SessionScope& scope,
                                               const std::optional<SessionMetadata>& session,
                                               const AgentMode& mode,
                                               const EngineSettings& config) {
  if (!session) return std::nullopt;
  const ModeLimits limits = mode_limits(mode.id, config);
  // Limits that equal the default ones are kept as null, which for_turn reads as nothing to limit.
  const Json tools = limits == ModeLimits() ? Json() : to_json(limits);
  const bool only_reads = mode.only_reads || has_only_reading_tools(mode.id);
  // A record that names the same mode in another way counts as the same and keeps its own wording.
  const bool is_same = session->agent_type == mode.id || mode_id(session->agent_type) == mode.id;
  if (is_same && session->only_reads() == only_reads && session->mode_tools() == tools) {
    return session->agent_type;
  }
  std::string stored = session->agent_type;
  // It holds for now, stored or not.
  attempt<Failure>("chat", "Mode of " + session_id + " not stored", [&] {
    // The record may have changed since session was read, so it is compared again in here, and
    // stored takes what it really has.
    store_.change_session(session_id, scope, [&](SessionMetadata& now) {
      const std::string& type = is_same ? session->agent_type : mode.id;
      const bool is_known =
          now.agent_type == type && now.only_reads() == only_reads && now.mode_tools() == tools;
      stored = now.agent_type;
      // A record whose type starts with `acp:` keeps it. The mode chosen here then lives in known_
      // alone, next to that type.
      if (is_known || trim(now.agent_type).starts_with("acp:")) return false;
      stored = now.agent_type = type;
      now.set_mode_limits(only_reads, tools);
      return true;
    });
  });
  return stored;
}

}  // namespace brask
