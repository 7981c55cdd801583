/*
 * Checks how long the directory keeps journals alive, telling a remade journal by its new
 * stream_id.
 */
#include "sessions/events/journal_directory.h"

#include <gtest/gtest.h>

namespace brask {
namespace {

TEST(KernelJournalDirectory, HoldsTheJournalsThatWereAskedForLast) {
  KernelJournalDirectory directory;
  // Returns just the id, so the test itself holds no journal.
  const auto stream = [&](const std::string& session) {
    return directory.get_or_create(session)->snapshot(session).stream_id;
  };
  EXPECT_FALSE(directory.find("a"));
  const std::string a = stream("a");
  const std::string b = stream("b");
  const auto in_use = directory.get_or_create("in use");
  EXPECT_EQ(stream("a"), a);
  // The queue is b, "in use", a before this. Fifteen more make 18, two over the limit of 16, so b
  // and "in use" drop out; the latter lives on through the local pointer.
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
  // The directory let go above, so this was the last holder.
  journal = nullptr;
  EXPECT_FALSE(directory.find("s"));
  directory.get_or_create("s");
  directory.release("s");
  EXPECT_FALSE(directory.find("s"));
}

}  // namespace
}  // namespace brask
