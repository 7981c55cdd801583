/*
 * Gathers what may harm the user about a command, in a fixed order: secrets it shows, secrets it
 * commits, what else a commit brings, and losses that can't be undone.
 */
#include "chat/requests/said_of_command.h"

#include "agent/permission/published_secrets.h"
#include "changes/review/command_losses.h"

namespace brask {

std::vector<std::string> said_of_command(const ExecShellIntent& command, RealPaths& paths,
                                         const std::function<std::string()>& said_of_commit,
                                         bool runs_on) {
  std::vector<std::string> said;
  const std::string secret = secret_shown_by(command, paths);
  if (!secret.empty()) said.push_back("shows " + secret);
  said.push_back(said_of_committed_secrets(command, paths));
  if (may_commit(command)) said.push_back(said_of_commit());
  const Losses lost = unkept_by(command, paths.root(), runs_on);
  // Where nothing is kept nobody can tell which files these are.
  const std::string names = named_briefly(lost, paths.root().text);
  if (!lost.empty()) {
    said.push_back("what it does" + (names.empty() ? "" : " to " + names) + " can't be undone");
  }
  // Some of the helpers may give an empty text for nothing to say, so an empty result means
  // there's nothing to warn of.
  std::erase(said, "");
  return said;
}

}  // namespace brask
