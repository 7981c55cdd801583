/*
 * Checks how a loaded window joins two sources: turns that were stored through SessionTurns, and
 * entries appended to a SessionTree on the history of the same session. Nothing but the turn id
 * links the two. Each expectation loads the window anew, so it sees both as they are at that
 * moment, after turns were saved or the branch was switched. What must come out are cards for the
 * compactions of the active branch, and no turns that belong to a branch that was left.
 */
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "agent/history/session_tree.h"
#include "base/files/temporary_directory.h"
#include "base/text/fill_in.h"
#include "sessions/store/session_store.h"
#include "sessions/store/session_turns.h"
#include "workspaces/catalog/workspace_store.h"

namespace brask {
namespace {

using testing::ElementsAre;

class CompactionCards : public testing::Test {
 protected:
  // A round is stored only with a start other than 0. So "a", saved with 1, shows "r", while the
  // line of "b" ends behind its colon.
  void save(std::uint64_t index, const std::string& id, std::uint64_t round_start = 0) {
    DialogTurnData turn{.turn_id = id, .turn_index = index, .session_id = "s"};
    turn.user_message.content = "Hello " + id;
    if (round_start != 0) turn.model_rounds = {{.id = "r", .start_time = round_start}};
    turns.save(std::move(turn), {}, events);
  }

  // Gives back what the tree returns for the new entry; the tests hand it to switch_branch to go
  // back to this place.
  std::string said(SessionTree& tree, const std::string& turn) {
    return tree.append(WireItem{ProviderKind::openai_chat,
                                {{"role", "user"}, {"content", "Hello " + turn}},
                                DisplayHint{"user", "Hello " + turn, {}},
                                {}},
                       turn);
  }
  void compacted(SessionTree& tree, const std::string& turn, const char* id, const char* trigger) {
    tree.append(CompactionCut{.summary = "Summary",
                              .tokens_before = 900,
                              .receipt = CompactionReceipt{.id = id,
                                                           .trigger = trigger,
                                                           .tokens_after = 90,
                                                           .context_window = 1000,
                                                           .turn_index = 2}},
                turn);
  }

  // Each turn as "id kind: rounds", with the number of the compaction behind a card.
  std::vector<std::string> shown(const TurnSelection& selection = LastTurns()) {
    std::vector<std::string> shown;
    const auto window = turns.load_window("s", {}, selection);
    for (const DialogTurnData& turn : window->turns) {
      std::string line = turn.turn_id + " " + std::string(to_word(turn.kind)) + ":";
      for (const auto& round : turn.model_rounds) {
        line += " " + round.id;
        for (const auto& item : round.tool_items) {
          // The fixture stores no tool items itself, so one that turns up here comes from a card.
          line += "#" + write_json(item.tool_result->result["compression_count"]);
        }
      }
      shown.push_back(line);
    }
    // Kept from the same load as the lines, so that a test can check both together after one call.
    usage = window->metadata.current_context_usage.value_or(Json());
    return shown;
  }

  // The order of these members counts: each store is built from one above it, and the directory
  // outlives them all.
  const TemporaryDirectory files;
  const EventBus events{32};
  WorkspaceStore workspaces{StorageRoots::from_user_root(files.path())};
  SessionStore store{workspaces};
  SessionTurns turns{store};
  Json usage;
};

TEST_F(CompactionCards, StandWhereTheContextWasMadeSmaller) {
  save(0, "a", 1);
  save(1, "b");
  SessionTree tree = SessionTree::open(store.engine_sessions().of("s").history(), {});
  EXPECT_THAT(shown(), ElementsAre("a user_dialog: r", "b user_dialog:"));
  said(tree, "a");
  compacted(tree, "a", "c1", "threshold");
  const std::string left = said(tree, "b");
  compacted(tree, "c", "c2", "manual");  // nobody has stored that turn
  EXPECT_THAT(shown(), ElementsAre("a user_dialog: r c1_round#1",
                                   "b user_dialog:", "c manual_compaction: c2_round#2"));
  EXPECT_EQ(usage["inputTokens"], Json(90));
  EXPECT_EQ(usage["turnId"], Json("c"));
  // A window that holds just the first turn gets the card of that turn, but not the turn "c",
  // which has its place at the end.
  EXPECT_THAT(shown(TurnsAround{.turn_index = 0}), ElementsAre("a user_dialog: r c1_round#1"));

  // The application has saved what it was shown. The conversation then goes on from before.
  const auto window = turns.load_window("s", {}, LastTurns());
  // The cards are now part of what is stored. The next load must make them anew instead of adding
  // a second c1_round or c2_round.
  for (const auto& turn : window->turns) turns.save(turn, {}, events);
  EXPECT_THAT(shown(), ElementsAre("a user_dialog: r c1_round#1",
                                   "b user_dialog:", "c manual_compaction: c2_round#2"));
  // `left` is the entry of "b", before the manual compaction. So "c" goes, though it has been
  // stored by now, and the usage is that of the compaction in "a" again.
  tree.switch_branch(left);
  EXPECT_THAT(shown(), ElementsAre("a user_dialog: r c1_round#1", "b user_dialog:"));
  EXPECT_EQ(usage["turnId"], Json("a"));
}

// The user sees what the model knows, and going forward again brings the others back.
TEST_F(CompactionCards, StandInTheBranchThatTheUserHasChosen) {
  SessionTree tree = SessionTree::open(store.engine_sessions().of("s").history(), {});
  std::map<std::string, std::string> ends;
  std::uint64_t index = 0;
  // Stores the turn and appends it behind the current end of the branch, so a switch before the
  // call decides what the turn follows.
  const auto say = [&](const std::string& turn) {
    save(index++, turn);
    ends[turn] = said(tree, turn);
  };
  const auto seen = [&] {
    std::string all;
    const auto window = turns.load_window("s", {}, LastTurns());
    for (const auto& turn : window->turns) all += turn.turn_id;
    return all;
  };
  for (const char* turn : {"a", "b", "c"}) say(turn);
  // "b" and "c" remain stored, but stand on a branch that was left. "d" then follows "a", which
  // makes the active branch a, d.
  tree.switch_branch(ends["a"]);
  EXPECT_EQ(seen(), "a");
  say("d");
  EXPECT_EQ(seen(), "ad");
  tree.switch_branch(ends["c"]);
  EXPECT_EQ(seen(), "abc");

  // A turn that changes what the model sees of the chat leaves nothing of it.
  say("e");
  // An entry of "e" stands behind "c", and now another one right behind "a". "b" and "c" are only
  // on the branch that was left, and yet stay visible, because the turn "e" itself is on both.
  tree.switch_branch(ends["a"]);
  said(tree, "e");
  EXPECT_EQ(seen(), "abce");
}

}  // namespace
}  // namespace brask
