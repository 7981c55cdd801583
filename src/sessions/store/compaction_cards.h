// What the engine's history tells of a session and its stored turns don't: how the context was
// made smaller, how full it is, and whether anybody spoke when nobody stored it.
#pragma once

#include <cstdint>
#include <map>
#include <optional>
#include <set>
#include <string>
#include <vector>

#include "agent/engine_session.h"
#include "agent/history/session_entry.h"
#include "agent/turn/session_meta.h"
#include "sessions/records/dialog_turn.h"
#include "sessions/records/session_metadata.h"
#include "sessions/store/turn_files.h"

namespace brask {

struct EngineStory {
  struct Compaction {
    std::string entry_id;
    std::string turn_id;
    std::uint64_t at = 0;  // in milliseconds since 1970
    CompactionCut cut;
  };
  // Of the branch on which the conversation goes on, in its order.
  std::vector<Compaction> compactions;
  std::map<std::string, std::uint64_t> turns;  // their places in it, by their ids
  std::map<std::string, std::string> said;     // the beginning of what the user said in them
  // The same of the branches that were left.
  std::set<std::string> left_cards;
  std::set<std::string> left_manual_turns;
  // Those of which the model knows nothing any more, since the conversation goes on from before.
  std::set<std::string> left_turns;
  bool has_left_branches = false;

  std::optional<ModelUsageSnapshot> last_usage;
  std::string last_turn;  // in which anything was said or summed up; empty when there is none

  // Nothing is told where there is no history.
  // Throws Failure when there is one that can't be read.
  static EngineStory read(const EngineSession& session);

  // Takes out the turns that were left.
  void hide_left(std::vector<ViewTurn>& turns) const;

  // The same, and puts a card into the turns for each compaction, made anew where there is one
  // already, and takes out those of branches that were left. Turns from the index `end` on are
  // being taken back and get none.
  void show(SessionMetadata& session, std::vector<ViewTurn>& turns,
            std::optional<std::uint64_t> end) const;
};

// Whether that is how a compaction is shown.
bool is_compaction_card(const ToolItemData& item);

// Makes the cards of a turn the same as those of another.
void take_over_cards(DialogTurnData& turn, const DialogTurnData& from);

}  // namespace brask
