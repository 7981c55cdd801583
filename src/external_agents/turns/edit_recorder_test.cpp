#include "external_agents/turns/edit_recorder.h"

#include <gtest/gtest.h>

#include <fstream>

#include "base/files/temporary_directory.h"

namespace brask {
namespace {

struct LastChange : FileMutationPort {
  void record(const TurnOfTool&, const FileMutation& mutation) override { last = mutation; }
  std::optional<FileMutation> last;
};

// An agent has emptied the file and is about to write it when we first look.
TEST(EditRecorderTest, KnowsWhatAFileHeldThatWasJustEmptied) {
  struct Case {
    const char* name;
    Json old_text;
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
    std::ofstream written(file);
    ToolEventData started = tool_events::Started{.tool = tool, .params = {{"path", "a.txt"}}};
    recorder.see(started);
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

// Taking the edit back would put the old lines somewhere else.
TEST(EditRecorderTest, RecordsNoEditWhosePlaceNobodyKnows) {
  for (const char* new_text : {"", "a\n"}) {
    const TemporaryDirectory folder;
    std::ofstream(folder / "a.txt") << "a\nb\na\n";
    const auto changes = std::make_shared<LastChange>();
    EditRecorder recorder(changes, {}, folder.path());
    const Json diff = {
        {"type", "diff"}, {"path", "a.txt"}, {"oldText", "gone\n"}, {"newText", new_text}};
    ToolEventData completed = tool_events::Completed{.tool = {.tool_id = "1", .tool_name = "Edit"},
                                                     .result = {{"content", JsonArray{diff}}}};
    recorder.see(completed);
    EXPECT_FALSE(changes->last) << new_text;
  }
}

}  // namespace
}  // namespace brask
