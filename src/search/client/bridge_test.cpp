/*
 * Runs the bridge in a task and talks to it over two pipes, as its client would. Behind it is the
 * server of a ManagedRepository or, in one test, a scripted one. BridgeClient frames requests and
 * reads answers one by one; starts() tells whether a server was started at all, and how often. The
 * tests cover order, refusals, lost servers and clients that leave.
 */
#include "search/client/bridge.h"

#include <gmock/gmock.h>
#include <signal.h>

#include <chrono>
#include <system_error>
#include <variant>
#include <vector>

#include "base/async/task.h"
#include "base/json/json.h"
#include "search/client/daemon_client.h"
#include "search/client/managed_repository.h"
#include "search/client/scripted_server.h"
#include "search/protocol/message_reader.h"

namespace brask::search {
namespace {

using namespace std::chrono_literals;
using protocol::Framing;
using testing::AnyOf;
using testing::HasSubstr;
using testing::UnorderedElementsAre;

// The rest of a message: send() puts the opening brace and the id before it.
const std::string kInitialize = R"("method":"initialize","params":{}})";
const std::string kPing = R"("method":"ping"})";

// A client of a bridge.
class BridgeClient {
 public:
  // The task uses the pipes through this, so the object has to stay in place while it runs. The
  // parameters are copied.
  explicit BridgeClient(const protocol::OpenRepoParams& params)
      : bridge_(spawn([this, params] {
          serve_managed_stdio_bridge(params, requests_.read.get(), answers_.write.get());
        })) {}

  void send(int id, const std::string& rest) {
    tell(R"({"id":)" + std::to_string(id) + "," + rest);
  }
  void tell(const std::string& message) {
    write_all(requests_.write.get(), protocol::framed(message, Framing::headers));
  }
  // Waits for a message. When the bridge has closed its end there is no text, and std::get throws.
  Json next() { return parse_json(std::get<std::string>(wait_for(reader_))); }
  // "3 pong", "4 error"
  std::string next_in_short() {
    // An error has no result, and so no kind, which gives "error". A message without an id counts
    // as 0.
    const Json answer = next();
    const auto kind = answer["result"]["kind"].text();
    return std::to_string(answer["id"].natural().value_or(0)) + " " +
           std::string(kind.value_or("error"));
  }

  // The bridge reads the end of its input, but can still write answers.
  void hang_up() { requests_.write.close(); }
  // From now on the bridge's writes fail.
  void stop_listening() { answers_.read.close(); }
  // Rethrows what the bridge has thrown.
  void join() { bridge_.join(); }

 private:
  // Declared before the task, so the pipes exist when it starts and are destroyed after it.
  Pipe requests_ = make_pipe(), answers_ = make_pipe();
  protocol::MessageReader reader_{answers_.read.get(), Framing::headers};
  Task<> bridge_;
};

TEST(Bridge, PassesOnWhatIsSaid) {
  const ManagedRepository repository;
  BridgeClient client(repository.params());
  client.send(1, kPing);
  EXPECT_EQ(client.next_in_short(), "1 pong");
  // A ping before the greeting is answered by the bridge itself, without a server.
  EXPECT_EQ(repository.starts(), 0);
  client.send(7, kInitialize);
  const Json greeting = client.next();

  client.tell(R"({"method":"initialized"})");
  // The same id again is another request.
  client.send(
      7, R"("method":"ensure_repo","params":{"repo_path":")" + repository.path().string() + "\"}}");
  EXPECT_EQ(client.next_in_short(), "7 repo_ensured");
  // The first greeting was answered by the bridge, this one is passed on to the server; both have
  // to say the same.
  client.send(0, kInitialize);
  EXPECT_EQ(client.next()["result"], greeting["result"]);

  client.send(8, R"("method":"search/line_matches_compact","params":{"repo_id":")" +
                     repository.path().string() + R"(","query":{"pattern":"alpha"}}})");
  // Sent without waiting for 8. The bridge acknowledges only when nothing is left unanswered, so 8
  // comes first.
  client.send(9, R"("method":"shutdown"})");
  EXPECT_EQ(client.next_in_short(), "8 search_line_matches_compact_completed");
  EXPECT_EQ(client.next_in_short(), "9 shutdown_ack");
  client.join();
  // Only the bridge has ended.
  DaemonClient(read_state_file(repository.state_file()).addr).send(protocol::request::Ping());
}

TEST(Bridge, AnswersAllWhenItsClientEnds) {
  const ManagedRepository repository;
  BridgeClient client(repository.params());
  // The repository is unknown to the server, so each request gets an error, which is an answer
  // too.
  for (int id = 1; id < 4; ++id)
    client.send(id, R"("method":"close_repo","params":{"repo_id":"x"}})");
  client.hang_up();
  client.join();
  // The answers are short enough to wait in the pipe until the bridge has ended.
  for (int id = 1; id < 4; ++id) EXPECT_EQ(client.next_in_short(), std::to_string(id) + " error");
}

// While the server waits for somebody to read its answers, it takes no more requests.
TEST(Bridge, EndsWithAClientThatAskedWithoutListening) {
  const std::string opened =
      R"({"id":1,"result":{"kind":"repo_opened","repo_id":"r","status":{"repo_id":"r",)"
      R"("repo_path":"/r","storage_root":"/s","base_snapshot_root":"/b",)"
      R"("workspace_overlay_root":"/o","phase":"ready_clean","probe_healthy":true,)"
      R"("dirty_files":{"modified":0,"deleted":0,"new":0}}}})";
  // A megabyte, more than a pipe holds by default, so whoever writes it has to wait for a reader.
  const std::string much(1 << 20, 'x');
  // The first call gives the opened repository, the second the long answer, and later ones never
  // return.
  ScriptedServer server([&](const std::string&, int number) {
    if (number > 2) sleep_until(kNever);
    return number == 1 ? opened : R"({"id":1,"result":")" + much + "\"}";
  });
  const ManagedRepository repository;
  // Instead of a server, a shell script writes the state file with the scripted server's address.
  // The quotes around $$ end the outer ones, so that the shell puts in its own process id. It then
  // stops itself, which keeps that id in use.
  repository.use_program(R"(echo '{"version":1,"addr":")" + server.address() +
                         R"(","pid":'$$',"updated_unix_secs":1}' >"$5"; kill -STOP $$)");

  BridgeClient client(repository.params());
  const auto asking = spawn([&] {
    // Has no end of its own: sending blocks once the bridge no longer reads.
    for (int id = 1;; ++id) {
      client.send(id, R"("method":"close_repo","params":{"repo_id":")" + much + "\"}}");
    }
  });
  // Time for the pipes and sockets to fill, so that the bridge is stuck in both directions when
  // its client stops listening.
  sleep_for(500ms);
  client.stop_listening();
  EXPECT_THROW(client.join(), std::system_error);
}

TEST(Bridge, OutlivesItsServer) {
  const ManagedRepository repository;
  BridgeClient client(repository.params());
  // The capability matters only at the end: the second server has to be told of it as well.
  client.send(1, R"("method":"initialize","params":{"capabilities":{"task_notifications":true}}})");
  client.next();
  client.tell(R"({"method":"initialized"})");
  client.send(2, kPing);
  EXPECT_EQ(client.next_in_short(), "2 pong");
  // A stopped server keeps its connection but answers nothing, so request 3 is still open when it
  // is killed.
  repository.signal_server(SIGSTOP);
  client.send(3, kPing);
  // Time for the bridge to pass the request on.
  sleep_for(50ms);
  repository.signal_server(SIGKILL);
  // If the first server didn't even get the request, the second has answered it.
  EXPECT_THAT(client.next_in_short(), AnyOf("3 error", "3 pong"));

  client.send(4, R"("method":"build_base_snapshot","params":{"repo_id":")" +
                     repository.path().string() + "\"}}");
  // The new server knows what the client wants to hear.
  std::vector<std::string> told;
  // The notification and the answer may come in either order, so both are collected before
  // comparing.
  while (told.size() < 2) {
    const Json message = client.next();
    told.emplace_back(message["method"].text().value_or("an answer"));
  }
  EXPECT_THAT(told, UnorderedElementsAre("task/finished", "an answer"));
  // One start for the first server and one for its successor; request 4 is met by the second.
  EXPECT_EQ(repository.starts(), 2);
}

TEST(Bridge, RefusesEverythingWithoutARepository) {
  BridgeClient client({.repo_path = "/"});
  client.send(1, kInitialize);
  // The greeting is answered before the repository is looked at, so even a useless path gets this
  // far.
  EXPECT_EQ(client.next_in_short(), "1 initialize_result");
  // Has no id and gets no answer, so the next message is the refusal of 2.
  client.tell(R"({"method":"initialized"})");
  client.send(2, kPing);
  const Json refusal = client.next();
  EXPECT_EQ(refusal["id"], Json(2));
  EXPECT_EQ(refusal["error"]["code"], Json(-32000));
  EXPECT_THAT(std::string(*refusal["error"]["message"].text()),
              HasSubstr("protocol error: indexed daemon workspace requires"));
  // Still acknowledged while all else is refused, and exit then ends the loop.
  client.send(3, R"("method":"shutdown"})");
  EXPECT_EQ(client.next_in_short(), "3 shutdown_ack");
  client.tell(R"({"method":"exit"})");
  client.join();
}

TEST(Bridge, StartsNothingForNobody) {
  const ManagedRepository repository;
  BridgeClient client(repository.params());
  // No request has been sent, so the bridge returns before it opens the repository.
  client.hang_up();
  client.join();
  EXPECT_EQ(repository.starts(), 0);
}

}  // namespace
}  // namespace brask::search
