/*
 * Finds, reads and writes the settings kept beside a session's record. session_state_file() turns
 * an id and a scope into a path, on which the reading and writing then works. A damaged file is
 * forgiven when the whole config is asked for, but throws when the permission mode is, since a
 * wrong guess there would matter.
 */
#include "sessions/store/session_state.h"

#include "base/files/atomic_write_json.h"
#include "base/log/log.h"
#include "base/or_say.h"
#include "sessions/records/session_id.h"
#include "sessions/store/session_store.h"
#include "sessions/store/stored_sessions.h"

namespace brask {

namespace fs = std::filesystem;

std::optional<fs::path> session_state_file(SessionStore& store, const std::string& session_id,
                                           SessionScope scope) {
  try {
    validate_session_id(session_id);
  } catch (const Failure&) {
    return std::nullopt;  // sessions of rooms have no such file
  }
  SessionDirectories& directories = store.stored().directories;
  scope = directories.complete(std::move(scope));
  const auto directory = directories.find(session_id, scope);
  // A path comes back even when no session was found, so it proves neither that the file nor that
  // the session exists.
  return (directory ? *directory : directories.of(scope)) / session_id / "state.json";
}

Json session_config(SessionStore& store, const std::string& session_id, const SessionScope& scope) {
  const auto path = session_state_file(store, session_id, scope);
  if (!path) return {};
  try {
    const Json state = read_json_file(*path).value_or(Json());
    return state["config"];
  } catch (const Failure& damaged) {
    log_warning("sessions", damaged.what());
    return {};  // as for a session that has set nothing: it still takes prompts
  }
}

std::optional<std::string> stored_permission_mode(const fs::path& state_file) {
  Json state;
  try {
    state = read_json_file(state_file).value_or(JsonObject());
  } catch (const MalformedJsonFile& malformed) {
    throw Failure(std::string("Invalid ACP session state: ") + malformed.what());
  } catch (const Failure& failure) {
    throw Failure(std::string("Cannot load ACP session permission: ") + failure.what());
  }
  const Json& config = state["config"];
  // A missing or null config passes and means that no mode is set; a text or a list in its place
  // is refused.
  if (!state.object() || !(config.is_null() || config.object())) {
    throw Failure("Invalid ACP session permission configuration");
  }
  const Json& mode = config["permission_mode"];
  if (mode.is_null()) return std::nullopt;
  if (!mode.text()) throw Failure("Unknown persisted ACP session permission");
  return std::string(*mode.text());
}

void save_permission_mode(SessionStore& store, const std::string& session_id,
                          const SessionScope& scope, std::optional<std::string_view> mode) {
  const auto path = session_state_file(store, session_id, scope);
  // Taking the mode out of a file that isn't there would just create one.
  if (!path || (!mode && !fs::exists(*path))) return;
  // A scope that names the workspace will do for a session without a record, but not for a deleted
  // one, whose directory would come back.
  const bool may_be_new =
      (scope.workspace_id || scope.workspace_path) && !store.was_deleted(session_id);
  if (!may_be_new && !store.find_directory(session_id, scope)) return;
  // The lock is that of the directory holding the sessions, two levels up: "d" for
  // "d/s1/state.json".
  const auto lock = store.stored().metadata.lock(path->parent_path().parent_path());
  write_permission_mode(*path, mode);
}

void write_permission_mode(const fs::path& path, std::optional<std::string_view> mode) {
  JsonObject state = {{"schema_version", 1}};
  try {
    Json stored = read_json_file(path).value_or(state);
    if (JsonObject* members = stored.object()) {
      // All members of the stored file are carried over, even its schema_version; the 1 above
      // serves files that are new or were set aside.
      state = std::move(*members);
    } else {
      set_aside(path, path.string() + " holds no object");
    }
  } catch (const MalformedJsonFile& malformed) {
    set_aside(path, malformed.what());
  } catch (const Failure& failure) {
    // A file that couldn't be read may still be whole, so it isn't replaced: that would lose the
    // settings of others.
    throw Failure(std::string("Failed to read session state for permission mode update: ") +
                  failure.what());
  }
  Json& config = state.member("config");
  if (!config.object()) config = JsonObject();
  if (mode) {
    config.set("permission_mode", *mode);
  } else {
    config.object()->erase("permission_mode");
  }
  or_say("Failed to commit session state",
         [&] { atomic_write_json(path, state, {.mode = kOwnerOnly}); });
}

}  // namespace brask
