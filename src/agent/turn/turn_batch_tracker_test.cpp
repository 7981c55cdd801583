#include "agent/turn/turn_batch_tracker.h"

#include <gtest/gtest.h>

#include <cctype>
#include <sstream>

namespace brask {
namespace {

// Runs the rounds of one turn, and gives a word for what the model is told after each.
//
// A round is the letters of its calls, "!" behind one that failed. A small letter stands
// for a call with its result, a capital for a tool that is called with something new each
// time. "*" has changed the workspace.
std::string advice(const std::string& rounds) {
  const std::pair<const char*, const char*> kWords[] = {{"same failure", "failure"},
                                                        {"identical tool failures", "failures"},
                                                        {"alternating", "cycle"},
                                                        {"exact same evidence", "evidence"},
                                                        {"consecutive times", "streak"},
                                                        {"times in a row", "long-streak"},
                                                        {"tool rounds in this turn", "rounds"},
                                                        {"Pause further", "many-rounds"}};
  TurnBatchTracker tracker;
  std::uint64_t fresh = 1000;
  std::string all;
  std::istringstream in(rounds);
  for (std::string round; in >> round;) {
    std::vector<BatchObservation> calls;
    for (const char c : round) {
      if (c == '!') {
        calls.back().failed = true;
        continue;
      }
      const bool is_tool = std::isupper(c);
      ++fresh;
      calls.push_back({.tool = is_tool ? std::string(1, c) : std::to_string(fresh),
                       .digest = is_tool ? fresh : static_cast<std::uint64_t>(c),
                       .changed_workspace = c == '*'});
    }
    const std::string text = tracker.observe(calls).value_or("");
    std::string word = text.empty() ? "-" : text;
    for (const auto& [part, name] : kWords) {
      if (text.find(part) != text.npos) word = name;
    }
    all += (all.empty() ? "" : " ") + word;
  }
  return all;
}

TEST(TurnBatchTracker, TellsAModelThatRepeatsItself) {
  const std::pair<const char*, const char*> kCases[] = {
      {"x! x! x! x! x! x!", "- failure - - failures -"},
      {"a a a a", "- - evidence -"},
      {"a b a b a b", "- - - cycle evidence -"},
      {"x! y! x! y! x! y!", "- - - failure failure cycle"},
      // Anything new is a reason to look again, a change one to try all of it again.
      {"a a b a a", "- - - - evidence"},
      {"a a * a a a", "- - - - - evidence"},
      {"x! x! b x! x! x! x!", "- failure - - - - failures"},
      {"x! x! * x! x!", "- failure - - failure"},
      // A tool that fails each time in another way.
      {"T! T! T! T! T! T! T!", "- - streak - - long-streak -"},
      {"T! T! T T! T! T!", "- - - - - streak"},
      {"T!T!T! U!U!U!U!U!U!T!", "streak long-streak"},
      {"T!T!T!T", "-"},
  };
  for (const auto& [rounds, told] : kCases) EXPECT_EQ(advice(rounds), told) << rounds;
}

// How many rounds of these, again and again, a model gets before its turn ends; 0 when it may go
// on.
int rounds_until_stuck(const std::vector<BatchObservation>& cycle) {
  TurnBatchTracker tracker;
  bool was_told = false;
  for (int round = 0; round < 500; ++round) {
    BatchObservation call = cycle[round % cycle.size()];
    if (call.digest == 0) call.digest = 1000 + round;  // something new
    const auto told = tracker.observe({{call}});
    was_told |= told && told->find("this turn ends") != told->npos;
    if (!tracker.is_stuck()) continue;
    EXPECT_TRUE(was_told);
    return round + 1;
  }
  return 0;
}

TEST(TurnBatchTracker, EndsARepetitionThatNothingCanEnd) {
  const BatchObservation read{.tool = "Read", .digest = 1}, list{.tool = "Ls", .digest = 2},
      fails{.tool = "ExecCommand", .digest = 3, .failed = true, .changed_workspace = true},
      edit{.tool = "Edit", .changed_workspace = true},
      next{.tool = "ExecCommand", .digest = 5, .changed_workspace = true},
      job{.tool = "job_status", .digest = 4, .is_waiting = true};
  EXPECT_EQ(rounds_until_stuck({read}), 20);
  EXPECT_EQ(rounds_until_stuck({fails}), 20);
  EXPECT_EQ(rounds_until_stuck({read, list}), 40);
  EXPECT_EQ(rounds_until_stuck({next}), 100);
  EXPECT_EQ(rounds_until_stuck({job}), 0);
  EXPECT_EQ(rounds_until_stuck({edit, fails}), 0);
}

TEST(TurnBatchTracker, RemindsOfTheTimeInALongTurn) {
  std::string rounds;
  std::string told;
  for (int round = 1; round <= 50; ++round) {
    rounds += "T ";
    told += round == 25 ? " rounds" : round == 45 ? " many-rounds" : " -";
  }
  EXPECT_EQ(" " + advice(rounds), told);
}

}  // namespace
}  // namespace brask
