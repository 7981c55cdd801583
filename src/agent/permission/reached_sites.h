// Which sites a command line reaches: whatever program it tells of an address, and by which remotes
// git goes there. Where a site leads on by redirects doesn't count: who has allowed it trusts it,
// and who only forbids others doesn't mean this one. Nor does what ssh, proxies and scripts reach.
#pragma once

#include <filesystem>
#include <string>
#include <vector>

#include "agent/permission/shell_line.h"
#include "agent/permission/surroundings.h"

namespace brask {

struct ReachedSites {
  std::vector<std::string> addresses = {};
  bool is_all = true;  // false where only the shell knows what else is reached
};
ReachedSites sites_reached(const ShellLine& line, const std::filesystem::path& directory,
                           const Surroundings& around);

}  // namespace brask
