#include "base/json/first_member.h"
#include "chat/commands.h"
#include "chat/live/conversation.h"
#include "chat/live/live_sessions.h"
#include "chat/live/permission_modes.h"
#include "sessions/records/session_id.h"
#include "sessions/store/catalog_events.h"

namespace brask {

namespace {

using Mode = std::optional<DaemonPermissionMode>;

// Nothing when the request names none: that takes back the present one.
Mode requested_mode(const Json& request) {
  const auto word = first_text(request, {"mode"});
  if (!word) return std::nullopt;
  const Mode mode = parse_permission_mode(*word);
  if (!mode) throw Failure("unsupported permission mode: " + *word);
  return mode;
}

std::optional<std::string> turn_of(const Json& request) {
  return first_text(request, {"turnId", "turn_id"});
}

Json answer(const DaemonPermissionBroker& modes, const std::string& session,
            const std::optional<std::string>& turn) {
  const auto word = [](Mode mode) { return mode ? Json(to_word(*mode)) : Json(); };
  return {{"mode", word(modes.session_mode(session))},
          {"turnMode", word(turn ? modes.turn_mode(session, *turn) : std::nullopt)},
          {"activeTurnId", turn}};
}

// A turn counts only while the session is at work on any.
Json answer_for_active(const DaemonPermissionBroker& modes, const Conversation& conversation,
                       const std::string& session, const std::optional<std::string>& turn) {
  const auto active = conversation.active_turn();
  return answer(modes, session, active && turn ? turn : active);
}

Json set_mode(Call& call, LiveSessions& sessions, const FindConversation& find) {
  const std::string session = call.filled_text("sessionId", "session_id");
  const auto turn = turn_of(call.params());
  sessions.permission_modes().set(session, SessionScope::of(call), requested_mode(call.params()));
  if (turn) sessions.permissions().set_turn_mode(session, *turn, std::nullopt);
  emit_session_changed(call.events(), session);
  const auto conversation = find(session);
  conversation->permissions_changed();
  return answer_for_active(sessions.permissions(), *conversation, session, turn);
}

Json set_mode_of_turn(Call& call, DaemonPermissionBroker& modes, const FindConversation& find) {
  const std::string session = call.filled_text("sessionId", "session_id");
  const std::string turn = call.filled_text("turnId", "turn_id");
  modes.set_turn_mode(session, turn, requested_mode(call.params()));
  find(session)->permissions_changed();
  return answer(modes, session, turn);
}

Json get_mode(Call& call, LiveSessions& sessions, const FindConversation& find) {
  const std::string session = call.filled_text("sessionId", "session_id");
  sessions.permission_modes().restore(session, SessionScope::of(call));
  return answer_for_active(sessions.permissions(), *find(session), session, turn_of(call.params()));
}

}  // namespace

void add_permission_mode_commands(Router& router, LiveSessions& sessions,
                                  const FindConversation& find) {
  for (const char* name : {"set_session_permission_mode", "update_session_permission_mode"}) {
    router.add(name, kTellsChat,
               [&sessions, find](Call& call) { return set_mode(call, sessions, find); });
  }
  router.add("update_active_turn_permission_mode", kTellsChat, [&sessions, find](Call& call) {
    return set_mode_of_turn(call, sessions.permissions(), find);
  });
  router.add("get_session_permission_mode",
             [&sessions, find](Call& call) { return get_mode(call, sessions, find); });
}

}  // namespace brask
