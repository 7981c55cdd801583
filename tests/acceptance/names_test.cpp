// Names and texts in forms that a person doesn't tell apart.
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "base/files/read_file.h"
#include "base/json/elements.h"
#include "base/process/run.h"
#include "chat_fixture.h"

namespace brask {
namespace {

using testing::Each;
using testing::ElementsAre;
using testing::HasSubstr;
using testing::Not;
using testing::UnorderedElementsAre;

// Looks at this directory alone, not below it. The names are as the disk has them, byte for byte,
// so two that look alike stay two. Their order isn't fixed.
std::vector<std::string> names_in(const std::filesystem::path& directory) {
  std::vector<std::string> names;
  for (const auto& it : std::filesystem::directory_iterator(directory)) {
    names.push_back(it.path().filename());
  }
  return names;
}

struct NamesTest : ChatTest {
  // What the agent hears of each of its calls.
  std::vector<std::string> said_to(const std::vector<ScriptedCall>& calls) {
    // The first reply makes all the calls at once, and the second ends the turn after their
    // results.
    model.reply(tool_calls(calls));
    model.reply(text({"Done."}));
    ask("Go");
    EXPECT_EQ(final_text(), "Done.");
    // The first request was sent before any tool ran and is dropped. The second has the results.
    model.request();
    auto said = messages(model.request());
    // The results are the last messages, one for each call and in the same order. With four calls
    // the last four stay, so the request must have at least that many.
    said.erase(said.begin(), said.end() - static_cast<std::ptrdiff_t>(calls.size()));
    return said;
  }
};

TEST_F(NamesTest, MeanTheFileThatAPersonWouldMean) {
  // As a keyboard writes them, and as files from a Mac have them.
  constexpr std::pair<const char*, const char*> kNames[] = {
      {"M\u00FCller", "Mu\u0308ller"},
      {"\u00C5ngstr\u00F6m", "A\u030Angstro\u0308m"},
      {"Vi\u1EC7t", "Vie\u0323\u0302t"},
      {"\uD55C\uAE00", "\u1112\u1161\u11AB\u1100\u1173\u11AF"},
      {"\u304C\u3063\u3053\u3046", "\u304B\u3099\u3063\u3053\u3046"},
      {"\u0623\u062D\u0645\u062F", "\u0627\u0654\u062D\u0645\u062F"}};
  // One name in two forms: as it is asked for, and as the directory really has it. Each case has a
  // place of its own, so that the two forms of a name never meet in one directory.
  struct Case {
    std::string named, on_disk;
    std::filesystem::path place;
  };
  std::vector<Case> cases;
  JsonArray rules;
  for (const auto& [typed, from_mac] : kNames) {
    // Each pair is tried both ways round, so the six names give twelve cases.
    for (const auto& [named, on_disk] : {std::pair(typed, from_mac), std::pair(from_mac, typed)}) {
      // Taken before the case is added, so the first lies in "0", the next in "1" and so on.
      const std::string place = std::to_string(cases.size());
      cases.push_back({named, on_disk, workspace / place});
      std::filesystem::create_directories(workspace / place / on_disk);
      // The text has the name in the form of the disk, so that a search for the other form has
      // something to find.
      write(place + "/" + on_disk + "/a", std::string("of ") + on_disk + "\n");
      write(place + "/" + on_disk + "/gone", "old\n");
      write(place + "/" + on_disk + "/kept", "hidden\n");
      // The rule has the form that the disk doesn't have. It must protect the file all the same,
      // though all else is allowed by the preset below.
      rules.push_back(
          {{"action", "Read"}, {"resource", place + "/" + named + "/kept"}, {"effect", "deny"}});
    }
  }
  daemon->result("set_config",
                 {{"path", "tool_permissions"},
                  {"value", {{"policy", {{"preset", "full_access"}, {"rules", rules}}}}}});

  for (const auto& [named, on_disk, place] : cases) {
    SCOPED_TRACE(on_disk);
    const std::string folder = place.filename().string() + "/" + named + "/";
    const std::string real_folder = place.filename().string() + "/" + on_disk + "/";
    // Four ways to the protected file: by either form of the name, through a shell command, and
    // through a wildcard that doesn't name it at all.
    EXPECT_THAT(said_to({{"call_1", "Read", {{"path", folder + "kept"}}},
                         {"call_2", "Read", {{"path", real_folder + "kept"}}},
                         {"call_3", "ExecCommand", {{"command", "cat " + real_folder + "kept"}}},
                         {"call_4", "ExecCommand", {{"command", "cat *"}, {"workdir", folder}}}}),
                Each(Not(HasSubstr("hidden"))));
    // The order counts: reading and searching expect the "of" that the edit then replaces, and the
    // last command reads the file that the fifth call has written.
    const auto said = said_to(
        {{"call_1", "Read", {{"path", folder + "a"}}},
         {"call_2", "Glob", {{"pattern", folder + "*"}}},
         {"call_3", "Grep", {{"pattern", "of " + named}, {"path", folder}}},
         {"call_4", "Edit", {{"path", folder + "a"}, {"old_string", "of"}, {"new_string", "by"}}},
         {"call_5", "Write", {{"path", folder + "b"}, {"content", "new"}}},
         {"call_6", "Delete", {{"path", folder + "gone"}}},
         {"call_7", "ExecCommand", {{"command", "head b"}, {"workdir", folder}}}});
    // What is named in answers is the folder as it is on the disk. "rror" fits both "Error" and
    // "error".
    EXPECT_THAT(said, ElementsAre(HasSubstr("of " + on_disk), HasSubstr(real_folder + "a"),
                                  HasSubstr("of " + on_disk), Not(HasSubstr("rror")),
                                  HasSubstr("Created"), HasSubstr("Deleted"), HasSubstr("new")));
    // The edit and the deletion were made under one form of the name and are rejected under the
    // other, so both must lead to the same record. This also brings back "gone", which is expected
    // in the folder below.
    for (const char* name : {"a", "gone"}) {
      const Json answer =
          daemon->result("reject_file", {{"sessionId", session},
                                         {"workspacePath", workspace.string()},
                                         {"filePath", (place / on_disk / name).string()}});
      EXPECT_EQ(answer["success"], true) << name;
    }

    for (const char* command : {"search_filenames", "search_file_contents"}) {
      const Json found = daemon->result(
          command, {{"rootPath", place.string()}, {"pattern", named}, {"maxResults", 9}});
      EXPECT_THAT(write_json(found), HasSubstr("/" + on_disk)) << command;
    }
    const std::string path = place / named;
    // The folder exists under its other form, so this must not make a second one beside it, and
    // the file written next has to land in the existing one.
    daemon->result("create_directory", {{"path", path}});
    daemon->result("write_file_content", {{"path", path + "/c"}, {"content", "mine"}});
    EXPECT_EQ(daemon->result("read_file_content", {{"path", path + "/c"}}), "mine");

    // Exactly one folder, and still in its first form after all these changes.
    EXPECT_THAT(names_in(place), ElementsAre(on_disk));
    EXPECT_THAT(names_in(place / on_disk), UnorderedElementsAre("a", "b", "c", "gone", "kept"));
    // Until the user wants the name as he writes it.
    daemon->result("rename_file", {{"oldPath", path}, {"newPath", path}});
    // Both paths were the same string, so a comparison of the two would find nothing to do. Yet
    // the form on the disk was another, and it has to become the one that was given.
    EXPECT_THAT(names_in(place), ElementsAre(named));
  }
}

TEST_F(NamesTest, NobodyLosesTheEncodingOfAFile) {
  // With full access the calls aren't refused for want of permission, so what is refused is
  // refused for the encoding.
  daemon->result("set_session_permission_mode", {{"sessionId", session}, {"mode", "full_access"}});
  // These bytes aren't UTF-8, as 0xB1 can't begin a character there. Writing the file anew as
  // UTF-8 would change them.
  const std::string report = "\xB1\xA8\xB8\xE6\n", path = workspace / "a";
  write("a", report);
  EXPECT_THAT(
      said_to({{"call_1", "Write", {{"path", "a"}, {"content", "x"}}},
               {"call_2", "Edit", {{"path", "a"}, {"old_string", "\n"}, {"new_string", "x"}}}}),
      Each(HasSubstr("UTF-8")));
  // The review shows it as a text all the same.
  const Json saved = daemon->answer(
      daemon->call("save_merged_diff_content", {{"filePath", path}, {"content", "报告 2\n"}}));
  EXPECT_THAT(write_json(saved["error"]), HasSubstr("encoding would be lost"));
  // None of the three attempts has touched the file, not even in part.
  EXPECT_EQ(read_file(path), report);
}

// Lists show both alike.
TEST_F(NamesTest, AFolderWithABlankAtItsEndIsAnother) {
  const std::string shop = files / "shop", other = shop + " ";
  for (const std::string& folder : {shop, other}) {
    std::filesystem::create_directory(folder);
    // The commit gives the worktree below something to start from. Name and address are passed
    // along, so that it works without any settings of git on the machine.
    run({.program = "sh",
         .arguments = {"-c",
                       "git init -q; echo 1 > a; git add a; "
                       "git -c user.name=Jo -c user.email=j@o commit -qm 1"},
         .directory = folder});
    daemon->result("open_workspace", {{"path", folder}});
  }
  daemon->result("memory_workbench_remember",
                 {{"workspacePath", other}, {"text", "Closed on Monday"}, {"scope", "project"}});
  // If the blank at the end were cut off anywhere on the way, the note would turn up here.
  EXPECT_EQ(daemon->result("memory_workbench_list", {{"workspacePath", shop}})["entries"],
            JsonArray());
  daemon->result("worktree_create", {{"path", other}, {"taskSlug", "x"}});
  const auto count = [&](const std::string& folder) {
    const Json trees = daemon->result("worktree_list", {{"path", folder}});
    return elements(trees).size();
  };
  // Both repositories were made alike, so only the new worktree makes a difference. If both paths
  // led to the same folder, the counts would be equal.
  EXPECT_EQ(count(other), count(shop) + 1);
  // Nothing of the worktree has landed in the folder without the blank, which has just what git
  // and the first commit put there.
  EXPECT_THAT(names_in(shop), UnorderedElementsAre(".git", "a"));
}

}  // namespace
}  // namespace brask
