// DaemonClient: asks a server over TCP, one thing after the other.
#pragma once

#include <atomic>
#include <cstdint>
#include <memory>
#include <string>

#include "base/async/fair_guarded.h"
#include "search/index/app_error.h"
#include "search/protocol/requests.h"
#include "search/protocol/responses.h"

namespace brask::search {

// The server can't be reached, or was gone before it answered.
struct NoAnswer : AppError {
  using AppError::AppError;
};

// For any number of tasks; they wait for each other. The server may think for as long as it
// likes, unless within() says otherwise. What fails on a connection is tried once more on a
// new one, so a server may be asked twice. Throws Failure, and Cancelled at once.
class DaemonClient {
 public:
  explicit DaemonClient(std::string address);
  ~DaemonClient();

  // The result. An error that the server answers is a Failure with its text.
  protocol::Response send(protocol::Request request);

  // The whole answer as it came, but for its line end; it may tell an error.
  std::string send_raw_json_line(protocol::Request request);

 private:
  struct Connection;
  struct Answer {
    std::uint64_t request_id;
    std::string line;
  };
  Answer ask(protocol::Request request);

  const std::string address_;
  std::atomic<std::uint64_t> next_id_ = 1;
  FairGuarded<std::unique_ptr<Connection>> connection_;
};

}  // namespace brask::search
