// Which sites a command line reaches, whatever program fetches there and wherever the line has
// their names from. Where a site leads on by redirects doesn't count: who has allowed it trusts it,
// and who only forbids others doesn't mean this one.
#pragma once

#include <filesystem>
#include <string>
#include <vector>

#include "agent/permission/shell_line.h"
#include "agent/permission/surroundings.h"

namespace brask {

struct ReachedSites {
  std::vector<std::string> addresses = {};
  // Made of words that may name a server there, or anything else, as "main" behind "git push".
  std::vector<std::string> perhaps = {};
  bool is_all = true;  // false where only the shell knows what else is reached
};
ReachedSites sites_reached(const ShellLine& line, const std::filesystem::path& directory,
                           const Surroundings& around);

}  // namespace brask
