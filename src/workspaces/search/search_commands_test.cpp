/*
 * Sends search and index commands through a router, as the application would, to a small
 * repository in a temporary directory, and compares the answers and events with the expected text.
 * The fixture wires up the commands, and ask() sends them with the root of that repository. The
 * last test runs a real index server as a process of its own and follows it through start, stop,
 * restart and removal, so its steps build on each other and can't change places.
 */
#include <signal.h>
#include <stdlib.h>

#include "base/async/wait.h"
#include "base/files/temporary_directory.h"
#include "base/git/test_repository.h"
#include "base/process/process_group.h"
#include "base/rpc/answer_of.h"
#include "search/server/state_file.h"
#include "settings/config/config_store.h"
#include "workspaces/catalog/workspace_commands.h"
#include "workspaces/commands.h"
#include "workspaces/files/file_routing.h"
#include "workspaces/search/file_search_commands.h"
#include "workspaces/search/workspace_index.h"

namespace brask {
namespace {

using testing::HasSubstr;

// The order of the members matters: home_ gives the paths for the settings and the workspaces, and
// routing_ is made from workspaces_ and remote_. The router comes last and so is destroyed first,
// before what its commands were given.
class SearchCommandsTest : public testing::Test {
 protected:
  SearchCommandsTest() {
    add_file_search_commands(router_, searches_, routing_);
    add_index_commands(router_, settings_, routing_, indexes_);
    // One file has "one" as its text and the other as its name, so a search for it can hit both
    // ways.
    repository_.write("a.txt", "one\n");
    repository_.write("b/one", "two\n");
  }

  // Sets the root on each request. A test that needs a request without one calls answer_of itself.
  std::string ask(const std::string& command, Json params) {
    params.set("rootPath", repository_.path().string());
    return answer_of(router_, command, write_json(params), events_);
  }

  const TemporaryDirectory home_;
  const TestRepository repository_;
  const EventBus events_{64};
  ConfigStore settings_{home_ / "app.json"};
  WorkspaceStore workspaces_{StorageRoots::from_user_root(home_.path())};
  const WorkspaceExtState remote_{
      workspace_ext_state_path(StorageRoots::from_user_root(home_.path()))};
  const FileRouting routing_{workspaces_, remote_};
  FileSearches searches_;
  OpenedIndexes indexes_;
  Router router_;
};

TEST_F(SearchCommandsTest, AnswerWithTheirHits) {
  const std::string root = repository_.path();
  // A limit of 0 is raised to 1, as the answer shows.
  EXPECT_EQ(
      ask("search_filenames", {{"pattern", "one"}, {"maxResults", 0}}),
      R"({"limit":1,"results":[{"isDirectory":false,"lineNumber":null,"matchType":"fileName",)"
      R"("matchedContent":null,"name":"one","path":")" +
          root +
          R"(/b/one","previewAfter":null,"previewBefore":null,"previewInside":null}],)"
          R"("truncated":false})");
  const Json all = parse_json(ask("search_files", {{"query", "one"}}));
  // The name b/one and the text of a.txt. The hit in the text comes second and has a line number.
  ASSERT_EQ(all.array()->size(), 2u);
  EXPECT_EQ((*all.array())[1]["lineNumber"], Json(1));
  // A failed command answers with its bare message, not with JSON. To cancel a search that isn't
  // known is no failure.
  EXPECT_EQ(ask("search_files_content", {}), "Missing 'pattern' parameter");
  EXPECT_EQ(ask("cancel_search", {{"searchId", "unknown"}}), "null");
}

TEST_F(SearchCommandsTest, TellOfTheirHitsByEvents) {
  // Subscribed before the search starts, or its first events could be missed.
  auto heard = events_.subscribe();
  const auto next = [&] { return *std::get<0>(wait_for(heard)); };
  // The spaces around the id are gone in the answer, and 1000 is the limit when none is asked for.
  EXPECT_EQ(ask("start_search_file_contents_stream", {{"pattern", "o"}, {"searchId", " s "}}),
            R"({"limit":1000,"searchId":"s"})");
  HostEvent event = next();
  EXPECT_EQ(event.name, "file-search://progress");
  EXPECT_EQ(event.payload["results"].array()->size(), 2u);
  event = next();
  EXPECT_EQ(event.name, "file-search://complete");
  EXPECT_EQ(event.payload["searchMetadata"]["matchedLines"], Json(2));
  // The fault in the expression is told by an event, which is where a listener to the stream waits
  // for it.
  ask("start_search_filenames_stream", {{"pattern", "["}, {"useRegex", true}});
  event = next();
  EXPECT_EQ(event.name, "file-search://error");
  EXPECT_EQ(event.payload["error"], Json("Unclosed character class '[' in regex pattern"));
}

TEST_F(SearchCommandsTest, LeaveOtherMachinesAlone) {
  // The stream is a temporary, so the file is written and closed at the end of this statement,
  // before the first request.
  std::ofstream(home_ / "workspace_ext_state.json")
      << R"({"remoteWorkspaces": {"r": {"rootPath": "/srv", "connectionId": "c"}}})";
  const auto refusal = [&](const char* command) {
    return answer_of(router_, command, R"({"workspaceId": "r", "pattern": "x"})", events_);
  };
  EXPECT_EQ(refusal("search_files"), "'search_files' is not supported for SSH workspaces");
  EXPECT_EQ(refusal("start_search_filenames_stream"),
            "'start_search_filenames_stream' requires a remote workspace provider for SSH paths");
  EXPECT_EQ(refusal("search_get_repo_status"), "Quarrix is not supported for remote workspaces");
  // Neither a root nor a workspace is given, and none has been opened.
  EXPECT_EQ(answer_of(router_, "start_search_filenames_stream", R"({"pattern": "x"})", events_),
            "No active workspace");
}

// The server's program is expected in the directory of the test's own executable. The waiting
// loops have no limit of their own, so a server that doesn't get ready holds the test up.
TEST_F(SearchCommandsTest, BuildAnIndex) {
  ::setenv("QUARRIX_DAEMON_BIN",
           std::filesystem::read_symlink("/proc/self/exe").replace_filename("quarrix").c_str(), 1);
  EXPECT_THAT(ask("search_build_index", {}), HasSubstr("Workspace search is disabled."));
  settings_.set("app.aiExperience.enableWorkspaceSearch", true, events_);
  EXPECT_EQ(ask("search_get_repo_status", {}),
            "Workspace search requires a Git worktree with a HEAD commit");
  repository_.commit();
  Json status = parse_json(ask("search_get_repo_status", {}));
  EXPECT_EQ(status["repoStatus"]["phase"], Json("needs_index"));
  // Looks for the name, not for a value: it has to be there even while there is no overlay.
  EXPECT_TRUE(status["repoStatus"].find("overlay"));
  EXPECT_EQ(status["autoIndex"], (Json{{"decision", "pending"}, {"threshold", 2000}}));
  const Json started = parse_json(ask("search_build_index", {}));
  EXPECT_EQ(started["task"]["kind"], Json("build"));
  // Asks anew on each call and keeps the answer in `status`. A phase that sounds ready isn't
  // enough while a task is still active.
  const auto is_there = [&] {
    status = parse_json(ask("search_get_repo_status", {}));
    const auto phase = status["repoStatus"]["phase"].text();
    return (phase == "ready" || phase == "tracking_changes") && status["activeTask"].is_null();
  };
  while (!is_there()) sleep_for(std::chrono::milliseconds(20));
  const auto index = repository_ / ".brask/search/quarrix-index";
  EXPECT_TRUE(std::filesystem::exists(index / "base-snapshot"));

  // The server ends with the daemon, and the index stays.
  const auto server = [&] {
    // Read from the file each time, because a restarted server has another process id.
    return static_cast<pid_t>(search::read_state_file(index / "daemon-state.json").pid);
  };
  const pid_t first = server();
  indexes_.close();
  // Checked without waiting, so close() may return only when the process is gone.
  EXPECT_FALSE(is_alive(first));
  while (!is_there()) sleep_for(std::chrono::milliseconds(20));
  EXPECT_NE(server(), first);

  // Also one that hangs.
  const pid_t second = server();
  ::kill(second, SIGSTOP);
  // A process under SIGSTOP can't answer a request to end, so close() has to manage without its
  // help.
  indexes_.close();
  EXPECT_FALSE(is_alive(second));
  while (!is_there()) sleep_for(std::chrono::milliseconds(20));

  // Both go with the workspace.
  add_workspace_commands(router_, workspaces_);
  // Stands in for the real command and has to be added before remove_indexes_with_workspaces,
  // which expects the commands to be there.
  router_.add("remove_recent_workspace", [&](Call&) {
    CatalogUpdate update = workspaces_.begin_catalog_update();
    update.catalog.recent_workspaces.clear();
    update.commit();
    return nullptr;
  });
  remove_indexes_with_workspaces(router_, workspaces_);
  ask("open_workspace", {{"path", repository_.path().string()}});
  ask("remove_recent_workspace", {});
  // The workspace is no longer a recent one but still open, so the index stays until it is closed
  // too.
  EXPECT_TRUE(std::filesystem::exists(index));
  // Read before the workspace is closed, since the state file goes with the index.
  const pid_t last = server();
  ask("close_workspace", {});
  EXPECT_FALSE(std::filesystem::exists(index));
  EXPECT_FALSE(is_alive(last));
}

}  // namespace
}  // namespace brask
