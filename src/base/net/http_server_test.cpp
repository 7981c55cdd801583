/*
 * Runs real servers and talks to them over loopback, mostly through RawClient, which can send half
 * a request or two at once and sees the very bytes of the answers. Most servers answer with
 * echo(), so that the answer shows what was understood of the request. Where a handler has to stop
 * midway, the test and the handler signal each other through Watched values, which puts their
 * steps in order without sleeping.
 */
#include "base/net/http_server.h"

#include <arpa/inet.h>
#include <gmock/gmock.h>
#include <netinet/in.h>
#include <sys/socket.h>

#include <array>

#include "base/failure.h"
#include "base/net/http_client.h"

namespace brask {
namespace {

using namespace std::chrono_literals;
using testing::AllOf;
using testing::EndsWith;
using testing::HasSubstr;
using testing::Not;
using testing::StartsWith;

// A client whose every byte the test decides.
class RawClient {
 public:
  // It speaks IPv4 alone, which fits the server's default address. Connecting needs no free place
  // in the server: the system queues the connection until it is accepted.
  explicit RawClient(const HttpServer& server) : socket_(::socket(AF_INET, SOCK_STREAM, 0)) {
    sockaddr_in address{};
    address.sin_family = AF_INET;
    address.sin_port = htons(server.port());
    address.sin_addr.s_addr = htonl(INADDR_LOOPBACK);
    EXPECT_EQ(::connect(socket_.get(), reinterpret_cast<sockaddr*>(&address), sizeof address), 0);
  }

  void send(std::string_view bytes) { write_all(socket_.get(), bytes); }
  // What comes until a text does, or to the end.
  std::string hear(std::string_view text = "never comes") {
    std::string heard;
    std::array<char, 4096> buffer;
    // The whole of what was heard is searched, since a text may be split between two reads. More
    // than the text can come back if the last read brought it. Without a text this waits until the
    // server closes the connection.
    while (heard.find(text) == heard.npos) {
      const std::size_t size = read_some(socket_.get(), buffer);
      if (size == 0) break;
      heard.append(buffer.data(), size);
    }
    return heard;
  }

 private:
  Descriptor socket_;
};

HttpAnswer echo(const HttpCall& call) {
  if (call.path() == "/throw") throw Failure("No such luck");
  // Sent as it is, this value would make a second header C. The server's check with is_header()
  // turns the answer into a 500.
  if (call.path() == "/split") return {.headers = {{"A", "b\r\nC: d"}}};
  if (call.path() == "/empty") return {.status = 204};
  return {.status = 201,
          .headers = {{"X-From", std::string(call.header("x-from").value_or("nobody"))}},
          .body = call.method + " " + call.target + " " + call.body};
}

TEST(HttpServer, AnswersClients) {
  HttpServer server(echo);
  const HttpClient client;
  // Below the default limit of 2 MiB, but far more than the server's buffer of 16 KiB, so the
  // request takes many reads. The answer of 1,500,016 bytes is written in six pieces of at most
  // 256 KiB.
  const std::string large(1'500'000, 'x');
  auto reply = client.send({.url = server.url() + "/a%20b?c=d",
                            .method = "POST",
                            .headers = {{"X-From", "me"}},
                            .body = large});
  const HttpHead head = wait_for(reply.head());
  EXPECT_EQ(head.status, 201);
  EXPECT_EQ(head.header("X-From"), "me");
  EXPECT_EQ(reply.read_all(large.size() * 2), "POST /a%20b?c=d " + large);
}

TEST(HttpServer, ReadsWhatIsAllowedAndRefusesTheRest) {
  HttpServer server(echo, {.most_body = 10});
  const std::string host = "Host: a\r\n";
  const struct {
    std::string request;
    // The status is that of the first answer and the end that of the last, which differ where one
    // text holds two requests.
    std::string status;
    std::string end;
  } cases[] = {
      {"GET / HTTP/1.1\r\n" + host + "Connection: close\r\n\r\n", "201", "\r\n\r\nGET / "},
      {"GET / HTTP/1.0\r\n\r\n", "201", "GET / "},
      {"HEAD / HTTP/1.0\r\n\r\n", "201", "\r\n\r\n"},
      {"GET /empty HTTP/1.0\r\n\r\n", "204", "close\r\n\r\n"},
      {"GET /throw HTTP/1.0\r\n\r\n", "500", "No such luck"},
      {"GET /split HTTP/1.0\r\n\r\n", "500", "invalid header"},
      {"POST / HTTP/1.1\r\n" + host +
           "Connection: close\r\nTransfer-Encoding: "
           "chunked\r\n\r\n3\r\nabc\r\n2\r\nde\r\n0\r\n\r\n",
       "201", "POST / abcde"},
      // Two at once, and both are answered.
      {"GET /1 HTTP/1.1\r\n" + host + "\r\nGET /2 HTTP/1.0\r\n\r\n", "201", "GET /2 "},
      {"POST / HTTP/1.1\r\n" + host + "Content-Length: 11\r\n\r\n12345678901", "413", "too large"},
      {"POST / HTTP/1.1\r\n" + host + "Transfer-Encoding: chunked\r\n\r\nB\r\n12345678901\r\n",
       "413", "too large"},
      {"GET / HTTP/1.1\r\nA: " + std::string(70'000, 'a') + "\r\n\r\n", "431", "too large"},
      {"Hello\r\n\r\n", "400", ""},
      // Which of the two is right, another program may see differently.
      {"POST / HTTP/1.1\r\n" + host +
           "Content-Length: 3\r\nTransfer-Encoding: chunked\r\n\r\n0\r\n\r\n",
       "400", ""},
  };
  // Each request makes the server close the connection, by HTTP/1.0, by "Connection: close" or by
  // being refused. Otherwise hear() would wait for an idle connection to be given up.
  for (const auto& it : cases) {
    RawClient client(server);
    client.send(it.request);
    const std::string answer = client.hear();
    EXPECT_THAT(answer, StartsWith("HTTP/1.1 " + it.status)) << it.request.substr(0, 200);
    EXPECT_THAT(answer, EndsWith(it.end)) << it.request.substr(0, 200);
  }

  HttpServer impatient(echo, {.patience = 200ms});
  RawClient slow(impatient);
  // The head is whole and two of the five bytes of the body are there, so it is the patience that
  // runs out, not the time for a hurried head.
  slow.send("POST / HTTP/1.1\r\n" + host + "Content-Length: 5\r\n\r\n12");
  EXPECT_THAT(slow.hear(), AllOf(StartsWith("HTTP/1.1 408"), EndsWith("too long")));
}

TEST(HttpServer, LetsClientsAskBeforeTheySendABody) {
  HttpServer server(echo, {.most_body = 10});
  const std::string head = "POST / HTTP/1.1\r\nHost: a\r\nExpect: 100-continue\r\n";
  RawClient client(server);
  client.send(head + "Content-Length: 3\r\n\r\n");
  // The body must not be sent before this: the server asks for it only while the request isn't
  // whole.
  EXPECT_EQ(client.hear("\r\n\r\n"), "HTTP/1.1 100 Continue\r\n\r\n");
  client.send("abc");
  EXPECT_THAT(client.hear("abc"), StartsWith("HTTP/1.1 201"));
  // On the same connection, which the first answer left open. The 11 bytes announced are over the
  // limit of 10, so the refusal comes from the head alone, with no "100 Continue" before it.
  client.send(head + "Content-Length: 11\r\n\r\n");
  EXPECT_THAT(client.hear(), StartsWith("HTTP/1.1 413"));
}

// Anybody on the machine can connect, many times.
TEST(HttpServer, WaitsForNoBodyOfStrangers) {
  HttpServer server(echo,
                    {.knows = [](const HttpCall& head) { return head.header("key") == "k"; }});
  const std::string begin = "POST / HTTP/1.1\r\nHost: a\r\nContent-Length: 5\r\n";
  RawClient stranger(server);
  stranger.send(begin + "\r\n123");
  // The handler gets an empty body, although three bytes had come. The connection closes because
  // the rest of the body was never read and would be taken for the next request.
  EXPECT_THAT(stranger.hear(), EndsWith("Connection: close\r\n\r\nPOST / "));
  RawClient friendly(server);
  friendly.send(begin + "Key: k\r\n\r\n123");
  // The header "Key" was found as "key", so here the server does wait for the two missing bytes.
  friendly.send("45");
  EXPECT_THAT(friendly.hear("12345"), EndsWith("POST / 12345"));
}

TEST(HttpServer, StreamsAnswersUntilTheClientLeaves) {
  // Declared before the server, so that they outlive the handlers, which use them until the
  // server's destructor has joined them.
  Watched<int> pieces, left;
  HttpServer server([&](const HttpCall&) -> HttpAnswer {
    return {.stream = [&](HttpStream& body) {
      for (int piece = 1;; ++piece) {
        body.write("piece " + std::to_string(piece));
        // Holds the stream after piece n for as long as the value is n. Zero then ends it, any
        // other value brings the next piece, and the client's leaving is counted in `left`.
        const auto won = wait_any(body.gone(), pieces.until([&](int n) { return n != piece; }));
        if (won.index() == 0) return left.update([](int& n) { ++n; });
        if (std::get<1>(won) == 0) return;
      }
    }};
  });
  // Set before the request, since with another value the handler wouldn't stop after its first
  // piece.
  pieces.set(1);
  {
    RawClient client(server);
    client.send("GET / HTTP/1.1\r\nHost: a\r\n\r\n");
    const std::string first = client.hear("piece 1\r\n");
    EXPECT_THAT(first, HasSubstr("chunked"));
    // The 7 is the length of "piece 1" in hexadecimal, which begins the chunk.
    EXPECT_THAT(first, HasSubstr("\r\n\r\n7\r\npiece 1\r\n"));
    pieces.set(2);
    EXPECT_EQ(client.hear("2\r\n"), "7\r\npiece 2\r\n");
  }
  // The client's socket was closed at the end of the block, while the handler had nothing to
  // write: gone() alone can tell it.
  wait_for(left.until(1));

  // Only after the first handler has left, which would otherwise take the change from 2 to 1 as a
  // call for its next piece.
  pieces.set(1);
  RawClient old(server);
  old.send("GET / HTTP/1.0\r\n\r\n");
  EXPECT_THAT(old.hear("piece 1"), Not(HasSubstr("chunked")));
  pieces.set(0);
  // Without chunks there is no closing "0", and the end of the connection is the end of the body.
  EXPECT_EQ(old.hear(), "");
}

TEST(HttpServer, FinishesWhatRuns) {
  Watched<bool> running, go_on;
  HttpServer server([&](const HttpCall&) -> HttpAnswer {
    running.set(true);
    wait_for(go_on.until(true));
    return {.body = "done"};
  });
  RawClient idle(server), busy(server);
  busy.send("GET / HTTP/1.1\r\nHost: a\r\n\r\n");
  wait_for(running.until(true));
  // The handler still waits for go_on, so finish() can't return in time. Giving up the wait
  // doesn't take back the ending, which goes on.
  EXPECT_FALSE(within(50ms, [&] { server.finish(); }));
  // A connection without a request is closed without a word, even while another is being answered.
  EXPECT_EQ(idle.hear(), "");
  go_on.set(true);
  server.finish();
  // The connection was to be kept when its handler began, so the answer doesn't announce a close.
  // It ends because the server gives up connections that wait for a request.
  EXPECT_THAT(busy.hear(), EndsWith("done"));
}

// More than have a thread each: those that only keep a connection have to go.
TEST(HttpServer, ServesCrowds) {
  HttpServer server(echo);
  std::vector<std::unique_ptr<RawClient>> clients;
  // Each client is answered before the next one comes, and stays connected. From the 256th on the
  // server is full, and the idle ones have to make room.
  for (int client = 0; client < 300; ++client) {
    clients.push_back(std::make_unique<RawClient>(server));
    clients.back()->send("GET / HTTP/1.1\r\nHost: a\r\n\r\n");
    ASSERT_THAT(clients.back()->hear("GET / "), StartsWith("HTTP/1.1 201"));
  }
}

TEST(HttpServer, KeepsNoPlaceForThoseWhoNeverAsk) {
  // With an hour of patience, only the hurry of a crowded server can end the unfinished heads
  // within the test.
  HttpServer server(echo, {.patience = 1h});
  std::vector<std::unique_ptr<RawClient>> silent;
  for (int client = 0; client < 400; ++client) {
    silent.push_back(std::make_unique<RawClient>(server));
    // Breaks off inside a header, so the head is never whole. Of the 400, 256 can hold places at
    // once, and the others wait in the queue ahead of the client below.
    silent.back()->send("GET / HTTP/1.1\r\nHost:");
  }
  RawClient client(server);
  client.send("GET / HTTP/1.1\r\nHost: a\r\n\r\n");
  EXPECT_THAT(client.hear("GET / "), StartsWith("HTTP/1.1 201"));
}

}  // namespace
}  // namespace brask
