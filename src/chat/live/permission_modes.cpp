/*
 * Keeps a session's permission mode in step between the broker and a file that other processes
 * write too. stored_ remembers the word last seen on disk, and restore compares it with the word
 * there now, to tell a change made elsewhere from one made here. set and restore hold the
 * session's lock in changing_ from start to end, so neither meets the other half done.
 */
#include "chat/live/permission_modes.h"

#include "base/log/attempt.h"
#include "base/log/log.h"
#include "sessions/store/session_state.h"

namespace brask {

void PermissionModes::set(const std::string& session_id, const SessionScope& scope,
                          std::optional<DaemonPermissionMode> mode) {
  const auto alone = changing_.lock(session_id);
  // The broker comes first: when saving throws, the mode is in force already, and stored_ still
  // has the old word, so restore doesn't take the old file for news.
  broker_.set_session_mode(session_id, mode);
  save_permission_mode(store_, session_id, scope,
                       mode ? std::optional(to_word(*mode)) : std::nullopt);
  const auto file = session_state_file(store_, session_id, scope).value_or("");
  (*stored_.lock())[session_id] = {file, stored_permission_mode(file)};
}

std::optional<std::string> PermissionModes::restore(const std::string& session_id,
                                                    const SessionScope& scope) {
  const auto alone = changing_.lock(session_id);
  const Stored last = (*stored_.lock())[session_id];
  Stored now;
  std::optional<DaemonPermissionMode> mode;
  try {
    now.file = session_state_file(store_, session_id, scope).value_or("");
    // Who doesn't say where the session is means the place that was named before.
    if (!last.file.empty() && !std::filesystem::exists(now.file)) now.file = last.file;
    now.word = stored_permission_mode(now.file);
    if (now.word && !(mode = parse_permission_mode(*now.word))) {
      throw Failure("Unknown persisted ACP session permission");
    }
  } catch (const Failure& failure) {
    (*stored_.lock())[session_id] = {now.file, ""};  // whatever is stored next is news
    if (broker_.session_mode(session_id)) return std::nullopt;
    log_warning("chat", "Permission mode of " + session_id + " not restored: " + failure.what());
    return failure.what();
  }
  constexpr auto kForbids = DaemonPermissionMode::read_only;
  if (!last.word && !now.word && broker_.session_mode(session_id) == kForbids) {
    // Chosen before anybody knew where the session belongs. It has to outlive this daemon.
    attempt<Failure>("chat", "Permission mode of " + session_id + " not stored", [&] {
      save_permission_mode(store_, session_id, scope, to_word(kForbids));
      now.file = session_state_file(store_, session_id, scope).value_or("");
      now.word = stored_permission_mode(now.file);
    });
  }
  (*stored_.lock())[session_id] = now;
  // A word that differs from one seen before wins, also when it is gone and mode is empty. A first
  // word counts only while the broker has no mode of its own.
  if (last.word != now.word && (last.word || !broker_.session_mode(session_id))) {
    broker_.set_session_mode(session_id, mode);
  }
  return std::nullopt;
}

void PermissionModes::forget(const std::string& session_id) {
  // The file stays, so a later restore meets its word as a first one and gives it to the broker
  // again.
  stored_.lock()->erase(session_id);
  broker_.set_session_mode(session_id, std::nullopt);
}

}  // namespace brask
