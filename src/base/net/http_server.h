// HttpServer: answers what other programs on this machine ask over HTTP/1.1.
//
//   HttpServer server([](const HttpCall& call) -> HttpAnswer {
//     if (call.path() != "/time") return {.status = 404};
//     return {.headers = {{"Content-Type", "text/plain"}}, .body = now()};
//   });
//   tell(server.url());  // http://127.0.0.1:40123
//
// Anybody on the machine can connect, and so can any web page in the user's browser: whoever
// isn't harmless asks for a secret in a header.
#pragma once

#include <cstdint>
#include <functional>
#include <string>
#include <string_view>

#include "base/async/descriptor.h"
#include "base/async/task.h"
#include "base/async/watched.h"
#include "base/net/http_headers.h"

namespace brask {

// One request, which has arrived whole.
struct HttpCall {
  std::string method;
  std::string target;  // as it was sent: "/a%20b?c=d"
  HttpHeaders headers;
  std::string body;
  int socket = -1;

  // The source of the client's leaving, for handlers that may need long.
  ready gone() const { return {socket, POLLRDHUP}; }
  std::string_view path() const { return std::string_view(target).substr(0, target.find('?')); }
  std::optional<std::string_view> header(std::string_view name) const {
    return find_header(headers, name);
  }
};

// The body of an answer that comes piece by piece.
class HttpStream {
 public:
  virtual ~HttpStream() = default;
  // Waits until the client has room. Throws std::system_error when it is gone, or has taken
  // nothing for too long.
  virtual void write(std::string_view piece) = 0;
  // The source of the client's leaving, for those who may have nothing to write for long.
  virtual ready gone() const = 0;
};

struct HttpAnswer {
  int status = 200;
  HttpHeaders headers = {};  // without those about the length and the connection
  std::string body = {};
  // Writes the body instead, and may take as long as it likes.
  std::function<void(HttpStream&)> stream = nullptr;
  // Goes on with something else than HTTP, in the request's thread and for as long as it likes.
  // `received` is what the client has said by then. There may be any number of such connections.
  std::function<void(Descriptor socket, std::string received)> take_over = nullptr;
};

struct HttpServerSettings {
  std::string address = "127.0.0.1";  // or a local address of IPv6
  std::uint16_t port = 0;             // any that is free
  std::size_t most_body = 2 * 1024 * 1024;
  // A request has to arrive within that time, and an answer to be taken piece by piece.
  Duration patience = std::chrono::seconds(30);
  // Judges by the head whose body is waited for; anybody's without it. Of others, who could fill
  // our memory, the handler gets the head alone, and their connection ends with its answer.
  std::function<bool(const HttpCall& head)> knows = nullptr;
};

class HttpServer {
 public:
  // Each request has a thread of its own. What the handler throws becomes an answer with status
  // 500; that is for faults, since its text goes to the client.
  using Handler = std::function<HttpAnswer(const HttpCall& call)>;

  // Throws std::system_error when the address can't be had.
  explicit HttpServer(Handler handler, HttpServerSettings settings = {});
  // Cancels and joins the handlers.
  ~HttpServer();

  std::uint16_t port() const { return port_; }
  // Without a slash at the end.
  std::string url() const;

  // Takes no more requests, and waits until those that run are answered.
  void finish();

 private:
  class Connection;
  void accept_all();

  const Handler handler_;
  const HttpServerSettings settings_;
  Descriptor socket_;
  std::uint16_t port_ = 0;
  Watched<bool> ending_;
  Watched<bool> crowded_;  // connections without a request have to go
  Watched<std::size_t> taken_over_;
  Task<> accepting_;
};

}  // namespace brask
