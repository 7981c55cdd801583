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

// Returns when all is closed. Throws Failure, or std::system_error, when it can't serve.
void serve(const ServerOptions& options);

}  // namespace brask::search
