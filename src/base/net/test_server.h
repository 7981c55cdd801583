// TestServer: a server on this machine whose every byte the test decides.
#pragma once

#include <arpa/inet.h>
#include <netinet/in.h>
#include <sys/socket.h>

#include <array>
#include <cerrno>
#include <functional>
#include <memory>
#include <span>
#include <string>
#include <string_view>
#include <system_error>
#include <type_traits>

#include "base/async/descriptor.h"
#include "base/async/task.h"
#include "base/async/watched.h"

namespace brask {

// Listens on a loopback port that the system picks, and runs the test's function once for each
// connection, in a task of its own. That function usually calls request() and answer() in turn, or
// send() for bytes of its own making. Subclasses of Connection replace receive() and send() to put
// another layer beneath HTTP.
class TestServer {
 public:
  // One connection, from the server's side.
  class Connection {
   public:
    explicit Connection(Descriptor socket) : socket_(std::move(socket)) {}
    virtual ~Connection() = default;

    // The next request with its body; empty when the client is gone.
    std::string request() {
      while (true) {
        // Bytes are gathered until the blank line after the headers has come, and then until the
        // body is complete too.
        if (const auto head = received_.find("\r\n\r\n"); head != std::string::npos) {
          const auto field = received_.find("Content-Length: ");
          // Without the field, find() gives npos, which isn't below `head`, so the body counts as
          // empty. The 16 is the length of "Content-Length: ".
          const std::size_t body = field < head ? std::stoul(received_.substr(field + 16)) : 0;
          // With the headers ending at 40 and a body of 5, the request takes 40 + 4 + 5 = 49
          // bytes. Whatever follows stays in `received_` for the next call.
          if (received_.size() >= head + 4 + body) {
            std::string request = received_.substr(0, head + 4 + body);
            received_.erase(0, request.size());
            return request;
          }
        }
        std::array<char, 4096> buffer;
        const std::size_t size = receive(buffer);
        if (size == 0) return "";
        received_.append(buffer.data(), size);
      }
    }

    virtual void send(std::string_view bytes) {
      while (!bytes.empty()) {
        // The socket itself blocks, so MSG_DONTWAIT keeps the waiting in wait_for(). A partial
        // send goes round again with the rest, and so does EAGAIN. MSG_NOSIGNAL turns a lost
        // client into an error instead of a signal that ends the process.
        wait_for(ready::to_write(socket_.get()));
        const auto sent =
            ::send(socket_.get(), bytes.data(), bytes.size(), MSG_DONTWAIT | MSG_NOSIGNAL);
        if (sent >= 0) {
          bytes.remove_prefix(static_cast<std::size_t>(sent));
        } else if (errno != EAGAIN) {
          throw std::system_error(errno, std::generic_category(), "send");
        }
      }
    }
    void answer(std::string_view body, std::string_view more_headers = "") {
      send("HTTP/1.1 200 OK\r\nContent-Length: " + std::to_string(body.size()) + "\r\n" +
           std::string(more_headers) + "\r\n" + std::string(body));
    }

   protected:
    virtual std::size_t receive(std::span<char> into) { return read_some(socket_.get(), into); }
    int socket() const { return socket_.get(); }

   private:
    Descriptor socket_;
    std::string received_;
  };

  explicit TestServer(std::function<void(Connection&)> serve)
      : TestServer(std::move(serve), std::type_identity<Connection>()) {}

  // For connections that speak something below HTTP, such as TLS.
  template <class Kind>
  TestServer(std::function<void(Connection&)> serve, std::type_identity<Kind>)
      : socket_(::socket(AF_INET, SOCK_STREAM | SOCK_CLOEXEC, 0)) {
    // The port stays 0, which lets the system choose a free one; getsockname() reads it back.
    sockaddr_in address{};
    address.sin_family = AF_INET;
    address.sin_addr.s_addr = htonl(INADDR_LOOPBACK);
    socklen_t size = sizeof address;
    ::bind(socket_.get(), reinterpret_cast<sockaddr*>(&address), size);
    ::listen(socket_.get(), 1024);
    ::getsockname(socket_.get(), reinterpret_cast<sockaddr*>(&address), &size);
    // The socket listens before the constructor ends, so a client can connect even if the task
    // below hasn't started.
    port_ = ntohs(address.sin_port);
    // The task holds `this`, so the server must stay where it is in memory.
    accepting_ = spawn([this, serve] {
      TaskGroup<> connections;
      for (;;) {
        wait_for(ready::to_read(socket_.get()));
        auto connection = std::make_shared<Kind>(
            Descriptor(::accept4(socket_.get(), nullptr, nullptr, SOCK_CLOEXEC)));
        // Counted before the test's function runs, so a connection counts even if it never sends a
        // request.
        accepted_.update([](int& count) { ++count; });
        connections.spawn([serve, connection] {
          try {
            serve(*connection);
          } catch (const std::system_error&) {
            // The client had enough.
          }
        });
      }
    });
  }

  std::string url(std::string_view path = "/") const {
    return "http://127.0.0.1:" + std::to_string(port_) + std::string(path);
  }
  int port() const { return port_; }
  int accepted() const { return accepted_.get(); }

 private:
  Descriptor socket_;
  int port_ = 0;
  Watched<int> accepted_;
  // Declared last and therefore destroyed first, while the socket and the counter that its task
  // uses still exist.
  Task<> accepting_;
};

}  // namespace brask
