/*
 * Runs DaemonClient against scripted servers in the same process and checks what the server
 * received, how often it was connected to, and which text a failure carries. The ids in the
 * scripted answers must fit the client's own count, which begins at 1 for each new client.
 */
#include "search/client/daemon_client.h"

#include <gmock/gmock.h>

#include <chrono>
#include <vector>

#include "base/async/watched.h"
#include "base/failure_of.h"
#include "base/net/reserved_port.h"
#include "search/client/scripted_server.h"

namespace brask::search {
namespace {

using namespace std::chrono_literals;
using testing::ElementsAre;
using testing::StartsWith;

// The rest of an answer from its result on, with the brace that closes the whole object. The cases
// put their own beginnings before it.
const std::string kPong = R"("result":{"kind":"pong","now_unix_secs":5}})";

std::string pong(int id) { return R"({"jsonrpc":"2.0","id":)" + std::to_string(id) + "," + kPong; }

TEST(DaemonClient, KeepsItsConnection) {
  ScriptedServer server([](const std::string&, int number) { return pong(number); });
  DaemonClient client(server.address());
  EXPECT_EQ(client.send(protocol::request::Ping()).as<protocol::response::Pong>()->now_unix_secs,
            5);
  EXPECT_EQ(client.send_raw_json_line(protocol::request::Ping()), pong(2));
  EXPECT_THAT(server.requests(), ElementsAre(R"({"jsonrpc":"2.0","id":1,"method":"ping"})",
                                             R"({"jsonrpc":"2.0","id":2,"method":"ping"})"));
  EXPECT_EQ(server.connections(), 1);
}

TEST(DaemonClient, AsksOnceMoreWhenTheServerHangsUp) {
  // Request 2 is the second ping, on the kept connection, and gets a hang-up. Its repetition
  // arrives as request 3 but still has the id 2, hence pong(2) for it.
  ScriptedServer server(
      [](const std::string&, int number) { return number == 2 ? "" : pong(number == 1 ? 1 : 2); });
  DaemonClient client(server.address());
  client.send(protocol::request::Ping());
  client.send(protocol::request::Ping());
  EXPECT_EQ(server.requests().size(), 3);

  ScriptedServer deaf([](const std::string&, int) { return ""; });
  EXPECT_EQ(failure_of([&] { DaemonClient(deaf.address()).send(protocol::request::Ping()); }),
            "protocol error: daemon closed connection without a response");
  // The first try and its one repetition; the second hang-up is what the caller sees.
  EXPECT_EQ(deaf.requests().size(), 2);
}

TEST(DaemonClient, FailsWithoutAServer) {
  const ReservedPort nobody;
  const std::string address = nobody.address();
  for (const auto& [where, why] : std::vector<std::pair<std::string, std::string>>{
           {address, "io error: Can't connect to " + address + ": Connection refused"},
           {"nowhere", "io error: nowhere has no port: Invalid argument"},
           {"[::1]:no-port", "io error: [::1]:no-port: "},
       }) {
    EXPECT_THAT(failure_of([&] { DaemonClient(where).send(protocol::request::Ping()); }),
                StartsWith(why));
  }
}

TEST(DaemonClient, TellsWhatIsWrongWithAnAnswer) {
  const std::string error = R"("error":{"code":-32001,"message":"no such repo"})";
  // Each answer meets request 1 of a new client. These failures arise after ask() has returned, so
  // none of them leads to a second try. The fourth answer has an error and a result, and the error
  // wins.
  for (const auto& [answer, why] : std::vector<std::pair<std::string, std::string>>{
           {pong(6), "daemon response id mismatch: expected 1, got Some(6)"},
           {"{" + kPong, "daemon response id mismatch: expected 1, got None"},
           {R"({"jsonrpc":"1.0","id":1,)" + kPong, "unsupported daemon jsonrpc version: 1.0"},
           {R"({"id":1,)" + error + "," + kPong, "no such repo"},
           {R"({"id":1})", "daemon response missing result"},
           {"hello", "failed to decode response: "},
       }) {
    ScriptedServer server([&](const std::string&, int) { return answer; });
    EXPECT_THAT(failure_of([&] { DaemonClient(server.address()).send(protocol::request::Ping()); }),
                StartsWith("protocol error: " + why));
  }
}

TEST(DaemonClient, GivesRawAnswersWhateverTheyTell) {
  const auto ask = [](const std::string& answer) {
    ScriptedServer server([&](const std::string&, int) { return answer; });
    return DaemonClient(server.address()).send_raw_json_line(protocol::request::Ping());
  };
  // Only the id of the outermost object has to be 1. Version, spacing and result are left as they
  // came, and neither the 7 inside the result nor the "id" within the text is taken for the id.
  for (const std::string answer : {
           R"({"id":1,"error":{"code":1,"message":"no"}})",
           R"({ "jsonrpc" : "1.0", "id" : 1, "result" : "anything" })",
           R"({"result":{"id":7,"text":"\"id\":8"},"id":1})",
       }) {
    EXPECT_EQ(ask(answer), answer);
  }
  // A string, a negative number, an id outside an object and a line cut short all count as no id,
  // hence "got None".
  for (const std::string answer : {R"({"id":"1"})", R"({"id":-1})", R"([1])", R"({"id)"}) {
    EXPECT_EQ(failure_of([&] { ask(answer); }),
              "protocol error: daemon response id mismatch: expected 1, got None");
  }
}

// The answer to a request that nobody waits for any more must not be taken for the next one's.
TEST(DaemonClient, ForgetsWhatWasCancelled) {
  Watched<bool> asked, cancelled;
  ScriptedServer server([&](const std::string&, int number) {
    asked.set(true);
    // Holds back the first answer until its asker is gone. Without this the ping could succeed
    // before it is cancelled.
    if (number == 1) wait_for(cancelled.until(true));
    return pong(number);
  });
  DaemonClient client(server.address());
  {
    // The task ends with this block, while it waits for the answer. ask() has taken the connection
    // out of connection_ by then, so the connection goes with it.
    const auto asking = spawn([&] { client.send(protocol::request::Ping()); });
    wait_for(asked.until(true));
  }
  cancelled.set(true);
  client.send(protocol::request::Ping());
  // The second ping found no kept connection and had to make its own.
  EXPECT_EQ(server.connections(), 2);
}

}  // namespace
}  // namespace brask::search
