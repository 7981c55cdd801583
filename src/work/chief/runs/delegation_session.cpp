/*
 * Picks the session for a delegation by trying the mandate's wishes in a fixed order: a fresh one,
 * one named by id, then the best match among the assistant's standard sessions. The result carries
 * metadata only if a stored session was found, which is how the caller tells old from new. Nothing
 * is created here: a new session is just an id.
 */
#include "work/chief/runs/delegation_session.h"

#include "base/text/fill_in.h"
#include "base/text/filled.h"
#include "work/chief/runs/assistants.h"

namespace brask {

DelegationSession choose_delegation_session(SessionStore& sessions, const SessionScope& scope,
                                            const DelegationRecord& delegation,
                                            const WorkerMandate& mandate) {
  // Built from the delegation's id alone, so asking again for delegation "d1" gives
  // "brask-delegation-d1" again.
  const std::string fresh = "brask-delegation-" + delegation.delegation_id;
  const auto policy = mandate.wish.session_policy;
  if (policy == SessionReusePolicy::fresh) return {fresh, {}};
  if (const auto target = filled(mandate.wish.target_session_id)) {
    auto known = sessions.find_metadata(*target, scope);
    // He may not speak in the user's other conversations, nor with what these are allowed to do.
    // Whose one is can be told by where it lies: not every record names a workspace.
    if (known && scope.names_workspace() &&
        sessions.find_directory(*target, scope) != sessions.storage_directory(scope, {})) {
      throw Failure(fill_in("Session {} doesn't belong to assistant '{}'", *target,
                            delegation.target_assistant_id));
    }
    // An id without a record is returned as it is, with nothing known, and counts as a new
    // session.
    return {*target, std::move(known)};
  }
  // Old sessions are searched only if a policy is set.
  if (!policy || !scope.names_workspace()) return {fresh, {}};
  std::vector<AssistantSessionSummary> known;
  for (const SessionMetadata& it : sessions.list_sessions(scope)) {
    if (it.session_kind != SessionKind::standard) continue;
    known.push_back(summary_of(it, delegation.target_assistant_id));
  }
  if (const auto* const chosen =
          select_reusable_assistant_session(known, delegation.title, delegation.summary)) {
    return {chosen->session_id, sessions.find_metadata(chosen->session_id, scope)};
  }
  if (policy == SessionReusePolicy::reuse) {
    throw Failure(
        fill_in("No active reusable session found for assistant '{}' under sessionPolicy='reuse'",
                delegation.target_assistant_id));
  }
  return {fresh, {}};
}

}  // namespace brask
