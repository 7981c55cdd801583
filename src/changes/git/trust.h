// Trust: git refuses to work in a repository that belongs to another user, unless the user has
// put its path on a list in their own settings of git.
#pragma once

#include <optional>
#include <string>

#include "base/json/record.h"
#include "changes/git/panel_git.h"

namespace brask {

struct GitTrustReport {
  std::string state = "trusted";  // or "trust_required", "not_a_repository"
  std::optional<std::string> repository_path;
  std::optional<std::string> detail;          // what git says
  std::optional<std::string> manual_command;  // does by hand what trust_repository() does

  static void fields(auto& f, auto& it) {
    f("state", it.state);
    f("repositoryPath", it.repository_path, null_when_absent);
    f("detail", it.detail, null_when_absent);
    f("manualCommand", it.manual_command, null_when_absent);
  }
};

// Whether the directory is in a repository, also in one that git refuses.
bool is_repository(const PanelGit& git);

GitTrustReport trust_report(const PanelGit& git);

// Puts the repository on the user's list, if that is what is missing. When git still refuses
// it, the answer says why.
Json trust_repository(const PanelGit& git);

}  // namespace brask
