// ScriptedServer: for tests, a server whose every answer the test decides.
#pragma once

#include <functional>
#include <string>
#include <type_traits>
#include <utility>
#include <variant>
#include <vector>

#include "base/async/guarded.h"
#include "base/net/test_server.h"
#include "search/protocol/message_reader.h"

namespace brask::search {

// Runs serve() for each connection, with one list of requests for all of them. The numbers
// therefore go on when a client connects again. The answer function may be called for several
// connections at once.
class ScriptedServer {
 public:
  // Gives the answer to the line that came as the `number`th, from 1 on. Without an answer the
  // server hangs up.
  using Answer = std::function<std::string(const std::string& request, int number)>;

  explicit ScriptedServer(Answer answer)
      : answer_(std::move(answer)),
        server_([this](TestServer::Connection& client) { serve(static_cast<Client&>(client)); },
                std::type_identity<Client>()) {}

  std::string address() const { return "127.0.0.1:" + std::to_string(server_.port()); }
  int connections() const { return server_.accepted(); }

  // Copies under the lock, as serve() may be adding a request meanwhile.
  std::vector<std::string> requests() const { return *requests_.lock(); }

 private:
  // Opens inherited members to serve(). The server is told to make its connections of this type,
  // which the cast above relies on.
  struct Client : TestServer::Connection {
    using TestServer::Connection::Connection;
    using TestServer::Connection::socket;
  };

  void serve(Client& client) {
    protocol::MessageReader messages(client.socket(), protocol::Framing::lines);
    for (;;) {
      const auto next = wait_for(messages);
      const auto* request = std::get_if<std::string>(&next);
      if (!request) return;
      // The lock is released before the answer is asked for, which may take long.
      const auto number = [&] {
        const auto requests = requests_.lock();
        requests->push_back(*request);
        return static_cast<int>(requests->size());
      }();
      const std::string answer = answer_(*request, number);
      if (answer.empty()) return;
      client.send(answer + "\n");
    }
  }

  const Answer answer_;
  Guarded<std::vector<std::string>> requests_;
  // Must stay last: it is destroyed first, while answer_ and requests_, which its connections use,
  // still exist.
  TestServer server_;
};

}  // namespace brask::search
