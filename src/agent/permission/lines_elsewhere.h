// LinesElsewhere: what a command line would do on another machine, of which we know only what it
// tells us.
#pragma once

#include <filesystem>
#include <optional>
#include <string>
#include <vector>

#include "agent/permission/git_call.h"
#include "agent/permission/shown_files.h"
#include "agent/workspace_port.h"

namespace brask {

// All may throw WorkspaceError.
class LinesElsewhere {
 public:
  // Lines run in that directory of the workspace.
  LinesElsewhere(WorkspacePort& workspace, const std::string& workdir);

  // Whether a line that only reads keeps to the directory where it runs, tells nothing of the
  // environment there, and has git run no program that the repository names.
  bool keeps_to_itself(const ShellLine& line) const;

  // As the function of that name, for files on the other machine.
  std::optional<std::filesystem::path> kept_file_shown(const ShellLine& line,
                                                       const KeptFiles& kept) const;

 private:
  using Files = std::optional<std::vector<std::filesystem::path>>;

  Files files_of(const ShellWord& word, const std::string& directory) const;
  Files files_below(const std::filesystem::path& start, bool hidden) const;
  Files files_in_git(const GitCall& git) const;

  WorkspacePort& workspace_;
  std::string directory_;
};

}  // namespace brask
