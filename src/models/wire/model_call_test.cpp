#include "models/wire/model_call.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "base/async/task.h"
#include "base/async/watched.h"
#include "base/failure_of.h"
#include "models/engine_settings.h"
#include "models/wire/test_model.h"

namespace brask {
namespace {

using namespace std::chrono_literals;
using testing::AllOf;
using testing::ElementsAre;
using testing::HasSubstr;
using testing::Not;
using Kind = StreamEvent::Kind;

// What somebody sees who shows a reply while it comes.
struct Listener {
  std::string text;
  std::vector<Kind> events;  // the same one again counts once
  std::vector<ModelRetry> retries;
  RejectedMembers rejected;

  ModelReply call(const EngineSettings& config) {
    text.clear();
    const WireFormat& format = wire_format(config.provider);
    const WireItems input = {format.user_message({{{"type", "input_text"}, {"text", "Hello"}}})};
    ModelReply reply = call_model({.config = config,
                                   .input = input,
                                   .tools = {},
                                   .rejected = &rejected,
                                   .on_event =
                                       [this](const StreamEvent& event) {
                                         if (event.kind == Kind::text) text += event.text;
                                         if (events.empty() || events.back() != event.kind) {
                                           events.push_back(event.kind);
                                         }
                                       },
                                   .on_retry =
                                       [this](const ModelRetry& retry) {
                                         text.clear();
                                         events.clear();
                                         retries.push_back(retry);
                                       }});
    EXPECT_EQ(text, format.digest(reply, true).text);
    return reply;
  }
};

ModelError error_of(const EngineSettings& config) {
  try {
    Listener().call(config);
  } catch (const ModelError& error) {
    return error;
  }
  throw Failure("There was no error");
}

TEST(ModelCall, TriesAgainUntilTheServiceAnswers) {
  TestModel model({TestModel::fails(503), TestModel::fails(503), TestModel::says({"Hel", "lo"})});
  Listener listener;
  const ModelReply reply = listener.call(model.config());
  EXPECT_EQ(listener.text, "Hello");
  EXPECT_THAT(listener.events, ElementsAre(Kind::text, Kind::item_finished, Kind::completed));
  EXPECT_EQ(reply.stop_reason, "stop");
  ASSERT_EQ(listener.retries.size(), 2u);
  for (std::uint32_t number : {1, 2}) {
    const ModelRetry& retry = listener.retries[number - 1];
    EXPECT_EQ(retry.attempt, number);
    EXPECT_EQ(retry.most_attempts, 4u);
    EXPECT_EQ(retry.delay_s, number * 0.25);
    EXPECT_EQ(retry.status, 503);
    EXPECT_EQ(retry.kind, "request");
  }
}

TEST(ModelCall, BeginsAgainWhenAStreamBreaks) {
  const std::string beginning = TestModel::delta({{"content", "Help"}});
  const auto whole = TestModel::says({"Hel", "lo"});
  const auto unstreamed = [](auto& connection) {
    connection.answer(R"({"choices":[{"message":{"content":"Hello"},"finish_reason":"stop"}]})",
                      "Content-Type: application/json\r\n");
  };
  const auto break_off = [&](auto& connection) {
    TestModel::begin_stream(connection, beginning);
    throw std::system_error(ECONNRESET, std::generic_category());
  };
  for (const auto& answers : std::vector<std::vector<TestModel::Answer>>{
           {break_off, whole},
           {break_off, unstreamed},
           {TestModel::streams(beginning), whole},
           {TestModel::streams(beginning + TestModel::event("{")), whole},
           {TestModel::streams(beginning + TestModel::event(R"({"error":"busy"})")), whole},
       }) {
    TestModel model(answers);
    Listener listener;
    listener.call(model.config());
    EXPECT_EQ(listener.text, "Hello");
    EXPECT_THAT(listener.events, ElementsAre(Kind::text, Kind::item_finished, Kind::completed));
    ASSERT_EQ(listener.retries.size(), 1u);
    EXPECT_EQ(listener.retries[0].kind, "stream");
  }
}

// Some services cut texts without regard to characters.
TEST(ModelCall, PutsCharactersTogetherThatWereCut) {
  const auto says = [](const std::string& piece) {
    return TestModel::event(R"({"choices":[{"delta":{"content":")" + piece + R"("}}]})");
  };
  TestModel model({TestModel::streams(says(R"(1\uD83D)") + says(R"(\uDE00 2\\ud83d)") +
                                      says(R"(\ud83d)") + says(R"(3 \ud83d)") + TestModel::end())});
  Listener listener;
  listener.call(model.config());
  EXPECT_EQ(listener.text, R"(1😀 2\ud83d�3 �)");
  EXPECT_TRUE(listener.retries.empty());
}

TEST(ModelCall, GivesUpWhereNothingWillChange) {
  const std::vector<std::pair<TestModel::Answer, std::string>> cases = {
      {TestModel::fails(400, "No such model"), "HTTP 400: No such model"},
      {TestModel::fails(429, R"({"error":{"code":"insufficient_quota"}})"),
       R"(HTTP 429: {"error":{"code":"insufficient_quota"}})"},
      {TestModel::fails(401, R"({"error":{"message":"Wrong key","code":"invalid_api_key"}})"),
       "HTTP 401: Wrong key (invalid_api_key)"},
      {TestModel::fails(403, "<html>Blocked</html>", "Content-Type: text/html\r\n"),
       "HTTP 403: the answer is a web page"},
      {TestModel::fails(500, "The prompt is too long"), "HTTP 500: The prompt is too long"},
      {TestModel::fails(503, "Closed", "Retry-After: 1000000000\r\n"), "HTTP 503: Closed"},
      {TestModel::fails(429, "Enough", "Retry-After: 1000000000\r\n"), "HTTP 429: Enough"},
      {TestModel::streams(TestModel::event(R"({"error":{"type":"invalid_request_error"}})")),
       R"({"error":{"type":"invalid_request_error"}})"},
      {TestModel::fails(200, R"({"code": 1001, "msg": "token expired"})",
                        "Content-Type: application/json\r\n"),
       "token expired"},
  };
  for (const auto& [answer, text] : cases) {
    TestModel model({answer});
    for (std::size_t call : {1, 2}) {  // nor does the first one block the second
      EXPECT_EQ(error_of(model.config()).what(), text);
      EXPECT_EQ(model.requests().size(), call);
    }
  }
  TestModel elsewhere({TestModel::fails(404, "Nope")});
  EXPECT_THAT(error_of(elsewhere.config()).what(), HasSubstr("nothing at http://127.0.0.1"));
  for (const bool stream : {true, false}) {
    TestModel page({TestModel::fails(200, "<p>Welcome\n\n</p>", "Content-Type: text/html\r\n")});
    auto wrong = page.config();
    wrong.stream = stream;
    EXPECT_THAT(error_of(wrong).what(), HasSubstr("answers with a web page"));
    EXPECT_EQ(page.requests().size(), 1u);
  }
  TestModel model({TestModel::fails(503)});
  auto config = model.config();
  config.request_max_retries = 1;
  config.unbounded_connection_retries = false;
  EXPECT_EQ(error_of(config).waited_s, 0.25);
  EXPECT_EQ(model.requests().size(), 2u);
}

// Where somebody waits for the answer, and no other model could give it.
TEST(ModelCall, WaitsForAnOverloadedService) {
  const auto busy =
      TestModel::streams(TestModel::event(R"({"error":{"code":"overloaded_error"}})"));
  const std::vector<TestModel::Answer> answers = {TestModel::fails(503), TestModel::fails(529),
                                                  busy, TestModel::says({"Hi"})};
  std::vector<TestModel::Answer> outage = answers;
  outage.insert(outage.begin(), [](auto&) {  // hangs up
    throw std::system_error(ECONNRESET, std::generic_category());
  });
  TestModel model(outage);
  auto config = model.config();
  config.request_max_retries = config.stream_max_retries = 0;
  Listener listener;
  listener.call(config);
  EXPECT_EQ(listener.text, "Hi");
  EXPECT_EQ(listener.retries.size(), 4U);

  TestModel other(answers);
  config = other.config();
  config.request_max_retries = 0;
  config.stand_ins = {[](EngineSettings&) {}};
  EXPECT_EQ(error_of(config).status, 503);
}

TEST(ModelCall, GoesOnTryingWhileThereIsNoWayToTheService) {
  EngineSettings config;
  config.provider = ProviderKind::openai_chat;
  config.api_base = "http://127.0.0.1:1/v1";
  config.request_max_retries = 0;
  Watched<int> retries{0};
  const std::vector<Json> tools;
  auto call = spawn([&] {
    call_model({.config = config, .input = {}, .tools = tools, .on_retry = [&](const ModelRetry&) {
                  retries.update([](int& count) { ++count; });
                }});
  });
  wait_for(retries.until([](int count) { return count >= 2; }));
  call.cancel();  // as the user does
  EXPECT_THROW(call.join(), TaskCancelled);
  config.unbounded_connection_retries = false;
  EXPECT_EQ(error_of(config).status, 0);
}

TEST(ModelCall, SharesThePauseThatAServiceAsksFor) {
  TestModel model({TestModel::fails(429, "{}", "Retry-After: 1000\r\n"), TestModel::says({"Hi"})});
  const auto config = model.config();
  const std::vector<Json> tools;
  Watched<bool> paused;
  auto limited = spawn([&] {
    call_model(
        {.config = config, .input = {}, .tools = tools, .on_retry = [&](const ModelRetry& it) {
           EXPECT_EQ(it.delay_s, 1000);
           paused.set(true);
         }});
  });
  wait_for(paused.until(true));
  Listener other;  // hears how long that takes, too
  EXPECT_FALSE(within(50ms, [&] { other.call(config); }));
  ASSERT_EQ(other.retries.size(), 1u);
  EXPECT_GT(other.retries[0].delay_s, 900);
  EXPECT_EQ(other.retries[0].status, 429);

  auto hasty = config;
  hasty.retry_budget_s = 0.1;
  EXPECT_EQ(error_of(hasty).status, 429);
  EXPECT_EQ(model.requests().size(), 1u);

  // Whoever has another model to ask doesn't wait for this one.
  auto pooled = config;
  pooled.stand_ins = {[](EngineSettings&) {}};
  EXPECT_EQ(error_of(pooled).status, 429);
  EXPECT_EQ(model.requests().size(), 1u);

  auto stranger = config;
  stranger.api_key = "another";
  EXPECT_EQ(Listener().call(stranger).throttle_waits, 0u);
}

// It costs something whether or not anybody has read it to its end.
TEST(ModelCall, TellsWhatBrokenAnswersHaveUsedUp) {
  const std::string begun =
      TestModel::event(R"({"type":"message_start","message":{"usage":{"input_tokens":140000}}})");
  const std::string said =
      TestModel::event(
          R"({"type":"content_block_start","index":0,"content_block":{"type":"text"}})") +
      TestModel::event(
          R"({"type":"content_block_delta","index":0,"delta":{"type":"text_delta","text":"Hi"}})");
  TestModel model({TestModel::streams(begun), [&](auto& connection) {
                     TestModel::begin_stream(connection, begun + said);
                     sleep_for(1h);
                   }});
  EngineSettings config = model.config();
  config.provider = ProviderKind::anthropic;
  Watched<int> told{0};
  Watched<bool> heard;
  auto call = spawn([&] {
    call_model({.config = config,
                .input = {},
                .tools = {},
                .on_event = [&](const StreamEvent& it) { heard.set(it.kind == Kind::text); },
                .on_broken_off =
                    [&](const ModelReply& reply) {
                      EXPECT_EQ(reply.usage.value().input_tokens, 140'000u);
                      told.update([](int& count) { ++count; });
                    }});
  });
  wait_for(heard.until(true));
  EXPECT_EQ(told.get(), 1);
  call.cancel();  // the second attempt
  EXPECT_THROW(call.join(), TaskCancelled);
  EXPECT_EQ(wait_for(told.until(2)), 2);
}

TEST(ModelCall, GoesOnWhenThePauseIsOver) {
  Guarded<std::vector<Deadline>> asked;
  const auto note = [&](TestModel::Answer answer) {
    return [&asked, answer = std::move(answer)](auto& connection) {
      asked.lock()->push_back(Clock::now());
      answer(connection);
    };
  };
  TestModel model(
      {note(TestModel::fails(429, "{}", "Retry-After: 2\r\n")), note(TestModel::says({"Hi"}))});
  const ModelReply reply = Listener().call(model.config());
  EXPECT_EQ(reply.throttle_waits, 1u);
  EXPECT_GT(reply.throttle_wait_s, 0);
  const auto times = asked.lock();
  ASSERT_EQ(times->size(), 2u);
  EXPECT_GE((*times)[1] - (*times)[0], 2s);
}

TEST(ModelCall, EndsAStalledStreamWhateverCommentsItSends) {
  TestModel model({[](auto& connection) {
    TestModel::begin_stream(connection, TestModel::delta({{"content", "Hel"}}));
    for (;;) {
      sleep_for(50ms);
      connection.send(": still here\n\n");
    }
  }});
  auto config = model.config();
  config.stream_idle_timeout_ms = 2000;
  config.stream_heartbeat_ms = 100;
  config.stream_max_retries = 0;
  Listener listener;
  const std::string failure = failure_of([&] { listener.call(config); });
  EXPECT_THAT(failure, HasSubstr("stalled without meaningful progress for 2.0s"));
  EXPECT_EQ(listener.text, "Hel");
  EXPECT_EQ(listener.events.back(), Kind::waiting);
}

TEST(ModelCall, EndsAtOnceWhenCancelledWhateverItWaitsFor) {
  const auto stall = [](auto&) { sleep_for(1h); };
  for (const auto& answer : std::vector<TestModel::Answer>{
           stall,                   // the head of a reply
           [&](auto& connection) {  // the next event
             TestModel::begin_stream(connection, TestModel::delta({{"content", "Hel"}}));
             stall(connection);
           },
           [&](auto& connection) {  // the rest of an error
             connection.send("HTTP/1.1 400 No\r\nContent-Length: 9\r\n\r\n");
             stall(connection);
           },
           TestModel::fails(503, "", "Retry-After: 100\r\n"),  // the next attempt
           TestModel::fails(429, "", "Retry-After: 100\r\n"),  // the end of a rate limit
       }) {
    TestModel model({answer});
    auto call = spawn([&] { Listener().call(model.config()); });
    while (model.requests().empty()) sleep_for(1ms);
    sleep_for(50ms);
    call.cancel();
    EXPECT_TRUE(within(60s, [&] { EXPECT_THROW(call.join(), TaskCancelled); }));
  }
}

TEST(ModelCall, TellsNobodyASecret) {
  // The service quotes all that it was sent, as text and within JSON.
  const std::vector<std::string> secrets = {"key-1",  "hush-2",   "token-3",
                                            "user-4", "pass%2F5", "w-6"};
  for (const bool as_json : {false, true}) {
    TestServer server([&](auto& connection) {
      std::string said = connection.request() + " proxy http://user-4:pass%2F5@proxy w-6";
      if (as_json) said = write_json({{"error", {{"message", said}, {"Authorization", "new-7"}}}});
      TestModel::fails(400, said)(connection);
    });
    EngineSettings config;
    config.provider = ProviderKind::openai_chat;
    config.api_base = server.url();
    config.api_key = "key-1";
    config.custom_headers = {{"X-Custom", "hush-2"}, {"Cookie", "Bearer token-3"}};
    config.proxy_url = "http://user-4:pass%2F5@proxy.example";
    config.proxy_password = "w-6";
    const ModelError error = error_of(config);
    EXPECT_THAT(error.what(), HasSubstr("X-Custom: [REDACTED]"));
    for (const std::string& secret : secrets) {
      EXPECT_THAT(error.message, Not(HasSubstr(secret)));
    }
    EXPECT_THAT(error.message, Not(HasSubstr("new-7")));
  }

  EngineSettings config = TestModel({TestModel::says({"Hi"})}).config();
  config.custom_headers = {{"X-Custom", "a\r\nX-Other: b"}};
  EXPECT_THAT(error_of(config).what(),
              AllOf(HasSubstr("invalid header"), Not(HasSubstr("X-Other"))));
}

TEST(ModelCall, LeavesWordsWholeThatHoldAShortKey) {
  const std::string said = "This model's maximum context length is 8192 tokens";
  for (const std::string key : {"x", "text", "819"}) {
    TestModel model({TestModel::fails(400, said + ", " + key)});
    EngineSettings config = model.config();
    config.api_key = key;
    const ModelError error = error_of(config);
    EXPECT_EQ(error.message, said + ", [REDACTED]");
    EXPECT_TRUE(error.is_context_overflow());
  }
  // This one can't be meant by chance.
  TestModel model({TestModel::fails(400, "No such user%3Apa55%40host")});
  EngineSettings config = model.config();
  config.api_key = "pa55";
  EXPECT_EQ(error_of(config).message, "No such user%3A[REDACTED]%40host");
}

TEST(ModelCall, LeavesOutWhatAnEndpointRefuses) {
  TestModel model({TestModel::fails(422, R"({"detail":[{"loc":["body","stream_options"],)"
                                         R"("type":"extra_forbidden"}]})"),
                   TestModel::says({"Hi"})});
  auto config = model.config();
  Listener listener;
  for (int call = 0; call < 2; ++call) listener.call(config);
  EXPECT_TRUE(listener.retries.empty());
  ASSERT_EQ(model.requests().size(), 3u);
  EXPECT_NE(model.asked(0).find("stream_options"), nullptr);
  for (int request : {1, 2}) EXPECT_EQ(model.asked(request).find("stream_options"), nullptr);

  config.model = "other-model";
  listener.call(config);
  EXPECT_NE(model.asked(3).find("stream_options"), nullptr);
}

TEST(ModelCall, SendsAnotherValueInThePlaceOfARefusedOne) {
  TestModel model({TestModel::fails(400, R"({"error":{"message":"Invalid value: 'xhigh'.",)"
                                         R"("param":"reasoning_effort","code":"invalid_value"}})"),
                   TestModel::says({"Hi"})});
  auto config = model.config();
  config.model = "gpt-5";
  Listener listener;
  for (const char* effort : {"xhigh", "xhigh", "high"}) {
    config.reasoning_effort = effort;
    listener.call(config);
  }
  ASSERT_EQ(model.requests().size(), 4u);
  for (int request : {1, 2}) EXPECT_EQ(model.asked(request)["reasoning_effort"], Json());
  EXPECT_EQ(model.asked(3)["reasoning_effort"], "high");
}

// Who has mistyped an address mends it while the turn waits for nobody.
TEST(ModelCall, GoesTheWayThatTheSettingsHaveByNow) {
  TestModel model({TestModel::says({"Hi"})});
  auto config = model.config();
  config.api_base = "http://127.0.0.1:9/v1";
  int tries = 0;
  config.renew_route = [&](EngineSettings& now) {
    if (++tries < 3) return true;
    now.api_base = model.config().api_base;
    now.api_key = "new-key";
    return tries < 4;
  };
  Listener listener;
  listener.call(config);
  EXPECT_EQ(listener.retries.size(), 2u);
  EXPECT_THAT(model.requests().at(0), HasSubstr("Bearer new-key"));
  EXPECT_THAT(error_of(config).what(), HasSubstr("isn't among the models")) << "nor is that asked";
}

TEST(ModelCall, WaitsNoLongerForAWayThatTheUserHasLeft) {
  for (const int status : {429, 503}) {
    TestModel model(
        {TestModel::fails(status, "{}", "Retry-After: 900\r\n"), TestModel::says({"Hi"})});
    auto config = model.config();
    config.api_key = "old-key-" + std::to_string(status);
    config.renew_route = [&](EngineSettings& now) {
      if (!model.requests().empty()) now.api_key = "new-key-" + std::to_string(status);
      return true;
    };
    Listener().call(config);
    EXPECT_THAT(model.requests().at(1), HasSubstr("Bearer new-key-")) << status;
  }
}

// Each has to be paid.
TEST(ModelCall, BuysABrokenAnswerOnlyAFewTimes) {
  const Json overloaded = {{"error", {{"type", "overloaded_error"}, {"message", "Overloaded"}}}};
  TestModel model({TestModel::streams(TestModel::delta({{"content", "Hel"}}) +
                                      TestModel::event(write_json(overloaded)))});
  auto config = model.config();
  config.stream_max_retries = 2;
  EXPECT_STREQ(error_of(config).what(),
               "`test-model` has not finished its answer: Overloaded (overloaded_error). Try again "
               "later, or choose another model.");
  EXPECT_EQ(model.requests().size(), 3u);
  config.stand_ins = {[](EngineSettings&) {}};
  error_of(config);
  EXPECT_EQ(model.requests().size(), 5u);
}

// Behind a name of the user's own nobody can tell what a model takes.
TEST(ModelCall, GivesTheLimitOfTheAnswerTheNameThatTheModelTakes) {
  TestModel model(
      {TestModel::fails(400, R"({"error":{"message":"Unsupported parameter: 'max_tokens')"
                             R"( Use 'max_completion_tokens' instead."}})"),
       TestModel::says({"Hi"})});
  auto config = model.config();
  config.max_output_tokens = 32;
  Listener listener;
  for (int call = 0; call < 2; ++call) listener.call(config);
  ASSERT_EQ(model.requests().size(), 3u);
  for (int request : {1, 2}) {
    EXPECT_EQ(model.asked(request)["max_completion_tokens"], Json(32));
    EXPECT_EQ(model.asked(request).find("max_tokens"), nullptr);
  }
}

// The Messages format wants a limit, so an unknown model gets one that we have guessed.
TEST(ModelCall, AsksForAShorterAnswerWhateverTheWordsAreThatRefuseAGuess) {
  std::vector<std::uint64_t> asked;
  bool likes_the_rest = true;
  TestModel model({[&](TestServer::Connection& connection) {
    asked.push_back(model.asked(model.requests().size() - 1)["max_tokens"].natural().value_or(0));
    if (asked.back() > 4096 || !likes_the_rest) {
      return TestModel::fails(400, "Invalid value for max output tokens: too large")(connection);
    }
    connection.answer(R"({"type":"message","role":"assistant","stop_reason":"end_turn",)"
                      R"("content":[{"type":"text","text":"Hi"}]})",
                      "Content-Type: application/json\r\n");
  }});
  auto config = model.config();
  config.provider = ProviderKind::anthropic;
  config.stream = false;
  Listener listener;
  for (int call = 0; call < 2; ++call) listener.call(config);
  EXPECT_THAT(asked, ElementsAre(128'000, 8192, 4096, 4096));
  asked.clear();
  config.max_output_tokens = 9000;  // the user has said so
  EXPECT_EQ(error_of(config).status, 400);
  EXPECT_THAT(asked, ElementsAre(9000));
  asked.clear();
  likes_the_rest = false;
  config.max_output_tokens.reset();
  EXPECT_EQ(error_of(config).status, 400);
  EXPECT_THAT(asked, ElementsAre(128'000, 8192, 4096));
}

TEST(ModelCall, GoesOnAloneWhenTheServiceHasForgottenTheConversation) {
  const auto forgotten =
      TestModel::fails(400, R"({"error":{"message":"Previous response with id 'r1' not found."}})");
  TestModel model({forgotten, TestModel::says({"Hi"})});
  auto config = model.config();
  config.request_extra = {{"previous_response_id", "r1"}, {"temperature", 0}};
  config.custom_headers = {{"X-Thread-ID", "t1"}, {"X-Team", "7"}};
  Listener listener;
  for (int call = 0; call < 2; ++call) listener.call(config);
  ASSERT_EQ(model.requests().size(), 3u);
  EXPECT_EQ(model.asked(0)["previous_response_id"], "r1");
  for (int request : {1, 2}) {
    EXPECT_EQ(model.asked(request).find("previous_response_id"), nullptr);
    EXPECT_EQ(model.asked(request)["temperature"], 0);
    EXPECT_THAT(model.requests()[request],
                AllOf(HasSubstr("X-Team"), Not(HasSubstr("X-Thread-ID"))));
  }
  // Another one may still be known.
  (*config.request_extra)["previous_response_id"] = "r2";
  listener.call(config);
  EXPECT_EQ(model.asked(3)["previous_response_id"], "r2");

  // It wasn't we who named a response.
  TestModel other({forgotten});
  config = other.config();
  config.custom_headers = {{"X-Thread-ID", "t1"}};
  EXPECT_EQ(error_of(config).status, 400);
  EXPECT_EQ(other.requests().size(), 1u);
}

TEST(ModelCall, EndsAReplyThatWouldFillTheMemory) {
  std::string nothings = "{}";
  for (int i = 0; i < 60'000; ++i) nothings += ",{}";
  const std::string events[] = {
      TestModel::event(R"({"choices":[{"delta":{"reasoning_details":[)" + nothings + "]}}]}"),
      TestModel::delta({{"content", std::string(60'000, 'x')}}),
      "data: " + std::string(60'000, 'x')};
  for (const std::string& event : events) {
    TestModel model({[&](auto& connection) {
      TestModel::begin_stream(connection, "");
      for (;;) connection.send(event);
    }});
    EXPECT_STREQ(error_of(model.config()).what(), "the reply of the model is too large");
    EXPECT_EQ(model.requests().size(), 1u);
  }
}

TEST(ModelCall, SendsTheHeadersAndTheBodyThatItIsTold) {
  TestModel model({TestModel::says({"Hi"})});
  auto config = model.config();
  config.custom_headers = {{" authorization ", "Basic abc"}, {"X-Team", "7"}, {" ", "none"}};
  config.reasoning_effort = "high";
  config.catalog_request_policy = [](Json& body, std::optional<std::string_view> effort) {
    body.set("effort", effort.value_or(""));
  };
  Listener().call(config);
  EXPECT_THAT(model.requests()[0],
              AllOf(testing::StartsWith("POST /v1/chat/completions HTTP/1.1\r\n"),
                    HasSubstr("User-Agent: brask-corvale/1.2.0\r\n"),
                    HasSubstr("authorization: Basic abc\r\n"), HasSubstr("X-Team: 7\r\n"),
                    Not(HasSubstr("Bearer"))));
  EXPECT_EQ(model.asked(0)["effort"], "high");

  config.catalog_request_policy = [](Json&, auto) { throw Failure("Not with test-key"); };
  EXPECT_STREQ(error_of(config).what(), "Not with [REDACTED]");
  EXPECT_EQ(model.requests().size(), 1u);
}

// Otherwise the chat would be at its end.
TEST(ModelCall, KeepsACallWithoutNameAndIdInAFormThatServicesTake) {
  const Json object = JsonObject();
  const Json in_chat = {{"id", ""}, {"function", {{"name", ""}, {"arguments", "{}"}}}};
  const std::vector<std::pair<ProviderKind, Json>> replies = {
      {ProviderKind::openai_chat, {{"role", "assistant"}, {"tool_calls", JsonArray{in_chat}}}},
      {ProviderKind::openai_chat, {{"role", "assistant"}, {"tool_calls", JsonArray{object}}}},
      {ProviderKind::openai_responses,
       JsonArray{{{"type", "function_call"}, {"call_id", " "}, {"arguments", "{}"}}}},
      {ProviderKind::anthropic, JsonArray{{{"type", "tool_use"}, {"input", object}}}},
      {ProviderKind::gemini, JsonArray{{{"functionCall", {{"name", " "}, {"args", object}}}}}},
  };
  for (const auto& [kind, output] : replies) {
    const WireFormat& format = wire_format(kind);
    ReplyDigest digest = format.digest({.output = output}, false);
    ASSERT_EQ(digest.calls.size(), 1u) << to_word(kind);
    EXPECT_TRUE(digest.calls[0].refusal);
    EXPECT_THAT(write_json(digest.items[0]),
                AllOf(HasSubstr(R"("name":"tool")"), testing::ContainsRegex("id\":\"g?call_")));
    digest.items.push_back(format.tool_result(digest.calls[0].id, "no"));
    EXPECT_EQ(format.pair_calls(digest.items, "lost"), 0u) << to_word(kind);
  }
}

// Also where an earlier version has written them.
TEST(ModelCall, SendsCallsUnderNamesThatServicesTake) {
  const std::string name = "functions.Read File" + std::string(60, 'x');
  const std::pair<ProviderKind, Json> kItems[] = {
      {ProviderKind::openai_chat,
       {{"role", "assistant"},
        {"tool_calls",
         JsonArray{{{"id", "c"}, {"function", {{"name", name}, {"arguments", ""}}}}}}}},
      {ProviderKind::openai_responses,
       {{"type", "function_call"}, {"call_id", "c"}, {"name", name}, {"arguments", ""}}},
      {ProviderKind::anthropic,
       {{"role", "assistant"},
        {"content",
         JsonArray{{{"type", "tool_use"}, {"id", "c"}, {"name", name}, {"input", JsonObject()}}}}}},
      {ProviderKind::gemini,
       {{"role", "model"},
        {"parts", JsonArray{{{"functionCall", {{"name", name}, {"args", JsonObject()}}}}}}}}};
  for (const auto& [kind, item] : kItems) {
    TestModel model({TestModel::fails(400)});
    auto config = model.config();
    config.provider = kind;
    const WireItems items = {item};
    const std::vector<Json> tools;
    EXPECT_THROW(call_model({.config = config, .input = items, .tools = tools}), ModelError);
    EXPECT_THAT(model.requests().at(0),
                AllOf(HasSubstr("\"functions_Read_File" + std::string(45, 'x') + "\""),
                      Not(HasSubstr(R"("arguments":"")"))))
        << to_word(kind);
  }
}

// Without them, a tool that needs none would do more than the model has asked for.
TEST(ModelCall, RunsNoToolWithoutItsArguments) {
  const Json object = {{"a", 1}};
  struct Case {
    Json arguments;
    std::string read;     // what the tool gets and the service hears again
    std::string refusal;  // how it ends
  };
  const Case kTold[] = {{R"({"a":1})", R"({"a":1})", ""},
                        {object, R"({"a":1})", ""},
                        {nullptr, "{}", ""},
                        {JsonArray{object}, "{}", R"(: `[{"a":1}]` is none)"},
                        {"{\n\"a\":\"says \"no\"\"}", "{}",
                         R"(: expected `,` or `}` at line 2 column 12, behind `{
"a":"says "`)"}};
  const auto check = [](ProviderKind kind, const Json& output, const Case& it, const Json& kept) {
    const ReplyDigest digest = wire_format(kind).digest({.output = output}, false);
    const std::string refusal = digest.calls[0].refusal.value_or("");
    EXPECT_THAT(refusal, testing::EndsWith(it.refusal)) << to_word(kind);
    EXPECT_EQ(refusal.empty(), it.refusal.empty()) << refusal;
    if (refusal.empty()) EXPECT_EQ(digest.calls[0].arguments, it.read);
    EXPECT_THAT(write_json(digest.items[0]), HasSubstr(write_json(kept))) << to_word(kind);
  };
  for (const Case& it : kTold) {
    const Json call = {{"arguments", it.arguments}, {"name", "Do"}};
    const Json in_chat = {{"id", "c"}, {"function", call}};
    check(ProviderKind::openai_chat, {{"tool_calls", JsonArray{in_chat}}}, it, it.read);
    Json item = call;
    item.set("type", "function_call");
    item.set("call_id", "c");
    check(ProviderKind::openai_responses, JsonArray{item}, it, it.read);
  }
  const Case cut{R"({"a":)", "{}",
                 ": EOF while parsing a value at line 1 column 6, behind `{\"a\":`"};
  check(ProviderKind::anthropic,
        JsonArray{{{"type", "tool_use"}, {"id", "c"}, {"name", "Do"}, {"input", cut.arguments}}},
        cut, JsonObject());
  check(ProviderKind::gemini,
        JsonArray{{{"functionCall", {{"name", "Do"}, {"args", cut.arguments}}}}}, cut,
        JsonObject());
}

// The chat is kept in files, which nobody could read any more.
TEST(ModelCall, RefusesArgumentsThatAreTooDeep) {
  for (const int levels : {99, 100}) {
    std::string text;
    for (int level = 0; level < levels; ++level) text += R"({"a]":)";
    text += "[]" + std::string(levels, '}');
    const Json in_chat = {{"id", "c"}, {"function", {{"name", "Do"}, {"arguments", text}}}};
    const std::vector<std::pair<ProviderKind, Json>> replies = {
        {ProviderKind::openai_chat, {{"role", "assistant"}, {"tool_calls", JsonArray{in_chat}}}},
        {ProviderKind::openai_responses,
         JsonArray{
             {{"type", "function_call"}, {"call_id", "c"}, {"name", "Do"}, {"arguments", text}}}},
        {ProviderKind::anthropic,
         JsonArray{
             {{"type", "tool_use"}, {"id", "c"}, {"name", "Do"}, {"input", parse_json(text)}}}},
        {ProviderKind::gemini,
         JsonArray{{{"functionCall", {{"name", "Do"}, {"args", parse_json(text)}}}}}}};
    for (const auto& [kind, output] : replies) {
      const ReplyDigest digest = wire_format(kind).digest({.output = output}, false);
      EXPECT_EQ(digest.calls[0].refusal.has_value(), levels == 100) << to_word(kind);
      EXPECT_EQ(write_json(digest.items[0]).size() < 300, levels == 100) << to_word(kind);
    }
  }
}

// As in a hotel, once the laptop is opened there.
TEST(ModelCall, WaitsWhileTheNetworkWantsSomebodyToSignIn) {
  TestModel model({TestModel::says({"Hi"}),
                   TestModel::fails(200, "<p>Welcome</p>", "Content-Type: text/html\r\n"),
                   TestModel::fails(302, "", "Location: http://hotel.example\r\n"),
                   TestModel::says({"Here I am"})});
  Listener listener;
  listener.call(model.config());
  listener.call(model.config());
  EXPECT_EQ(listener.text, "Here I am");
  ASSERT_EQ(listener.retries.size(), 2u);
  for (const ModelRetry& retry : listener.retries) {
    EXPECT_TRUE(retry.may_pass);
    EXPECT_THAT(retry.error, HasSubstr("want you to sign in?"));
  }
}

TEST(ModelError, KnowsWhenTheConversationIsTooLong) {
  const std::vector<std::tuple<int, std::string, bool>> cases = {
      {400, "This model's maximum context length is 8192 tokens", true},
      {400, R"({"error":{"code":"context_length_exceeded"}})", true},
      {413, "", true},
      {400, "input length and `max_tokens` exceed context limit: 188240 + 21333 > 200000", true},
      {429, "prompt is too long", false},
      {429, "Request too large on tokens per min: Limit 30000, Requested 35345", true},
      {400, "Rate limit reached: too many tokens", false},
      {400, "Too many tokens, please wait before trying again.", false},
      {400, "No such model", false},
      {400, "The context window of this model is 8192 tokens, which the input exceeds", true},
      {400, "Range of input length should be [1, 129024]", true},
      {400, "max_output_tokens is above the limit of the context window", false},
      {400, "tools.0.input_schema: 'maximum' must be a number, not a token", false},
  };
  for (const auto& [status, message, too_long] : cases) {
    EXPECT_EQ(ModelError(status, message).is_context_overflow(), too_long) << message;
  }
}

}  // namespace
}  // namespace brask
