// What the user has to know of a command before he allows it, whoever is to run it: our own agents,
// or those of other programs.
#pragma once

#include <functional>
#include <string>
#include <vector>

#include "agent/permission/judge.h"

namespace brask {

// Such as "commits .env, which may hold keys or passwords". `said_of_commit` gives what he has to
// know before the session commits what it has edited. While a command `runs_on` behind its call
// nobody keeps what it writes. Finding all that out can take a while.
std::vector<std::string> said_of_command(const ExecShellIntent& command, RealPaths& paths,
                                         const std::function<std::string()>& said_of_commit,
                                         bool runs_on = false);

}  // namespace brask
