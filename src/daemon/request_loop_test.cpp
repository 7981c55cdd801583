/*
 * Runs serve_requests in a task of its own and plays the shell at the other ends of two pipes:
 * send and call write request lines, answer and rest read what comes back. The handlers cover the
 * ways of taking a request. Several of them count themselves in inside_ and then block at gate_,
 * so a test can wait until a known number hold places, send more, and open the gate when it likes.
 * A test ends the loop by closing the request pipe or by calling daemon_shutdown, and join tells
 * whether all handlers could be stopped.
 */
#include "daemon/request_loop.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <map>

#include "base/async/descriptor.h"
#include "base/async/task.h"

namespace brask {
namespace {

using namespace std::chrono_literals;

// A request loop between two pipes, with the test at the other ends.
class RequestLoopTest : public testing::Test {
 protected:
  // All commands are added before the loop is spawned, since its task reads the router from then
  // on.
  explicit RequestLoopTest(Duration last_requests = 3min) {
    router_.add("echo", [](Call& call) { return call.raw_params(); });
    router_.add("fail", [](Call&) -> Json { throw Failure("It is full"); });
    // Runs until the test opens the gate, and counts who is inside.
    const auto wait = [this](Call&) {
      // Counts before it blocks and never counts down, so a later wait in the same test has to add
      // to the earlier total.
      inside_.update([](int& count) { ++count; });
      wait_for(gate_.until(true));
      return Json("done");
    };
    router_.add("slow", wait);
    router_.add("urgent", urgent(), wait);
    router_.add("for_spark", for_spark({"run"}), wait);
    router_.add("quick_for_spark", quick_for_spark(), wait);
    constexpr auto kOfWorker = [](std::string_view method) { return method != "fs.readFile"; };
    router_.add("call_worker", for_worker(kOfWorker), [this](Call& call) {
      if (call.text("method") == "wait") wait_for(gate_.until(true));
      // Noted after any wait and before the answer, so whoever has read the answer finds the
      // number here.
      told_worker_.lock()->push_back(*call.params()["number"].integer());
      return Json();
    });
    router_.add("save_it", saves("it"), [this](Call& call) {
      *saved_.lock() = call.raw_params();
      return Json();
    });
    router_.add("cancelled", [](Call&) -> Json { throw Cancelled(); });
    router_.add("daemon_ping", kImmediate, [](Call&) { return Json("pong"); });
    // Immediate, so the loop itself runs it: `ending_` is true before the loop looks at another
    // line, and "bye" is still written.
    router_.add("daemon_shutdown", kImmediate, [this](Call&) {
      ending_.set(true);
      return Json("bye");
    });
    loop_ = spawn([this, last_requests] {
      LineReader reader(requests_.read.get(), kMostRequestBytes);
      const bool stopped =
          serve_requests(reader, output_, router_, events_, ending_,
                         {.ended = [this] { ended_.set(true); }, .last_requests = last_requests});
      // The reader sees the end of the answers once this end is closed. By then serve_requests has
      // written them all.
      answers_.write.close();
      return stopped;
    });
  }

  void send(const std::string& line) { write_all(requests_.write.get(), line + "\n"); }

  // Puts its arguments into the line unescaped: `params` has to be JSON already, and `id` free of
  // quotes.
  void call(const std::string& id, const std::string& method, const std::string& params = "null") {
    send(R"({"jsonrpc":"2.0","id":")" + id + R"(","method":")" + method + R"(","params":)" +
         params + "}");
  }

  // The next answer's line; empty at the end.
  std::string answer() {
    // Running out of time gives a text that no expectation matches, so a hanging loop fails the
    // test instead of blocking it.
    auto line = within(60s, [this] { return wait_for(reader_); });
    if (!line) return "no answer in time";
    const auto* text = std::get_if<std::string>(&*line);
    return text ? *text : "";
  }

  // The answers still to come, by id.
  std::map<std::string, std::string> rest() {
    // Reads them in one go: the loop's patience with who reads no answers at the end is limited.
    std::vector<std::string> lines;
    EXPECT_TRUE(within(60s, [&] {
      for (auto line = wait_for(reader_); !std::holds_alternative<LineReader::End>(line);
           line = wait_for(reader_)) {
        lines.push_back(std::get<std::string>(line));
      }
    })) << "no answer in time";
    std::map<std::string, std::string> answers;
    for (const std::string& line : lines) {
      const Json frame = parse_json(line);
      const Json* result = frame.find("result");
      // A result is kept as JSON and an error as its bare message, so "\"done\"" is a result and
      // "Daemon is shutting down" an error. emplace keeps the first answer to an id and reports
      // the second.
      const bool is_new = answers
                              .emplace(frame["id"].text().value_or("no id"),
                                       result ? write_json(*result)
                                              : std::string(*frame["error"]["message"].text()))
                              .second;
      EXPECT_TRUE(is_new) << "two answers: " << line;
    }
    return answers;
  }

  Pipe requests_ = make_pipe();
  Pipe answers_ = make_pipe();
  LineOutput output_{answers_.write.get()};
  LineReader reader_{answers_.read.get(), kMostRequestBytes};
  const EventBus events_{0};
  Watched<bool> ending_, ended_;
  Guarded<Json> saved_;
  Guarded<std::vector<std::int64_t>> told_worker_;
  Watched<bool> gate_;
  Watched<int> inside_;
  Router router_;
  // Declared last and so destroyed first, while the pipes, the router and the watched values that
  // the loop uses still exist.
  Task<bool> loop_;
};

TEST_F(RequestLoopTest, AnswersEveryKindOfLine) {
  const std::string invalid =
      R"({"jsonrpc":"2.0","id":"","error":{"code":-32700,"message":"Invalid JSON-RPC request frame: )";
  // A frame may also be an array of its members in order, and params left out are echoed as null.
  // The blank line before request "3" gets no answer; if it did, all later answers would be off by
  // one. Frames that can't be read are answered with an empty id, even where one was sent, as with
  // 7.
  const std::vector<std::pair<std::string, std::string>> cases = {
      {R"({"jsonrpc":"2.0","id":"é\"1","method":"echo","params":{"b":[1],"a":null}})",
       R"({"jsonrpc":"2.0","id":"é\"1","result":{"a":null,"b":[1]}})"},
      {R"(["2.0","2","echo"])", R"({"jsonrpc":"2.0","id":"2","result":null})"},
      {"  \t\r\n"
       R"({"id":"3","more":[[]],"method":"fail","jsonrpc":"2.0"} )"
       "\r",
       R"({"jsonrpc":"2.0","id":"3","error":{"code":-32000,"message":"It is full"}})"},
      {R"({"jsonrpc":"2.0","id":"4","method":"Echo"})",
       R"({"jsonrpc":"2.0","id":"4","error":{"code":-32601,"message":"Unknown daemon command 'Echo'"}})"},
      {R"({"jsonrpc":"1.0","id":"5","method":"daemon_ping"})",
       R"({"jsonrpc":"2.0","id":"5","error":{"code":-32600,"message":"Unsupported jsonrpc version '1.0'"}})"},
      {R"({"jsonrpc":"2.0","method":"echo"})", invalid + "missing field `id`"},
      {R"({"jsonrpc":"2.0","id":7,"method":"echo"})",
       invalid + "invalid type: integer `7`, expected a string at line 1 column "},
      {R"({"jsonrpc":"2.0","id":"8","method":"echo","method":"echo"})",
       invalid + "duplicate field `method`"},
      {"{}", invalid},
      {"nonsense", invalid},
  };
  for (const auto& [line, expected] : cases) {
    send(line);
    // Compares the beginning alone, so `invalid` by itself accepts whatever the parser says after
    // it.
    EXPECT_EQ(answer().substr(0, expected.size()), expected);
  }
}

// Such as a message with a huge picture, for whose answer a window waits.
TEST_F(RequestLoopTest, AnswersALineThatIsTooLong) {
  // The text alone has as many bytes as a line may have, so the rest of the frame takes it over
  // the limit. The id is found because it comes before "params".
  call("7", "echo", '"' + std::string(kMostRequestBytes, 'x') + '"');
  EXPECT_THAT(answer(), testing::StartsWith(R"({"jsonrpc":"2.0","id":"7","error":{"code":-32002)"));
}

TEST_F(RequestLoopTest, LetsUrgentRequestsThroughWhileThereIsAnyPlace) {
  constexpr int kUrgentOnes = kMostUrgentRequests + 2;
  // Six urgent requests take the 4 urgent places and 2 of the 32 common ones. The 30 slow ones,
  // numbered 2 to 31, fill the rest, so one more of either kind is refused.
  for (int i = 0; i < kUrgentOnes; ++i) call("urgent" + std::to_string(i), "urgent");
  for (int i = 2; i < kMostRequests; ++i) call("slow" + std::to_string(i), "slow");
  for (const char* method : {"slow", "urgent"}) {
    call("one too many", method);
    EXPECT_THAT(answer(), testing::HasSubstr(R"("one too many","error":{"code":-32001)"));
  }
  call("ping", "daemon_ping");
  EXPECT_THAT(answer(), testing::HasSubstr(R"("ping","result":"pong")"));
  EXPECT_TRUE(within(60s, [&] { wait_for(inside_.until(kMostRequests + kMostUrgentRequests)); }));

  // At the end of the input they finish as if nothing had happened.
  requests_.write.close();
  gate_.set(true);
  const auto answers = rest();
  EXPECT_EQ(answers.size(), kMostRequests + kMostUrgentRequests);
  EXPECT_EQ(answers.at("slow31"), "\"done\"");
  EXPECT_TRUE(loop_.join());
}

TEST_F(RequestLoopTest, LetsWhatSparksAskWaitInLineBesideAllElse) {
  constexpr int kAsked = 256;
  const auto ask = [this](const std::string& spark, const std::string& id, const char* operation) {
    call(spark + id, "for_spark", write_json({{"sparkId", spark}, {"op", operation}}));
  };
  for (int i = 0; i < kAsked; ++i) ask("greedy", std::to_string(i), "run");
  ask("modest", "", "run");
  // Of the 256 greedy requests 8 run and 248 wait; the modest one gets a place beside them, which
  // makes 9.
  EXPECT_TRUE(within(60s, [&] { wait_for(inside_.until(kForSparks.each + 1)); }));
  // What a Spark stores or stops isn't held up by what it has asked.
  ask("greedy", "stop", "stop");
  call("greedy store", "quick_for_spark", R"({"sparkId":"greedy"})");
  EXPECT_TRUE(within(60s, [&] { wait_for(inside_.until(kForSparks.each + 3)); }));
  call("other", "echo");
  EXPECT_THAT(answer(), testing::HasSubstr(R"("other","result":null)"));

  gate_.set(true);
  // 256 greedy ones, the modest one, the stop and the store: 259. Reading them all first means
  // that none is still at the gate when it closes again.
  for (int i = 0; i < kAsked + 3; ++i) EXPECT_THAT(answer(), testing::HasSubstr("\"done\""));

  // When the window closes, only what has begun is worth waiting for.
  gate_.set(false);
  for (int i = 0; i < kAsked; ++i) ask("greedy", std::to_string(i), "run");
  EXPECT_TRUE(within(60s, [&] { wait_for(inside_.until(kAsked + 3 + kForSparks.each)); }));
  requests_.write.close();
  // Were the gate opened earlier, finished handlers would free places and more of the line would
  // begin. After `ended` the loop drops the line before it starts anything, so just 8 are done and
  // 248 are refused.
  wait_for(ended_.until(true));
  gate_.set(true);
  const auto answers = rest();
  EXPECT_EQ(answers.size(), kAsked);
  EXPECT_EQ(std::ranges::count(answers, "\"done\"", [](const auto& it) { return it.second; }),
            kForSparks.each);
}

// A page needn't wait for one answer before it tells its worker the next thing.
TEST_F(RequestLoopTest, TellsAWorkerWhatItsPageHasSentInThatOrder) {
  constexpr int kCalls = 200;
  const auto call_worker = [this](int number, const char* method) {
    call(std::to_string(number), "call_worker",
         write_json({{"appId", "notes"}, {"method", method}, {"number", number}}));
  };
  for (int i = 0; i < kCalls; ++i) call_worker(i, "save");
  for (int i = 0; i < kCalls; ++i) answer();
  EXPECT_TRUE(std::ranges::is_sorted(*told_worker_.lock()));
  // A sorted list may still have gaps, so the size is checked too.
  EXPECT_EQ(told_worker_.lock()->size(), kCalls);
  // Its files don't wait for the worker.
  call_worker(kCalls, "wait");
  // Request 200 holds the worker's one turn and 201 waits behind it, so 202 is answered first.
  call_worker(kCalls + 1, "save");
  call_worker(kCalls + 2, "fs.readFile");
  EXPECT_THAT(answer(), testing::HasSubstr(R"("id":"202")"));
  gate_.set(true);
}

TEST_F(RequestLoopTest, KeepsWhatWasSavedLast) {
  constexpr int kSaves = kMostRequests;  // all have their places again once they are answered
  for (int round = 0; round < 40; ++round) {
    for (int i = 1; i <= kSaves; ++i) call("save", "save_it", std::to_string(i));
    // Answers may come in another order than the requests; what counts is that the last value
    // sent, 32, is the one kept.
    for (int i = 1; i <= kSaves; ++i) answer();
    EXPECT_EQ(*saved_.lock(), Json(kSaves));
  }
}

TEST_F(RequestLoopTest, ShutdownAnswersEveryRunningRequestOnceAndReadsNoFurther) {
  for (int i = 0; i < kMostRequests; ++i) call(std::to_string(i), "slow");
  // Some handlers finish just as the daemon ends.
  const auto opener = spawn([this] { gate_.set(true); });
  // Both lines go out in one write, so the loop may have "late" at hand when it ends and must
  // still leave it.
  send(R"({"jsonrpc":"2.0","id":"end","method":"daemon_shutdown"})"
       "\n"
       R"({"jsonrpc":"2.0","id":"late","method":"daemon_ping"})");
  const auto answers = rest();
  // Each slow request is either done or told of the shutdown, depending on who claims its answer
  // first, so the number of answers is checked and not their text.
  EXPECT_EQ(answers.size(), kMostRequests + 1);
  EXPECT_EQ(answers.at("end"), "\"bye\"");
  EXPECT_FALSE(answers.contains("late"));
  EXPECT_TRUE(loop_.join());
}

// Each pipe holds 64 KiB, and neither side may wait for the other to empty its own.
TEST_F(RequestLoopTest, TakesMoreRequestsThanThePipesHoldBeforeAnyAnswerIsRead) {
  constexpr int kRequests = 10'000;
  for (int i = 0; i < kRequests; ++i) {
    // Pings are answered by the loop itself, echoes by tasks. Echoes may be refused when all
    // places are taken, but that is an answer too, so counting is enough.
    call(std::to_string(i), i % 10 == 0 ? "echo" : "daemon_ping");
  }
  requests_.write.close();
  EXPECT_EQ(rest().size(), kRequests);
  EXPECT_TRUE(loop_.join());
}

TEST_F(RequestLoopTest, SaysThatARequestWasCancelled) {
  call("1", "cancelled");
  EXPECT_THAT(answer(), testing::HasSubstr(R"("message":"The request was cancelled")"));
}

TEST_F(RequestLoopTest, ShutdownCancelsWhatWouldNeverEnd) {
  call("1", "slow");
  // The handler has to be at the gate first. Nobody opens it here, so cancelling is what ends the
  // handler.
  wait_for(inside_.until(1));
  call("end", "daemon_shutdown");
  EXPECT_EQ(rest().at("1"), "Daemon is shutting down");
  EXPECT_TRUE(loop_.join());
}

struct ShortlyEndingRequestLoopTest : RequestLoopTest {
  ShortlyEndingRequestLoopTest() : RequestLoopTest(50ms) {}
};

TEST_F(ShortlyEndingRequestLoopTest, WaitsForTheLastRequestsOnlySoLong) {
  call("1", "slow");
  call("2", "for_spark", R"({"op":"run"})");
  requests_.write.close();
  // The gate stays shut, so after 50 ms the loop answers both requests in place of their handlers.
  const auto answers = rest();
  EXPECT_EQ(answers.at("1"), "Daemon is shutting down");
  EXPECT_EQ(answers.at("2"), "Daemon is shutting down");
  EXPECT_TRUE(loop_.join());
}

}  // namespace
}  // namespace brask
