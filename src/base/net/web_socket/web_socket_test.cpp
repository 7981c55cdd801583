/*
 * Tests both ends of a WebSocket against several kinds of peer. Python programs play the foreign
 * client and server, with and without TLS. Pair gives the test the bare other end of a socket
 * pair, for frames written by hand and for peers that fall silent or stop reading. TestServer
 * stands in for a host that never answers and for a proxy, and HttpServer shows that many
 * connections can be held at once.
 */
#include "base/net/web_socket/web_socket.h"

#include <gmock/gmock.h>
#include <sys/socket.h>

#include <array>

#include "base/async/task.h"
#include "base/failure_of.h"
#include "base/net/test_server.h"
#include "base/process/run.h"
#include "base/test_file.h"

namespace brask {
namespace {

using namespace std::chrono_literals;
using testing::HasSubstr;
using Kind = WebSocket::Kind;
using Side = WebSocket::Side;

const std::string kPeers = test_file("stand_ins/web_socket/");

// Waiting here also sends what was put before, so a test may put and then call this without
// waiting for sent().
std::string next(const WebSocket& socket) {
  const auto message = wait_for(socket.incoming());
  return message ? message->data : "(end)";
}

// Waits until the system has taken the data, which doesn't mean that the peer has read it.
void say(const WebSocket& socket, std::string_view data, Kind kind = Kind::text) {
  socket.put(data, kind);
  wait_for(socket.sent());
}

// One end of a connection whose other end is in the hands of the test.
struct Pair {
  Descriptor other;
  WebSocket socket;

  // Makes the two ends first and passes them on, as both members are built from the same array.
  explicit Pair(Side side, const WebSocketSettings& settings = {}, std::string received = "")
      : Pair(make(), side, settings, std::move(received)) {}

  // What the socket has sent until then.
  std::string hear(std::size_t size) {
    std::string heard;
    std::array<char, 4096> buffer;
    // Returns more than `size` when more has come in one read, and less only when the socket has
    // closed its end. Tests therefore compare just the beginning.
    while (heard.size() < size) {
      const std::size_t count = read_some(other.get(), buffer);
      if (count == 0) break;
      heard.append(buffer.data(), count);
    }
    return heard;
  }

 private:
  Pair(std::array<int, 2> ends, Side side, const WebSocketSettings& settings, std::string received)
      : other(ends[0]),
        socket(std::make_unique<SocketStream>(Descriptor(ends[1])), side, std::move(received),
               settings) {}
  static std::array<int, 2> make() {
    std::array<int, 2> ends;
    ::socketpair(AF_UNIX, SOCK_STREAM | SOCK_CLOEXEC, 0, ends.data());
    return ends;
  }
};

TEST(WebSocket, ServesAClientOfOthers) {
  HttpServer server([](const HttpCall& call) {
    HttpAnswer answer =
        accept_web_socket(call,
                          [](WebSocket& socket) {
                            // Sends each message back in its own kind until the client leaves or
                            // says "leave".
                            while (const auto message = wait_for(socket.incoming())) {
                              if (message->data == "leave")
                                return socket.close(4000, "as you wish");
                              say(socket, message->data, message->kind);
                            }
                          },
                          {.most_message = 2'000'000});
    // Added to the finished answer, as a subprotocol is only a header to this library.
    if (call.header("Sec-WebSocket-Protocol")) {
      answer.headers.emplace_back("Sec-WebSocket-Protocol", "echo");
    }
    return answer;
  });
  const Output output = run({.program = "/usr/bin/python3",
                             .arguments = {kPeers + "client.py", "ws" + server.url().substr(4)},
                             .pipe_output = true,
                             .pipe_errors = true},
                            {.time = 60s});
  EXPECT_TRUE(output.status.success()) << output.errors;
}

class ForeignServer : public testing::TestWithParam<bool> {
 protected:
  ForeignServer()
      : server_({.program = "/usr/bin/python3",
                 .arguments = {kPeers + "server.py", GetParam() ? "tls" : "plain"},
                 .pipe_output = true}) {
    // The program's first line is its URL. Reading byte by byte stops right at the line's end, or
    // when the program ends without one.
    for (std::array<char, 1> c; read_some(server_.output.get(), c) > 0 && c[0] != '\n';) {
      url_ += c[0];
    }
  }

  Child server_;
  std::string url_;
  // Without this the run with TLS would fail, as nobody vouches for the test server's certificate.
  const HttpSettings http_ = {.check_certificates = false};
};

TEST_P(ForeignServer, IsSpokenWith) {
  const WebSocket socket = open_web_socket({.url = url_ + "/a b?c=d"}, http_);
  const std::string large(3'000'000, 'x');
  // Nothing at all, letters beyond ASCII, and 3000000 bytes, which is too long for a 16-bit length
  // but below the default limit of 16 MiB.
  for (const std::string& text : {std::string(), std::string("Grüße"), large}) {
    socket.put(text);
    EXPECT_EQ(next(socket), text);
  }
  // This byte is no valid UTF-8, so it can only travel as binary.
  say(socket, "\xFF", Kind::binary);
  const auto binary = wait_for(socket.incoming());
  ASSERT_TRUE(binary);
  EXPECT_EQ(binary->kind, Kind::binary);
  EXPECT_EQ(binary->data, "\xFF");
  say(socket, "parts");
  EXPECT_EQ(next(socket), "in three parts");

  // The pong comes while we wait for what comes in.
  const auto received = socket.received();
  // Index 0 is `received`. Waiting for both is what makes it work: the second source reads the
  // connection, and the first one learns of the answer through the signal.
  EXPECT_EQ(wait_any(received, socket.incoming()).index(), 0u);

  say(socket, "leave");
  EXPECT_EQ(next(socket), "(end)");
  // Once the other side has left, sent() has to report that the data can't go out any more.
  EXPECT_THAT(failure_of([&] { say(socket, "too late"); }), HasSubstr("closed"));
}

TEST_P(ForeignServer, SaysWhyItRefuses) {
  // Gives 101 when the connection was opened, and otherwise the status of the refusal.
  const auto status = [&](const std::string& path, const HttpHeaders& headers) {
    try {
      open_web_socket({.url = url_ + path, .headers = headers}, http_).close();
      return 101;
    } catch (const WebSocketRefused& refused) {
      return refused.status;
    }
  };
  EXPECT_EQ(status("/secret", {}), 401);
  EXPECT_EQ(status("/secret", {{"Authorization", "Bearer key"}}), 101);
  EXPECT_EQ(status("/forbidden", {}), 403);
  // The value would smuggle in a second header, so it is turned down before anything is sent.
  EXPECT_THROW(status("/", {{"A", "b\r\nC: d"}}), HttpError);
  if (!GetParam()) return;
  try {
    // With the default settings, which check certificates, unlike http_.
    open_web_socket({.url = url_});
    ADD_FAILURE() << "nobody has vouched for that certificate";
  } catch (const HttpError& error) {
    EXPECT_EQ(error.kind, HttpError::Kind::certificate);
  }
}

INSTANTIATE_TEST_SUITE_P(WebSocket, ForeignServer, testing::Bool(), [](const auto& info) {
  return std::string(info.param ? "WithTls" : "Plain");
});

TEST(WebSocket, GivesUpWhatMakesNoSense) {
  const std::string mask(4, '\0');
  const struct {
    std::string bytes;
    int code;
  } cases[] = {
      {"\x81\x01"
       "a",
       1002},                                                     // not masked
      {"\xC1\x81" + mask + "a", 1002},                            // a reserved bit
      {"\x80\x81" + mask + "a", 1002},                            // goes on with nothing
      {"\x01\x81" + mask + "a" + "\x81\x81" + mask + "b", 1002},  // begins in a message
      {"\x81\x81" + mask + "\xFF", 1007},
      {"\x81\x8B" + mask + "12345678901", 1009},
      {"\x01\x86" + mask + "123456" + "\x80\x86" + mask + "123456", 1009},
  };
  // The limit of 10 is passed in two ways: by one message of 11 characters, and by two parts of 6
  // that are fine alone but make 12 together.
  for (const auto& it : cases) {
    Pair pair(Side::server, {.most_message = 10});
    write_all(pair.other.get(), it.bytes);
    EXPECT_THROW(next(pair.socket), WebSocketError) << it.code;
    const std::string heard = pair.hear(4);
    ASSERT_GE(heard.size(), 4u);
    EXPECT_EQ(heard[0], '\x88');
    // The code follows two bytes of frame header, high byte first: 1002 arrives as 3 and 234, and
    // 3 * 256 + 234 is 1002. Without the casts 234 could be taken for a negative char.
    EXPECT_EQ(static_cast<unsigned char>(heard[2]) << 8 | static_cast<unsigned char>(heard[3]),
              it.code);
  }
}

TEST(WebSocket, ReadsWhatHasComeWithTheOpening) {
  // The text handed over holds one whole message and the first part of another, whose end only
  // comes through the socket.
  Pair pair(Side::client, {},
            "\x81\x01"
            "a"
            "\x01\x01"
            "b");
  EXPECT_EQ(next(pair.socket), "a");
  // The length is given because the bytes include a zero, at which a plain literal would end.
  write_all(pair.other.get(), std::string("\x89\x00\x80\x01"
                                          "c",
                                          5));
  EXPECT_EQ(next(pair.socket), "bc");
  // A client masks what it sends, so the empty answer has 2 bytes of header and 4 of mask. The
  // mask differs each time and isn't compared.
  EXPECT_EQ(pair.hear(6).substr(0, 2), "\x8A\x80");  // a ping came in between
  pair.other.close();
  // The other end was closed without a goodbye, which here counts as the end and not as an error.
  EXPECT_EQ(next(pair.socket), "(end)");
}

TEST(WebSocket, GivesUpAPeerThatIsSilent) {
  // Asks after 10 ms and gives up after 50 ms, so the test is quick and the question is sure to
  // come before the fault.
  Pair pair(Side::server, {.ping_every = 10ms, .patience = 50ms});
  EXPECT_THAT(failure_of([&] { next(pair.socket); }), HasSubstr("doesn't answer"));
  EXPECT_EQ(pair.hear(2).substr(0, 2), std::string("\x89\x00", 2));
}

TEST(WebSocket, GivesUpAPeerThatTakesNothing) {
  // No pings, so that the fault can only come from output that nobody takes.
  Pair pair(Side::server, {.ping_every = Duration::max(), .patience = 100ms});
  // Nobody waits for ever: neither who fills the connection, nor who comes later.
  TaskGroup<std::string> senders;
  for (int i = 0; i < 3; ++i) {
    // All three fill the same connection, whose other end is never read. Each has to get the
    // error, not just the one whose data is stuck.
    senders.spawn([&] {
      return failure_of([&] {
        while (true) say(pair.socket, std::string(100'000, 'x'));
      });
    });
  }
  for (int i = 0; i < 3; ++i) {
    EXPECT_THAT(wait_for(senders.next()).join(), HasSubstr("takes nothing"));
  }
}

// Its answers would fill the memory.
TEST(WebSocket, GivesUpAPeerThatOnlyAsks) {
  Pair pair(Side::server);
  // Each ping carries 125 bytes, the most that a ping may hold, behind 4 bytes of mask. The
  // answers are never read, so they pile up on the socket's side.
  const auto asking = spawn([&] {
    while (true) write_all(pair.other.get(), "\x89\xFD" + std::string(4 + 125, 'x'));
  });
  EXPECT_THAT(failure_of([&] { next(pair.socket); }), HasSubstr("takes no answer"));
}

TEST(WebSocket, SendsWholeMessagesOfManyTasks) {
  Pair pair(Side::server);
  // Takes over the test's end, so that both ends are WebSockets and the messages of the senders
  // are read by the same code.
  const WebSocket other(std::make_unique<SocketStream>(std::move(pair.other)), Side::client, "",
                        {});
  constexpr int kSenders = 4, kMessages = 50;
  TaskGroup<> senders;
  for (int i = 0; i < kSenders; ++i) {
    senders.spawn([&, i] {
      for (int n = 0; n < kMessages; ++n) {
        say(pair.socket,
            std::string(static_cast<std::size_t>(10'000 + n), static_cast<char>('a' + i)));
      }
    });
  }
  // How many messages of each sender have come. A sender's message n is 10000 + n times its own
  // letter, so the second one from 'b' must be 10001 times 'b'. A foreign letter would show that
  // messages were mixed, and a wrong length that one was lost or overtaken.
  std::array<std::size_t, kSenders> seen = {};
  for (int n = 0; n < kSenders * kMessages; ++n) {
    const std::string message = next(other);
    const std::size_t sender = static_cast<std::size_t>(message.at(0) - 'a');
    EXPECT_EQ(message, std::string(10'000 + seen.at(sender)++, message[0]));
  }
}

TEST(WebSocket, CanBeGivenUpWhileItOpens) {
  // Neither TLS nor the opening get an answer.
  TestServer server([](TestServer::Connection&) { sleep_until(kNever); });
  const std::string address = server.url().substr(4);
  for (const std::string scheme : {"ws", "wss"}) {
    // An empty result means that the time ran out. With ws the wait for the answer's head is cut
    // short, with wss the one for TLS, where only the regular check between two polls notices the
    // cancel.
    EXPECT_FALSE(within(200ms, [&] { return open_web_socket({.url = scheme + address}); }));
  }
}

TEST(WebSocket, GoesThroughAProxy) {
  std::vector<std::string> asked;
  // Both requests come over one connection: first the one for a tunnel, then the opening itself
  // within that tunnel. The 403 to the second is what becomes WebSocketRefused.
  TestServer proxy([&](TestServer::Connection& connection) {
    asked.push_back(connection.request());
    connection.send("HTTP/1.1 200 OK\r\n\r\n");
    asked.push_back(connection.request());
    connection.send("HTTP/1.1 403 No\r\n\r\n");
  });
  EXPECT_THROW(open_web_socket({.url = "ws://example.invalid/a?b"},
                               {.proxy = HttpSettings::Proxy{.url = proxy.url()}}),
               WebSocketRefused);
  // The tunnel names port 80, as connect_to_host() is given the port in any case, while the Host
  // header leaves out the usual one.
  EXPECT_THAT(asked, testing::ElementsAre(testing::StartsWith("CONNECT example.invalid:80 HTTP"),
                                          testing::StartsWith("GET /a?b HTTP/1.1\r\nHost: "
                                                              "example.invalid\r\n")));
}

TEST(HttpServer, HandsOverAnyNumberOfConnections) {
  Watched<int> open;
  HttpServer server([&](const HttpCall& call) {
    return accept_web_socket(call, [&](WebSocket& socket) {
      open.update([](int& count) { ++count; });
      // Keeps the handler, and with it the connection, until the client leaves.
      while (wait_for(socket.incoming())) {
      }
    });
  });
  std::vector<WebSocket> sockets;
  for (int i = 1; i <= 300; ++i) {
    sockets.push_back(open_web_socket({.url = server.url()}));
    // The count only grows, so reaching i shows that this connection's handler runs beside all
    // earlier ones.
    wait_for(open.until(i));
  }
  // With 300 connections still held, an ordinary request has to be answered as well; it asks for
  // no WebSocket and gets 400.
  EXPECT_EQ(wait_for(HttpClient().send({.url = server.url()}).head()).status, 400);
}

}  // namespace
}  // namespace brask
