/*
 * Checks how the tool steps given to an EditRecorder turn into the changes that its port receives.
 * The tests keep real files in a temporary folder, build the steps by hand and write to the files
 * between them, since the recorder reads the disk while it handles a step. Two ports catch the
 * outcome: one keeps the last change, the other a line of text for each.
 */
#include "external_agents/turns/edit_recorder.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <fstream>

#include "base/files/temporary_directory.h"

namespace brask {
namespace {

struct LastChange : FileMutationPort {
  void record(const TurnOfTool&, const FileMutation& mutation) override { last = mutation; }
  // Stays empty until something is recorded, so it also shows that nothing was.
  std::optional<FileMutation> last;
};

struct AllChanges : FileMutationPort {
  void record(const TurnOfTool&, const FileMutation& it) override {
    // A state without content shows as "-", which keeps it apart from an empty file.
    all.push_back(std::filesystem::path(it.path).filename().string() + ": " +
                  it.before.content.value_or("-") + " > " + it.after.content.value_or("-"));
  }
  std::vector<std::string> all;
};

// An agent has emptied the file and is about to write it when we first look.
TEST(EditRecorderTest, KnowsWhatAFileHeldThatWasJustEmptied) {
  struct Case {
    const char* name;
    Json old_text;
    // Nothing here means that the file didn't exist.
    std::optional<std::string> before;
  };
  for (const Case& it :
       {Case{"new", nullptr, std::nullopt}, Case{"old", "one\n", "one\n"}, Case{"empty", "", ""}}) {
    SCOPED_TRACE(it.name);
    const TemporaryDirectory folder;
    const auto file = folder / "a.txt";
    const auto changes = std::make_shared<LastChange>();
    EditRecorder recorder(changes, {}, folder.path());
    const ToolEventIdentity tool{.tool_id = "1", .tool_name = "Write"};
    // Opening the stream creates the file empty, so the recorder finds "" as the old content and
    // has to ask the diff.
    std::ofstream written(file);
    ToolEventData started = tool_events::Started{.tool = tool, .params = {{"path", "a.txt"}}};
    recorder.see(started);
    // Without the flush the text could still be in the stream's buffer when the recorder reads the
    // file.
    written << "two\n" << std::flush;
    const Json diff = {
        {"type", "diff"}, {"path", "a.txt"}, {"oldText", it.old_text}, {"newText", "two\n"}};
    ToolEventData completed =
        tool_events::Completed{.tool = tool, .result = {{"content", JsonArray{diff}}}};
    recorder.see(completed);
    ASSERT_TRUE(changes->last);
    EXPECT_EQ(changes->last->before.content, it.before);
    EXPECT_EQ(changes->last->before.exists, it.before.has_value());
    EXPECT_EQ(changes->last->after.content, "two\n");
  }
}

// A tool may change several files, and may fail or be stopped when it has changed them.
TEST(EditRecorderTest, RecordsAllThatAToolHasChangedHoweverItEnds) {
  for (const char* end : {"completed", "failed", "stopped"}) {
    const TemporaryDirectory folder;
    for (const char* name : {"a", "b", "c"}) std::ofstream(folder / name) << "old";
    const auto changes = std::make_shared<AllChanges>();
    EditRecorder recorder(changes, {}, folder.path());
    const ToolEventIdentity tool{.tool_id = "1", .tool_name = "Edit"};
    ToolEventData step = tool_events::Started{.tool = tool, .params = {{"path", "a"}}};
    // "a" is named twice but kept once. "c" is never written, so its two states are the same and
    // it isn't recorded.
    recorder.see(step, {"a", "b", "c"});
    for (const char* name : {"a", "b"}) std::ofstream(folder / name) << "new";
    if (end == std::string_view("completed")) step = tool_events::Completed{.tool = tool};
    if (end == std::string_view("failed")) step = tool_events::Failed{.tool = tool};
    // For "stopped" this is the started step again. "a" is known by then, so its old state isn't
    // replaced by the new one, and end() does the recording.
    recorder.see(step);
    recorder.end();
    EXPECT_THAT(changes->all, testing::ElementsAre("a: old > new", "b: old > new")) << end;
  }
}

// Taking the edit back would put the old lines somewhere else.
TEST(EditRecorderTest, RecordsNoEditWhosePlaceNobodyKnows) {
  // The empty text fits anywhere, and "a\n" stands at 0 and at 4.
  for (const char* new_text : {"", "a\n"}) {
    const TemporaryDirectory folder;
    std::ofstream(folder / "a.txt") << "a\nb\na\n";
    const auto changes = std::make_shared<LastChange>();
    EditRecorder recorder(changes, {}, folder.path());
    const Json diff = {
        {"type", "diff"}, {"path", "a.txt"}, {"oldText", "gone\n"}, {"newText", new_text}};
    // No started step came before, so the diff is all that could tell the old state.
    ToolEventData completed = tool_events::Completed{.tool = {.tool_id = "1", .tool_name = "Edit"},
                                                     .result = {{"content", JsonArray{diff}}}};
    recorder.see(completed);
    EXPECT_FALSE(changes->last) << new_text;
  }
}

}  // namespace
}  // namespace brask
