// Tells where a session has published its commits.
#pragma once

#include <string>
#include <vector>

#include "sessions/store/session_store.h"

namespace brask {

// Where commands of a session have sent commits to, by the words behind "git push": the names of
// remotes and other addresses, without any password. Never fails.
std::vector<std::string> pushed_to(const SessionStore& sessions, const std::string& session);

}  // namespace brask
