#include "base/net/http_client.h"

#include <fcntl.h>
#include <gmock/gmock.h>
#include <gtest/gtest.h>
#include <openssl/pem.h>
#include <sched.h>
#include <sys/mount.h>

#include <atomic>
#include <cstdio>
#include <fstream>

#include "base/async/channel.h"
#include "base/async/watched.h"
#include "base/files/other_process.h"
#include "base/files/temporary_directory.h"
#include "base/net/event_stream.h"
#include "base/net/http_date.h"
#include "base/net/proxy_login.h"
#include "base/net/reserved_port.h"
#include "base/net/test_tls.h"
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
                                  .headers = {{"X-One", "a"}, {"X-Empty", " "}},
                                  .body = std::string("a\0b", 3)});
  const HttpHead head = wait_for(reply.head());
  EXPECT_EQ(head.status, 200);
  EXPECT_EQ(head.header("x-TWO"), "b");
  EXPECT_EQ(reply.read_all(1000),
            "PUT /path?q=1 HTTP/1.1\r\nHost: 127.0.0.1:" + std::to_string(server.port()) +
                "\r\nUser-Agent: brask/1\r\nAccept: */*\r\nX-One: a\r\nX-Empty:\r\nContent-Length: "
                "3\r\n\r\n" +
                std::string("a\0b", 3));
}

TEST(HttpClient, ConnectsToTheAddressThatWasChecked) {
  ::setenv("http_proxy", "http://127.0.0.1:1", 1);
  TestServer server([](auto& connection) {
    connection.send(
        "HTTP/1.1 302 Found\r\nLocation: http://other.example/\r\nContent-Length: 4\r\n\r\n" +
        connection.request().substr(0, 4));
  });
  const std::string host = "public.example:" + std::to_string(server.port());
  const HttpReply reply = HttpClient().send(
      {.url = "http://" + host + "/", .follow_redirects = true, .address = "127.0.0.1"});
  EXPECT_EQ(wait_for(reply.head()).status, 302);
  EXPECT_EQ(reply.read_all(100), "GET ");
  ::unsetenv("http_proxy");
}

TEST(HttpClient, SendsEachMethodAsItIs) {
  TestServer server([](auto& connection) {
    for (auto request = connection.request(); !request.empty(); request = connection.request()) {
      connection.answer(request);
    }
  });
  const std::vector<std::tuple<HttpRequest, std::string, bool>> cases = {
      // request, first line, whether it tells the length of a body
      {{.url = server.url()}, "GET / ", false},
      {{.url = server.url(), .body = "x"}, "GET / ", true},
      {{.url = server.url(), .method = "POST"}, "POST / ", true},
      {{.url = server.url(), .method = "PUT"}, "PUT / ", true},
      {{.url = server.url(), .method = "DELETE"}, "DELETE / ", false},
      {{.url = "HTTP" + server.url("/a b?q=\u00FC%20#part").substr(4)},
       "GET /a%20b?q=%c3%bc%20 ",
       false},
  };
  for (const auto& [request, start, has_length] : cases) {
    const std::string sent = HttpClient().send(request).read_all(1000);
    EXPECT_THAT(sent, testing::StartsWith(start));
    EXPECT_EQ(sent.find("Content-Length: ") != std::string::npos, has_length) << sent;
  }
}

TEST(HttpClient, RefusesWhatWouldBecomeAnotherRequest) {
  const HttpClient client;
  for (const HttpRequest& request : std::vector<HttpRequest>{
           {.url = "http://127.0.0.1:1/", .headers = {{"A", "b\r\nC: d"}}},
           {.url = "http://127.0.0.1:1/", .headers = {{"A: b", "c"}}},
           {.url = "http://127.0.0.1:1/", .method = "GET / HTTP/1.1\r\n\r\nGET"},
           {.url = "http://127.0.0.1:1/\r\nA: b"},
           {.url = "file:///etc/passwd"},
           {.url = "127.0.0.1:1"},
           {.url = ""},
       }) {
    EXPECT_EQ(error_of(client, request), HttpError::Kind::invalid_request) << request.url;
  }
}

TEST(HttpClient, UsesAConnectionAgainAlsoWhenItsReplyWasLeftEarly) {
  TestServer server([](auto& connection) {
    while (!connection.request().empty()) connection.answer("data: last\n\ndata: tail\n\n");
  });
  const HttpClient client;
  for (int i = 0; i < 5; ++i) EXPECT_EQ(get(client, server.url()).size(), 24u);
  EXPECT_EQ(server.accepted(), 1);
  // The rest is read behind our back, and on a busy machine the next request may be quicker.
  int before = 0;
  for (const Deadline soon = after(30s); before < server.accepted() && Clock::now() < soon;) {
    before = server.accepted();
    auto reply = client.send({.url = server.url()});
    EventStream events(reply);
    EXPECT_EQ(wait_for(events)->data, "last");
    reply.finish();
    sleep_for(20ms);
    get(client, server.url());
  }
  EXPECT_EQ(server.accepted(), before);
}

TEST(HttpClient, UsesNoConnectionAgainThatIsntToStay) {
  // Whatever the server thinks of that.
  TestServer server([](auto& connection) {
    while (!connection.request().empty()) connection.answer("hello");
  });
  const HttpClient client;
  const HttpRequest last{.url = server.url(), .headers = {{"Connection", "close"}}};
  EXPECT_EQ(client.send(last).read_all(100), "hello");
  get(client, server.url());
  EXPECT_EQ(server.accepted(), 2);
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
  const std::size_t size = 16 * 1024 * 1024;
  const auto sender = spawn([&] {
    pieces.send(std::string(size, 'x'));
    pieces.close();
  });
  sleep_for(100ms);
  EXPECT_EQ(reply.read_all(size).size(), size);
}

// No name server is ever asked for it: the first part is longer than any may be.
const std::string kNoHost = std::string(64, 'x') + ".example";

TEST(HttpClient, TellsWhatWentWrong) {
  using enum HttpError::Kind;
  const ReservedPort nobody;
  const std::string closed = "http://" + nobody.address();
  const std::string ok = "HTTP/1.1 200 OK\r\n";
  const HttpClient client;
  const std::vector<std::pair<std::string, HttpError::Kind>> replies = {
      {ok + "Content-Length: 100\r\n\r\nshort", broken},
      {ok + "Transfer-Encoding: chunked\r\n\r\n5\r\nshort\r\n", broken},
      {ok + "Transfer-Encoding: chunked\r\n\r\nnonsense", broken},
      {ok + "Content-Encoding: gzip\r\nContent-Length: 8\r\n\r\nnonsense", broken},
      {"nonsense\r\n\r\n", broken},
      {"", broken},
      {ok + "\r\n" + std::string(2000, 'x'), too_large},
      {"HTTP/1.1 302 Found\r\nLocation: " + closed + "\r\nContent-Length: 0\r\n\r\n", refused},
  };
  for (const auto& [reply, kind] : replies) {
    TestServer server([&](auto& connection) {
      connection.request();
      connection.send(reply);
    });
    const HttpRequest request = {
        .url = server.url(), .follow_redirects = true, .accept_compressed = true};
    EXPECT_EQ(error_of(client, request), kind) << reply;
  }
  TestServer silent([](auto&) { sleep_until(kNever); });
  EXPECT_EQ(error_of(HttpClient({.read_timeout = 100ms}), {.url = silent.url()}), timeout);
  EXPECT_EQ(error_of(client, {.url = closed}), refused);
  EXPECT_EQ(error_of(client, {.url = "http://" + kNoHost}), name_lookup);
}

// Clients share their connections, but not what they trust.
TEST(HttpClient, ChecksCertificatesUnlessToldNotTo) {
  TlsServer server([](auto& connection) {
    while (!connection.request().empty()) connection.answer("hello");
  });
  const HttpClient trusting({.check_certificates = false});
  EXPECT_EQ(get(trusting, server.url()), "hello");
  EXPECT_EQ(error_of(HttpClient(), {.url = server.url()}), HttpError::Kind::certificate);
  EXPECT_EQ(get(trusting, server.url()), "hello");

  // As companies have one, for what their proxies show.
  const TemporaryDirectory files;
  const std::string authority = files / "authority.pem", gone = files / "gone.pem";
  FILE* const file = std::fopen(authority.c_str(), "w");
  PEM_write_X509(file, SSL_CTX_get0_certificate(test_tls()));
  std::fclose(file);
  const std::string named = "https://localhost:" + std::to_string(server.port()) + "/";
  ::setenv("SSL_CERT_FILE", gone.c_str(), 1);
  EXPECT_EQ(error_of(HttpClient(), {.url = named}), HttpError::Kind::certificate);
  ::setenv("SSL_CERT_FILE", authority.c_str(), 1);
  EXPECT_EQ(get(HttpClient(), named), "hello");
  ::unsetenv("SSL_CERT_FILE");
}

// Companies lock an account after a few of them.
TEST(HttpClient, SendsARefusedLoginToItsProxyOnlyWhenAskedTo) {
  std::atomic<int> logins = 0;
  TestServer proxy([&](auto& connection) {
    for (auto request = connection.request(); !request.empty(); request = connection.request()) {
      if (request.find("Proxy-Authorization") != std::string::npos) ++logins;
      connection.send(
          "HTTP/1.1 407 No\r\nProxy-Authenticate: Basic realm=\"x\"\r\nContent-Length: 0\r\n\r\n");
    }
  });
  const HttpSettings settings{.proxy = HttpSettings::Proxy{proxy.url(), "me", "old"}};
  int expected = 0;
  for (const std::string scheme : {"https://", "https://", "http://", "http://"}) {
    const HttpRequest request{.url = scheme + std::string(kNoHost)};
    for (int i = 0; i < 3; ++i) {
      EXPECT_EQ(error_of(HttpClient(settings), request), HttpError::Kind::invalid_request);
    }
    EXPECT_EQ(logins, ++expected) << scheme;
    try_proxy_logins_again();
  }
}

TEST(HttpClient, EndsATransferThatIsDropped) {
  Watched<bool> gone;
  TestServer server([&](auto& connection) {
    connection.request();
    connection.send("HTTP/1.1 200 OK\r\n\r\nbeginning");
    connection.request();
    gone.set(true);
  });
  wait_for(HttpClient().send({.url = server.url()}).body());
  EXPECT_TRUE(within(30s, [&] { wait_for(gone.until(true)); }));
}

// Zeros in the "deflate" encoding: the first as it is, then `runs` times 258 more, each
// in 13 bits.
std::string packed_zeros(std::uint32_t runs) {
  std::string bits = "11000110000";
  for (std::uint32_t i = 0; i < runs; ++i) bits += "1100010100000";
  bits += "0000000";
  std::string packed = "\x78\x01";
  for (std::size_t i = 0; i < bits.size(); ++i) {
    if (i % 8 == 0) packed += '\0';
    if (bits[i] == '1') packed.back() = static_cast<char>(packed.back() | 1 << i % 8);
  }
  const std::uint32_t sum = htonl((1 + 258 * runs) % 65521 << 16 | 1);
  return packed.append(reinterpret_cast<const char*>(&sum), sizeof sum);
}

// A little compressed text may become a lot: the reader's pace and limit still count.
TEST(HttpClient, UnpacksNoFasterThanItsReader) {
  const std::size_t size = 1 + 258 * 40'000;
  const std::string packed = packed_zeros(40'000);
  TestServer server([&](auto& connection) {
    while (!connection.request().empty()) {
      connection.answer(packed, "Content-Encoding: deflate\r\n");
    }
  });
  const HttpRequest request = {.url = server.url(), .accept_compressed = true};
  const auto reply = HttpClient().send(request);
  sleep_for(50ms);
  const std::size_t first = wait_for(reply.body())->size();
  EXPECT_LT(first, 2'000'000u);
  EXPECT_EQ(first + reply.read_all(size).size(), size);
  EXPECT_EQ(error_of(HttpClient(), request), HttpError::Kind::too_large);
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
  TestServer here([](auto& connection) {
    while (!connection.request().empty()) connection.answer("direct");
  });
  TestServer proxy([&](auto& connection) {
    for (auto request = connection.request(); !request.empty(); request = connection.request()) {
      if (request.find("/redirect") == std::string::npos) {
        connection.answer(request);
      } else {
        connection.send("HTTP/1.1 302 Found\r\nContent-Length: 0\r\nLocation: " + here.url() +
                        "\r\n\r\n");
      }
    }
  });
  const HttpClient client({.proxy = HttpSettings::Proxy{proxy.url(), "me", "secret"}});
  // What the environment says about proxies is for clients without one of their own.
  ::setenv("NO_PROXY", "*", 1);
  EXPECT_THAT(get(client, "http://model.example/v1"),
              testing::AllOf(testing::StartsWith("GET http://model.example/v1 HTTP/1.1\r\n"),
                             HasSubstr("Proxy-Authorization: Basic bWU6c2VjcmV0\r\n")));
  ::unsetenv("NO_PROXY");
  EXPECT_EQ(get(client, here.url()), "direct");
  const HttpRequest request = {.url = "http://model.example/redirect", .follow_redirects = true};
  EXPECT_EQ(client.send(request).read_all(1000), "direct");

  const HttpClient wrong({.proxy = HttpSettings::Proxy{"http://me:secret@:port"}});
  try {
    get(wrong, "http://model.example/");
    FAIL();
  } catch (const HttpError& error) {
    EXPECT_EQ(error.what(), std::string("the address of the proxy is invalid"));
  }
}

TEST(HttpClient, AsksTheEnvironmentForAProxy) {
  TestServer proxy([](auto& connection) {
    connection.request();
    connection.send("HTTP/1.1 418 The proxy\r\nContent-Length: 0\r\n\r\n");
  });
  using Variables = std::vector<std::pair<const char*, std::string>>;
  const std::string to_proxy = proxy.url();
  const std::vector<std::tuple<Variables, std::string, bool>> cases = {
      {{{"HTTP_PROXY", to_proxy}}, "http://", true},
      {{{"HTTP_PROXY", to_proxy}}, "https://", false},
      {{{"HTTPS_PROXY", to_proxy}}, "https://", true},
      {{{"HTTPS_PROXY", to_proxy}}, "http://", false},
      {{{"ALL_PROXY", to_proxy}}, "http://", true},
      {{{"ALL_PROXY", to_proxy}}, "https://", true},
      {{{"ALL_PROXY", to_proxy}, {"NO_PROXY", "else.where, example"}}, "http://", false},
      {{{"ALL_PROXY", to_proxy}, {"NO_PROXY", "*"}}, "https://", false},
  };
  for (const auto& [variables, scheme, through_proxy] : cases) {
    for (const auto& [name, value] : variables) ::setenv(name, value.c_str(), 1);
    const int before = proxy.accepted();
    try {
      get(HttpClient(), scheme + kNoHost);
    } catch (const HttpError&) {
      // Without the proxy there is no such host, and through it no tunnel.
    }
    EXPECT_EQ(proxy.accepted() - before, through_proxy ? 1 : 0)
        << variables[0].first << " " << scheme;
    for (const auto& [name, value] : variables) ::unsetenv(name);
  }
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

TEST(HttpClient, MayBeGivenUpAtAnyMoment) {
  TestServer server([](auto& connection) {
    while (!connection.request().empty()) {
      connection.send("HTTP/1.1 200 OK\r\nTransfer-Encoding: chunked\r\n\r\n");
      for (int i = 0; i < 10; ++i) connection.send("5\r\nhello\r\n");
      connection.send("0\r\n\r\n");
    }
  });
  const HttpClient client;
  std::vector<Task<>> tasks;
  for (int i = 0; i < 400; ++i) {
    tasks.push_back(spawn([&, i] {
      auto reply = client.send({.url = server.url()});
      wait_for(reply.body());
      if (i % 2 == 0) reply.finish();
    }));
    sleep_for(std::chrono::microseconds(i % 7 * 50));
    if (i % 3 != 0) tasks[static_cast<std::size_t>(i * 7 / 8)].cancel();
  }
  tasks.clear();
  EXPECT_EQ(get(client, server.url()).size(), 50u);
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
    EXPECT_LT(time_to_cancel(url), 10s) << url;  // none of them ends so soon by itself
  }
}

// In a world where name servers never answer.
TEST(OtherProcessTest, DISABLED_LooksUpANameInVain) {
  const auto resolver = OtherProcess::argument() / "resolv.conf";
  std::ofstream(resolver) << "nameserver 127.0.0.53\noptions timeout:30\n";
  const Descriptor server(::socket(AF_INET, SOCK_DGRAM | SOCK_CLOEXEC, 0));
  const int shared = 1;  // with other runs of this test
  ::setsockopt(server.get(), SOL_SOCKET, SO_REUSEPORT, &shared, sizeof shared);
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
  EXPECT_LT(std::stoi(milliseconds), 20'000);
}

// The process ends in the middle of things, as it does when a step of the shutdown
// ran out of time.
TEST(HttpClientDeathTest, LetsTheProcessEndWhileItWorks) {
  GTEST_FLAG_SET(death_test_style, "threadsafe");
  const auto end_at_work = [] {
    static TlsServer server([](auto& connection) {
      while (!connection.request().empty()) connection.answer(std::string(100'000, 'x'));
    });
    for (int i = 0; i < 8; ++i) {
      spawn([] {
        for (;;) get(HttpClient({.check_certificates = false}), server.url());
      }).abandon();
    }
    sleep_for(50ms);
    std::exit(0);
  };
  for (int i = 0; i < 3; ++i) EXPECT_EXIT(end_at_work(), testing::ExitedWithCode(0), "");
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

TEST(Url, WhatIsShownOfItHoldsNoSecret) {
  EXPECT_EQ(public_url("https://me:word@api.example:8080/v1/chat?key=secret#x"),
            "https://api.example:8080/v1/chat");
  EXPECT_EQ(public_url("ftp://me:word@api.example/v1"), std::nullopt);
  EXPECT_EQ(public_url("api.example/v1"), std::nullopt);
}

TEST(Url, StaysAsItIsWritten) {
  EXPECT_EQ(encode_url("https://x.example/a b"), "https://x.example/a%20b");
  EXPECT_EQ(split_url("https://X.example./a")->port, "443");
}

TEST(Url, NamesItsHost) {
  EXPECT_EQ(url_host("https://me:word@API.Example:8080/v1?q#x"), "api.example");
  for (const char* url : {"api.example/v1", "file:///etc", ""}) {
    EXPECT_EQ(url_host(url), std::nullopt) << url;
  }
}

TEST(HttpDate, TakesEveryFormThatServersSend) {
  for (const char* text : {"Wed, 21 Oct 2015 07:28:00 GMT", "Wednesday, 21-Oct-15 07:28:00 GMT",
                           "Wed Oct 21 07:28:00 2015", "21 Oct 2015 09:28:00 +0200"}) {
    EXPECT_EQ(parse_http_date(text), 1'445'412'480) << text;
  }
  for (const char* text : {"", "-1", "2.5", "soon"}) EXPECT_EQ(parse_http_date(text), std::nullopt);
}

}  // namespace
}  // namespace brask
