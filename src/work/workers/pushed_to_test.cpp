#include "work/workers/pushed_to.h"

#include <gmock/gmock.h>

#include "agent/history/session_tree.h"
#include "base/files/temporary_directory.h"
#include "workspaces/catalog/workspace_store.h"

namespace brask {
namespace {

TEST(PushedTo, TellsWhereCommandsHavePushedTo) {
  const TemporaryDirectory files;
  const EventBus events{64};
  WorkspaceStore workspaces{StorageRoots::from_user_root(files.path())};
  SessionStore sessions{workspaces};
  const std::string worker =
      sessions.create_session({.workspace_path = files.path()}, {.session_name = "Worker"}, events)
          .session_id;
  const std::filesystem::path history = sessions.engine_sessions().of(worker).history();
  std::filesystem::create_directories(history.parent_path());
  SessionTree all = SessionTree::open(history, {});
  const auto add = [&](Json wire, bool failed = false) {
    const std::string role(*wire["role"].text());
    all.append(WireItem{.provider = ProviderKind::openai_chat,
                        .wire = std::move(wire),
                        .display_hint = DisplayHint{.role = role, .failed = failed}},
               "turn");
  };
  add({{"role", "user"}, {"content", "Go"}});
  int calls = 0;
  const auto run = [&](const std::string& line, bool failed = false) {
    const std::string id = "call_" + std::to_string(++calls);
    const std::string arguments = write_json(Json{{"command", line}});
    add({{"role", "assistant"},
         {"content", ""},
         {"tool_calls",
          JsonArray{{{"id", id},
                     {"type", "function"},
                     {"function", {{"name", "ExecCommand"}, {"arguments", arguments}}}}}}});
    add({{"role", "tool"}, {"tool_call_id", id}, {"content", ""}}, failed);
  };
  run("git commit -qm Push && git -C .. push -o ci.skip ../bare HEAD:main; git push");
  run("git push --force https://me:secret-0123456789@host/x.git");
  run("git push https://host/of@me/y.git");
  run("git push $(git remote get-url there) HEAD:main");
  run("git push ssh://refused/x", true);
  run("git push origin && false", true);
  EXPECT_THAT(
      pushed_to(sessions, worker),
      testing::ElementsAre("../bare", "https://me:••••@host/x.git", "https://host/of@me/y.git",
                           "$(git remote get-url there)", "origin"));
}

}  // namespace
}  // namespace brask
