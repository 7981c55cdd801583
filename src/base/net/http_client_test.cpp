#include "base/net/http_client.h"

#include <fcntl.h>
#include <gmock/gmock.h>
#include <gtest/gtest.h>
#include <sched.h>
#include <sys/mount.h>

#include <fstream>

#include "base/async/channel.h"
#include "base/files/other_process.h"
#include "base/files/temporary_directory.h"
#include "base/net/event_stream.h"
#include "base/net/test_server.h"
#include "base/net/url.h"

namespace brask {
namespace {

using namespace std::chrono_literals;
using testing::HasSubstr;

std::string get(const HttpClient& client, const std::string& url) {
  return client.send({.url = url}).read_all(1'000'000);
}

HttpError::Kind error_of(const HttpClient& client, HttpRequest request) {
  try {
    const auto reply = client.send(std::move(request));
    wait_for(reply.head());
    reply.read_all(1000);
  } catch (const HttpError& error) {
    return error.kind;
  }
  throw Failure("There was no error");
}

TEST(HttpClient, SendsWhatItIsToldAndNothingElse) {
  TestServer server(
      [](auto& connection) { connection.answer(connection.request(), "X-Two:  b \r\n"); });
  const HttpClient client({.user_agent = "brask/1"});
  const auto reply = client.send({.url = server.url("/path?q=1"),
                                  .method = "PUT",
                                  .headers = {{"X-One", "a"}, {"X-Empty", ""}},
                                  .body = std::string("a\0b", 3)});
  const HttpHead head = wait_for(reply.head());
  EXPECT_EQ(head.status, 200);
  EXPECT_EQ(head.header("x-TWO"), "b");
  EXPECT_EQ(reply.read_all(1000),
            "PUT /path?q=1 HTTP/1.1\r\nHost: 127.0.0.1:" + std::to_string(server.port()) +
                "\r\nUser-Agent: brask/1\r\nAccept: */*\r\nX-One: a\r\nX-Empty:\r\nContent-Length: "
                "3\r\n\r\n" +
                std::string("a\0b", 3));
  EXPECT_EQ(error_of(client, {.url = server.url(), .headers = {{"A", "b\r\nC: d"}}}),
            HttpError::Kind::invalid_request);
}

TEST(HttpClient, UsesAConnectionAgainAlsoWhenItsReplyWasLeftEarly) {
  TestServer server([](auto& connection) {
    while (!connection.request().empty()) connection.answer("data: last\n\ndata: tail\n\n");
  });
  const HttpClient client;
  for (int i = 0; i < 5; ++i) EXPECT_EQ(get(client, server.url()).size(), 24u);
  EXPECT_EQ(server.accepted(), 1);
  for (int i = 0; i < 5; ++i) {
    auto reply = client.send({.url = server.url()});
    EventStream events(reply);
    EXPECT_EQ(wait_for(events)->data, "last");
    reply.finish();
    sleep_for(20ms);
  }
  EXPECT_EQ(server.accepted(), 1);
}

TEST(HttpClient, GivesEachPieceAsItComesAndMakesAFastServerWait) {
  Channel<std::string> pieces;
  TestServer server([&](auto& connection) {
    connection.request();
    connection.send("HTTP/1.1 200 OK\r\n\r\n");
    while (const auto piece = pieces.take()) connection.send(*piece);
  });
  const auto reply = HttpClient().send({.url = server.url()});
  EXPECT_EQ(wait_for(reply.head()).status, 200);
  for (const char* piece : {"one", "two"}) {
    pieces.send(piece);
    EXPECT_EQ(wait_for(reply.body()), piece);
  }
  const std::size_t size = 64 * 1024 * 1024;
  const auto sender = spawn([&] {
    pieces.send(std::string(size, 'x'));
    pieces.close();
  });
  sleep_for(100ms);
  EXPECT_EQ(reply.read_all(size).size(), size);
}

TEST(HttpClient, TellsWhatWentWrong) {
  using enum HttpError::Kind;
  TestServer cut([](auto& connection) {
    connection.request();
    connection.send("HTTP/1.1 200 OK\r\nContent-Length: 100\r\n\r\nshort");
  });
  TestServer large([](auto& connection) {
    connection.request();
    connection.answer(std::string(2000, 'x'));
  });
  TestServer silent([](auto& connection) {
    connection.request();
    sleep_for(10s);
  });
  int closed_port = 0;
  {
    TestServer closed([](auto&) {});
    closed_port = closed.port();
  }
  const HttpClient client({.read_timeout = 100ms});
  EXPECT_EQ(error_of(client, {.url = cut.url()}), broken);
  EXPECT_EQ(error_of(client, {.url = large.url()}), too_large);
  EXPECT_EQ(error_of(client, {.url = silent.url()}), timeout);
  EXPECT_EQ(error_of(client, {.url = "http://127.0.0.1:" + std::to_string(closed_port)}), refused);
  EXPECT_EQ(error_of(client, {.url = "http://no-such-host.invalid/"}), name_lookup);
  EXPECT_EQ(error_of(client, {.url = "file:///etc/passwd"}), invalid_request);
  EXPECT_EQ(error_of(client, {.url = "nonsense url"}), invalid_request);
}

TEST(HttpClient, FollowsRedirectsOnlyWhenAsked) {
  TestServer server([](auto& connection) {
    for (auto request = connection.request(); !request.empty(); request = connection.request()) {
      if (request.starts_with("GET /there")) {
        connection.answer("arrived");
      } else {
        connection.send("HTTP/1.1 302 Found\r\nLocation: /there\r\nContent-Length: 4\r\n\r\ngone");
      }
    }
  });
  const HttpClient client;
  auto reply = client.send({.url = server.url()});
  EXPECT_EQ(wait_for(reply.head()).status, 302);
  EXPECT_EQ(reply.read_all(100), "gone");
  auto followed = client.send({.url = server.url(), .follow_redirects = true});
  EXPECT_EQ(wait_for(followed.head()).status, 200);
  EXPECT_EQ(followed.read_all(100), "arrived");
}

TEST(HttpClient, GoesThroughItsProxyButNotToThisMachine) {
  TestServer proxy([](auto& connection) { connection.answer(connection.request()); });
  TestServer here([](auto& connection) {
    connection.request();
    connection.answer("direct");
  });
  const HttpClient client({.proxy = HttpSettings::Proxy{proxy.url(), "me", "secret"}});
  EXPECT_THAT(get(client, "http://model.example/v1"),
              testing::AllOf(testing::StartsWith("GET http://model.example/v1 HTTP/1.1\r\n"),
                             HasSubstr("Proxy-Authorization: Basic bWU6c2VjcmV0\r\n")));
  EXPECT_EQ(get(client, here.url()), "direct");
  ::setenv("HTTP_PROXY", proxy.url().c_str(), 1);
  EXPECT_THAT(get(HttpClient(), "http://model.example/"), HasSubstr("GET http://model.example/"));
  EXPECT_EQ(get(HttpClient(), here.url()), "direct");
  ::unsetenv("HTTP_PROXY");
}

TEST(HttpClient, CarriesManyRequestsAtOnce) {
  TestServer server([](auto& connection) {
    while (!connection.request().empty()) connection.answer(std::string(50'000, 'x'));
  });
  const HttpClient client;
  TaskGroup<std::size_t> group;
  for (int i = 0; i < 100; ++i) group.spawn([&] { return get(client, server.url()).size(); });
  while (!group.empty()) EXPECT_EQ(wait_for(group.next()).join(), 50'000u);
}

// How long a request that hangs takes to let go when it is cancelled.
Duration time_to_cancel(const std::string& url) {
  const auto task = spawn([&] { get(HttpClient(), url); });
  sleep_for(100ms);
  EXPECT_FALSE(task.finished()) << url;
  const Deadline start = Clock::now();
  task.cancel();
  wait_for(task.end());
  return Clock::now() - start;
}

TEST(HttpClient, LetsGoAtOnceWhereverItHangs) {
  TestServer silent([](auto&) { sleep_for(1min); });
  TestServer stalls([](auto& connection) {
    connection.request();
    connection.send("HTTP/1.1 200 OK\r\nContent-Length: 100\r\n\r\nhalf");
    sleep_for(1min);
  });
  // A queue that is full: further connections get no answer at all.
  const Descriptor full(::socket(AF_INET, SOCK_STREAM | SOCK_CLOEXEC, 0));
  sockaddr_in address{};
  address.sin_family = AF_INET;
  address.sin_addr.s_addr = htonl(INADDR_LOOPBACK);
  socklen_t size = sizeof address;
  ::bind(full.get(), reinterpret_cast<sockaddr*>(&address), size);
  ::listen(full.get(), 0);
  ::getsockname(full.get(), reinterpret_cast<sockaddr*>(&address), &size);
  std::vector<Descriptor> waiting;
  for (int i = 0; i < 4; ++i) {
    waiting.emplace_back(::socket(AF_INET, SOCK_STREAM | SOCK_NONBLOCK | SOCK_CLOEXEC, 0));
    ::connect(waiting.back().get(), reinterpret_cast<sockaddr*>(&address), size);
  }
  for (const std::string& url : {
           "http://127.0.0.1:" + std::to_string(ntohs(address.sin_port)),  // connecting
           "https://127.0.0.1:" + std::to_string(silent.port()),           // shaking hands
           silent.url(),                                                   // no reply
           stalls.url(),                                                   // half a body
       }) {
    EXPECT_LT(time_to_cancel(url), 100ms) << url;
  }
}

// In a world where name servers never answer.
TEST(OtherProcessTest, DISABLED_LooksUpANameInVain) {
  const auto resolver = OtherProcess::argument() / "resolv.conf";
  std::ofstream(resolver) << "nameserver 127.0.0.53\n";
  const Descriptor server(::socket(AF_INET, SOCK_DGRAM | SOCK_CLOEXEC, 0));
  sockaddr_in address{};
  address.sin_family = AF_INET;
  address.sin_port = htons(53);
  ::inet_pton(AF_INET, "127.0.0.53", &address.sin_addr);
  if (::unshare(CLONE_NEWNS) != 0 ||
      ::mount("none", "/", nullptr, MS_REC | MS_PRIVATE, nullptr) != 0 ||
      ::mount(resolver.c_str(), "/etc/resolv.conf", nullptr, MS_BIND, nullptr) != 0 ||
      ::bind(server.get(), reinterpret_cast<sockaddr*>(&address), sizeof address) != 0) {
    OtherProcess::report("not allowed");
    return;
  }
  const auto time = time_to_cancel("http://somewhere.example/");
  OtherProcess::report(std::to_string(time / 1ms));
}

TEST(HttpClient, LetsGoOfANameLookUpThatHangs) {
  const TemporaryDirectory directory;
  OtherProcess other("OtherProcessTest.DISABLED_LooksUpANameInVain", directory.path());
  const std::string milliseconds = other.next_report();
  if (milliseconds == "not allowed") GTEST_SKIP() << "needs the rights of root";
  EXPECT_LT(std::stoi(milliseconds), 100);
}

TEST(Url, KnowsThisMachineByItsNames) {
  for (const char* url :
       {"http://LOCALHOST.:8080/x", "http://127.9.8.7", "https://[::1]/", "http://0.0.0.0"}) {
    EXPECT_TRUE(is_loopback_url(url)) << url;
  }
  for (const char* url :
       {"http://localhost.example/", "http://[::]/", "http://10.0.0.1", "localhost", ""}) {
    EXPECT_FALSE(is_loopback_url(url)) << url;
  }
}

}  // namespace
}  // namespace brask
