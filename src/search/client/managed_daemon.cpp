#include "search/client/managed_daemon.h"

#include <fcntl.h>
#include <signal.h>
#include <stdlib.h>
#include <sys/stat.h>
#include <sys/wait.h>
#include <unistd.h>

#include <cerrno>
#include <ratio>
#include <string_view>
#include <system_error>
#include <utility>

#include "base/files/file_lock.h"
#include "base/files/own_place.h"
#include "base/files/read_file.h"
#include "base/process/process_group.h"
#include "base/process/start_program.h"
#include "base/text/numbers.h"
#include "base/text/trim.h"
#include "search/client/daemon_client.h"
#include "search/index/app_error.h"
#include "search/server/peer_user.h"
#include "search/server/state_file.h"
#include "search/workspace/git_workspace.h"

namespace brask::search {

namespace {

using namespace std::chrono_literals;
namespace fs = std::filesystem;

constexpr auto kLongestPing = 2s;
// What a server writes in its last moments.
constexpr auto kLongestEnd = 5s;

using Milliseconds = std::chrono::duration<double, std::milli>;

Milliseconds longest_start() {
  const char* const text = ::getenv("QUARRIX_DAEMON_START_TIMEOUT_MS");
  const auto number = text ? parse_number<std::uint64_t>(trim(text)) : std::nullopt;
  return number.value_or(0) > 0 ? Milliseconds(*number) : 120s;
}

std::string usual_program() {
  const char* const chosen = ::getenv("QUARRIX_DAEMON_BIN");
  if (chosen) return chosen;
  std::string own = fs::read_symlink("/proc/self/exe");
  // What the system adds when the program was replaced since we started.
  constexpr std::string_view kReplaced = " (deleted)";
  if (own.ends_with(kReplaced)) own.resize(own.size() - kReplaced.size());
  return own;
}

// The server works elsewhere than we do.
std::string from_anywhere(const std::string& program) {
  return program.find('/') == program.npos ? program : fs::absolute(program).string();
}

fs::path directory_of(pid_t process) { return "/proc/" + std::to_string(process); }

// The system gives the id of a dead server to other processes. One that was started with that
// very file is the server, however busy it is.
bool is_server_of(pid_t process, const fs::path& state_file) {
  if (!is_alive(process)) return false;
  const auto arguments = read_file(directory_of(process) / "cmdline");
  return arguments && arguments->find(state_file.string() + '\0') != std::string::npos;
}

// People may name the file in another way. Then the server has to answer. The file may also have
// come with the repository, so nobody else is asked.
bool answers(const std::string& address) try {
  if (!is_own_listener(address)) return false;
  const auto pong = within(kLongestPing, [&] {
    return DaemonClient(address).send(protocol::request::Ping()).as<protocol::response::Pong>() !=
           nullptr;
  });
  return pong.value_or(false);
} catch (const std::exception&) {
  return false;
}

std::optional<DaemonStateFile> read_state(const fs::path& state_file) try {
  return read_state_file(state_file);
} catch (const std::exception&) {
  // There is no file, or one that no server has written. A new server replaces it.
  return std::nullopt;
}

// The address of the server that is there, busy or not.
std::optional<std::string> find_server(const fs::path& state_file) {
  auto state = read_state(state_file);
  if (!state) return std::nullopt;
  const auto process = static_cast<pid_t>(state->pid);
  if (!is_server_of(process, state_file)) {
    if (!answers(state->addr)) return std::nullopt;
    return std::move(state->addr);
  }
  struct stat owner {};
  const bool is_others = ::stat(directory_of(process).c_str(), &owner) == 0 &&
                         owner.st_uid != ::geteuid() && ::geteuid() != 0;
  if (is_others) {
    throw AppError(AppError::Kind::protocol,
                   "the daemon of " + state_file.parent_path().string() + " is another user's");
  }
  return std::move(state->addr);
}

// Returns its address when it listens.
std::string start_server(const fs::path& state_file, const fs::path& program) {
  // The new server may get the very process id that a dead one had.
  fs::remove(state_file);
  const fs::path log_path = fs::path(state_file).replace_extension("log");
  fs::remove(log_path);
  const Descriptor log(::open(log_path.c_str(), O_WRONLY | O_CREAT | O_EXCL | O_CLOEXEC, 0666));
  if (!log) throw std::system_error(errno, std::generic_category(), log_path);
  const pid_t server =
      start_program({.program = from_anywhere(program.empty() ? usual_program() : program.string()),
                     .arguments = {"serve", "--bind", "127.0.0.1:0", "--state-file", state_file},
                     // Ours may be removed while the server runs.
                     .directory = "/"},
                    {-1, log.get(), log.get()});
  const auto end = [server] {
    ::kill(-server, SIGKILL);
    ::waitpid(server, nullptr, 0);
  };

  bool ended = false;
  try {
    for (const Deadline deadline = after(longest_start()); !ended && Clock::now() < deadline;
         sleep_for(5ms)) {
      if (auto address = find_server(state_file)) return *std::move(address);
      ended = !is_alive(server);
    }
  } catch (const Cancelled&) {
    end();  // the next who needs one would start another beside it
    throw;
  }
  end();
  throw AppError(AppError::Kind::protocol, (ended ? "the daemon ended before it was ready: "
                                                  : "the daemon was not ready in time: ") +
                                               std::string(trim(read_file(log_path).value_or(""))));
}

constexpr const char* kStateFile = "daemon-state.json";

FileLock lock_starts(const fs::path& state_file) {
  return FileLock::acquire(own_place(state_file.parent_path(), "daemon-state.lock"));
}

// The server has written the last of its files when this returns, unless it had to be killed.
void end_server(const fs::path& state_file, Duration patience) {
  const auto state = read_state(state_file);
  const auto address = find_server(state_file);
  if (!state || !address) return;
  const auto process = static_cast<pid_t>(state->pid);
  bool is_ending = true;
  try {
    is_ending =
        within(patience, [&] { DaemonClient(*address).send(protocol::request::Shutdown()); });
  } catch (const Failure&) {
    // It may be ending by itself.
  }
  bool is_killed = false;  // it has no arguments any more then, but may still be there for a while
  for (const Deadline deadline = after(is_ending ? kLongestEnd : 0s); is_alive(process);
       sleep_for(5ms)) {
    if (is_killed || Clock::now() < deadline) continue;
    // Only its address may have told that it is there, and the process be anybody.
    if (!is_server_of(process, state_file)) {
      throw AppError(AppError::Kind::protocol,
                     "the daemon of " + state_file.parent_path().string() + " doesn't end");
    }
    ::kill(process, SIGKILL);
    is_killed = true;
  }
}

struct Server {
  std::string address;
  bool is_new;  // started just now, by us
};

Server find_or_start_server(const fs::path& state_file, const fs::path& program) {
  if (auto address = find_server(state_file)) return {*std::move(address), false};
  const auto starting = lock_starts(state_file);
  // Somebody else may have started one while we waited.
  if (auto address = find_server(state_file)) return {*std::move(address), false};
  return {start_server(state_file, program), true};
}

template <class Request, class Expected>
ManagedRepo ask_server(const protocol::OpenRepoParams& wanted, const fs::path& program) {
  const GitWorkspace workspace = GitWorkspace::discover(wanted.repo_path);
  const fs::path storage = workspace.storage_root(wanted.storage_root);
  Request request{{wanted}};
  request.params.repo_path = workspace.repo_root;
  request.params.storage_root = storage;

  for (bool is_last_try = false;; is_last_try = true) {
    const Server server = with_io_errors([&] {
      fs::create_directories(storage);
      return find_or_start_server(storage / kStateFile, program);
    });
    try {
      const protocol::Response response = DaemonClient(server.address).send(request);
      if (const auto* repo = response.as<Expected>()) {
        ManagedRepo managed{server.address, repo->repo_id, repo->status, {}};
        if constexpr (requires { repo->indexed_docs; }) managed.indexed_docs = repo->indexed_docs;
        return managed;
      }
      throw AppError(AppError::Kind::protocol, "unexpected " + std::string(Request::method) +
                                                   " response: " + protocol::describe(response));
    } catch (const NoAnswer&) {
      // What ended the one that we started for this would end the next one too.
      if (server.is_new || is_last_try) throw;
      // One that was there may just be ending. Then it is gone soon.
      for (const Deadline deadline = after(kLongestEnd);
           Clock::now() < deadline && !answers(server.address) &&
           find_server(storage / kStateFile) == server.address;) {
        sleep_for(20ms);
      }
    }
  }
}

}  // namespace

ManagedRepo open_managed_repo(const protocol::OpenRepoParams& params, const fs::path& program) {
  return ask_server<protocol::request::OpenRepo, protocol::response::RepoOpened>(params, program);
}

ManagedRepo ensure_managed_repo(const protocol::OpenRepoParams& params) {
  return ask_server<protocol::request::EnsureRepo, protocol::response::RepoEnsured>(params, {});
}

void end_managed_server(const fs::path& storage_root, Duration patience) {
  with_io_errors([&] {
    const auto starting = lock_starts(storage_root / kStateFile);
    end_server(storage_root / kStateFile, patience);
  });
}

bool remove_managed_storage(const fs::path& storage_root) {
  return with_io_errors([&] {
    if (!fs::is_directory(storage_root)) return false;
    const auto starting = lock_starts(storage_root / kStateFile);
    end_server(storage_root / kStateFile, kLongestPing);
    fs::remove_all(storage_root);
    return true;
  });
}

}  // namespace brask::search
