// McpConnection: the line to one MCP server, be it a program of ours or a service elsewhere.
#pragma once

#include <cstdint>
#include <functional>
#include <map>
#include <memory>
#include <optional>
#include <string>

#include "agent/working_time.h"
#include "base/async/watched.h"
#include "base/rpc/json_rpc.h"
#include "extensions/mcp/server_entry.h"

namespace brask {

// The calls that a server is at work on, by numbers that none has twice: the chat that each is for,
// or nothing.
using McpCalls = Watched<std::map<std::uint64_t, std::string>>;

// Whoever holds a connection may use it from any thread. All it throws is a JsonRpcError, which
// has the code kFailed when the fault isn't the server's word.
class McpConnection {
 public:
  using Params = std::optional<Json>;

  // What the other side may call, and who hears when it is gone without having been closed.
  struct Handlers {
    // Answers what the server asks, each time in a task of its own, which the end of the
    // connection cancels.
    std::function<Json(const std::string& method, const Params& params)> answer;
    std::function<void(const std::string& reason)> lost;
  };

  virtual ~McpConnection() = default;

  // Waits for the answer, and for `limit` at the most. While the server waits for an answer of
  // ours, its time stands still. When nobody waits any more, the server hears that it can stop.
  virtual Json request(const std::string& method, Params params, Duration limit) = 0;
  virtual void notify(const std::string& method, Duration limit) = 0;

  // Returns when nothing of it runs any more. Whoever waits for an answer gets an error.
  virtual void close() = 0;

  // Empty as long as it is open.
  std::string end_reason() const { return ended_.get(); }
  bool is_open() const { return end_reason().empty(); }

 protected:
  static constexpr const char* kGreeting = "initialize";

  explicit McpConnection(Handlers handlers) : handlers_(std::move(handlers)) {}

  // For the server, when its answer to the request with that id isn't wanted any more.
  static Json withdrawal(Json id) {
    return json_rpc_request({}, "notifications/cancelled", Json{{"requestId", std::move(id)}});
  }

  // For the answers to what the server asks.
  Json answer(const std::string& method, const Params& params);

  // What the source gives; nothing when the time of a request has run out. Throws when the
  // connection ends first.
  template <class Source>
  std::optional<Taken<Source>> wait_for_server(Source&& source, Duration limit) {
    auto asking = asking_.changes();
    bool stands_still = asking_.get() > 0;
    for (;;) {
      std::optional<WaitingForUser> waiting;
      if (stands_still) waiting.emplace();
      const Deadline start = Clock::now();
      auto won = wait_any(source, ended_.until(has_ended), asking,
                          at(stands_still ? kNever : after(limit)));
      if (won.index() == 0) return std::get<0>(std::move(won));
      if (won.index() == 1) throw failed(std::get<1>(won));
      if (won.index() == 3) return std::nullopt;
      if (!stands_still) limit -= Clock::now() - start;
      stands_still = std::get<2>(won) > 0;
    }
  }

  // The first reason counts. False when there was one.
  bool end(const std::string& reason);
  // The same for an end that nobody has asked for.
  void lose(const std::string& reason);
  std::string wait_for_end() const { return wait_for(ended_.until(has_ended)); }

  static JsonRpcError failed(const std::string& text) { return {JsonRpcError::kFailed, text}; }

 private:
  static bool has_ended(const std::string& reason) { return !reason.empty(); }

  const Handlers handlers_;
  Watched<int> asking_;  // how many answers of ours the server waits for
  Watched<std::string> ended_;
};

// Starts the server's program. It ends with the connection, and with us.
std::shared_ptr<McpConnection> connect_by_stdio(const McpServerEntry& server,
                                                McpConnection::Handlers handlers);

// Sends nothing yet.
std::shared_ptr<McpConnection> connect_by_http(const McpServerEntry& server,
                                               McpConnection::Handlers handlers);

}  // namespace brask
