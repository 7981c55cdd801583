#include "chat/live/permission_modes.h"

#include "base/log/log.h"

namespace brask {

void PermissionModes::set(const std::string& session_id, const SessionScope& scope,
                          std::optional<DaemonPermissionMode> mode) {
  const auto alone = changing_.lock(session_id);
  broker_.set_session_mode(session_id, mode);
  store_.save_permission_mode(session_id, scope,
                              mode ? std::optional(to_word(*mode)) : std::nullopt);
  const auto file = store_.state_file(session_id, scope).value_or("");
  (*stored_.lock())[session_id] = {file, store_.permission_mode(file)};
}

void PermissionModes::restore(const std::string& session_id, const SessionScope& scope) {
  const auto alone = changing_.lock(session_id);
  try {
    const Stored last = (*stored_.lock())[session_id];
    auto file = store_.state_file(session_id, scope).value_or("");
    // Who doesn't say where the session is means the place that was named before.
    if (!last.file.empty() && !std::filesystem::exists(file)) file = last.file;
    const auto stored = store_.permission_mode(file);
    (*stored_.lock())[session_id] = {file, stored};
    if (last.word == stored || (!last.word && broker_.session_mode(session_id))) return;
    broker_.set_session_mode(session_id, stored ? parse_permission_mode(*stored) : std::nullopt);
  } catch (const Failure& failure) {
    log_warning("chat", "Permission mode of " + session_id + " not restored: " + failure.what());
  }
}

void PermissionModes::forget(const std::string& session_id) {
  stored_.lock()->erase(session_id);
  broker_.set_session_mode(session_id, std::nullopt);
}

}  // namespace brask
