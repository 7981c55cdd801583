// Agents change and remove files that no git has. Whatever the disks are like, each file comes
// back, or the user was asked before it went.
#include <gmock/gmock.h>
#include <gtest/gtest.h>
#include <sys/mount.h>

#include <cstdlib>

#include "base/files/file_digest.h"
#include "base/text/lines.h"
#include "chat_fixture.h"

namespace brask {
namespace {

namespace fs = std::filesystem;

// Has an agent edit, overwrite and delete files, or remove them by a script, on disks that are
// roomy, full or without git. For each case open() sets up the disk, starts a fresh daemon and a
// chat, and writes the files; change() then plays one turn and tells whether the user was asked.
// Where a file can be kept, it must change and come back through a rejection; where it can't, the
// refusal must leave it as it was. The whole runs twice, with the built-in agent and with a stub
// of another one.
enum class Disk { usual, all_full, data_full, no_git };
struct Case {
  const char* about;
  Disk disk;
  std::uint64_t size;  // of the files
  bool is_asked;       // whether they can't be kept
};
const Case kCases[] = {
    {"there is no git", Disk::no_git, 10'000, false},
    {"a file is too large for memory", Disk::usual, (std::uint64_t{256} << 20) + 1, false},
    {"the disk is full", Disk::all_full, 8 << 20, true},
    {"the data directory is full", Disk::data_full, 8 << 20, true},
};

constexpr std::uint64_t kMostEdited = 8 << 20;  // larger ones take long

class KeptFiles : public ChatTest, public testing::WithParamInterface<bool> {
 protected:
  // Mounted over what is there.
  void mount_small(const fs::path& place) {
    fs::create_directories(place);
    ASSERT_EQ(::mount("none", place.c_str(), "tmpfs", 0, "size=48m"), 0);
    // A shared_ptr calls its deleter even for a null pointer, so clearing the vector unmounts.
    // MNT_DETACH takes the place away even if something still has files open there.
    mounted.push_back(
        std::shared_ptr<void>(nullptr, [place](void*) { ::umount2(place.c_str(), MNT_DETACH); }));
  }
  // But for what the daemon needs to go on.
  static void fill(const fs::path& disk) {
    // Leaves 2 MiB free. A copy of an 8 MiB file no longer fits, while small writes still do.
    std::ofstream(disk / "filler") << std::string(fs::space(disk).available - (2 << 20), 'x');
  }
  // Every program but git.
  fs::path path_without_git() const {
    const fs::path programs = files / "programs";
    fs::create_directories(programs);
    const std::string path = std::getenv("PATH");
    // Walks through PATH from front to back. A name that is already linked makes create_symlink
    // fail, and that error is dropped, so the first program of a name wins as it does in a normal
    // lookup. Directories that can't be read are passed over.
    for (std::string_view rest = path; !rest.empty();) {
      std::error_code error;
      for (fs::directory_iterator it(take_until(':', rest), error), end; !error && it != end;
           it.increment(error)) {
        std::error_code known;
        if (it->path().filename() != "git") {
          fs::create_symlink(it->path(), programs / it->path().filename(), known);
        }
      }
    }
    return programs;
  }

  void open(const Case& it) {
    // The daemon has to end before its disk is unmounted, and both have to be gone before the next
    // case mounts its own.
    daemon.reset();
    mounted.clear();
    const fs::path small = files / "small";
    std::map<std::string, std::string> environment = places();
    if (it.disk == Disk::all_full || it.disk == Disk::data_full) {
      mount_small(small);
      environment["BRASK_DATA_DIR"] = small / "data";
    }
    if (it.disk == Disk::no_git) environment["PATH"] = path_without_git();
    // With Disk::data_full the project lies outside the small disk, so only the daemon's own
    // directory runs out of space.
    project = it.disk == Disk::all_full ? small / "project" : files / "own";
    fs::remove_all(project);
    fs::create_directories(project);
    daemon.emplace(environment);
    use_model(128'000);
    if (!GetParam()) add_stub_agent();
    const Json created =
        daemon->result(GetParam() ? "create_session" : "create_acp_flow_session",
                       in_project({{"sessionName", "Chat"}, {"clientId", "stub"}}));
    session = created["sessionId"].text().value();
    daemon->result("set_session_permission_mode", of_chat({{"mode", "full_access"}}));
    std::ofstream(project / "script") << "rm scripted";
    for (const char* name : {"edited", "overwritten", "removed", "scripted"}) {
      std::string text = "first line\n";
      while (text.size() < std::min<std::uint64_t>(it.size, kMostEdited)) text += "one more\n";
      std::ofstream(project / name) << text;
      // Cuts or extends to the exact size. For 10,000 bytes the loop stops at 11 + 1,110 × 9 =
      // 10,001 and one byte is cut; for the file above 256 MiB the text ends near 8 MiB and the
      // rest is zeros.
      fs::resize_file(project / name, it.size);
    }
    // Comes last, since the daemon's start, the chat and the files themselves need the space.
    if (it.disk == Disk::all_full || it.disk == Disk::data_full) fill(small);
  }
  Json in_project(Json more) const {
    more.set("workspacePath", project.string());
    return more;
  }
  Json of_chat(Json more) const {
    more.set("sessionId", session);
    return in_project(std::move(more));
  }

  // Has the agent change the file, and says no when it asks. Whether it has asked.
  bool change(const std::string& name) {
    // The full stop keeps "Do turn-1." from being found within "Do turn-10.", as the replies are
    // tied to the prompt.
    const std::string turn = "turn-" + std::to_string(++turns), prompt = "Do " + turn + ".";
    Json request = of_chat({{"turnId", turn}, {"userInput", prompt}, {"clientId", "stub"}});
    if (GetParam()) {
      // The turn's id also serves as the id of the tool call, which is how the rejection below
      // names it.
      model.reply(name == "scripted"  ? tool_call(turn, "ExecCommand", {{"command", "sh script"}})
                  : name == "removed" ? tool_call(turn, "Delete", {{"path", name}})
                  : name == "edited"
                      ? tool_call(turn, "Edit",
                                  {{"path", name}, {"old_string", "first"}, {"new_string", "last"}})
                      : tool_call(turn, "Write", {{"path", name}, {"content", "x"}}),
                  prompt);
      model.reply(text({"Done"}), prompt);
    } else {
      // Null in place of a text stands for removing the file.
      const Json text = name == "removed" ? Json() : Json("x");
      request.set("userInput",
                  prompt + (name == "scripted" ? "\nrun! sh script"
                                               : "\nchange " + write_json(JsonArray{name, text})));
    }
    const Json begun = daemon->answer(
        daemon->call(GetParam() ? "start_dialog_turn" : "start_acp_dialog_turn", request));
    EXPECT_FALSE(begun.find("error")) << write_json(begun);
    // A refusal doesn't end the turn, so the loop goes on until the turn completes or fails.
    // Either end will do; what counts is whether there was a question, and that it warned of the
    // loss.
    for (bool was_asked = false;;) {
      const Json event = daemon->next_event();
      const Json& payload = event["payload"];
      if (event["event"] == "agentic://tool-confirmation-required") {
        EXPECT_THAT(write_json(payload), testing::HasSubstr("never come back"));
        daemon->call("reject_tool_execution", of_chat({{"toolCallId", turn}}));
        was_asked = true;
      } else if (event["event"] == "backend-event-acppermissionrequest") {
        EXPECT_THAT(write_json(payload), testing::HasSubstr("never come back"));
        daemon->call("submit_acp_permission_response",
                     {{"permissionId", payload["permissionId"]}, {"approve", false}});
        was_asked = true;
      } else if (event["event"] == "agentic://dialog-turn-completed" ||
                 event["event"] == "agentic://dialog-turn-failed") {
        return was_asked;
      }
    }
  }

  std::vector<std::shared_ptr<void>> mounted;
  fs::path project;
};

INSTANTIATE_TEST_SUITE_P(Agents, KeptFiles, testing::Values(true, false),
                         [](const auto& it) { return it.param ? "Ours" : "Another"; });

TEST_P(KeptFiles, ComeBackOrGoKnowingly) {
  if (::geteuid() != 0) GTEST_SKIP() << "only root can make a small disk";
  for (const Case& it : kCases) {
    SCOPED_TRACE(it.about);
    open(it);
    for (const std::string name : {"edited", "overwritten", "removed", "scripted"}) {
      // Only the file of 256 MiB and a byte is above the limit; those of exactly 8 MiB are still
      // edited.
      if (name == "edited" && it.size > kMostEdited) continue;
      if (name == "scripted" && it.disk != Disk::no_git) continue;  // it can't ask about that
      SCOPED_TRACE(name);
      const std::string before = file_digest(project / name);
      EXPECT_EQ(change(name), it.is_asked);
      if (!it.is_asked) {
        // Without this check a change that never happened would look like a file that came back.
        EXPECT_TRUE(!fs::exists(project / name) || file_digest(project / name) != before);
        const Json rejected = daemon->result("reject_file", of_chat({{"filePath", name}}));
        EXPECT_EQ(rejected["success"], true) << write_json(rejected);
      }
      // Holds on both ways: after a refusal the file was never touched, after a rejection it has
      // been restored.
      EXPECT_EQ(file_digest(project / name), before);
    }
  }
  // `mounted` belongs to the derived class and would go before the daemon of the base class, which
  // would then lose its disk while running.
  daemon.reset();
}

}  // namespace
}  // namespace brask
