/*
 * Runs the functions for managed servers, mostly against real server processes. A
 * ManagedRepository sets a script as the server program, and the script adds a line to a file
 * whenever it runs, so starts() counts the servers started through it. The cases put a signal, a
 * prepared state file or a broken program in the way, then check that count, the answer or the
 * text of the failure. Environment variables and the current directory belong to the whole
 * process, so a case that changes them must not spoil the next one.
 */
#include "search/client/managed_daemon.h"

#include <gmock/gmock.h>
#include <sys/fsuid.h>
#include <unistd.h>

#include <chrono>
#include <filesystem>
#include <vector>

#include "base/async/task.h"
#include "base/failure_of.h"
#include "base/process/child.h"
#include "search/client/daemon_client.h"
#include "search/client/managed_repository.h"
#include "search/client/scripted_server.h"
#include "search/protocol/message_reader.h"
#include "search/server/listener.h"

namespace brask::search {
namespace {

using namespace std::chrono_literals;
namespace fs = std::filesystem;
using testing::AllOf;
using testing::HasSubstr;
using testing::StartsWith;

TEST(ManagedDaemon, IsStartedOnceForAllWhoNeedIt) {
  const ManagedRepository repository;
  TaskGroup<ManagedRepo> clients;
  for (int i = 0; i < 5; ++i) {
    clients.spawn([&] { return ensure_managed_repo(repository.params()); });
  }
  const std::string address = wait_for(clients.next()).join().addr;
  while (!clients.empty()) EXPECT_EQ(wait_for(clients.next()).join().addr, address);
  EXPECT_EQ(open_managed_repo(repository.params()).repo_id, repository.path());
  // The client that gets the lock first starts the server; the others look again once they have
  // the lock, and find it.
  EXPECT_EQ(repository.starts(), 1);
}

TEST(ManagedDaemon, IsReplacedWhenItWasKilled) {
  const ManagedRepository repository;
  // The two documents are a.txt and b.txt, which the constructor of ManagedRepository commits.
  EXPECT_EQ(ensure_managed_repo(repository.params()).indexed_docs, 2);
  repository.signal_server(SIGKILL);
  // The state file still names the killed process, so a new server is started. No base snapshot is
  // built this time, hence no count.
  EXPECT_EQ(ensure_managed_repo(repository.params()).indexed_docs, std::nullopt);
  EXPECT_EQ(repository.starts(), 2);
}

TEST(ManagedDaemon, IsWaitedForWhileItIsBusy) {
  const ManagedRepository repository;
  open_managed_repo(repository.params());
  // A stopped process still exists and still has the state file among its arguments. That is
  // enough for find_server(), which then sends no ping that could time out.
  repository.signal_server(SIGSTOP);
  auto opening = spawn([&] { return open_managed_repo(repository.params()); });
  sleep_for(300ms);
  EXPECT_FALSE(opening.finished());
  repository.signal_server(SIGCONT);
  opening.join();
  EXPECT_EQ(repository.starts(), 1);
}

TEST(ManagedDaemon, MayHaveBeenStartedByHand) {
  const ManagedRepository repository;
  fs::create_directory(repository.state_file().parent_path());
  // The state file is given relative to the repository, so the full path isn't among the arguments
  // and the server must be recognized by its answer to a ping. It is started without the script,
  // so starts() stays 0.
  const Child server(
      {.program = fs::read_symlink("/proc/self/exe").replace_filename("quarrix"),
       .arguments = {"serve", "--bind", "127.0.0.1:0", "--state-file",
                     fs::path(repository.state_file()).lexically_relative(repository.path())},
       .directory = repository.path()});
  while (!fs::exists(repository.state_file())) sleep_for(5ms);
  EXPECT_EQ(ensure_managed_repo(repository.params()).indexed_docs, 2);
  EXPECT_EQ(repository.starts(), 0);
}

// The process of that id is somebody else by now, or the file was never a server's.
TEST(ManagedDaemon, IsNotTakenForAnotherProcess) {
  const auto state_of = [](pid_t process) {
    return R"({"version":1,"addr":"127.0.0.1:1","pid":)" + std::to_string(process) +
           R"(,"updated_unix_secs":1})";
  };
  // Our own process is alive, but its arguments don't name the state file. The lone brace can't be
  // read as a state and counts as no file. In each case one new server has to come up.
  for (const std::string& state : {state_of(::getpid()), state_of(0), std::string("{")}) {
    const ManagedRepository repository;
    repository.write(".quarrix-index-engine/daemon-state.json", state);
    open_managed_repo(repository.params());
    EXPECT_EQ(repository.starts(), 1);
  }
}

// A clone may bring the file.
TEST(ManagedDaemon, IsNobodyWhomARepositoryNames) {
  const auto pong = [](const std::string&, int) {
    return std::string(R"({"id":1,"result":{"pong":{"now_unix_secs":1}}})");
  };
  const ScriptedServer own(pong);
  ::setfsuid(65534);  // new sockets belong to that user, but new threads would as well
  Listener others("127.0.0.1:0");
  ::setfsuid(::geteuid());
  std::vector<std::string> addresses = {"localhost" + own.address().substr(9)};
  // Only root can change to the other user above. For anybody else the listener would still be our
  // own, and the case would prove nothing.
  if (::geteuid() == 0) addresses.push_back(others.address());
  for (const std::string& address : addresses) {
    const ManagedRepository repository;
    repository.write(".quarrix-index-engine/daemon-state.json",
                     R"({"version":1,"addr":")" + address + R"(","pid":1,"updated_unix_secs":1})");
    open_managed_repo(repository.params());
    EXPECT_EQ(repository.starts(), 1) << address;
  }
  // Starting a new server isn't enough: the addresses from the file must not even have been
  // connected to.
  EXPECT_EQ(own.connections(), 0);
  EXPECT_FALSE(others.try_take()) << "somebody has connected";
}

TEST(ManagedDaemon, ItsLockIsMadeNowhereElse) {
  const TemporaryDirectory directory;
  fs::create_directory(directory / "index");
  // The target counts from the directory of the link, so opening the lock through it would create
  // "new" beside "index".
  fs::create_symlink("../new", directory / "index/daemon-state.lock");
  EXPECT_THAT(failure_of([&] { remove_managed_storage(directory / "index"); }),
              HasSubstr("is a link to another place"));
  EXPECT_FALSE(fs::exists(directory / "new"));
}

TEST(ManagedDaemon, IsNotAskedForEverWhenItHangsUp) {
  // Answers pings, so that find_server() takes it for the server, but hangs up on the request to
  // open.
  const ScriptedServer server([](const std::string& request, int) {
    const bool is_ping = request.find("\"ping\"") != std::string::npos;
    return std::string(is_ping ? R"({"id":1,"result":{"kind":"pong","now_unix_secs":1}})" : "");
  });
  const ManagedRepository repository;
  repository.write(
      ".quarrix-index-engine/daemon-state.json",
      R"({"version":1,"addr":")" + server.address() + R"(","pid":99999999,"updated_unix_secs":1})");
  // The server wasn't started by this call, so ask_server() tries a second time. It still answers
  // pings, which ends the wait between the tries at once, and the second failure is thrown.
  EXPECT_EQ(failure_of([&] { open_managed_repo(repository.params()); }),
            "protocol error: daemon closed connection without a response");
  // Otherwise the destructor of ManagedRepository would signal the process id from this file.
  fs::remove(repository.state_file());
}

TEST(ManagedDaemon, OutlivesTheDirectoryInWhichItWasStarted) {
  const ManagedRepository repository;
  const fs::path before = fs::current_path();
  fs::create_directory(repository / "feature");
  fs::current_path(repository / "feature");
  open_managed_repo(repository.params());
  // Removes the directory that is still our current one. The next call must find the running
  // server all the same.
  fs::remove(repository / "feature");
  const std::string failure = failure_of([&] { ensure_managed_repo(repository.params()); });
  fs::current_path(before);
  EXPECT_EQ(failure, "");
}

TEST(ManagedDaemon, IsStartedAlsoWhenOurOwnProgramWasReplaced) {
  const ManagedRepository repository;
  ::unsetenv("QUARRIX_DAEMON_BIN");
  // The built server program lies beside the test program. The bridge runs a copy, which can be
  // removed without harm to the other cases.
  const fs::path built = fs::read_symlink("/proc/self/exe").replace_filename("quarrix");
  const fs::path program = repository.path().parent_path() / "quarrix";
  fs::copy_file(built, program);
  const Child bridge({.program = program,
                      .arguments = {"mcp-bridge", "--repo", repository.path()},
                      .pipe_input = true,
                      .pipe_output = true});
  protocol::MessageReader answers(bridge.output.get(), protocol::Framing::headers);
  const auto ask = [&](const std::string& method) {
    write_all(bridge.input.get(), protocol::framed(R"({"id":1,"method":")" + method + "\"}",
                                                   protocol::Framing::headers));
    wait_for(answers);
  };
  // Its answer shows that the bridge is running, so the program can be removed now.
  ask("ping");  // this needs no server yet
  fs::remove(program);
  // The system now adds " (deleted)" to the path of the bridge's program. usual_program() cuts
  // that off and comes to this link.
  fs::create_symlink(built, program);
  ask("shutdown");
  // The bridge has started this server, so it is no child of ours that waitpid() could wait for.
  DaemonClient(read_state_file(repository.state_file()).addr).send(protocol::request::Shutdown());
}

TEST(ManagedDaemon, TellsWhyItCannotBeStarted) {
  const ManagedRepository repository;
  const auto failure = [&] { return failure_of([&] { open_managed_repo(repository.params()); }); };
  // What the script writes to its error output goes to the log, and the log becomes the end of the
  // message.
  repository.use_program("echo the port is taken >&2");
  EXPECT_EQ(failure(), "protocol error: the daemon ended before it was ready: the port is taken");

  ::setenv("QUARRIX_DAEMON_START_TIMEOUT_MS", " +50 ", 1);
  // The value " +50 " has to be read as 50 ms. If it were ignored, the limit would be 120 s, the
  // sleep would end first, and the other message would come. The sleep writes nothing, so the text
  // stops after the colon.
  repository.use_program("exec sleep 100");
  EXPECT_EQ(failure(), "protocol error: the daemon was not ready in time: ");
  ::unsetenv("QUARRIX_DAEMON_START_TIMEOUT_MS");

  ::setenv("QUARRIX_DAEMON_BIN", "/nowhere", 1);
  // The variable may stay set, as the constructor of the next ManagedRepository sets it again.
  EXPECT_THAT(failure(), AllOf(StartsWith("io error: "), HasSubstr("/nowhere")));
}

TEST(ManagedDaemon, AnswersErrorsToo) {
  const ManagedRepository repository;
  protocol::OpenRepoParams params = repository.params();
  params.refresh.base_delta_max_bytes_ratio = -1;
  EXPECT_THAT(failure_of([&] { ensure_managed_repo(params); }),
              HasSubstr("must be a finite non-negative number"));
  // The bad ratio is refused by a running server, not by the client, so one was started.
  EXPECT_EQ(repository.starts(), 1);

  params.repo_path = "/";
  EXPECT_THAT(failure_of([&] { ensure_managed_repo(params); }),
              HasSubstr("requires a Git worktree with a HEAD commit: /"));
}

}  // namespace
}  // namespace brask::search
