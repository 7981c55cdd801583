#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <fstream>

#include "base/files/json_file.h"
#include "base/rpc/answer_of.h"
#include "chat/commands.h"
#include "chat/live/conversation.h"
#include "chat/live/test_sessions.h"

namespace brask {
namespace {

struct PermissionModeCommands : testing::Test, SessionSurroundings {
  std::optional<SessionStore> store;
  std::optional<SessionTurns> turns;
  std::optional<LiveSessions> sessions;
  std::optional<Router> router;

  PermissionModeCommands() { start(); }

  // Forgets all that isn't on disk.
  void start() {
    router.reset();
    sessions.reset();
    store.emplace(workspaces);
    turns.emplace(*store);
    sessions.emplace(config, *store, *turns, models, usage, routing, rules.all, parts);
    add_permission_mode_commands(router.emplace(), *sessions,
                                 engine_conversations(*sessions, *store, events));
  }

  std::string answer(const std::string& method, const std::string& more = "") {
    return answer_of(*router, method, R"({"sessionId":"s","workspacePath":"/project")" + more + "}",
                     events);
  }

  // Of the session, those whose names begin like this.
  std::vector<std::filesystem::path> find(std::string_view name) const {
    std::vector<std::filesystem::path> found;
    for (const auto& entry : std::filesystem::recursive_directory_iterator(files.path())) {
      if (entry.path().filename().string().starts_with(name)) found.push_back(entry.path());
    }
    return found;
  }
};

constexpr auto kNone = R"({"activeTurnId":null,"mode":null,"turnMode":null})";
constexpr auto kReadOnly = R"({"activeTurnId":null,"mode":"read_only","turnMode":null})";

TEST_F(PermissionModeCommands, OutliveTheDaemon) {
  EXPECT_EQ(answer("set_session_permission_mode"), kNone);
  EXPECT_TRUE(find("state.json").empty());
  EXPECT_EQ(answer("set_session_permission_mode", R"(,"mode":" Read-Only ")"), kReadOnly);
  EXPECT_EQ(answer("set_session_permission_mode", R"(,"mode":"sometimes")"),
            "unsupported permission mode: sometimes");
  EXPECT_EQ(answer_of(*router, "get_session_permission_mode", R"({"sessionId":"s"})", events),
            kReadOnly);  // who asks may not say where the session is
  start();
  EXPECT_EQ(answer("get_session_permission_mode"), kReadOnly);
  EXPECT_EQ(answer("update_session_permission_mode"), kNone);
  start();
  EXPECT_EQ(answer("get_session_permission_mode"), kNone);
}

TEST_F(PermissionModeCommands, HoldAsLongAsTheirFileWhereverTheSessionIsSaidToBe) {
  const auto asked_without_place = [&] {
    return answer_of(*router, "get_session_permission_mode", R"({"sessionId":"s"})", events);
  };
  answer("set_session_permission_mode", R"(,"mode":"read_only")");
  EXPECT_EQ(asked_without_place(), kReadOnly);
  std::filesystem::remove_all(find("state.json")[0].parent_path());  // another daemon deletes it
  EXPECT_EQ(asked_without_place(), kNone);
}

TEST_F(PermissionModeCommands, KeepWhatOthersHaveStored) {
  answer("set_session_permission_mode", R"(,"mode":"ask")");
  ASSERT_EQ(find("state.json").size(), 1u);
  const auto path = find("state.json")[0];
  const auto write = [&](const char* text) { std::ofstream(path) << text; };

  write(R"({"schema_version":7,"config":{"model":"x"},"extra":true})");
  answer("set_session_permission_mode", R"(,"mode":"smart")");
  EXPECT_EQ(write_json(*read_json_file(path)),
            R"({"config":{"model":"x","permission_mode":"auto_approve"},"extra":true,)"
            R"("schema_version":7})");

  write(R"({"config":{"model")");
  start();
  EXPECT_EQ(answer("get_session_permission_mode"), kNone);
  EXPECT_EQ(answer("set_session_permission_mode", R"(,"mode":"read_only")"), kReadOnly);
  EXPECT_EQ(write_json(*read_json_file(path)),
            R"({"config":{"permission_mode":"read_only"},"schema_version":1})");
  const auto aside = find("state.json.unreadable-");
  ASSERT_EQ(aside.size(), 1u);
  EXPECT_EQ(read_json_text(aside[0]), R"({"config":{"model")");
}

TEST_F(PermissionModeCommands, OfATurnEndWhenTheSessionGetsAnother) {
  EXPECT_EQ(answer("update_active_turn_permission_mode", R"(,"turnId":"t","mode":"allow")"),
            R"({"activeTurnId":"t","mode":null,"turnMode":"full_access"})");
  answer("set_session_permission_mode", R"(,"turnId":"other","mode":"ask")");
  EXPECT_TRUE(sessions->permissions().turn_mode("s", "t"));
  answer("set_session_permission_mode", R"(,"turnId":"t","mode":"ask")");
  EXPECT_FALSE(sessions->permissions().turn_mode("s", "t"));
}

}  // namespace
}  // namespace brask
