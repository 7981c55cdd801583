/*
 * Runs the real server inside the test process, over TCP or over two pipes, and talks to it as a
 * client would. TcpServer and PipeServer start it in a task of their own, Client frames messages
 * and reads answers, and SlowRepository holds a search up until it is told to end. With these the
 * tests check answers, their order, who is hung up on, and what makes the server end. Since the
 * server shares the process, its pid, its signals and its limit of descriptors are those of the
 * test.
 */
#include "search/server/serve.h"

#include <arpa/inet.h>
#include <gmock/gmock.h>
#include <netinet/in.h>
#include <signal.h>
#include <sys/fsuid.h>
#include <sys/resource.h>
#include <sys/socket.h>
#include <unistd.h>

#include <cstdlib>
#include <fstream>

#include "base/async/task.h"
#include "base/failure_of.h"
#include "base/files/read_file.h"
#include "base/git/test_repository.h"
#include "base/process/process_group.h"
#include "base/text/fill_in.h"
#include "base/text/numbers.h"
#include "search/protocol/message_reader.h"
#include "search/server/state_file.h"

namespace brask::search {
namespace {

using namespace std::chrono_literals;
namespace fs = std::filesystem;
using protocol::Framing;
using testing::ElementsAre;
using testing::HasSubstr;
using testing::IsEmpty;
using testing::Not;
using testing::StartsWith;

// As the other side sees it: on a socket, or on two pipes.
class Client {
 public:
  // Leaves `output_` empty, which is how send() knows that a socket goes both ways.
  explicit Client(Descriptor socket) : input_(std::move(socket)), framing_(Framing::lines) {}
  Client(Descriptor input, Descriptor output)
      : input_(std::move(input)), output_(std::move(output)), framing_(Framing::headers) {}

  void send(std::string_view message) {
    write_all(output_ ? output_.get() : input_.get(), protocol::framed(message, framing_));
  }
  // Empty when there will be none.
  std::string next() {
    // What waits here is a message or the end of the input; only the former holds a string.
    const auto message = wait_for(messages_);
    const auto* text = std::get_if<std::string>(&message);
    return text ? *text : "";
  }
  std::string ask(std::string_view message) {
    send(message);
    return next();
  }

  // Ends the sending direction alone, so that answers can still be read. With pipes that is
  // closing `output_`, and shutdown() merely fails because `input_` is no socket; with a socket it
  // is shutdown() that counts.
  void send_no_more() {
    output_.close();
    ::shutdown(input_.get(), SHUT_WR);
  }
  // Gives up both directions, so the server can neither read from this client nor write to it.
  void vanish() {
    output_.close();
    input_.close();
  }

 private:
  // The order matters: `messages_` is made from `input_` and `framing_`, so both have to be
  // declared before it.
  Descriptor input_, output_;
  const Framing framing_;
  protocol::MessageReader messages_{input_.get(), framing_};
};

// A server on a free port, found as a client would find it, through its state file.
class TcpServer {
 public:
  // The task in `serving_` has been started by now, as members are initialised before this body
  // runs. The state file is written after the listener has its address, so once it exists
  // connections can be made.
  TcpServer() {
    while (!fs::exists(state_file())) sleep_for(1ms);
    address_ = read_state_file(state_file()).addr;
  }

  static Descriptor new_socket() {
    return Descriptor(::socket(AF_INET, SOCK_STREAM | SOCK_CLOEXEC, 0));
  }
  // The directory `new` isn't made here, so the server has to make it.
  fs::path state_file() const { return directory_ / "new/daemon-state.json"; }
  void wait_for_end() { serving_.join(); }

  Client connect(Descriptor socket = new_socket()) const {
    sockaddr_in to{.sin_family = AF_INET};
    to.sin_addr.s_addr = htonl(INADDR_LOOPBACK);
    to.sin_port = htons(*parse_number<in_port_t>(address_.substr(address_.find(':') + 1)));
    EXPECT_EQ(::connect(socket.get(), reinterpret_cast<const sockaddr*>(&to), sizeof to), 0);
    return Client(std::move(socket));
  }

 private:
  TemporaryDirectory directory_;
  std::string address_;
  // Declared last, so that `directory_` exists before the server starts and is destroyed after the
  // task.
  Task<> serving_ = spawn([this] { serve({.bind = "127.0.0.1:0", .state_file = state_file()}); });
};

// A server whose one client is there from the start. Each side owns one end of each pipe, and the
// ends are moved rather than shared: a copy left open here would keep the other side from seeing
// that a pipe was closed.
class PipeServer {
 public:
  void wait_for_end() { serving_.join(); }

 private:
  Pipe requests_ = make_pipe(), answers_ = make_pipe();

 public:
  Client client{std::move(answers_.read), std::move(requests_.write)};

 private:
  Task<> serving_ = spawn([input = std::move(requests_.read), output = std::move(answers_.write)] {
    serve_pipes(input.get(), output.get());
  });
};

// `params` is put in as it stands, so it has to be JSON already.
std::string request(int id, std::string_view method, std::string_view params = "{}") {
  return fill_in(R"({"jsonrpc":"2.0","id":{},"method":"{}","params":{}})", id, method, params);
}

// What is searched while there is no index takes until end_searches().
class SlowRepository : public TestRepository {
 public:
  // Puts a script named `rg` first on the PATH, for servers in this process to run in place of the
  // real one. The PATH belongs to the whole process, so the destructor sets it back.
  SlowRepository() {
    write("a.txt", "one");
    commit();
    fs::create_directory(bin_);
    // The script writes its pid to a second file and renames that, so wait_for_search() can't read
    // half a number. It then sleeps until `rg.end` exists and exits with 1, which for rg means no
    // match.
    std::ofstream(bin_ / "rg") << "#!/bin/sh\necho $$ >\"$0.id.new\"; mv \"$0.id.new\" \"$0.id\"\n"
                                  "until [ -e \"$0.end\" ]; do sleep 0.01; done; exit 1\n";
    // The stream above was a temporary and is closed by now. A script still open for writing could
    // not be executed.
    fs::permissions(bin_ / "rg", fs::perms::owner_all);
    ::setenv("PATH", (bin_.string() + ":" + path_before_).c_str(), 1);
  }
  ~SlowRepository() { ::setenv("PATH", path_before_.c_str(), 1); }

  std::string open(int id) const {
    return request(id, "open_repo", fill_in(R"({"repo_path":"{}"})", path().string()));
  }
  std::string search(int id) const {
    return request(id, "search",
                   fill_in(R"({"repo_id":"{}","query":{"pattern":"one"}})", path().string()));
  }
  std::string glob(int id) const {
    return request(id, "glob", fill_in(R"({"repo_id":"{}"})", path().string()));
  }

  // Returns once a search is really running, with the pid of its shell, so that tests can see
  // whether it lives on.
  pid_t wait_for_search() const {
    while (!fs::exists(bin_ / "rg.id")) sleep_for(1ms);
    return *parse_number<pid_t>(trim(*read_file(bin_ / "rg.id")));
  }
  // Opening the file for writing creates it, which is all that the script looks for.
  void end_searches() const { std::ofstream(bin_ / "rg.end"); }

 private:
  // Beside the repository rather than in it, so that the script isn't among the files searched.
  const fs::path bin_ = path().parent_path() / "bin";
  const std::string path_before_ = ::getenv("PATH");
};

// What a client says, and what the answer has in it.
void converse(Client& client) {
  TestRepository repository;
  repository.write("a.txt", "one\ntwo\none two\n");
  repository.write("sub/b.md", "two\n");
  repository.commit();
  const std::string root = repository.path();
  const std::string repo = fill_in(R"({"repo_id":"{}"})", root);
  const auto search = [&](std::string_view query) {
    return fill_in(R"({"repo_id":"{}","query":{}})", root, query);
  };
  // The order counts. open_repo finds no index, the first ensure_repo builds one of 2 documents,
  // and the second has nothing to build and reports null. `task-3` depends on the tasks started
  // earlier, so another request that starts one would shift it, and `task-4` must not exist yet.
  // close_repo succeeds once and then no longer knows the repository.
  const struct {
    std::string method, params, answer;
  } talk[] = {
      {"initialize", "{}", R"("protocol_version":1,"server_info":{"name":"quarrix",)"},
      {"initialized", "{}", R"("result":{"kind":"initialized_ack"}})"},
      {"ping", "{}", R"("kind":"pong","now_unix_secs":)"},
      {"open_repo", fill_in(R"({"repo_path":"{}/sub"})", root), R"("missing_base_snapshot")"},
      {"ensure_repo", fill_in(R"({"repo_path":"{}"})", root), R"("indexed_docs":2})"},
      {"ensure_repo", fill_in(R"({"repo_path":"{}"})", root), R"("indexed_docs":null})"},
      {"get_repo_status", repo, R"("kind":"repo_status")"},
      {"search", search(R"({"pattern":"one"})"),
       fill_in(R"("line_matches":[{"path":"{}/a.txt","line_number":1},{"path":"{}/a.txt",)", root,
               root)},
      {"search", search(R"({"pattern":"one","search_mode":"count_only"})"),
       fill_in(R"("line_matches":[],"file_counts":[{"path":"{}/a.txt","matched_lines":2}])", root)},
      {"search/grouped_line_matches", search(R"({"pattern":"one","search_mode":"count_only"})"),
       fill_in(R"("files":[["{}/a.txt",[1,3]]]}})", root)},
      {"search/line_matches_compact", search(R"({"pattern":"two","global_max_results":1})"),
       fill_in(R"("t":true,"u":{"files_with_matches":1,"top_files":[{"path":"{}/a.txt",)", root)},
      {"search", search(R"({"pattern":"("})"), R"("code":-32001,"message":"invalid regex pattern)"},
      {"search", search(R"({"pattern":"  ","patterns":["one"]})"),
       R"("message":"invalid regex pattern: query pattern cannot be empty"}})"},
      {"glob", fill_in(R"({"repo_id":"{}","scope":{"globs":["*.md"]}})", root),
       fill_in(R"("paths":["{}/sub/b.md"])", root)},
      {"refresh_repo", repo, R"("kind":"repo_status")"},
      {"rebuild_base_snapshot", repo, R"("kind":"repo_base_snapshot_rebuilt","indexed_docs":2)"},
      {"base_snapshot/build", repo, R"("kind":"task_started","task":{"task_id":"task-3")"},
      {"task/status", R"({"task_id":"task-3"})", R"("kind":"task_status")"},
      {"task/cancel", R"({"task_id":"task-4"})", R"("protocol error: unknown task_id: task-4")"},
      {"close_repo", repo, fill_in(R"({"kind":"repo_closed","repo_id":"{}"})", root)},
      {"close_repo", repo, fill_in(R"("protocol error: unknown repo_id: {}")", root)},
  };
  int id = 0;
  for (const auto& [method, params, answer] : talk) {
    const std::string got = client.ask(request(++id, method, params));
    EXPECT_THAT(got,
                AllOf(StartsWith(fill_in(R"({"jsonrpc":"2.0","id":{},)", id)), HasSubstr(answer)))
        << method;
  }
  EXPECT_THAT(client.ask(R"({"jsonrpc":"1.0","id":1,"method":"ping"})"),
              HasSubstr("protocol error: unsupported jsonrpc version: 1.0"));
  // Without an id there is no answer, also when it fails.
  client.send(R"({"method":"close_repo","params":{"repo_id":"nowhere"}})");
  // That the next answer has id 50 shows that the failed notification before it got none.
  EXPECT_THAT(client.ask(request(50, "shutdown")), HasSubstr(R"("id":50,"result":{"kind":"shut)"));
  EXPECT_EQ(client.next(), "");
}

// `idle` never says anything, and has to be hung up on when the other client shuts the server
// down. Over TCP `exit` alone is acknowledged and the conversation goes on, as converse() then
// shows on the same connection.
TEST(Serve, AnswersOverTcp) {
  TcpServer server;
  const DaemonStateFile state = read_state_file(server.state_file());
  EXPECT_EQ(state.pid, ::getpid());
  Client idle = server.connect(), client = server.connect();
  EXPECT_THAT(client.ask(request(1, "exit")), HasSubstr("exit_ack"));
  converse(client);
  EXPECT_EQ(idle.next(), "");
  server.wait_for_end();
  EXPECT_FALSE(fs::exists(server.state_file()));
}

TEST(Serve, AnswersThroughPipes) {
  PipeServer server;
  converse(server.client);
  server.wait_for_end();
  PipeServer other;
  // Through pipes `exit` is enough to end the server, without a shutdown before it.
  EXPECT_THAT(other.client.ask(request(1, "exit")), HasSubstr("exit_ack"));
  other.wait_for_end();
}

// The port is open to everybody on the machine, and what we can read isn't.
TEST(Serve, HangsUpOnOtherUsers) {
  if (::geteuid() != 0) GTEST_SKIP() << "only root can be somebody else";
  TcpServer server;
  ::setfsuid(65534);  // for this thread alone; new sockets belong to that user
  Descriptor socket = TcpServer::new_socket();
  ::setfsuid(0);
  // Connects after the thread is root again: what counts is the user for whom the socket was made.
  Client other = server.connect(std::move(socket));
  // The server may hang up before or after the request arrives, so both sending and reading may
  // fail. Neither is an error here; what matters is that no answer comes.
  try {
    other.send(request(1, "ping"));
  } catch (const std::system_error&) {
    // It was quicker.
  }
  std::string answer;
  try {
    answer = other.next();
  } catch (const std::system_error&) {
    // What we had sent was thrown away.
  }
  EXPECT_EQ(answer, "");
  // Refusing one client must not keep the server from answering the next.
  EXPECT_THAT(server.connect().ask(request(1, "ping")), HasSubstr("pong"));
}

// Searches and globs overtake each other, and nothing else does.
TEST(Serve, KeepsTheOrderOfRequests) {
  // Search 2 hangs until end_searches(). Glob 3 may overtake it, but ping 4 has to wait for it,
  // and glob 5 has to wait behind the ping.
  const SlowRepository repository;
  TcpServer server;
  Client client = server.connect();
  EXPECT_THAT(client.ask(repository.open(1)), HasSubstr("missing_base_snapshot"));
  client.send(repository.search(2));
  repository.wait_for_search();
  EXPECT_THAT(client.ask(repository.glob(3)), HasSubstr(R"("id":3,)"));
  client.send(request(4, "ping"));
  client.send(repository.glob(5));
  client.send_no_more();
  // Another connection is answered meanwhile, so the order binds requests of one client only.
  EXPECT_THAT(server.connect().ask(request(6, "ping")), HasSubstr(R"("id":6,)"));
  repository.end_searches();
  // Had the ping or glob 5 overtaken the search, its answer would come first here. All three
  // arrive although the client has already stopped sending.
  for (const char* id : {R"("id":2,)", R"("id":4,)", R"("id":5,)"}) {
    EXPECT_THAT(client.next(), HasSubstr(id));
  }
  EXPECT_EQ(client.next(), "");
}

TEST(Serve, EndsTheSearchesOfAClientThatIsGone) {
  // end_searches() isn't called, so the script can end only by being killed. The loop below would
  // wait forever if the server left it running.
  const auto vanish = [](Client& client) {
    const SlowRepository repository;
    client.ask(repository.open(1));
    client.send(repository.search(2));
    const pid_t search = repository.wait_for_search();
    // Without this a search that had died early would pass for one that was ended.
    EXPECT_TRUE(is_alive(search));
    client.vanish();
    while (is_alive(search)) sleep_for(1ms);
  };
  {
    TcpServer server;
    Client client = server.connect();
    vanish(client);
    // Over TCP losing a client is no reason to end.
    EXPECT_THAT(server.connect().ask(request(3, "ping")), HasSubstr("pong"));
  }
  PipeServer pipes;
  vanish(pipes.client);
  // Through pipes the lost client was the only one, so the server ends, and the error reaches the
  // caller of serve_pipes().
  EXPECT_EQ(failure_of([&] { pipes.wait_for_end(); }), "io error: the client stopped reading");
}

TEST(Serve, HangsUpOnRubbish) {
  const SlowRepository repository;
  // Broken JSON, JSON of another shape, an unknown method and a byte that isn't UTF-8 all cost the
  // client its connection, unlike the failing requests in converse(), which get an error as their
  // answer.
  for (const char* rubbish : {"{}", "null", "[", R"({"id":1,"method":"unknown"})", "\xff"}) {
    TcpServer server;
    Client other = server.connect(), client = server.connect();
    client.ask(repository.open(1));
    // A blank line is passed over: the next thing to arrive is the glob's answer.
    client.send("  ");
    client.send(repository.glob(2));
    client.send(rubbish);
    // What was asked before is answered.
    EXPECT_THAT(client.next(), HasSubstr("glob_completed"));
    EXPECT_EQ(client.next(), "") << rubbish;
    // `other` was connected all the while and isn't affected.
    EXPECT_THAT(other.ask(request(1, "ping")), HasSubstr("pong"));
  }
  PipeServer pipes;
  pipes.client.send("{}");
  // Here there is no connection to drop alone, so the fault ends serve_pipes() itself.
  EXPECT_EQ(failure_of([&] { pipes.wait_for_end(); }),
            "protocol error: invalid daemon request: missing field `method` at line 1 column 2");
}

TEST(Serve, NotifiesWhoAskedForIt) {
  TestRepository repository;
  repository.commit();
  TcpServer server;
  const auto greet = [&](std::string_view wishes) {
    Client client = server.connect();
    // fill_in() fills the inner pair of braces, and the outer pair stays as the object around the
    // wishes.
    client.ask(request(1, "initialize", fill_in(R"({"capabilities":{{}}})", wishes)));
    return client;
  };
  Client all = greet(R"("progress":true,"status_notifications":true,"task_notifications":true)");
  Client ends = greet(R"("task_notifications":true)");
  // Wishes for as much as `all` does, but never sends `initialized`, so it must hear nothing.
  Client early = greet(R"("progress":true,"status_notifications":true,"task_notifications":true)");
  all.ask(request(2, "initialized"));
  ends.ask(request(2, "initialized"));

  early.ask(
      request(3, "ensure_repo", fill_in(R"({"repo_path":"{}"})", repository.path().string())));
  // The first message to `ends` is already the end of the task, so progress and status were kept
  // from it.
  EXPECT_THAT(ends.next(),
              StartsWith(R"({"jsonrpc":"2.0","method":"task/finished","params":{"task")"));
  // Notifications are gathered up to the end of the task, as their number and order aren't fixed.
  std::string heard;
  while (heard.find("task/finished") == heard.npos) heard += all.next();
  EXPECT_THAT(heard, AllOf(HasSubstr("$/progress"), HasSubstr("workspace/statusChanged")));
  // A notification sent to `early` would have been read in place of this answer.
  EXPECT_THAT(early.ask(request(4, "ping")), HasSubstr("pong"));
  EXPECT_THAT(ends.ask(request(4, "ping")), HasSubstr("pong"));
}

// It closes its pipe, and the index is there afterwards.
TEST(Serve, FinishesTheIndexOfAClientThatIsDone) {
  TestRepository repository;
  for (int i = 0; i < 200; ++i)
    repository.write(std::to_string(i), "some text " + std::to_string(i));
  repository.commit();
  const std::string open = fill_in(R"({"repo_path":"{}"})", repository.path().string());
  PipeServer server;
  // Neither answer is read before the server has ended; both wait in the pipe until then.
  server.client.send(request(1, "open_repo", open));
  server.client.send(request(2, "base_snapshot/build",
                             fill_in(R"({"repo_id":"{}"})", repository.path().string())));
  server.client.send_no_more();
  server.wait_for_end();
  EXPECT_THAT(server.client.next(), HasSubstr("repo_opened"));
  EXPECT_THAT(server.client.next(), HasSubstr("task_started"));
  // A new server shares no memory with the first, so `ready_clean` means that the index was found
  // on disk.
  PipeServer next;
  EXPECT_THAT(next.client.ask(request(1, "open_repo", open)), HasSubstr("ready_clean"));
}

TEST(Serve, EndsWhenNobodyCouldFindIt) {
  {
    TcpServer server;
    // The server compares the file every 2 seconds, so the wait after this can take that long.
    fs::remove(server.state_file());
    server.wait_for_end();
  }
  TcpServer server;
  std::ofstream(server.state_file()) << "another server's";
  server.wait_for_end();
  // The server must leave a file alone that no longer holds its own text.
  EXPECT_EQ(read_file(server.state_file()), "another server's");
}

TEST(Serve, EndsOnASignal) {
  const SlowRepository repository;
  TcpServer server;
  Client client = server.connect();
  client.ask(repository.open(1));
  client.send(repository.search(2));
  const pid_t search = repository.wait_for_search();
  ::kill(::getpid(), SIGTERM);
  // The signal went to the test process, where the server catches it. The search would go on
  // forever, so the server can't wait for its answer beyond the time it grants.
  server.wait_for_end();
  EXPECT_FALSE(fs::exists(server.state_file()));
  EXPECT_FALSE(is_alive(search));
}

TEST(Serve, OutlivesALackOfDescriptors) {
  TcpServer server;
  // Made before the limit is lowered, as no descriptor can be had afterwards.
  Descriptor socket = TcpServer::new_socket();
  rlimit limit{};
  ::getrlimit(RLIMIT_NOFILE, &limit);
  const rlimit before = limit;
  // dup() takes the lowest free number, and the temporary gives it back at once. As a limit it
  // allows just the numbers below, which are all taken: if 0 to 19 are open, dup() gives 20, and a
  // limit of 20 leaves none.
  limit.rlim_cur = static_cast<rlim_t>(Descriptor(::dup(socket.get())).get());
  ::setrlimit(RLIMIT_NOFILE, &limit);
  // Connecting works nonetheless, because the system completes it before the server accepts.
  Client client = server.connect(std::move(socket));
  client.send(request(1, "ping"));
  // Time for the server to fail at accepting. The ping is answered once the limit is back.
  sleep_for(100ms);
  ::setrlimit(RLIMIT_NOFILE, &before);
  EXPECT_THAT(client.next(), HasSubstr("pong"));
}

TEST(StateFile, IsReadWhole) {
  const TemporaryDirectory directory;
  const fs::path path = directory / "state";
  EXPECT_THROW(read_state_file(path), std::system_error);
  // A record may be an object, where unknown fields such as `more` are passed over, or an array of
  // the values in the order of the fields.
  for (const auto& [text, fault] : std::vector<std::pair<const char*, const char*>>{
           {R"({"version":1,"addr":"a:1","pid":7,"updated_unix_secs":2,"more":3})", ""},
           {R"([1,"a:1",7,2])", ""},
           {R"({"version":1,"addr":"a:1","updated_unix_secs":2})", "missing field `pid`"},
           {"7", "expected struct DaemonStateFile"},
           {"", "EOF"}}) {
    std::ofstream(path) << text;
    const std::string failure = failure_of([&] { EXPECT_EQ(read_state_file(path).pid, 7); });
    EXPECT_THAT(failure, HasSubstr(fault));
    EXPECT_EQ(failure.starts_with("protocol error: invalid daemon state file: "), *fault != 0);
  }
}

}  // namespace
}  // namespace brask::search
