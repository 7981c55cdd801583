// Small things that the application wants done to a session.
#pragma once

#include <filesystem>
#include <map>
#include <string>

#include "base/files/saved_document.h"
#include "base/rpc/router.h"

namespace brask {

class SessionStore;

// Whether agents may remember what is said in a session: "enabled" or "disabled".
struct SessionMemoryModesFile {
  std::map<std::string, std::string> modes;  // by session

  static void fields(auto& f, auto& it) { f("modes", it.modes); }
};
using SessionMemoryModes = SavedDocument<SessionMemoryModesFile>;

bool may_remember(const SessionMemoryModes& modes, const std::string& session_id);

// `memories` is where all that is remembered lies. The others have to outlive the router.
void add_session_upkeep_commands(Router& router, SessionStore& store, SessionMemoryModes& modes,
                                 const std::filesystem::path& memories);

}  // namespace brask
