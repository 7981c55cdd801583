// DaemonClient: asks a server over TCP, one thing after the other.
#pragma once

#include <chrono>
#include <memory>
#include <optional>
#include <string>

#include "search/protocol/requests.h"
#include "search/protocol/responses.h"

namespace brask::search {

// For any number of tasks; they wait for each other. What fails on a connection is tried once
// more on a new one, so a server may be asked twice. Throws std::system_error or Failure, and
// Cancelled at once.
class DaemonClient {
 public:
  // Without a timeout the server may think for as long as it likes.
  explicit DaemonClient(std::string address,
                        std::optional<std::chrono::milliseconds> timeout = std::nullopt);
  ~DaemonClient();

  // The result. An error that the server answers is a Failure with its text.
  protocol::Response send(protocol::Request request);

  // The whole answer as it came, with its line end; it may tell an error.
  std::string send_raw_json_line(protocol::Request request);

 private:
  struct Connection;
  std::unique_ptr<Connection> connection_;
};

}  // namespace brask::search
