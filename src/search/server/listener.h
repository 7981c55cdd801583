// Listener: where clients connect over TCP.
#pragma once

#include <optional>
#include <string>

#include "base/async/descriptor.h"
#include "base/async/wait.h"

namespace brask::search {

// A source of connections. What keeps one from being accepted, such as too many open files, is
// told on standard error, and passes: nothing ends the listening.
class Listener {
 public:
  // `address` is a host and a port: "127.0.0.1:4597", "[::1]:0". Throws std::system_error.
  explicit Listener(const std::string& address);

  // As above, with the port that the system has chosen.
  std::string address() const;

  std::optional<Descriptor> try_take();
  Wake wake() const;

 private:
  Descriptor socket_;
  Deadline paused_until_;
};

}  // namespace brask::search
