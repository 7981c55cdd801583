// The index of a workspace: one server for all who search the same repository keeps it.
#pragma once

#include <filesystem>
#include <map>
#include <optional>
#include <string>

#include "base/async/guarded.h"
#include "search/protocol/status.h"
#include "settings/config/config_store.h"
#include "workspaces/search/server_log.h"

namespace brask {

// Why a workspace can't have an index, as the user is to read it. Nothing when it can.
std::optional<std::string> index_obstacle(const ConfigStore& settings,
                                          const std::filesystem::path& root);

// Deletes the index of a workspace that is gone; who comes back gets a new one. What fails is only
// told in the log.
void remove_workspace_index(const std::filesystem::path& root);

class WorkspaceIndex {
 public:
  // Finds or starts the server. Throws Failure.
  WorkspaceIndex(const ConfigStore& settings, const std::filesystem::path& root);

  // These throw Failure. The text begins with what couldn't be done.
  search::protocol::RepoStatus status() const;
  search::protocol::TaskStatus task_status(const std::string& task_id) const;
  // Returns when the server has begun.
  search::protocol::TaskStatus start_build(bool rebuild) const;

  // Ends the server, unless it is at work. One that doesn't answer is killed.
  void end_idle_server() const;

 private:
  std::filesystem::path root_;  // without links
  std::string address_;
  std::string repo_id_;
};

// All that were opened here, so that no server stays behind when the daemon ends. Faults of the
// servers are told in our log whenever somebody asks for an index.
class OpenedIndexes {
 public:
  WorkspaceIndex open(const ConfigStore& settings, const std::filesystem::path& root);
  void close();

 private:
  void relay_log(const std::filesystem::path& root);

  Guarded<std::map<std::filesystem::path, WorkspaceIndex>> opened_;
  Guarded<std::map<std::filesystem::path, ServerLog>> logs_;
};

}  // namespace brask
