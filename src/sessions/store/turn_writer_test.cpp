/*
 * Follows a writer's lease from before the first sign-in, through a repeated one, to the writer's
 * destruction, asking at each stage whether its id is locked.
 */
#include "sessions/store/turn_writer.h"

#include <gtest/gtest.h>

#include "base/files/temporary_directory.h"
#include "sessions/store/session_write_lock.h"

namespace brask {
namespace {

TEST(TurnWriter, IsSeenByOthersAsLongAsItLives) {
  const TemporaryDirectory root;
  const std::filesystem::path directory = root / "turn-writers";
  std::string id;
  {
    TurnWriter writer;
    id = writer.id();
    EXPECT_FALSE(is_session_locked(directory, id));
    EXPECT_EQ(writer.sign_in(directory), id);
    EXPECT_EQ(writer.sign_in(directory), id);
    EXPECT_TRUE(is_session_locked(directory, id));
    EXPECT_FALSE(is_session_locked(directory, TurnWriter().id()));
  }
  // "writer-" has 7 characters and the random part 32, which makes 39.
  EXPECT_EQ(id.size(), 39);
  EXPECT_FALSE(is_session_locked(directory, id));
}

}  // namespace
}  // namespace brask
