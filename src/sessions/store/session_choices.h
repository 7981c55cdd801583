// Whether a request that names a workspace can mean a session.
#pragma once

#include "sessions/records/session_metadata.h"
#include "sessions/store/session_scope.h"

namespace brask {

// True where neither says anything that the other contradicts. All working trees of a project are
// one place.
bool belongs_to(const SessionMetadata& session, const SessionScope& scope);

}  // namespace brask
