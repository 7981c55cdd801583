// SocketIo: a connection to a server that speaks Socket.IO 5 on Engine.IO 4, over a WebSocket from
// the beginning.
//
//   SocketIo server("https://relay.example/v1/updates/", {{"token", token}});
//   while (const auto event = wait_for(server.incoming())) use(event->name, event->payload);
#pragma once

#include <cstdint>
#include <map>
#include <memory>
#include <optional>
#include <string>

#include "base/async/guarded.h"
#include "base/async/watched.h"
#include "base/json/json.h"
#include "base/net/web_socket/web_socket.h"

namespace brask {

// The server doesn't want us, and says why: {"message", "data"}.
class SocketIoRefused : public Failure {
 public:
  explicit SocketIoRefused(Json reason)
      : Failure("The server refused"), reason(std::move(reason)) {}
  const Json reason;
};

// One task waits for what comes in; while it does, the server hears that we are there, and calls
// get their answers. Any number of others may send.
class SocketIo {
 public:
  // `auth` goes with the request to enter. Throws HttpError, WebSocketRefused, WebSocketError or
  // SocketIoRefused.
  SocketIo(const std::string& url, const Json& auth);
  // Drops the connection.
  ~SocketIo() { lose(); }

  struct Event {
    std::string name;
    Json payload;  // the first of its arguments
    // Under this number the server waits for an acknowledgement.
    std::optional<std::uint64_t> number = {};
  };

  // The source of the next event; nothing when the server has left. Throws WebSocketError.
  struct Incoming {
    SocketIo& io;
    std::optional<std::optional<Event>> try_take();
    Wake wake() const;
  };
  Incoming incoming() { return {*this}; }

  // Never waits.
  void acknowledge(std::uint64_t number, const Json& payload);

  // What the server says to an event, as soon as it does.
  struct Answer {
    enum { waiting, arrived, lost } state = waiting;  // with the connection
    Json payload = {};
  };
  using WatchedAnswer = std::shared_ptr<const Watched<Answer>>;
  WatchedAnswer call(std::string_view name, const Json& payload);

 private:
  std::optional<Event> read(std::string_view packet);
  void answer(std::uint64_t number, Json payload);
  void lose();

  WebSocket socket_;
  Duration patience_ = std::chrono::seconds(45);  // between two pings of the server
  Deadline silent_until_;
  bool has_left_ = false;
  struct Calls {
    bool is_lost = false;
    std::uint64_t last = 0;
    std::map<std::uint64_t, std::shared_ptr<Watched<Answer>>> waiting;
  };
  Guarded<Calls> calls_;
};

}  // namespace brask
