#include "sessions/events/journal_directory.h"

#include <gtest/gtest.h>

#include "sessions/events/interaction_snapshot.h"

namespace brask {
namespace {

TEST(KernelJournalDirectory, HoldsTheJournalsThatWereAskedForLast) {
  KernelJournalDirectory directory;
  const auto stream = [&](const std::string& session) {
    return directory.get_or_create(session)->snapshot(session).stream_id;
  };
  EXPECT_FALSE(directory.find("a"));
  const std::string a = stream("a");
  const std::string b = stream("b");
  const auto in_use = directory.get_or_create("in use");
  EXPECT_EQ(stream("a"), a);
  for (int i = 0; i < 15; ++i) stream(std::to_string(i));
  EXPECT_EQ(stream("a"), a);
  EXPECT_FALSE(directory.find("b"));
  EXPECT_NE(stream("b"), b);
  EXPECT_EQ(directory.get_or_create("in use"), in_use);
}

TEST(KernelJournalDirectory, ForgetsAReleasedJournalUnlessItIsInUse) {
  KernelJournalDirectory directory;
  auto journal = directory.get_or_create("s");
  directory.release("s");
  EXPECT_EQ(directory.find("s"), journal);
  journal = nullptr;
  EXPECT_FALSE(directory.find("s"));
  directory.get_or_create("s");
  directory.release("s");
  EXPECT_FALSE(directory.find("s"));
}

TEST(InteractionSnapshot, ListsAQuestionOnce) {
  const Json snapshot = interaction_snapshot(
      "s", {.questions = {{{"toolId", "a"}, {"from", "agent"}}}, .revision = 2},
      {.questions = {{{"toolId", "a"}}, {{"toolId", "b"}}}, .revision = 3}, Json());
  EXPECT_EQ(write_json(snapshot),
            R"({"permissions":null,"sessionId":"s","userQuestions":{"questions":)"
            R"([{"from":"agent","toolId":"a"},{"toolId":"b"}],"revision":5}})");
}

}  // namespace
}  // namespace brask
