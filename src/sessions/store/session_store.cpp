#include "sessions/store/session_store.h"

#include <algorithm>

#include "agent/turn/session_meta.h"
#include "base/text/trim.h"
#include "base/time/wall_clock.h"
#include "sessions/records/session_id.h"
#include "sessions/store/session_events.h"

namespace brask {

namespace fs = std::filesystem;

namespace {

std::uint64_t now() { return unix_milliseconds(); }

Failure not_found(const std::string& session_id) {
  return Failure("Session not found: '" + session_id + "'");
}

std::string trimmed_or(std::string_view text, std::string_view usual) {
  return std::string(is_blank(text) ? usual : trim(text));
}

}  // namespace

std::optional<fs::path> SessionStore::find_directory(const std::string& session_id,
                                                     const SessionScope& scope) {
  validate_session_id(session_id);
  return directories_.find(session_id, directories_.complete(scope));
}

// A session stays where it is, whatever the scope says of its workspace this time.
fs::path SessionStore::directory_to_save(const std::string& session_id, const SessionScope& scope) {
  auto directory = directories_.find(session_id, scope);
  return directory ? *std::move(directory) : directories_.for_writing(scope);
}

SessionMetadata SessionStore::create_session(SessionScope scope, SessionMetadata wanted,
                                             const EventBus& events) {
  if (wanted.session_id.empty()) wanted.session_id = new_session_id();
  validate_session_id(wanted.session_id);
  scope = directories_.complete(std::move(scope));
  {
    const fs::path directory = directories_.for_writing(scope);
    const auto lock = metadata_.lock(directory);
    if (auto existing = metadata_.read(directory, wanted.session_id)) {
      if (!existing->workspace_id) existing->workspace_id = scope.workspace_id;
      return *std::move(existing);
    }
    wanted.session_name = trimmed_or(wanted.session_name, kNewSessionTitle);
    wanted.agent_type = trimmed_or(wanted.agent_type, SessionMetadata().agent_type);
    wanted.created_at = wanted.last_active_at = now();
    scope.fill(wanted);
    metadata_.write(directory, wanted);
  }
  emit_session_created(events, wanted);
  return wanted;
}

std::optional<SessionMetadata> SessionStore::find_metadata(const std::string& session_id,
                                                           const SessionScope& scope) {
  const auto directory = find_directory(session_id, scope);
  auto session = directory ? metadata_.read(*directory, session_id) : std::nullopt;
  if (session && !session->workspace_id) session->workspace_id = scope.workspace_id;
  return session;
}

std::vector<SessionMetadata> SessionStore::list_sessions(SessionScope scope) {
  scope = directories_.complete(std::move(scope));
  auto sessions = metadata_.read_all(directories_.of(scope));
  std::erase_if(sessions, [](const auto& it) { return !it.published_in_history(); });
  for (auto& session : sessions) {
    if (!session.workspace_id) session.workspace_id = scope.workspace_id;
  }
  std::ranges::sort(sessions, latest_first);
  return sessions;
}

std::string SessionStore::rename_session(const std::string& session_id, std::string_view title,
                                         const SessionScope& scope) {
  validate_session_id(session_id);
  if (is_blank(title)) throw Failure("Session title cannot be empty");
  const auto directory = find_directory(session_id, scope);
  if (!directory) throw not_found(session_id);
  const auto lock = metadata_.lock(*directory);
  auto session = metadata_.read(*directory, session_id);
  if (!session) throw not_found(session_id);
  session->session_name = trim(title);
  session->last_active_at = std::max(session->last_active_at, now());
  JsonObject custom = session->custom_members();
  custom.set("titleUserEdited", true);
  custom.set("titleSource", "text");
  custom.erase("titleKey");
  custom.erase("titleParams");
  session->custom_metadata = std::move(custom);
  metadata_.write(*directory, *session);
  return session->session_name;
}

void SessionStore::set_agent_type(const std::string& session_id, const SessionScope& scope,
                                  const std::string& agent_type) {
  const auto directory = find_directory(session_id, scope);
  if (!directory) throw not_found(session_id);
  const auto lock = metadata_.lock(*directory);
  auto session = metadata_.read(*directory, session_id);
  if (!session) throw not_found(session_id);
  if (trim(session->agent_type).starts_with("acp:") || session->agent_type == agent_type) return;
  session->agent_type = agent_type;
  metadata_.write(*directory, *session);
}

void SessionStore::save_metadata(SessionMetadata session,
                                 const std::optional<UiSessionMetadataFields>& fields,
                                 SessionScope scope, const EventBus& events) {
  validate_session_id(session.session_id);
  if (fields && fields->empty()) throw Failure("At least one session metadata field is required");
  const auto fill_in = [](std::optional<std::string>& member, const auto& text) {
    if (!member && text && !is_blank(*text)) member = trim(*text);
  };
  fill_in(scope.workspace_id, session.workspace_id);
  fill_in(scope.workspace_path, session.workspace_path);
  fill_in(scope.remote_connection_id, session.remote_connection_id);
  fill_in(scope.remote_ssh_host, session.remote_ssh_host);
  scope = directories_.complete(std::move(scope));

  bool is_new = false;
  {
    const fs::path directory = directory_to_save(session.session_id, scope);
    const auto lock = metadata_.lock(directory);
    auto stored = metadata_.read(directory, session.session_id);
    is_new = !stored;
    if (stored && fields) {
      merge_ui_metadata(*stored, session, *fields);
      session = *std::move(stored);
    } else {
      if (session.created_at == 0) session.created_at = stored ? stored->created_at : now();
      if (session.last_active_at == 0) session.last_active_at = now();
      session.agent_type = trimmed_or(session.agent_type, SessionMetadata().agent_type);
      scope.fill(session);
      if (stored && stored->session_kind == SessionKind::subagent) {
        session.session_kind = SessionKind::subagent;
        if (stored->relationship) session.relationship = stored->relationship;
      }
    }
    metadata_.write(directory, session);
  }
  if (is_new) emit_session_created(events, session);
}

void SessionStore::delete_session(const std::string& session_id, const SessionScope& scope,
                                  const EventBus& events) {
  const auto directory = find_directory(session_id, scope);
  close_(session_id);
  // Else a new session of that id would go on with the old conversation.
  delete_engine_session(engine_sessions_ / session_id);
  if (!directory) return;
  {
    const auto lock = metadata_.lock(*directory);
    metadata_.remove(*directory, session_id);
  }
  emit_session_deleted(events, session_id);
}

}  // namespace brask
