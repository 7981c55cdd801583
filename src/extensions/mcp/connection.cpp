#include "extensions/mcp/connection.h"

namespace brask {

Json McpConnection::answer(const std::string& method, const Params& params) {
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

void McpConnection::end(const std::string& reason) {
  ended_.update([&](std::string& now) {
    if (now.empty()) now = reason;
  });
}

}  // namespace brask
