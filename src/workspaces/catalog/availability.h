// Whether the directories of workspaces are there, as it is asked for with every answer.
#pragma once

#include <map>
#include <string>
#include <vector>

#include "base/async/deadline.h"
#include "workspaces/catalog/workspace_record.h"

namespace brask {

// For one answer: looks at each directory once. A network drive that hangs keeps whoever looks
// there for as long as it likes: so what hasn't answered within a second, all together, isn't
// available.
class DirectoryProbe {
 public:
  bool operator()(const std::string& root);

 private:
  const Deadline enough_ = after(std::chrono::seconds(1));
  std::map<std::string, bool> known_;
};

// The record as it goes out: `is_available` tells how it is now, and `worktree` which branch is
// checked out. Directories on other machines always count as available.
WorkspaceInfoDto with_availability(WorkspaceInfoDto record, DirectoryProbe& is_directory);
std::vector<WorkspaceInfoDto> with_availability(const std::vector<const WorkspaceInfoDto*>& records,
                                                DirectoryProbe& is_directory);

}  // namespace brask
