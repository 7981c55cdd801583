// UsageOwners: to whom the usage of a session belongs, where its records don't say so.
#pragma once

#include <map>
#include <optional>
#include <set>
#include <string>

#include "base/files/json_file.h"
#include "sessions/store/session_directories.h"
#include "sessions/usage/usage_record.h"

namespace brask {

// Used by one task at a time.
class UsageOwners {
 public:
  explicit UsageOwners(const StorageRoots& roots);

  // Looks whether the catalogue of workspaces has changed, and says so.
  bool refresh();

  // Looks for the workspaces of sessions that aren't known yet, all in one go.
  void find_sessions(const std::set<std::string>& session_ids);

  // Fills in the workspace and the assistant, as far as they are known.
  void complete(UsageOrigin& origin) const;
  bool is_known(const std::string& session_id) const { return workspaces_.contains(session_id); }

 private:
  const StorageRoots roots_;
  const std::filesystem::path catalogue_;
  std::optional<JsonFileStamp> stamp_;
  std::map<std::string, std::string> assistants_;  // by workspace
  // By session. Nothing for one that is in several workspaces.
  std::map<std::string, std::optional<std::string>> workspaces_;
};

}  // namespace brask
