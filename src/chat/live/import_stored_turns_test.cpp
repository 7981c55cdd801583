/*
 * Imports three stored turns into an engine directory and reads the history back as the model
 * would get it. One round holds a tool call for each kind of result, and the history file is there
 * but empty at the start.
 */
#include "chat/live/import_stored_turns.h"

#include <gtest/gtest.h>

#include <fstream>

#include "agent/history/session_tree.h"
#include "agent/turn/session_meta.h"
#include "base/files/read_file.h"
#include "base/files/temporary_directory.h"

namespace brask {
namespace {

TEST(ImportStoredTurns, TellsTheModelWhatWasSaidAndDone) {
  const TemporaryDirectory files;
  const EngineSession engine(files.path());
  std::vector<DialogTurnData> turns(3);
  turns[0].turn_id = "t0";
  turns[0].user_message.content = " Never push. ";
  ModelRoundData round;
  round.text_items = {{.content = " I look. "}};
  round.tool_items = {
      {.tool_name = "Read", .tool_result = ToolResultData{.result = {{"a", 1}}, .success = true}},
      {.tool_name = "Grep", .tool_result = ToolResultData{.error = std::string(300, 'x')}},
      {.tool_name = "Ls", .tool_result = ToolResultData{.success = true}},
      {.tool_name = "Edit"}};
  turns[0].model_rounds = {round, {}, {.text_items = {{.content = "Done."}}}};
  turns[1].turn_index = 7;  // without anything that was said
  turns[2].turn_index = 8;
  turns[2].user_message.content = "Thanks";

  SessionMetadata metadata{.session_id = "old"};
  constexpr auto kChat = ProviderKind::openai_chat;
  // The name being taken makes the hard link fail, so the import has to go through the rename.
  std::ofstream(engine.history());  // of which a loss of power has left the name
  import_stored_turns(engine, metadata, turns, {.preset_id = "standard"}, kChat);
  // Has to leave everything as it is; a second import would double the items counted below.
  import_stored_turns(engine, metadata, turns, {}, kChat);  // there is a history by now
  SessionTree tree = SessionTree::open(engine.history(), {});
  const auto items = tree.active_context(kChat).items;
  // Two from the first turn and one from the last, as the silent turn between them adds none.
  ASSERT_EQ(items.size(), 3u);
  EXPECT_EQ(items[0]["content"], "Never push.");
  // The 300 letters of the error are cut to 240 and an ellipsis, and the empty second round leaves
  // no additional gap before "Done."
  EXPECT_EQ(items[1]["content"],
            "I look.\n[tool Read] {\"a\":1}\n[tool Grep] error: " + std::string(240, 'x') +
                "…\n[tool Ls] ok\n[tool Edit] (no recorded result)\n\nDone.");
  // This turn has no id of its own, so it gets one made from its index.
  EXPECT_EQ(tree.active_branch().back()->turn_id, "legacy_turn_8");
  EXPECT_TRUE(tree.prepare_compaction_manifest({}).facts.hard_constraints.contains("Never push."));
  // The greatest index is 8, so the counter stands at 9 although only three turns were imported.
  EXPECT_EQ(SessionMeta::load(engine).turn, 9u);
  // The history and the counters; the draft must be gone.
  EXPECT_EQ(std::distance(std::filesystem::directory_iterator(engine.directory()), {}), 2);
}

}  // namespace
}  // namespace brask
