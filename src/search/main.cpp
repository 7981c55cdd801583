// quarrix: searches the code of repositories, with an index that knows where to look.

#include <signal.h>

#include <exception>
#include <iostream>
#include <string_view>
#include <vector>

#include "search/bench/bench_command.h"
#include "search/commands/build_command.h"
#include "search/commands/daemon_commands.h"
#include "search/commands/engine_commands.h"
#include "search/server/handshake.h"
#include "settings/secret_places.h"
#include "settings/storage_roots.h"

int main(int count, char** arguments) {
  // Whoever reads no more of the output makes writes fail, and doesn't kill the program.
  ::signal(SIGPIPE, SIG_IGN);
  brask::keep_trust_at(brask::StorageRoots::from_env());
  using namespace brask::search;
  const Command root{.name = "quarrix",
                     .about = "Repository search server and daemon tooling",
                     .commands = {build_command(), engine_commands(), serve_command(),
                                  mcp_bridge_command(), daemon_commands(), bench_command()}};
  try {
    return run_command(root, kVersion,
                       std::vector<std::string_view>(arguments + 1, arguments + count));
  } catch (const std::exception& error) {
    std::cerr << "quarrix[startup][error] " << error.what() << std::endl;
    return 2;
  }
}
