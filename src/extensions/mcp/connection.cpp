/*
 * Keeps what both kinds of connection share: the count of the server's questions that are being
 * answered, during which the time of requests stands still, and the reason for the end.
 */
#include "extensions/mcp/connection.h"

namespace brask {

Json McpConnection::answer(const std::string& method, const Params& params) {
  // Counts down even if the handler throws; otherwise the requests' time would never run again.
  struct Asking {
    Watched<int>& count;
    explicit Asking(Watched<int>& count) : count(count) {
      count.update([](int& now) { ++now; });
    }
    ~Asking() {
      count.update([](int& now) { --now; });
    }
  } const asking(asking_);
  return handlers_.answer(method, params);
}

bool McpConnection::end(const std::string& reason) {
  bool is_first = false;
  // Looks and sets in one update, so of several threads just one is told that it was first.
  ended_.update([&](std::string& now) {
    is_first = now.empty();
    if (is_first) now = reason;
  });
  return is_first;
}

// Because of that, `lost` is called once at the most, and not at all after a close.
void McpConnection::lose(const std::string& reason) {
  if (end(reason)) handlers_.lost(reason);
}

}  // namespace brask
