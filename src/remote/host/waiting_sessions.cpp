#include "remote/host/waiting_sessions.h"

#include "base/json/elements.h"

namespace brask {

WaitingSessions waiting_sessions(const PeerHost& host) {
  WaitingSessions all;
  const Reply reply = host.commands.dispatch("list_waiting_sessions", {}, host.events);
  const auto* const list = std::get_if<Json>(&reply);
  if (!list) return all;
  for (const Json& waiting : elements(*list)) {
    const std::string session(waiting["sessionId"].text().value_or(""));
    if (session.empty()) continue;
    for (const char* what : {"permissionsRevision", "userQuestionsRevision"}) {
      if (const auto revision = waiting[what].natural()) all[{session, what}] = *revision;
    }
  }
  return all;
}

}  // namespace brask
