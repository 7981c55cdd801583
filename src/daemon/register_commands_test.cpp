/*
 * Puts the daemon's whole router over services in a temporary directory and calls handlers
 * straight through dispatch, with no request loop between. Two tests walk over all registered
 * names and hold what the router says about taking a command against its name or its handler's
 * answers, so a new command is covered without being listed here. The last test opens a workspace
 * before and after a rename and looks at what was stored.
 */
#include "daemon/register_commands.h"

#include <gmock/gmock.h>

#include <map>
#include <set>

#include "base/files/json_file.h"
#include "base/files/temporary_directory.h"
#include "base/git/test_repository.h"
#include "daemon/capabilities.h"
#include "daemon/connect_services.h"

namespace brask {
namespace {

// All commands of the daemon, over a directory of their own. Nothing of it has started.
class CommandsTest : public testing::Test {
 protected:
  CommandsTest() {
    connect_services(lifecycle_, services_);
    register_commands(router_, lifecycle_.ending, services_);
    capabilities_.connect(router_, lifecycle_);
  }

  // Flattens a reply to text: the result as JSON, or an error's message without its code. Errors
  // that differ in code alone look the same here.
  std::string answer(const std::string& name, const Json& params) {
    const Reply reply = router_.dispatch(name, params, events_);
    const auto* error = std::get_if<RpcError>(&reply);
    return error ? error->message : write_json(std::get<Json>(reply));
  }

  // The order of these members matters: services_ is built from files_ and events_, and
  // capabilities_ from services_.
  const TemporaryDirectory files_;
  const EventBus events_{0};
  Lifecycle lifecycle_;
  Router router_;
  Services services_{StorageRoots::from_user_root(files_.path()), events_};
  Capabilities capabilities_{services_};
};

// Compares whole words between underscores: "set" is found in "a_set_b", searched as "_a_set_b_",
// but not in "reset_b".
bool has_word(std::string_view name, std::initializer_list<std::string_view> words) {
  return std::ranges::any_of(words, [&](std::string_view word) {
    return ("_" + std::string(name) + "_").find("_" + std::string(word) + "_") != std::string::npos;
  });
}

TEST_F(CommandsTest, SayWhatTheySaveAndStop) {
  // These change nothing here.
  const std::set<std::string_view> idle = {"set_subagent_timeout", "peer_controller_set_active"};
  for (const std::string& name : router_.names()) {
    const bool is_about_updates =
        name.find("app_update_") != name.npos || name.find("frontend_update") != name.npos;
    const Taking taking = router_.taking_of(name, {});
    // Stopping comes first: a name with both "cancel" and "save" must be urgent and isn't asked
    // for an order.
    if (has_word(name, {"cancel", "interrupt"})) {
      EXPECT_EQ(taking.place, Taking::Place::urgent) << name;
    } else if (has_word(name, {"save", "set", "update", "write"}) && !idle.contains(name) &&
               !is_about_updates) {
      EXPECT_NE(taking.order, Taking::Order::none) << name;
    }
  }
}

// The value at a path like "turn.id", in objects of its own.
Json at_path(std::string_view path, const Json& value) {
  // Splits at the first dot and calls itself for the rest: "turn.id" with 7 becomes {"turn":
  // {"id": 7}}.
  const std::size_t dot = path.find('.');
  if (dot == std::string_view::npos) return {{path, value}};
  return {{path.substr(0, dot), at_path(path.substr(dot + 1), value)}};
}

// Whoever names a member that the handler doesn't read has all his requests in one order, or in
// none. A handler that reads one answers something else when it is there, or no text.
TEST_F(CommandsTest, NameMembersOfWhatTheySaveThatTheirHandlersRead) {
  const TestRepository project;
  // For those that do several things or need more: parameters with which each member is read.
  const std::map<std::string_view, JsonArray> all_ways = {
      {"brask_spark_draft", {{{"op", "permissionDiff"}}}},
      {"brask_spark_manage", {{{"op", "versions"}}}},
      {"brask_spark_storage", {{{"op", "get"}}}},
      {"local_file_download", {{{"action", "begin"}}, {{"action", "cancel"}}}},
      {"remote_rename", {JsonObject(), {{"connectionId", "c1"}}}},
      {"workspace_file_upload", {{{"action", "single"}}, {{"action", "cancel"}}}},
      {"worktree_bind_session", {{{"projectWorkspacePath", project.path().string()}}}}};
  for (const std::string& name : router_.names()) {
    const Taking taking = router_.taking_of(name, {});
    const auto found = all_ways.find(name);
    const JsonArray ways = found != all_ways.end() ? found->second : JsonArray{JsonObject()};
    for (const std::string_view member : taking.members) {
      if (member.empty()) break;
      Json without = JsonObject();
      // For "turn.id" the base already has an empty "turn", so a changed answer comes from "id"
      // and not from its parent.
      if (const std::size_t dot = member.find('.'); dot != std::string_view::npos) {
        without = at_path(member.substr(0, dot), JsonObject());
      }
      // A handler may stop at another missing member before it looks at this one, so a second base
      // fills the other undotted ones with "x".
      Json others = JsonObject();
      for (const std::string_view other : taking.members) {
        if (other.empty() || other == member || other.find('.') != std::string_view::npos) continue;
        others.member(other) = "x";
      }
      const auto with = [](Json params, const Json& more) {
        for (const auto& [key, it] : *more.object()) params.member(std::string_view(key)) = it;
        return params;
      };
      // One way in which the answer changes is enough. An error about the value counts too, as the
      // handler must have looked at it.
      const auto reads = [&](const Json& params, const Json& value) {
        return std::ranges::any_of(ways, [&](const Json& way) {
          const Json base = with(params, way);
          return answer(name, with(base, at_path(member, value))) != answer(name, base);
        });
      };
      EXPECT_TRUE(reads(without, "x") || reads(without, 7) || reads(others, "x") ||
                  reads(others, 7))
          << name << " doesn't read '" << member << "': " << answer(name, without);
    }
  }
}

// The project and its jobs are there again, though nobody can open the items.
TEST_F(CommandsTest, FollowARenamedProjectAsFarAsTheyCan) {
  const TemporaryDirectory folder;
  const auto before = std::filesystem::canonical(folder.path()) / "before", now = folder / "now";
  std::filesystem::create_directories(before);
  // A directory in the place of the database file keeps it from being opened.
  std::filesystem::create_directories(services_.roots.user_data_dir / "brask_items.db");
  // Without an id in the result, the whole result is returned, so that a failed comparison shows
  // it.
  const auto id_at = [&](const std::filesystem::path& path) {
    const std::string opened = answer("open_workspace", {{"path", path.native()}});
    return std::string(parse_json(opened)["id"].text().value_or(opened));
  };
  const std::string id = id_at(before);
  const auto jobs = services_.roots.user_data_dir / "bg_jobs";
  write_json_file(jobs / "j.json", Json{{"cwd", before.native()}});
  std::filesystem::rename(before, now);
  // Opening the new path is what moves the job along, so this has to come before the job's file is
  // read again.
  EXPECT_EQ(id_at(now), id);
  EXPECT_EQ((*read_json_file(jobs / "j.json"))["cwd"], std::filesystem::canonical(now).native());
}

}  // namespace
}  // namespace brask
