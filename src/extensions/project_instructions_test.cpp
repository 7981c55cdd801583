/*
 * Drives the extension through its hooks as a session would: join() mounts it on a project here or
 * on another machine, and told() plays one turn. What told() returns is added to conversation, in
 * which the holds callback searches, so each step depends on those before it. Clearing
 * conversation stands for a chat that has lost the text, while the extension still remembers which
 * version it told last.
 */
#include "extensions/project_instructions.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "agent/tools/test_workspace.h"
#include "base/files/replace_file.h"
#include "base/files/temporary_directory.h"
#include "models/engine_settings.h"

namespace brask {
namespace {

using testing::AllOf;
using testing::HasSubstr;

struct ProjectInstructionsTest : testing::Test {
  const TemporaryDirectory project;
  const std::string id = "s";
  EngineSettings config;
  const std::shared_ptr<TestWorkspace> workspace = std::make_shared<TestWorkspace>();
  const std::shared_ptr<KernelExtension> extension = project_instructions();
  std::string conversation;

  void join(WorkingDirectory workdir) {
    config.workdir = std::move(workdir);
    const KernelPorts ports{.workspace = workspace};
    ExtensionMountCtx session{id, project.path(), config, ports};
    extension->on_mount(session);
  }
  std::string told(bool is_wanted = true) {
    BeforeTurnCtx turn{id, id, id, id};
    turn.wants_instructions = is_wanted;
    turn.holds = [&](std::string_view text) {
      return conversation.find(text) != std::string::npos;
    };
    // The callback searches what earlier turns have left, since the new text is only added after
    // this call.
    extension->before_turn(turn);
    std::string all;
    for (const std::string& text : turn.extra_context) all += text;
    conversation += all;
    return all;
  }
};

// The project lies on another machine.
TEST_F(ProjectInstructionsTest, ComeFromWhereTheProjectLies) {
  workspace->write_file("AGENTS.md", "Never touch legacy/.\n");
  join({"/srv/shop", true});
  // A turn that doesn't want them must not count as told, or the next one would stay silent.
  EXPECT_EQ(told(false), "");
  EXPECT_THAT(told(), HasSubstr("Never touch legacy/."));
  EXPECT_EQ(told(), "");
  conversation.clear();
  // The new text is 5 bytes long instead of 21, so it is read anew even if both were written
  // within the same millisecond.
  workspace->write_file("AGENTS.md", "\xB1\xA8\xB8\xE6\n");
  EXPECT_THAT(told(), HasSubstr("save it as UTF-8"));
  conversation.clear();
  std::filesystem::remove(workspace->root_path() / "AGENTS.md");
  std::filesystem::create_symlink("/etc/passwd", workspace->root_path() / "AGENTS.md");
  EXPECT_EQ(told(), "");
}

TEST_F(ProjectInstructionsTest, AreToldWhileTheConversationLacksThem) {
  const auto file = project / "AGENTS.md";
  join(project.path());
  EXPECT_EQ(told(), "");

  replace_file(file, "Use tabs.\n");
  EXPECT_THAT(told(), HasSubstr("Use tabs."));
  EXPECT_EQ(told(), "");

  // The literal is in two pieces because the e would otherwise be read as a further digit of \xDF.
  replace_file(file,
               "Gr\xFC\xDF"
               "e\n");
  EXPECT_THAT(told(), HasSubstr("save it as UTF-8"));

  // As when a branch is checked out, and left again.
  replace_file(file, "Use spaces.\n");
  EXPECT_THAT(told(), AllOf(HasSubstr("They have changed"), HasSubstr("Use spaces.")));
  std::filesystem::remove(file);
  EXPECT_THAT(told(), HasSubstr("There are none now."));
  EXPECT_EQ(told(), "");
  // The conversation still has this text from the beginning, but another version was told last, so
  // it has to be told again.
  replace_file(file, "Use tabs.\n");
  EXPECT_THAT(told(), HasSubstr("Use tabs."));

  const std::string whole = conversation;
  const std::string heading = "## Instructions of the project (AGENTS.md)";
  // Only the whole conversation has both heading and text. The summary has just the heading, the
  // last one neither, and both get the text again, without a word of change.
  for (const std::string& left : {whole, heading + "\n- tabs, not spaces", std::string()}) {
    conversation = left;
    const std::string again = extension->after_compaction(
        [&](std::string_view text) { return left.find(text) != left.npos; });
    EXPECT_EQ(again.find("Use tabs.") == again.npos, left == whole) << left;
    EXPECT_EQ(again.find("They have changed"), again.npos) << left;
  }
  std::string lines;
  for (int i = 0; i < 10'000; ++i) lines += "Rule " + std::to_string(i) + "\n";
  // These are 98,890 bytes, of which at most 32 KiB are kept; the rest of the 34,000 is for the
  // heading and the notes.
  replace_file(file, lines);
  const std::string beginning = told();
  EXPECT_LT(beginning.size(), 34'000u);
  EXPECT_THAT(beginning, HasSubstr("Read " + file.native() + " for the rest"));

  conversation.clear();
  // Somebody may have packed a link to one of the user's documents.
  const TemporaryDirectory elsewhere;
  replace_file(elsewhere / "diary.md", "Dear diary");
  replace_file(elsewhere / "AGENTS.md", "Use tabs everywhere.");
  for (const auto& [target, text] : std::map<std::filesystem::path, const char*>{
           {"/dev/zero", "reaches no agent"},
           {elsewhere / "diary.md", "reaches no agent"},
           {elsewhere / "AGENTS.md", "Use tabs everywhere."}}) {
    // Without this, the heading would still be held, and the answer would depend on the link
    // before.
    conversation.clear();
    std::filesystem::remove(file);
    std::filesystem::create_symlink(target, file);
    EXPECT_THAT(told(), HasSubstr(text));
  }
}

}  // namespace
}  // namespace brask
