// What the git panel does to a repository at the user's wish.
#pragma once

#include <span>
#include <string>
#include <vector>

#include "base/json/json.h"
#include "base/rpc/taking.h"
#include "changes/git/panel_git.h"

namespace brask {

// One run of git.
struct GitAction {
  std::vector<std::string> arguments;
  std::vector<std::string> paths = {};
  // A run before it, for the branch that is checked out. Files can be saved during this one; none
  // are while the action itself runs.
  std::vector<std::string> fetch = {};
  // What "diff-tree" has to compare to tell which files the action writes.
  std::vector<std::string> writes = {};
  Json data = {};         // what the application is told of it afterwards
  std::string note = {};  // what to tell the user, beside git's own words
  // Finishes what git has refused to. Gives how it has ended after all.
  Output (*finish)(const PanelGit& git, Output refused) = nullptr;
};

// Whether a command may change files of the working tree, or only what git keeps for itself; or
// whether git can say which files it has brought there, into the index or into a commit. These are
// the user's as they are. What is committed may be changed by a hook before.
enum class GitWrites { own, files, brought, committed };

struct GitActionCommand {
  const char* name;
  const char* failure;
  Taking taking;
  GitWrites writes;
  // Throws Failure when the parameters are no good; then nothing has changed.
  GitAction (*plan)(const PanelGit& git, const Json& params);
  GitTimeLimit limit = {};
};

std::span<const GitActionCommand> git_action_commands();

// Commands of several callers have their parameters in a member "params".
const Json& git_options(const Json& params);

}  // namespace brask
