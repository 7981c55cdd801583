// What the user has chosen for a session of our own engine, such as its model.
#include "sessions/store/session_choices.h"

#include "base/json/path_text.h"
#include "sessions/records/session_id.h"
#include "sessions/store/session_store.h"
#include "sessions/store/stored_sessions.h"

namespace brask {

using Text = std::optional<std::string>;

// Some applications say so among their own members.
Text execution_root(const SessionMetadata& session) {
  const auto root_of = [](const Json& target) {
    return first_path(target, {"rootPath", "root_path"});
  };
  // The record's own target comes first, and an absent one is read as a null Json. The custom
  // member is asked only when no path was found there.
  const Text root = root_of(session.execution_target.value_or(Json()));
  return root ? root : root_of(session.custom("executionTarget"));
}

std::optional<SessionMetadata> SessionStore::find_native(const std::string& session_id,
                                                         const SessionScope& scope) {
  const Failure foreign("Session is not owned by the local native engine");
  // Told apart before the id is validated, so such an id gets the ownership failure rather than
  // one about its form.
  if (session_id.starts_with("acp:")) throw foreign;
  validate_session_id(session_id);
  const SessionScope complete = stored_->directories.complete(scope);
  const auto directory = stored_->directories.find(session_id, complete);
  auto session = directory ? stored_->metadata.read(*directory, session_id) : std::nullopt;
  if (!session) return std::nullopt;
  // Directories are searched by name alone, so the record itself must confirm the id and that its
  // agent isn't a foreign one.
  if (session->session_id != session_id || session->agent_type.starts_with("acp:")) throw foreign;
  if (!stored_->homes.fits(*session, complete)) {
    throw Failure("Session does not belong to the selected workspace");
  }
  return session;
}

void SessionStore::change_native(const std::string& session_id, const SessionScope& scope,
                                 const std::function<void(SessionMetadata&)>& change) {
  // Only the checks of find_native count here; the record it returns is dropped, and `change` gets
  // the one that change_session passes.
  if (!find_native(session_id, scope)) {
    throw Failure("Session not found in the selected workspace");
  }
  change_session(session_id, scope, [&](SessionMetadata& session) {
    change(session);
    return true;
  });
}

}  // namespace brask
