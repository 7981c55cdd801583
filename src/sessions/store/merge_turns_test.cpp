#include "sessions/store/merge_turns.h"

#include <gtest/gtest.h>

#include <iterator>
#include <sstream>

#include "base/text/contains_any.h"

namespace brask {
namespace {

std::vector<std::string> words_of(const char* text) {
  std::istringstream words(text);
  return {std::istream_iterator<std::string>(words), {}};
}

// "a" has ended, all others are in progress and say who works on them: "b:gone". The more words,
// the more is known.
struct Stored {
  std::vector<ViewTurn> turns;
  OpenTurns open;

  explicit Stored(const char* text) {
    using enum OpenTurn::Worker;
    for (const std::string& word : words_of(text)) {
      const auto is = [&](std::string_view part) { return contains_any(word, {part}); };
      const std::string id = word.substr(0, 1);
      ViewTurn view{{.turn_id = id, .turn_index = turns.size(), .status = TurnStatus::completed},
                    id + std::to_string(turns.size())};
      if (word.size() > 1) {
        view.turn.status = TurnStatus::inprogress;
        open[id].worker = is("alive") ? alive : is("ours") ? ours : is("unknown") ? unknown : gone;
      }
      if (is("failed")) open[id].receipt = TurnReceipt{.status = "error"};
      if (is("acp")) view.turn.agent_type = "acp:x";
      if (is("recovering")) view.turn.recovery = Json(true);
      view.is_draft = is("draft");
      turns.push_back(std::move(view));
    }
  }
};

// "a" was interrupted, "a+" has its answer, "a..." goes on.
std::vector<EngineTurn> told(const char* text) {
  std::vector<EngineTurn> turns;
  for (const std::string& word : words_of(text)) {
    EngineTurn turn{{.turn_id = word.substr(0, 1), .status = TurnStatus::cancelled}};
    if (word.ends_with("...")) turn.status = TurnStatus::inprogress;
    if (word.ends_with('+')) turn.receipt = TurnReceipt{.status = "completed"};
    turns.push_back(std::move(turn));
  }
  return turns;
}

// With a "*" for each that has to be written, and the files that have to go.
std::string shown(const MergedTurns& merged) {
  std::string all;
  for (std::size_t at = 0; at < merged.turns.size(); ++at) {
    const DialogTurnData& turn = merged.turns[at].turn;
    const bool has_ended = std::ranges::count(merged.ended, at) != 0;
    all += (has_ended ? " *" : " ") + turn.turn_id;
    if (turn.finish_reason) all += ":" + *turn.finish_reason;
    if (is_running(turn)) all += "...";
  }
  for (const DialogTurnData& turn : merged.added) {
    all += " *" + turn.turn_id + std::to_string(turn.turn_index);
  }
  for (const auto& file : merged.doubles) all += " -" + file.string();
  return all.substr(1);
}

TEST(MergeTurns, TellWhatHasBecomeOfEach) {
  struct Case {
    const char* stored;
    const char* told;
    const char* merged;
  };
  for (const Case& it : std::initializer_list<Case>{
           {"a b:alive", "a b", "a b..."},
           {"a b:gone", "", "a *b:interrupted"},
           {"a b:gone", "a b", "a *b:interrupted"},
           {"a b:gone", "a b+", "a *b:complete"},
           {"a b:gone,failed", "a", "a *b:error"},
           {"a b:gone,failed", "a b+", "a *b:complete"},
           {"a b:gone,acp", "", "a *b:interrupted_by_restart"},
           {"a b:gone,recovering", "", "a b..."},
           // It may be about to begin, unless another one has begun since.
           {"a b:ours", "a", "a b..."},
           {"a b:ours c", "a", "a *b:interrupted c"},
           {"a b:unknown", "a", "a b..."},
           {"a b:unknown c:alive", "a", "a *b:interrupted c..."},
           // Its end couldn't be stored.
           {"a b:ours,draft", "a b", "a b..."},
           {"a b:ours,draft", "a b+", "a *b:complete"},
           // What was said where no window was open.
           {"a", "a b+ c d...", "a *b7 *c8"},
           {"a b:ours", "a b c+", "a *b:interrupted *c7"},
           {"a c", "a b+ c+", "a c"},
           {"a", "x y", "a *x7 *y8"},
           // As earlier versions have stored them.
           {"a b a", "", "b a -a0"},
       }) {
    SCOPED_TRACE(std::string(it.stored) + " | " + it.told);
    const Stored stored(it.stored);
    const MergedTurns merged = merge_turns(stored.turns, stored.open, told(it.told), 7);
    EXPECT_EQ(shown(merged), it.merged);
    // Who only looks has to see that there is something to do.
    const bool has_news = !merged.ended.empty() && merged.added.empty();
    EXPECT_FALSE(has_news && are_merged(stored.turns, stored.open));
    EXPECT_TRUE(are_merged(merged.turns, {}));
  }
}

}  // namespace
}  // namespace brask
