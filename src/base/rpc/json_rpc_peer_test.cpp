/*
 * Drives a JsonRpcPeer over two pipes whose far ends the test holds, so that it can choose each
 * byte the peer reads and see each line it writes. A test connects first, then speaks with say()
 * and listens with hear(), while the peer reads and writes in tasks of its own. What handlers have
 * gathered is looked at only after waiting for something that comes later, such as an answer or
 * the end of the connection. The first test needs no peer and checks the reading of responses
 * alone, and the last one joins two peers crosswise.
 */
#include "base/rpc/json_rpc_peer.h"

#include <gmock/gmock.h>

#include "base/failure_of.h"
#include "base/rpc/line_reader.h"

namespace brask {
namespace {

using std::chrono::milliseconds;
using testing::ElementsAre;
using testing::StartsWith;

// The other side of a peer, whose every line the test decides.
class JsonRpcPeerTest : public testing::Test {
 protected:
  // Gives two of the four pipe ends away, so it works once in a test.
  void connect(JsonRpcHandlers handlers = {}) {
    peer_.emplace(std::move(to_peer_.read), std::move(from_peer_.write), std::move(handlers));
  }

  void say(const std::string& lines) { write_all(to_peer_.write.get(), lines + "\n"); }
  // The next line of the peer, or "<end>".
  std::string hear() {
    // A line that is too long gives "<end>" too, as only text is told apart.
    const auto line = wait_for(lines_);
    const auto* text = std::get_if<std::string>(&line);
    return text ? *text : "<end>";
  }
  // Takes the request over, so that it is dropped as soon as its failure is known.
  std::string why(JsonRpcPeer::Request request) {
    return failure_of([&] { wait_for(request); });
  }

  // The order counts: lines_ needs the descriptor of from_peer_, and peer_, being last, is
  // destroyed first, while the test's ends still exist.
  Pipe to_peer_ = make_pipe();
  Pipe from_peer_ = make_pipe();
  LineReader lines_{from_peer_.read.get(), JsonRpcPeer::kMostLineBytes};
  std::optional<JsonRpcPeer> peer_;
};

TEST(JsonRpc, UnderstandsResponsesOfAnyHand) {
  const auto told = [](const char* text) -> std::string {
    const auto response = read_json_rpc_response(parse_json(text));
    if (!response) return "none";
    const auto* error = std::get_if<JsonRpcError>(&response->outcome);
    return response->id + " " +
           (error ? std::to_string(error->code) + " " + error->what() +
                        (error->data ? write_json(*error->data) : "")
                  : write_json(std::get<Json>(response->outcome)));
  };
  // An id is compared as text, with whole numbers brought to one form: "+7" finds 7, but 7.0, -3
  // and 2^64 find nothing. An error that isn't null wins over a result, even if it is malformed;
  // then the code is -32000.
  const std::pair<const char*, const char*> cases[] = {
      {R"({"id":7,"result":1})", "7 1"},
      {R"({"id":"+7","result":1})", "7 1"},
      {R"({"id":"rpc-a","result":null})", "rpc-a null"},
      {R"({"id":1,"error":null,"result":5})", "1 5"},
      {R"({"id":1})", "none"},
      {R"({"id":null,"result":1})", "none"},
      {R"({"id":-3,"result":1})", "none"},
      {R"({"id":7.0,"result":1})", "none"},
      {R"({"id":18446744073709551616,"result":1})", "none"},
      {R"([1])", "none"},
      {R"({"id":1,"error":"text","result":5})", "1 -32000 Unknown JSON-RPC error"},
      {R"({"id":1,"error":{"code":1.5,"message":3}})", "1 -32000 Unknown JSON-RPC error"},
      {R"({"id":1,"error":{"code":18446744073709551615}})", "1 -32000 Unknown JSON-RPC error"},
      {R"({"id":1,"error":{"code":-32602,"message":"bad","data":{"x":1}}})",
       R"(1 -32602 bad{"x":1})"},
  };
  for (const auto& [text, expected] : cases) EXPECT_EQ(told(text), expected) << text;
}

TEST_F(JsonRpcPeerTest, MatchesAnswersWithRequests) {
  std::vector<std::string> strays;
  connect({.stray = [&](std::string_view line) { strays.emplace_back(line); }});
  auto first = peer_->start("a");
  // A null that is given is sent as null, while params left out don't appear at all.
  auto second = peer_->start("b", Json());
  auto third = peer_->start("c", Json{{"x", 1}});
  EXPECT_EQ(hear(), R"({"id":1,"jsonrpc":"2.0","method":"a"})");
  EXPECT_EQ(hear(), R"({"id":2,"jsonrpc":"2.0","method":"b","params":null})");
  EXPECT_EQ(hear(), R"({"id":3,"jsonrpc":"2.0","method":"c","params":{"x":1}})");

  // The blank line is passed over, and the stray loses its spaces and "\r". Although it names id
  // 2, it has neither "result" nor "error", so it settles nothing. In the batch, 99 belongs to
  // nobody and "2" as text still finds request 2.
  say("Server ready\n\n  \xFF{\"id\":2}\r\n"
      R"([{"id":99,"result":0},{"id":"2","result":"two"},{"id":1,"result":"one"}])");
  EXPECT_EQ(wait_for(first), Json("one"));
  EXPECT_EQ(wait_for(second), Json("two"));
  EXPECT_THAT(strays, ElementsAre("Server ready", "\xFF{\"id\":2}"));
  say(R"({"id":3,"error":{"code":-32602,"message":"bad"}})");
  EXPECT_EQ(why(std::move(third)), "bad");
  auto fourth = peer_->start("d");
  // The lone \xC3 is no valid UTF-8, so parsing fails. As "result" and the id before it can still
  // be found in the raw line, request 4 fails instead of waiting on.
  say("{\"jsonrpc\":\"2.0\",\"id\":4,\"result\":{\"text\":\"half a letter: \xC3\"}}");
  EXPECT_THAT(why(std::move(fourth)), StartsWith("The answer can't be read: "));
}

TEST_F(JsonRpcPeerTest, AnswersWithoutHoldingUpTheNextLine) {
  Watched<bool> go_on;
  connect({.answer = [&](const std::string& method, const JsonRpcHandlers::Params& params) -> Json {
    // Holds this one handler back until go_on is set, so the answers heard before that show that
    // later lines are not kept waiting.
    if (method == "slow") wait_for(go_on.until(true));
    if (method == "bad") throw JsonRpcError(7, "Bad", Json{{"x", 1}});
    if (method == "broken") throw Failure("Broken");
    return params.value_or("none");
  }});
  say(R"({"id":"s","method":"slow"})");
  say(R"({"id":[1],"method":"echo","params":{"a":1}})");
  EXPECT_EQ(hear(), R"({"id":[1],"jsonrpc":"2.0","result":{"a":1}})");
  say(R"({"id":2,"method":"bad"})");
  EXPECT_EQ(hear(),
            R"({"error":{"code":7,"data":{"x":1},"message":"Bad"},"id":2,"jsonrpc":"2.0"})");
  say(R"({"id":3,"method":"broken"})");
  EXPECT_EQ(hear(), R"({"error":{"code":-32603,"message":"Broken"},"id":3,"jsonrpc":"2.0"})");
  go_on.set(true);
  EXPECT_EQ(hear(), R"({"id":"s","jsonrpc":"2.0","result":"none"})");
}

TEST_F(JsonRpcPeerTest, RefusesRequestsWithoutAHandler) {
  connect();
  // Without a handler a notice is dropped silently; the first line heard therefore belongs to the
  // request after it.
  say(R"({"method":"a notice"})");
  say(R"({"id":5,"method":"fs/read"})");
  EXPECT_EQ(
      hear(),
      R"({"error":{"code":-32601,"message":"Method not found: fs/read"},"id":5,"jsonrpc":"2.0"})");
}

TEST_F(JsonRpcPeerTest, RefusesWhatItCantRead) {
  connect({.answer = [](const auto&, const auto&) { return Json("ok"); }});
  const std::string deep = std::string(300, '[') + std::string(300, ']');
  const std::string begin = R"({"jsonrpc":"2.0","id":"a","method":"m","params":)";
  // The first line is nested 300 deep and fails in the parser; the second has 65 MiB of spaces and
  // passes the limit of 64 MiB in the line reader. In both the id stands before "params", where it
  // can still be found.
  for (const std::string& line : {begin + deep + "}", begin + std::string(65 << 20, ' ') + "0}"}) {
    // A pipe holds far less than 65 MiB, so writing needs a task of its own while the test
    // listens. It is joined before the next line, which would otherwise mix with the rest of this
    // one.
    const auto saying = spawn([&] { say(line); });
    const Json refused = parse_json(hear());
    EXPECT_EQ(refused["id"], "a");
    EXPECT_EQ(refused["error"]["code"], -32700);
    wait_for(saying.end());
  }
  say("no JSON");
  EXPECT_TRUE(parse_json(hear())["id"].is_null());
  say(R"({"id":2,"method":"m"})");
  EXPECT_EQ(parse_json(hear())["result"], "ok");
}

// As when a session is opened, and its first news follow at once.
TEST_F(JsonRpcPeerTest, ActsOnAnAnswerBeforeTheNextLine) {
  std::string session;
  std::vector<std::string> heard;
  connect({.notice = [&](const std::string& method,
                         const auto&) { heard.push_back(session + ":" + method); },
           .look =
               [](Json& message) {
                 // A message left null has no method, so nothing further is done with it.
                 if (message.find("secret")) message = {};
               }});
  // The callback runs in the reader before it takes the next line: "early" still sees an empty
  // session, "news" already sees "S".
  auto opened = peer_->start("open", {}, [&](const Json& result) { session = *result.text(); });
  say(R"({"method":"early"})"
      "\n"
      R"({"id":1,"result":"S"})"
      "\n"
      R"({"method":"news"})"
      "\n"
      R"({"method":"hidden","secret":1})");
  EXPECT_EQ(wait_for(opened), Json("S"));
  to_peer_.write.close();
  // The end is told after the last line was handled, so `heard` no longer changes.
  wait_for(peer_->ended());
  EXPECT_THAT(heard, ElementsAre(":early", "S:news"));
}

TEST_F(JsonRpcPeerTest, FailsAllThatWaitWhenTheConnectionEnds) {
  Watched<bool> handler_cancelled;
  connect({.answer = [&](const std::string&, const auto&) -> Json {
    struct Tell {
      Watched<bool>& it;
      ~Tell() { it.set(true); }
    } const tell{handler_cancelled};
    // Only cancellation ends this sleep; unwinding then destroys `tell`, which reports it.
    sleep_until(kNever);
    return {};
  }});
  auto first = peer_->start("a");
  auto second = peer_->start("b");
  say(R"({"id":1,"method":"ask the user"})");
  // Has no line feed on purpose: the end of the input completes the line.
  write_all(to_peer_.write.get(), R"({"id":2,"result":"last words"})");
  to_peer_.write.close();
  EXPECT_EQ(wait_for(second), Json("last words"));
  EXPECT_EQ(why(std::move(first)), "The other side closed the connection");
  wait_for(handler_cancelled.until(true));
  EXPECT_THROW(peer_->request("c"), JsonRpcEnded);
}

TEST_F(JsonRpcPeerTest, HearsTheLastAnswersOfAProgramThatCantBeWrittenTo) {
  connect();
  auto request = peer_->start("a");
  // Makes sure that "a" has gone out before the reading end is closed.
  hear();
  from_peer_.read.close();
  peer_->notify("into the void");
  // Doesn't throw even if the failed write is known by now: put() accepts lines once the peer is
  // stuck, and the end of the connection, up to a second later, fails the request.
  auto late = peer_->start("b");
  say(R"({"id":1,"result":"done"})");
  EXPECT_EQ(wait_for(request), Json("done"));
  EXPECT_EQ(why(std::move(late)), "The other side can't be written to: write: Broken pipe");
}

TEST_F(JsonRpcPeerTest, NeverWaitsForAProgramThatDoesntRead) {
  connect();
  // More than a pipe takes by default, so the writer hangs in the middle of the line until hear()
  // reads.
  const std::string large(1'000'000, 'x');
  // Cancelled while its line is half written: the rest comes all the same.
  EXPECT_FALSE(within(milliseconds(20), [&] { peer_->request("large", Json(large)); }));
  peer_->notify("next");
  EXPECT_TRUE(hear().ends_with(large + "\"}"));
  EXPECT_EQ(hear(), R"({"jsonrpc":"2.0","method":"next"})");

  const std::string half(JsonRpcPeer::kMostLineBytes / 2, 'x');
  // Each line has 32 MiB and a few bytes around it. The third call finds two of them unwritten,
  // just over 64 MiB, and marks the peer as stuck; the fourth is no longer queued.
  for (int line = 0; line < 4; ++line) peer_->notify("half", Json(half));
  EXPECT_EQ(wait_for(peer_->ended()), "The other side doesn't read what it is sent");
}

TEST_F(JsonRpcPeerTest, ClosesItsOutputAndHearsTheRest) {
  connect();
  auto request = peer_->start("a");
  peer_->close_output();
  EXPECT_NE(hear(), "<end>");
  EXPECT_EQ(hear(), "<end>");
  // The closed outbox refuses the line, so start() throws, while reading goes on for request "a".
  EXPECT_THROW(peer_->request("b"), JsonRpcEnded);
  say(R"({"id":1,"result":1})");
  EXPECT_EQ(wait_for(request), Json(1));
}

TEST_F(JsonRpcPeerTest, LetsRequestsOutliveIt) {
  connect();
  auto request = peer_->start("a");
  // Cancels the reader, which fails what still waits on its way out. The request shares the list
  // with the peer, so it stays valid.
  peer_.reset();
  EXPECT_EQ(why(std::move(request)), "The connection was dropped");
}

// Both ask each other from many tasks; requests are dropped at any moment.
TEST_F(JsonRpcPeerTest, StaysInOrderUnderLoad) {
  const auto echo = [](const std::string&, const JsonRpcHandlers::Params& params) {
    return params.value_or(Json());
  };
  connect({.answer = echo});
  // Takes the two ends that connect() left, so each peer reads what the other writes.
  JsonRpcPeer other(std::move(from_peer_.read), std::move(to_peer_.write), {.answer = echo});
  TaskGroup<> tasks;
  for (int task = 0; task < 8; ++task) {
    tasks.spawn([&, task] {
      JsonRpcPeer& peer = task % 2 ? *peer_ : other;
      for (int i = 0; i < 200; ++i) {
        // Dropped at the end of each round, whether its answer has come or not. The callback may
        // refer to `i`, because the destructor waits for one that is running.
        auto dropped = peer.start("a", Json(i), [&](const Json& result) { ASSERT_EQ(result, i); });
        // Since i stays below 200, no two tasks share a number: task 3 in round 5 sends 3005. A
        // mixed-up answer would show.
        ASSERT_EQ(peer.request("a", Json(task * 1000 + i)), Json(task * 1000 + i));
      }
    });
  }
  while (!tasks.empty()) wait_for(tasks.next()).join();
}

}  // namespace
}  // namespace brask
