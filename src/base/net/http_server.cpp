#include "base/net/http_server.h"

#include <arpa/inet.h>
#include <netinet/in.h>
#include <netinet/tcp.h>
#include <sys/socket.h>

#include <algorithm>
#include <array>
#include <cerrno>
#include <cstdio>
#include <cstring>
#include <system_error>
#include <utility>

#include "base/net/http_request_parser.h"

namespace brask {

namespace {

using std::chrono::seconds;

// Each has a thread.
constexpr std::size_t kMostConnections = 256;
// How long one may stay without a request. Browsers and the like open them in advance.
constexpr seconds kIdle(75);
constexpr seconds kFirstWord(1);
// How long one may take for the head of a request while others wait for a place.
constexpr seconds kHurriedHead(1);

[[noreturn]] void fail(const char* call) {
  throw std::system_error(errno, std::generic_category(), call);
}

struct Address {
  sockaddr_storage storage{};
  socklen_t size = 0;

  Address(const std::string& text, std::uint16_t port) {
    auto& four = reinterpret_cast<sockaddr_in&>(storage);
    auto& six = reinterpret_cast<sockaddr_in6&>(storage);
    if (::inet_pton(AF_INET, text.c_str(), &four.sin_addr) == 1) {
      four.sin_family = AF_INET;
      four.sin_port = htons(port);
      size = sizeof four;
    } else if (::inet_pton(AF_INET6, text.c_str(), &six.sin6_addr) == 1) {
      six.sin6_family = AF_INET6;
      six.sin6_port = htons(port);
      size = sizeof six;
    } else {
      throw std::system_error(EINVAL, std::generic_category(), text);
    }
  }
};

Descriptor listen_at(const HttpServerSettings& settings) {
  const Address address(settings.address, settings.port);
  Descriptor socket(::socket(address.storage.ss_family, SOCK_STREAM | SOCK_CLOEXEC, 0));
  if (!socket) fail("socket");
  // A port that was just given up can be had again.
  const int on = 1;
  ::setsockopt(socket.get(), SOL_SOCKET, SO_REUSEADDR, &on, sizeof on);
  if (::bind(socket.get(), reinterpret_cast<const sockaddr*>(&address.storage), address.size)) {
    fail("bind");
  }
  if (::listen(socket.get(), SOMAXCONN) != 0) fail("listen");
  return socket;
}

std::uint16_t port_of(const Descriptor& socket) {
  sockaddr_storage address{};
  socklen_t size = sizeof address;
  if (::getsockname(socket.get(), reinterpret_cast<sockaddr*>(&address), &size)) {
    fail("getsockname");
  }
  // The port stands at the same place in addresses of both kinds.
  return ntohs(reinterpret_cast<const sockaddr_in&>(address).sin_port);
}

}  // namespace

class HttpServer::Connection {
 public:
  Connection(HttpServer& server, Descriptor socket) : server_(server), socket_(std::move(socket)) {}

  void serve() {
    try {
      serve_requests();
    } catch (const std::system_error&) {
      // The client is gone.
    }
  }

 private:
  void serve_requests() {
    // Who has just come isn't one of those that only keep a connection, however many there are.
    wait_any(ready::to_read(socket_.get()), server_.ending_.until(true), at(after(kFirstWord)));
    while (!received_.empty() || wait_for_request()) {
      HttpRequestParser parser(server_.settings_.most_body);
      try {
        if (!receive(parser)) return;
      } catch (const HttpRefusal& refusal) {
        return refuse(refusal);
      }
      const bool is_whole = parser.is_done();
      keep_alive_ = is_whole && parser.keep_alive() && !server_.ending_.get();
      knows_chunks_ = parser.knows_chunks();
      HttpCall call = parser.take();
      call.socket = socket_.get();
      if (!is_whole) call.body.clear();
      const HttpAnswer answer = answer_to(call);
      if (answer.take_over) return hand_over(answer);
      send(answer, call.method == "HEAD");
      if (!keep_alive_) return leave();
    }
  }

  // A streamed body in chunks, or as it is for those who don't know them.
  struct Stream final : HttpStream {
    Connection& to;
    explicit Stream(Connection& to) : to(to) {}
    void write(std::string_view piece) override {
      if (piece.empty()) return;  // it would be the end
      if (!to.knows_chunks_) return to.write(piece);
      std::array<char, 24> size;
      std::snprintf(size.data(), size.size(), "%zx\r\n", piece.size());
      to.write(std::string(size.data()).append(piece).append("\r\n"));
    }
    ready gone() const override { return {to.socket_.get(), POLLRDHUP}; }
  };

  // False when there will be none.
  bool wait_for_request() {
    return wait_any(ready::to_read(socket_.get()), server_.crowded_.until(true), at(after(kIdle)))
               .index() == 0;
  }

  // False when the client left before the request was whole, or as much of it as we want.
  bool receive(HttpRequestParser& parser) {
    bool here = true;
    const Deadline hurried = after(kHurriedHead);
    const bool in_time = within(server_.settings_.patience, [&] {
      std::array<char, 16 * 1024> buffer;
      for (parser.read(received_); here && !parser.is_done(); parser.read(received_)) {
        const auto head = server_.settings_.knows ? parser.take_head() : std::nullopt;
        if (head && !server_.settings_.knows(*head)) return;
        if (parser.wants_go_ahead()) write("HTTP/1.1 100 Continue\r\n\r\n");
        if (!parser.has_head()) wait_for_more_of_the_head(hurried);
        const std::size_t size = read_some(socket_.get(), buffer);
        received_.append(buffer.data(), size);
        here = size > 0;
      }
    });
    if (!in_time) throw HttpRefusal{408, "The request took too long"};
    return here;
  }

  // Anybody on the machine could otherwise keep all places with requests that he never ends.
  void wait_for_more_of_the_head(Deadline hurried) {
    const ready more = ready::to_read(socket_.get());
    if (wait_any(more, server_.crowded_.until(true)).index() == 0) return;
    if (wait_any(more, at(hurried)).index() == 1) {
      throw HttpRefusal{408, "The request took too long"};
    }
  }

  HttpAnswer answer_to(const HttpCall& call) const {
    try {
      HttpAnswer answer = server_.handler_(call);
      if (!std::ranges::all_of(answer.headers, is_header)) {
        throw Failure("The answer holds an invalid header");
      }
      return answer;
    } catch (const std::exception& error) {
      return {.status = 500, .headers = {{"Content-Type", "text/plain"}}, .body = error.what()};
    }
  }

  void hand_over(const HttpAnswer& answer) {
    write(head_of(answer) + "\r\n");
    const struct Count {
      Watched<std::size_t>& taken_over;
      explicit Count(Watched<std::size_t>& taken_over) : taken_over(taken_over) {
        taken_over.update([](std::size_t& count) { ++count; });
      }
      ~Count() {
        taken_over.update([](std::size_t& count) { --count; });
      }
    } count(server_.taken_over_);
    answer.take_over(std::move(socket_), std::move(received_));
  }

  static std::string head_of(const HttpAnswer& answer) {
    std::string text = "HTTP/1.1 " + std::to_string(answer.status) + " \r\n";
    for (const auto& [name, value] : answer.headers) text += name + ": " + value + "\r\n";
    return text;
  }

  void send(const HttpAnswer& answer, bool only_head) {
    if (answer.stream && !knows_chunks_) keep_alive_ = false;
    std::string text = head_of(answer);
    if (answer.stream) {
      if (knows_chunks_) text += "Transfer-Encoding: chunked\r\n";
    } else if (answer.status != 204 && answer.status != 304) {
      text += "Content-Length: " + std::to_string(answer.body.size()) + "\r\n";
    }
    text += keep_alive_ ? "\r\n" : "Connection: close\r\n\r\n";
    if (only_head) return write(text);
    if (!answer.stream) return write(text += answer.body);
    write(text);
    Stream stream(*this);
    answer.stream(stream);
    if (knows_chunks_) write("0\r\n\r\n");
  }

  void refuse(const HttpRefusal& refusal) {
    keep_alive_ = false;
    send({.status = refusal.status,
          .headers = {{"Content-Type", "text/plain"}},
          .body = refusal.reason},
         false);
    leave();
  }

  // What the client has still to say is listened to for a moment: the system would otherwise
  // break the connection, and our answer with it.
  void leave() {
    ::shutdown(socket_.get(), SHUT_WR);
    std::array<char, 16 * 1024> buffer;
    within(seconds(1), [&] {
      while (read_some(socket_.get(), buffer) > 0) {
      }
    });
  }

  void write(std::string_view bytes) {
    // As long as it takes something now and then, it may be slow.
    constexpr std::size_t kPiece = 256 * 1024;
    for (; !bytes.empty(); bytes.remove_prefix(std::min(kPiece, bytes.size()))) {
      if (!within(server_.settings_.patience,
                  [&] { write_all(socket_.get(), bytes.substr(0, kPiece)); })) {
        throw std::system_error(ETIMEDOUT, std::generic_category(), "send");
      }
    }
  }

  HttpServer& server_;
  Descriptor socket_;
  std::string received_;  // and not used yet
  bool keep_alive_ = true;
  bool knows_chunks_ = true;
};

HttpServer::HttpServer(Handler handler, HttpServerSettings settings)
    : handler_(std::move(handler)),
      settings_(std::move(settings)),
      socket_(listen_at(settings_)),
      port_(port_of(socket_)) {
  // It serves whoever comes, and not only the task that it was made in.
  const CancelShield shield;
  accepting_ = spawn([this] { accept_all(); });
}

HttpServer::~HttpServer() = default;

std::string HttpServer::url() const {
  const bool is_six = settings_.address.find(':') != std::string::npos;
  return "http://" + (is_six ? "[" + settings_.address + "]" : settings_.address) + ":" +
         std::to_string(port_);
}

void HttpServer::finish() {
  ending_.set(true);
  wait_for(accepting_.end());
}

void HttpServer::accept_all() {
  TaskGroup<> connections;
  for (;;) {
    const std::size_t others = taken_over_.get();
    const bool full = connections.size() >= kMostConnections + others;
    if (crowded_.get() != full) crowded_.set(full);
    const auto won = wait_any(ending_.until(true), connections.next(),
                              taken_over_.until([&](std::size_t now) { return now != others; }),
                              ready::to_read(full ? -1 : socket_.get()));
    if (won.index() == 0) break;
    if (won.index() < 3) continue;
    try {
      Descriptor socket(::accept4(socket_.get(), nullptr, nullptr, SOCK_CLOEXEC));
      if (!socket) fail("accept");
      const int on = 1;
      ::setsockopt(socket.get(), IPPROTO_TCP, TCP_NODELAY, &on, sizeof on);
      connections.spawn([connection = std::make_unique<Connection>(*this, std::move(socket))] {
        connection->serve();
      });
    } catch (const std::system_error&) {
      // The client has left already, or there are no files or threads to be had for now.
      sleep_for(std::chrono::milliseconds(10));
    }
  }
  socket_.close();
  crowded_.set(true);
  while (!connections.empty()) wait_for(connections.next());
}

}  // namespace brask
