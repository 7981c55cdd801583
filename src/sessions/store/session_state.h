// The "state.json" of a session: what was set for it beside its record. Most of that belongs to
// other programs; one setting is ours.
#pragma once

#include <filesystem>
#include <optional>
#include <string>
#include <string_view>

#include "base/json/json.h"
#include "sessions/store/session_scope.h"

namespace brask {

class SessionStore;

// Where that is, or would be. Nothing for sessions of rooms.
std::optional<std::filesystem::path> session_state_file(SessionStore& store,
                                                        const std::string& session_id,
                                                        SessionScope scope);

// What was set for the session when it was made; null when nothing was.
Json session_config(SessionStore& store, const std::string& session_id, const SessionScope& scope);

// The word for what the agents of a session may do without asking; nothing when there is none.
// Throws Failure when nobody can tell.
std::optional<std::string> stored_permission_mode(const std::filesystem::path& state_file);
// Saves it when there is such a session, or when the scope names the workspace.
void save_permission_mode(SessionStore& store, const std::string& session_id,
                          const SessionScope& scope, std::optional<std::string_view> mode);
// The same for whoever has the session to himself.
void write_permission_mode(const std::filesystem::path& state_file,
                           std::optional<std::string_view> mode);

}  // namespace brask
