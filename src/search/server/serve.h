// serve: answers clients, until one of them or nobody needs the server any more.
#pragma once

#include <filesystem>
#include <optional>
#include <string>

namespace brask::search {

struct ServerOptions {
  std::string bind = "127.0.0.1:4597";  // port 0 takes any that is free
  std::optional<std::filesystem::path> state_file;
  bool stdio = false;  // one client on the standard streams, and neither of the above
};

// Over TCP only clients of our own user, and root's, are answered; others are hung up on.
//
// Returns when all is closed. Throws Failure when it can't serve, or for what isn't the protocol on
// the standard streams.
void serve(const ServerOptions& options);

// What `stdio` does, with any two pipes.
void serve_pipes(int input, int output);

}  // namespace brask::search
