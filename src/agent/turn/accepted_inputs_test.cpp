#include "agent/turn/accepted_inputs.h"

#include <gtest/gtest.h>

#include "base/files/temporary_directory.h"

namespace brask {
namespace {

TEST(AcceptedInputs, AreLeftByThoseWhoAreGone) {
  const TemporaryDirectory session;
  std::optional<AcceptedInputs> first(session.path());
  first->add({"Hello", {}, "t1"});
  EXPECT_TRUE(AcceptedInputs::keeps(session.path(), "t1"));
  EXPECT_FALSE(AcceptedInputs::is_left(session.path(), "t1")) << "it will get to it";
  first.reset();
  EXPECT_TRUE(AcceptedInputs::is_left(session.path(), "t1"));
  EXPECT_FALSE(AcceptedInputs::is_left(session.path(), "t2"));

  std::vector<std::string> taken;
  AcceptedInputs(session.path()).take_left([&](const TurnInput& input) {
    taken.push_back(input.text);
  });
  EXPECT_EQ(taken, std::vector<std::string>{"Hello"});
  EXPECT_FALSE(AcceptedInputs::keeps(session.path(), "t1"));
}

}  // namespace
}  // namespace brask
