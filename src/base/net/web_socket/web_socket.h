// WebSocket: messages in both directions over one connection, at either end of it (RFC 6455).
//
//   WebSocket socket = open_web_socket({.url = "wss://relay.example/rooms"});
//   socket.put("Hello");
//   while (const auto message = wait_for(socket.incoming())) use(message->data);
//
// The other end is a handler of an HttpServer:
//
//   return accept_web_socket(call, [](WebSocket& socket) { ... });
//
// A subprotocol is a header like any other, "Sec-WebSocket-Protocol".
#pragma once

#include <cstddef>
#include <cstdint>
#include <functional>
#include <memory>
#include <optional>
#include <string>
#include <string_view>

#include "base/async/wait.h"
#include "base/failure.h"
#include "base/net/http_client.h"
#include "base/net/http_server.h"
#include "base/net/web_socket/byte_stream.h"

namespace brask {

struct WebSocketSettings {
  // A larger message ends the connection.
  std::size_t most_message = 16 * 1024 * 1024;
  // How often the other side is asked for a sign of life.
  Duration ping_every = std::chrono::seconds(25);
  // How long it may take for that, and may take nothing of what we have to say.
  Duration patience = std::chrono::seconds(50);
};

// The connection is broken, the other side is silent, or it has said what makes no sense.
class WebSocketError : public Failure {
  using Failure::Failure;
};

// One task waits for what comes in. While it does, pings are sent and answered, and all that was
// put goes out. Any number of others may put and send.
class WebSocket {
 public:
  enum class Kind { text, binary };
  struct Message {
    Kind kind = Kind::text;
    std::string data;
  };
  enum class Side { client, server };

  // For a connection on which both have agreed on the protocol. `received` is what has come of it.
  WebSocket(std::unique_ptr<ByteStream> stream, Side side, std::string received,
            const WebSocketSettings& settings);
  WebSocket(WebSocket&&) noexcept;
  WebSocket& operator=(WebSocket&&) noexcept;
  // Drops the connection without a word.
  ~WebSocket();

  // The source of the next message; nothing when the other side has left. Throws WebSocketError.
  struct Incoming {
    const WebSocket& socket;
    std::optional<std::optional<Message>> try_take() const;
    Wake wake() const;
  };
  Incoming incoming() const { return {*this}; }

  // Never waits. What the connection can't take any more is lost, as sent() will tell.
  void put(std::string_view data, Kind kind = Kind::text) const;

  // The source of the moment when the system has all that was put. Throws WebSocketError, also when
  // the other side takes nothing for too long.
  struct Sent {
    const WebSocket& socket;
    std::optional<std::monostate> try_take() const;
    Wake wake() const;
  };
  Sent sent() const { return {*this}; }

  // The source of the moment when the other side has received all that was put until now. It only
  // comes while somebody waits for what comes in. Throws WebSocketError.
  struct Received {
    const WebSocket& socket;
    std::uint64_t ping;
    std::optional<std::monostate> try_take() const;
    Wake wake() const;
  };
  Received received() const;

  // Says goodbye, and waits for a moment until the other side has heard it. 1000 is the ordinary
  // code, and 0 is none. The reason has at most 123 bytes. Never throws WebSocketError.
  void close(int code = 1000, std::string_view reason = "") const;

 private:
  struct Link;
  std::unique_ptr<Link> link_;
};

// The server has answered, but not with a WebSocket.
class WebSocketRefused : public Failure {
 public:
  explicit WebSocketRefused(int status);
  const int status;  // 401, 403, …
};

struct WebSocketRequest {
  std::string url;  // ws, wss, http or https
  HttpHeaders headers = {};
  WebSocketSettings settings = {};
};

// Proxies, certificates and the time that it may take are as for an HttpClient; redirects aren't
// followed. Throws HttpError or WebSocketRefused.
WebSocket open_web_socket(const WebSocketRequest& request, const HttpSettings& http = {});

// The answer to a request for a WebSocket; one that is none is refused. As all requests it may come
// from any web page. `serve` runs in the request's thread, and the connection is closed when it
// ends. Headers may be added to the answer.
HttpAnswer accept_web_socket(const HttpCall& call, std::function<void(WebSocket&)> serve,
                             const WebSocketSettings& settings = {});

}  // namespace brask
