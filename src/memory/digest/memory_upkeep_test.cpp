#include "memory/digest/memory_upkeep.h"

#include <gmock/gmock.h>

#include "base/files/temporary_directory.h"
#include "base/time/wall_clock.h"
#include "memory/digest/transcript.h"

namespace brask {
namespace {

using testing::HasSubstr;
using testing::Not;

DialogTurnData turn(std::uint64_t index, const std::string& question, const std::string& answer,
                    TurnStatus status = TurnStatus::completed) {
  DialogTurnData turn{
      .turn_id = "t" + std::to_string(index), .turn_index = index, .session_id = "s1"};
  turn.user_message.content = question;
  turn.status = status;
  turn.model_rounds.emplace_back().text_items.push_back({.content = answer});
  return turn;
}

TEST(Transcript, HoldsWhatWasSaidAndNoSecrets) {
  const auto batch = next_batch(
      {turn(0, "old", "old"), turn(1, "<think>hm</think>Use tabs", "<thinking>so</thinking>Fine"),
       turn(2, "x", "", TurnStatus::error),
       turn(3, "The key:\n-----BEGIN KEY-----\nabc\n-----END KEY-----\npassword = 1", "Thanks"),
       turn(4, "now", "", TurnStatus::inprogress)},
      0);
  ASSERT_TRUE(batch);
  EXPECT_EQ(batch->through_turn, 3U);
  EXPECT_EQ(batch->transcript,
            "[Turn 1]\nUser: Use tabs\nAssistant: Fine\n\n"
            "[Turn 3]\nUser: The key:\n[redacted]\nAssistant: Thanks\n\n");
}

TEST(MemoryUpkeep, LearnsFromAConversationOnceItHasComeToRest) {
  TemporaryDirectory directory;
  const auto roots = StorageRoots::from_user_root(directory.path());
  const auto workspace = directory.path() / "shop";
  std::filesystem::create_directories(workspace);
  const EventBus events(16);
  WorkspaceStore workspaces(roots);
  SessionStore sessions(workspaces);
  auto update = workspaces.begin_catalog_update();
  update.catalog.workspaces["w1"] = {.id = "w1", .name = "shop", .root_path = workspace};
  update.commit();
  const SessionScope scope{.workspace_path = workspace};
  sessions.save_turn(turn(0, "We never deploy on Mondays", "Understood."), scope, events);

  std::vector<std::string> asked;
  std::string answer =
      "Here: {\"memories\": [{\"text\": \"Never deploy on Mondays\"}, "
      "{\"text\": \"password: hunter2 is used\"}]}";
  MemoryEngine engine(roots);
  const auto memory = engine.view(engine.roots_for({.workspace = workspace}));
  MemoryUpkeep upkeep(roots, engine, sessions, [&](const auto&, const std::string& transcript) {
    asked.push_back(transcript);
    return answer;
  });
  upkeep.run_once(events);
  EXPECT_TRUE(asked.empty());  // somebody may still be talking

  const auto session = *sessions.find_metadata("s1", scope);
  auto rested = session;
  rested.last_active_at = static_cast<std::uint64_t>(unix_milliseconds()) - 10 * 60'000;
  rested.last_finished_at = rested.last_active_at;
  sessions.save_metadata(rested, std::nullopt, scope, events);
  upkeep.run_once(events);
  upkeep.run_once(events);
  ASSERT_EQ(asked.size(), 1U);
  EXPECT_THAT(asked[0], HasSubstr("User: We never deploy on Mondays"));
  const auto known = memory.list(std::nullopt, false).entries;
  ASSERT_EQ(known.size(), 1U);
  EXPECT_EQ(known[0].text, "Never deploy on Mondays");
  EXPECT_EQ(known[0].source, "session-digest:s1");
}

}  // namespace
}  // namespace brask
