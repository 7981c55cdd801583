#include "model_server.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <map>

#include "base/net/event_stream.h"

namespace brask {
namespace {

using namespace std::chrono_literals;
using testing::HasSubstr;

// The choices and the usage that an OpenAI client would see, joined.
struct Completion {
  std::string content;
  std::map<std::uint64_t, std::string> arguments;  // of each call
  std::string finish_reason;
  Json usage;
};

Completion complete(const std::string& url) {
  const auto reply = HttpClient().send({.url = url, .method = "POST", .body = "{}"});
  Completion whole;
  EventStream events(reply);
  for (auto event = wait_for(events); event->data != "[DONE]"; event = wait_for(events)) {
    const Json chunk = parse_json(event->data);
    EXPECT_EQ(chunk["object"], "chat.completion.chunk");
    if (!chunk["usage"].is_null()) whole.usage = chunk["usage"];
    for (const Json& choice : *chunk["choices"].array()) {
      whole.content += choice["delta"]["content"].text().value_or("");
      if (const auto* calls = choice["delta"]["tool_calls"].array()) {
        const Json& call = calls->at(0);
        whole.arguments[call["index"].natural().value()] +=
            call["function"]["arguments"].text().value();
      }
      whole.finish_reason = choice["finish_reason"].text().value_or("");
    }
  }
  EXPECT_EQ(wait_for(events), std::nullopt);
  return whole;
}

TEST(ModelServer, PlaysWholeRepliesAndRemembersTheRequests) {
  ModelServer server;
  server.reply(text({"Hel", "l\u00F6"}));
  server.reply(text({"Hel", "l\u00F6"}).cut(1));  // also in the middle of a letter
  server.reply(tool_calls({{"call_1", "Read", {{"path", "a.txt"}}}, {"call_2", "Stop", nullptr}}));
  server.reply(status(503, {{"Retry-After", "1"}}));
  for (int i = 0; i < 2; ++i) {
    const Completion spoken = complete(server.url());
    EXPECT_EQ(spoken.content, "Hell\u00F6");
    EXPECT_EQ(spoken.finish_reason, "stop");
    EXPECT_EQ(spoken.usage["total_tokens"], 15);
  }
  const Completion called = complete(server.url());
  EXPECT_THAT(called.arguments, testing::ElementsAre(testing::Pair(0, R"({"path":"a.txt"})"),
                                                     testing::Pair(1, "null")));
  EXPECT_EQ(called.finish_reason, "tool_calls");

  const auto busy = HttpClient().send({.url = server.url()});
  const HttpHead head = wait_for(busy.head());
  EXPECT_EQ(head.status, 503);
  EXPECT_EQ(head.header("retry-after"), "1");
  busy.read_all(1000);
  EXPECT_THAT(HttpClient().send({.url = server.url()}).read_all(1000), HasSubstr("no reply"));

  EXPECT_EQ(server.requests(), 5u);
  const ServedRequest first = server.request();
  EXPECT_THAT(first.bytes, testing::StartsWith("POST /v1 HTTP/1.1\r\n"));
  EXPECT_EQ(first.body(), Json(JsonObject()));
  EXPECT_EQ(server.request().connection, first.connection) << "it was left open";
}

TEST(ModelServer, BreaksRepliesInEveryWay) {
  const HttpHeaders hundred = {{"Content-Length", "100"}};
  const std::vector<std::tuple<ScriptedReply, std::string, std::string>> cases = {
      // what happens, what the client gets of the body, and how it ends
      {stall(), "", "timed out"},
      {event_stream().hold(), "", "timed out"},
      {event_stream().chunk("data: x\n\n").hold(), "data: x\n\n", "timed out"},
      {event_stream().write("9\r\ndata").close(), "data", "closed"},
      {event_stream().write("9\r\ndata").reset(), "data", "reset"},
      {ScriptedReply().head(200, hundred).write("short").close(), "short", "closed"},
      {ScriptedReply().close(), "", "Empty reply"},
  };
  ModelServer server;
  for (std::size_t at = 0; at < cases.size(); ++at) {
    const auto& [script, got, end] = cases[at];
    server.reply(script);
    const auto reply = HttpClient({.read_timeout = 200ms}).send({.url = server.url()});
    std::string body;
    try {
      while (const auto piece = wait_for(reply.body())) body += *piece;
      ADD_FAILURE() << at;
    } catch (const HttpError& error) {
      EXPECT_THAT(error.what(), HasSubstr(end)) << at;
    }
    EXPECT_EQ(body, got) << at;
  }
}

TEST(ModelServer, TellsWhenThingsHappenedToSeveralClientsAtOnce) {
  ModelServer server;
  const auto ask = [&](const std::string& who) {
    return HttpClient().send({.url = server.url(), .method = "POST", .body = who});
  };
  server.reply(event_stream().repeat("8\r\n: ping\n\n\r\n", 10ms), "patient");
  server.reply(event_stream().chunk("one").pause(50ms).chunk("two").end(), "hasty");
  const auto before = Clock::now();
  {
    const auto patient = ask("patient");
    for (int i = 0; i < 3; ++i) {
      EXPECT_THAT(wait_for(patient.body()).value_or(""), testing::StartsWith(": ping\n\n"));
    }
    const auto hasty = ask("hasty");
    EXPECT_EQ(wait_for(hasty.body()), "one");
    EXPECT_EQ(wait_for(hasty.body()), "two");
    EXPECT_LT(server.written("two"), Clock::now());
    EXPECT_GE(server.written("two") - server.written("one"), 50ms);
    EXPECT_GT(server.written("one"), before);
  }
  const auto dropped = Clock::now();
  const ServedRequest patient = server.request();
  EXPECT_THAT(patient.bytes, testing::EndsWith("patient"));
  EXPECT_GT(server.hung_up(patient.connection), patient.at);
  EXPECT_LT(server.hung_up(patient.connection) - dropped, 60s);
}

TEST(ModelServer, IsAlsoReachedWithTlsAndAsAProxy) {
  ModelServer server("me:secret");
  const auto get = [&](const std::string& url, const std::string& password, bool check) {
    const HttpClient client({.check_certificates = check,
                             .proxy = HttpSettings::Proxy{server.url(""), "me", password}});
    const auto reply = client.send({.url = url});
    const int status = wait_for(reply.head()).status;
    reply.read_all(1000);
    return status;
  };
  for (int i = 0; i < 3; ++i) server.reply(status(200));
  EXPECT_EQ(get(server.tls_url(), "secret", false), 200);
  EXPECT_EQ(get("http://model.example/v1", "secret", true), 200);
  EXPECT_THROW(get("http://model.example/v1", "wrong", true), HttpError);
  EXPECT_EQ(get("https://model.example/v1", "secret", false), 200);
  EXPECT_THROW(get("https://model.example/v1", "secret", true), HttpError);
  EXPECT_THROW(get("https://model.example/v1", "wrong", false), HttpError);
  EXPECT_THROW(get(server.tls_url(), "secret", true), HttpError);
}

}  // namespace
}  // namespace brask
