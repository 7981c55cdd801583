/*
 * Checks how MCP servers are read from their entries, reached, and offered to agents as tools, and
 * how the document that lists them is kept. Plain functions run against tables of input and
 * expected text. The client tests script the server's side in a handler, so what both sides touch
 * is atomic or locked, and is declared before whatever uses it. The config tests let file and
 * settings disagree, and look at which one counts before and after an edit.
 */
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <set>

#include "base/async/task.h"
#include "base/failure_of.h"
#include "base/files/read_file.h"
#include "base/files/temporary_directory.h"
#include "base/net/test_server.h"
#include "extensions/mcp/client.h"
#include "extensions/mcp/interactions.h"
#include "extensions/mcp/mcp_config.h"
#include "extensions/mcp/mcp_tool.h"
#include "extensions/mcp/server_entry.h"

namespace brask {
namespace {

TEST(McpServerEntry, TakesWhatUsersWrite) {
  // Flattens an entry into one line, with "-" for a missing command or URL, so that one comparison
  // covers all fields.
  const auto how = [](const char* text) {
    const McpServerEntry it = read_mcp_server_entry("id", parse_json(text));
    std::string all = std::string(to_word(it.transport)) + " " + it.command.value_or("-") + " " +
                      it.url.value_or("-");
    for (const auto& argument : it.arguments) all += " " + argument;
    for (const auto& [name, value] : it.environment) all += " " + name + "=" + value;
    for (const auto& [name, value] : it.headers) all += " [" + name + ": " + value + "]";
    return all;
  };
  // Without a type, a command outranks a URL. A type is trimmed, and may differ in case or have an
  // underscore. The number drops out of args but becomes text in env, where null drops out. A
  // token gets "Bearer" in front unless it brings the word itself, and gives way to an
  // authorization header in either case.
  const std::pair<const char*, const char*> cases[] = {
      {R"({})", "stdio - -"},
      {R"({"url":" u "})", "streamable-http - u"},
      {R"({"url":"u","command":"c"})", "stdio c u"},
      {R"({"type":" Streamable_HTTP ","command":" "})", "streamable-http - -"},
      // A first name hides the second one, whatever it holds.
      {R"({"type":7,"transport":"sse","command":"c"})", "stdio c -"},
      {R"({"command":"c","args":["a",1,"b c"],"env":{"N":1,"T":true,"X":null}})",
       "stdio c - a b c N=1 T=true"},
      {R"({"url":"u","headers":{"authorization":"x"},"token":"t"})",
       "streamable-http - u [authorization: x]"},
      {R"({"url":"u","headers":{"A":"1"},"token":" t "})",
       "streamable-http - u [A: 1] [Authorization: Bearer t]"},
      {R"({"url":"u","authToken":"","token":"t"})", "streamable-http - u"},
      {R"({"url":"u","token":"BEARER t"})", "streamable-http - u [Authorization: BEARER t]"},
  };
  for (const auto& [text, expected] : cases) EXPECT_EQ(how(text), expected) << text;

  const auto startup = [](const char* limit) {
    const Json entry = parse_json(std::string(R"({"timeouts":{"startupMs":)") + limit + "}}");
    return read_mcp_server_entry("id", entry).limits.startup / std::chrono::milliseconds(1);
  };
  // 200 is raised to 1000, while 1001 stands. 2000.5 isn't rounded but gives 15000. The last is
  // 2^64-1, which must stay a long wait and not wrap round to a short or negative one.
  EXPECT_EQ(startup("200"), 1000);
  EXPECT_EQ(startup("1001"), 1001);
  EXPECT_EQ(startup("2000.5"), 15000);
  EXPECT_GT(startup("18446744073709551615"), 1e9);
}

TEST(McpTool, TellsTheModelWhatCameOut) {
  // An empty text adds no line, so "a", "", "b" gives one line break, not two. Without any lines
  // the structured content takes over, or else the result itself. 42 has no type and is written as
  // JSON. In the last case isError hides is_error, and "yes" is no boolean, so it's no error.
  const std::pair<const char*, const char*> cases[] = {
      {R"({"content":[{"type":"text","text":"a"},{"type":"text","text":""},{"type":"text","text":"b"}]})",
       "a\nb"},
      {R"({"content":[{"type":"text","text":""}],"structuredContent":{"x":1}})",
       "{\n  \"x\": 1\n}"},
      {R"({"content":[{"type":"audio"},{"type":"resource","resource":{"uri":"file:///a"}},42]})",
       "[Audio: audio/*]\n[Resource: file:///a]\n42"},
      {R"("done")", "done"},
      {R"(7)", "7"},
      {R"({"content":[{"type":"text","text":"no"}],"isError":true})", "error: no"},
      {R"({"content":[{"type":"text","text":"no"}],"isError":"yes","is_error":true})", "no"},
  };
  for (const auto& [text, expected] : cases) {
    const ToolOutput output = mcp_tool_output(parse_json(text));
    EXPECT_EQ((output.is_error ? "error: " : "") + output.text, expected) << text;
  }
}

TEST(McpTool, HasANameThatNoOtherToolCanGet) {
  // "a.b" and "a b" both turn into a_b. Others clash at the seam: "a" with tool "b__c" and "a__b"
  // with "c" would both be mcp__a__b__c, and "a" with "_c" and "a_" with "c" both mcp__a___c. A
  // hash on the unclear server's names keeps them apart.
  const Json document{{"mcpServers",
                       {{"my box", 1},
                        {"a.b", 1},
                        {"a b", 1},
                        {"a", 1},
                        {"a__b", 1},
                        {"a_", 1},
                        {"测试", 1},
                        {"生产", 1}}}};
  const auto names = [&](const char* server, const std::vector<std::string>& tools) {
    std::vector<McpToolInfo> infos;
    for (const std::string& tool : tools) infos.push_back({.name = tool});
    return mcp_tool_names(document, server, infos);
  };
  // read.x and read_x become alike, so both get a hash; if just the second did, the order of the
  // list would decide which tool has the plain name.
  EXPECT_THAT(names("my box", {"run.all", "read.x", "read_x"}),
              testing::ElementsAre("mcp__my_box__run_all",
                                   testing::MatchesRegex("mcp__my_box__read_x--[0-9a-f]+"),
                                   testing::MatchesRegex("mcp__my_box__read_x--[0-9a-f]+")));
  // Eight servers with seven tools each make 56 names. The set drops duplicates, so it reaches the
  // count only if no two are alike.
  std::set<std::string> all;
  std::size_t count = 0;
  for (const char* server : {"my box", "a.b", "a b", "a", "a__b", "a_", "测试", "生产"}) {
    for (const std::string& name :
         names(server, {"c", "b__c", "_c", "删除", "读取", "x.y", "x y"})) {
      all.insert(name);
      ++count;
    }
  }
  EXPECT_EQ(all.size(), count);
  // Whichever other tools there are.
  EXPECT_EQ(names("my box", {"删除"}).front(), names("my box", {"读取", "删除"}).back());
}

// Building the client is enough, as that already sends the greeting and its notification. The 307
// makes it repeat a request at the other server, whose answer carries a session id. If the client
// kept that, its next request would bring "theirs" to the first server.
TEST(McpClient, TakesNoSessionFromWhoeverItIsLedTo) {
  const TestServer other([](TestServer::Connection& client) {
    while (!client.request().empty()) {
      client.answer(R"({"id":1,"result":{}})", "mcp-session-id: theirs\r\n");
    }
  });
  Guarded<std::string> asked;
  const TestServer server([&](TestServer::Connection& client) {
    for (std::string request; !(request = client.request()).empty();) {
      *asked.lock() += request;
      client.send("HTTP/1.1 307 There\r\nContent-Length: 0\r\nLocation: " + other.url("/") +
                  "\r\n\r\n");
    }
  });
  const McpClient client(read_mcp_server_entry("s", {{"url", server.url("/")}}), {});
  EXPECT_THAT(*asked.lock(), testing::AllOf(testing::HasSubstr("notifications/initialized"),
                                            testing::Not(testing::HasSubstr("theirs"))));
}

// Servers forget their sessions when they start anew, or after some hours of rest.
TEST(McpClient, BeginsANewSessionWhenItsOwnIsOver) {
  std::atomic<int> session = 1;  // 0 when the server takes nobody any more
  std::atomic<int> greetings = 0;
  std::atomic<const char*> refusal = "404 Not Found\r\nContent-Length: 0\r\n\r\n";
  const TestServer server([&](TestServer::Connection& client) {
    for (std::string request; !(request = client.request()).empty();) {
      const std::string id = "s" + std::to_string(session);
      const bool greets = request.find("\"initialize\"") != request.npos;
      // The "\r" ends the id, so that s1 isn't found in s12.
      const bool is_known = request.find("Mcp-Session-Id: " + id + "\r") != request.npos;
      greetings += greets;
      // A greeting must come without a session id, anything else with the current one. "odd" is
      // refused whatever it brings.
      if (session == 0 || request.find("\"odd\"") != request.npos ||
          (greets ? request.find("Mcp-Session-Id") != request.npos : !is_known)) {
        client.send(std::string("HTTP/1.1 ") + refusal.load());
        continue;
      }
      const Json message = parse_json(request.substr(request.find("\r\n\r\n") + 4));
      client.answer(write_json({{"id", message["id"]}, {"result", {{"session", id}}}}),
                    "mcp-session-id: " + id + "\r\n");
    }
  });
  std::atomic<int> lost = 0;
  const McpClient client(read_mcp_server_entry("s", {{"url", server.url("/")}}),
                         {.answer = {}, .lost = [&](const std::string&) { ++lost; }});
  EXPECT_EQ(client.call("a")["session"].text(), "s1");
  session = 2;
  // Calls that set out with s1 are refused and must be repeated under s2, but they share one new
  // greeting: with the first that makes 2, not 9.
  TaskGroup<> calls;
  for (int call = 0; call < 8; ++call) {
    calls.spawn([&] { EXPECT_EQ(client.call("b")["session"].text(), "s2"); });
  }
  while (!calls.empty()) wait_for(calls.next()).join();
  EXPECT_EQ(greetings, 2);
  // Many say so in words.
  refusal = "400 Bad Request\r\nContent-Length: 29\r\n\r\nNo valid session ID provided.";
  session = 3;
  // With status 400 only the words of the body tell that the session is over.
  EXPECT_EQ(client.call("b")["session"].text(), "s3");
  EXPECT_EQ(greetings, 3);
  refusal = "400 Bad Request\r\nContent-Length: 11\r\n\r\nWhat is b?!";
  session = 4;
  EXPECT_THAT(failure_of([&] { client.call("b"); }), testing::HasSubstr("400: What is b?!"));
  EXPECT_EQ(greetings, 3);
  // It may speak of a session that is none of ours.
  refusal = "400 Bad Request\r\nContent-Length: 14\r\n\r\nWhich session?";
  // A new session can't help "odd", so the client must give up rather than greet and repeat
  // without end. The next call works under s4, and nothing counts as lost.
  EXPECT_THAT(failure_of([&] { client.call("odd"); }), testing::HasSubstr("400: Which session?"));
  EXPECT_EQ(client.call("b")["session"].text(), "s4");
  EXPECT_EQ(lost, 0);
  refusal = "404 Not Found\r\nContent-Length: 0\r\n\r\n";
  // Now even greetings are refused, so no session can be had, and the loss is reported once.
  session = 0;
  EXPECT_THROW(client.call("c"), Failure);
  EXPECT_EQ(lost, 1);
}

TEST(McpClient, IsntConnectedAnyMoreWhenItsLoginHasRunOut) {
  const TestServer server([](TestServer::Connection& client) {
    for (std::string request; !(request = client.request()).empty();) {
      const Json message = parse_json(request.substr(request.find("\r\n\r\n") + 4));
      if (message["method"] == "late") {
        client.send("HTTP/1.1 401 Unauthorized\r\nContent-Length: 7\r\n\r\nexpired");
      } else {
        client.answer(write_json({{"id", message["id"]}, {"result", JsonObject()}}));
      }
    }
  });
  Guarded<std::string> lost;
  const McpClient client(
      read_mcp_server_entry("s", {{"url", server.url("/")}}),
      {.answer = {}, .lost = [&](const std::string& why) { *lost.lock() = why; }});
  client.call("early");
  EXPECT_EQ(*lost.lock(), "");
  // A 401 both fails the call and reports the connection as lost, with status and body as the
  // reason.
  EXPECT_THROW(client.call("late"), Failure);
  EXPECT_EQ(*lost.lock(), "Remote MCP server returned HTTP 401: expired");
}

// Such a server says all the time that it is alive.
TEST(McpClient, WaitsNoLongerForAServerThatNeverStopsTalking) {
  const TestServer server([&](TestServer::Connection& client) {
    for (std::string request; !(request = client.request()).empty();) {
      const Json message = parse_json(request.substr(request.find("\r\n\r\n") + 4));
      if (message["method"] != "tools/call") {
        client.answer(write_json({{"id", message["id"]}, {"result", JsonObject()}}));
        continue;
      }
      // Lines that begin with a colon are comments in an event stream: bytes keep coming, but
      // never an event.
      client.send("HTTP/1.1 200 OK\r\nContent-Type: text/event-stream\r\n\r\n");
      std::string words;
      while (words.size() < 100'000) words += ": x\n";
      for (;;) client.send(words);
    }
  });
  const McpClient client(
      read_mcp_server_entry("s", {{"url", server.url("/")}, {"timeouts", {{"executionMs", 1000}}}}),
      {});
  // The limit has to run from the start of the call. One on silence would begin anew with each
  // block, and the call would never return.
  EXPECT_EQ(failure_of([&] { client.call("tools/call"); }),
            "JSON-RPC error -32000: Remote MCP request 'tools/call' timed out after 1000ms");
}

// The daemon may have been started in any project, whose settings npx and others obey.
TEST(McpClient, StartsServersAtHome) {
  const TemporaryDirectory files;
  const std::string said = files / "said";
  // sh notes its folder and ends without a word of MCP, so building the client must fail, but the
  // file is written by then.
  const auto start = [&](Json entry) {
    entry.set("command", "sh");
    entry.set("args", JsonArray{"-c", "pwd > '" + said + "'"});
    EXPECT_THROW(McpClient(read_mcp_server_entry("s", entry), {}), Failure);
    return read_file(said).value_or("");
  };
  EXPECT_EQ(start(JsonObject()), std::filesystem::canonical(std::getenv("HOME")).string() + "\n");
  EXPECT_EQ(start({{"cwd", "/usr"}}), "/usr\n");
}

TEST(McpInteractions, TellWhereTheUserWorks) {
  const TemporaryDirectory files;
  const std::string project = files / "a project";
  std::filesystem::create_directory(project);
  WorkspaceStore workspaces(StorageRoots::from_user_root(files / "user"));
  // Only "a" is both open and there: the folder of "b" doesn't exist, and "closed" has a folder
  // but isn't opened.
  auto update = workspaces.begin_catalog_update();
  update.catalog.workspaces["a"] = {.id = "a", .root_path = project};
  update.catalog.workspaces["b"] = {.id = "b", .root_path = project + "/gone"};
  update.catalog.workspaces["closed"] = {.id = "closed", .root_path = files.path()};
  for (const char* id : {"a", "b"}) update.catalog.add_opened(id);
  update.commit();
  const Json roots = McpInteractions(workspaces).answer({}, "roots/list", {}, EventBus(16));
  EXPECT_EQ(roots,
            Json({{"roots", JsonArray{{{"uri", "file://" + files.path().native() + "/a%20project/"},
                                       {"name", "a project"}}}}}));
}

// The order of the fields matters: the paths are made from files, and config keeps a reference to
// settings.
struct McpConfigTest : testing::Test {
  const TemporaryDirectory files;
  const std::filesystem::path file = files / "config/mcp.json";
  ConfigStore settings{files / "config/app.json"};
  McpConfig config{settings, file};

  void add(const std::string& id) {
    config.edit([&](Json& document) { document.member("mcpServers").set(id, JsonObject()); });
  }
};

TEST_F(McpConfigTest, KeepsWhatSomebodyHasWrittenByHand) {
  // This value must not change, as fingerprints are stored in the settings. With another hash or
  // another way of writing JSON, files saved earlier would look edited by hand.
  EXPECT_EQ(McpConfig::fingerprint(config.document()), "face98b333c0f2b3");
  // The stray comma makes the file unreadable, so the edit starts from no servers and sets the
  // broken text aside before it writes.
  write_json_text(file, R"({"mcpServers": {"typo": {},}})");
  add("new");
  EXPECT_EQ(config.document(), parse_json(R"({"mcpServers":{"new":{}}})"));
  EXPECT_EQ((*settings.document())["mcp_servers"], config.document());
  std::string aside;
  for (const auto& entry : std::filesystem::directory_iterator(files / "config")) {
    const std::string text = read_file(entry.path()).value_or("");
    if (text.find("typo") != text.npos) aside = entry.path().filename();
  }
  EXPECT_THAT(aside, testing::StartsWith("mcp.json"));
  EXPECT_EQ(std::filesystem::status(file).permissions(), std::filesystem::perms(0600));

  // The check comes before both writes, so file and settings stay as they were.
  EXPECT_EQ(failure_of([&] { add("  "); }), "MCP server id cannot be empty");
  EXPECT_EQ(config.document(), parse_json(R"({"mcpServers":{"new":{}}})"));

  // This is valid and its fingerprint isn't the saved one, so the file outranks the copy, and
  // "mine" is kept.
  write_json_text(file, R"({"mcpServers": {"new": {}, "mine": {}}})");
  add("third");
  EXPECT_EQ(config.document(), parse_json(R"({"mcpServers":{"mine":{},"new":{},"third":{}}})"));

  // Half of an edit takes no server away.
  write_json_text(file, R"({"mcpServers": {"mine": {},)");
  // The copy with "mine", "new" and "third" stands in for the unreadable file, and the next edit
  // builds on it.
  EXPECT_EQ(mcp_servers_of(config.document()).size(), 3u);
  add("fourth");
  EXPECT_EQ(mcp_servers_of(config.document()).size(), 4u);
}

// As when he goes back to his own settings after he has tried somebody else's.
TEST_F(McpConfigTest, HasNoServersWhenTheUserHasImportedNone) {
  const EventBus events(32);
  write_json_text(file, R"({"mcpServers": {"theirs": {}}})");
  EXPECT_EQ(mcp_servers_of(config.document()).size(), 1u);
  // An empty copy alone would let the file count, and "theirs" would be back. The mark of an
  // import makes even an empty copy outrank the file.
  settings.import({{"mcp_servers", {{"mcpServers", JsonObject()}}}}, true, events);
  EXPECT_EQ(mcp_servers_of(config.document()).size(), 0u);
  // The file still holds "theirs", unlike the copy, so it is set aside and not merged.
  add("new");
  EXPECT_EQ(config.document(), parse_json(R"({"mcpServers":{"new":{}}})"));
}

TEST_F(McpConfigTest, WritesWhereTheUsersLinkLeads) {
  const auto real = files / "my settings/mcp.json";
  write_json_text(real, "{}");
  std::filesystem::create_directories(file.parent_path());
  std::filesystem::create_symlink(real, file);
  add("new");
  // The edit resolves the link before it writes. A new file put at the link's own path would
  // replace the link and leave the real file as it was.
  EXPECT_TRUE(std::filesystem::is_symlink(file));
  EXPECT_EQ(parse_json(read_file(real).value()), config.document());
}

// The ids 0 to 4, 10 to 14, 20 to 24 and 30 to 34 make 20. An edit holds the file's lock from
// reading to saving; otherwise two could start from the same document, and the later would drop
// the other's server.
TEST_F(McpConfigTest, LosesNoneOfSeveralEdits) {
  TaskGroup<> tasks;
  for (int task = 0; task < 4; ++task) {
    // The number is copied, since the loop changes it while tasks run.
    tasks.spawn([&, task] {
      for (int i = 0; i < 5; ++i) add(std::to_string(task * 10 + i));
    });
  }
  while (!tasks.empty()) wait_for(tasks.next()).join();
  EXPECT_EQ(mcp_servers_of(config.document()).size(), 20u);
}

}  // namespace
}  // namespace brask
