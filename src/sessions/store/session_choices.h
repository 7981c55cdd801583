// Where a session belongs, by its record, and whether a request that names a workspace can mean it.
#pragma once

#include <optional>
#include <string>

#include "sessions/records/session_metadata.h"
#include "sessions/store/session_scope.h"

namespace brask {

// The working tree of its own that a chat was put into, if any.
std::optional<std::string> execution_root(const SessionMetadata& session);

// Whether neither the session nor the scope says anything that the other contradicts. All working
// trees of a project are one place.
bool belongs_to(const SessionMetadata& session, const SessionScope& scope);

}  // namespace brask
