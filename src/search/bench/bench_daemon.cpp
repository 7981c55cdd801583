/*
 * Starts a server as a child process, learns its address from the state file that it writes, and
 * sends it searches through one client. The constructor goes through these steps in order and then
 * has the repository opened, whose id count() needs for its searches. The destructor goes the
 * other way: it drops the client first, then ends the server.
 */
#include "search/bench/bench_daemon.h"

#include <signal.h>

#include <chrono>
#include <utility>

#include "search/index/app_error.h"
#include "search/server/state_file.h"

namespace brask::search {

namespace {

using namespace std::chrono_literals;
namespace fs = std::filesystem;
namespace request = protocol::request;
namespace response = protocol::response;

constexpr Duration kLongestStart = 10s;
constexpr Duration kLongestEnd = 5s;

AppError protocol_error(const std::string& message) { return {AppError::Kind::protocol, message}; }

Child start(const fs::path& state_file) {
  // wait_for_address() takes the first state file that it sees, so an old one would lead it to a
  // dead address.
  fs::remove(state_file);  // of a server that died
  // The link gives the real path of the running program, and the server is expected beside it:
  // /opt/x/bench leads to /opt/x/quarrix.
  const fs::path program = fs::read_symlink("/proc/self/exe").replace_filename("quarrix");
  // Port 0 lets the system choose a free one, so several servers can run at once.
  return Child({.program = program,
                .arguments = {"serve", "--bind", "127.0.0.1:0", "--state-file", state_file}});
}

template <class Expected>
Expected answer(DaemonClient& client, protocol::Request request) {
  const protocol::Response response = client.send(std::move(request));
  // A response of another type, such as an error, becomes an exception that describes it.
  if (const auto* expected = response.as<Expected>()) return *expected;
  throw protocol_error("unexpected daemon bench response: " + protocol::describe(response));
}

}  // namespace

// Members are initialised in the order of their declaration, which matters here: the process needs
// the path of the state file, and the client needs the process to be running. The reference to
// `repo` is kept for count().
BenchDaemon::BenchDaemon(const BenchRepo& repo)
    : repo_(repo),
      state_file_(repo.build.storage_root / "daemon-state.json"),
      process_(start(state_file_)),
      client_(std::make_unique<DaemonClient>(wait_for_address())) {
  protocol::EnsureRepoParams params;
  params.repo_path = repo.build.repo_path;
  params.storage_root = repo.build.storage_root;
  params.config = repo.build;
  repo_id_ = answer<response::RepoEnsured>(*client_, request::EnsureRepo{params}).repo_id;
}

BenchDaemon::~BenchDaemon() {
  // Even in a cancelled task the wait below has to take place, or the server could outlive the
  // measurement.
  const CancelShield shield;
  client_.reset();
  // Child::terminate() may return some time after the end, and this is measured.
  ::kill(process_.id(), SIGTERM);
  // Gives up after kLongestEnd, and leaves a server that still runs to the destructor of process_.
  wait_any(process_.end(), at(after(kLongestEnd)));
}

std::string BenchDaemon::wait_for_address() {
  for (const Deadline deadline = after(kLongestStart); Clock::now() < deadline;) {
    if (fs::exists(state_file_)) return read_state_file(state_file_).addr;
    // Looks again every 5 ms, but wakes at once when the process ends, which is index 0. A server
    // that fails early is thus reported without waiting for the whole kLongestStart.
    if (wait_any(process_.end(), at(after(5ms))).index() == 0) {
      throw protocol_error("bench daemon exited before becoming ready: " +
                           process_.wait().describe());
    }
  }
  throw protocol_error("timed out waiting for bench daemon state file at " + state_file_.string());
}

Sample BenchDaemon::count(const std::string& pattern, bool case_insensitive,
                          std::uint64_t top_k_tokens) {
  protocol::SearchParams params{.repo_id = repo_id_,
                                .query = {.pattern = pattern,
                                          .patterns = {pattern},
                                          .case_insensitive = case_insensitive,
                                          .top_k_tokens = top_k_tokens,
                                          .search_mode = protocol::SearchModeConfig::count_only}};
  // Without a target the scope stays as it is by default.
  if (!repo_.target.empty()) params.scope.roots = {repo_.target};
  const auto found =
      answer<response::SearchCompleted>(*client_, request::Search{std::move(params)});
  // Either kind of indexed backend counts as use of the index, with or without changes in the
  // workspace.
  return {.candidate_docs = found.results.candidate_docs,
          .match_count = found.results.matched_lines,
          .used_index = found.backend == protocol::SearchBackend::indexed_clean ||
                        found.backend == protocol::SearchBackend::indexed_workspace_view};
}

}  // namespace brask::search
