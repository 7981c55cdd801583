#include "changes/rollback/session_rollback.h"

#include <gtest/gtest.h>

#include "base/git/test_repository.h"
#include "changes/review/change_recorder.h"
#include "changes/rewind/session_rewind.h"

namespace brask {
namespace {

namespace fs = std::filesystem;

// A session whose turns 0 and 1 are over, and whose next one begins as soon as it's let go.
class WaitingTurn : public testing::TestWithParam<bool>, public SessionHold {
 protected:
  WaitingTurn() {
    work.write("file", "0");
    work.commit();
    const SessionMetadata session = sessions.create_session(scope(), {.session_name = "S"}, events);
    id = session.session_id;
    for (const std::uint32_t index : {0U, 1U}) {
      begin(index);
      checkpoints.create(moment(index, TurnCheckpointBoundary::after_turn), work.path());
      sessions.save_turn(
          {.turn_id = "t" + std::to_string(index), .turn_index = index, .session_id = id}, scope(),
          events);
    }
  }

  SessionScope scope() const { return {.workspace_id = "w", .workspace_path = work.path()}; }
  CheckpointMoment moment(std::uint32_t index, TurnCheckpointBoundary boundary) const {
    return {.session_id = id,
            .turn_id = "t" + std::to_string(index),
            .turn_index = index,
            .boundary = boundary,
            .workspace_id = "w"};
  }
  void begin(std::uint32_t index) {
    checkpoints.create(moment(index, TurnCheckpointBoundary::before_turn), work.path());
    ChangeRecorder(reviews, reviews.scope_of("w", work.path()), work.path(), events)
        .record({id, "t", index + 1, "Write"}, {"gone", {}, {true, false, "x"}});
  }

  std::unique_ptr<Held> try_hold(const std::string&) override {
    struct Waiting : Held {
      explicit Waiting(WaitingTurn& test) : test(test) {}
      ~Waiting() override { test.begin(1); }
      WaitingTurn& test;
    };
    return std::make_unique<Waiting>(*this);
  }

  const TestRepository work;
  const TemporaryDirectory files;
  const StorageRoots roots = StorageRoots::from_user_root(files.path());
  const EventBus events{64};
  WorkspaceStore workspaces{roots};
  SessionStore sessions{workspaces};
  CheckpointStore checkpoints{roots};
  ReviewStore reviews{roots, workspaces};
  const RollbackJournals journals{roots};
  std::string id;
};

INSTANTIATE_TEST_SUITE_P(Both, WaitingTurn, testing::Bool());

TEST_P(WaitingTurn, KeepsWhatIsItsOwn) {
  if (GetParam()) {
    SessionRewind(checkpoints, reviews, workspaces, sessions, *this, journals)
        .rewind({.session_id = id, .target_turn_id = "t1"}, events);
  } else {
    SessionRollback(sessions, reviews, checkpoints, *this, journals)
        .roll_back({.session_id = id, .target_turn_id = "t1"}, scope(), events);
  }
  const auto left = checkpoints.list(id);
  ASSERT_EQ(left.size(), 3u);
  EXPECT_EQ(work.git({"rev-parse", *left[2].checkpoint_ref}), left[2].checkpoint_commit);
  const OpenReview review = reviews.open(reviews.scope_of("w", work.path()));
  EXPECT_EQ(review.index().sessions.at(id).operations.size(), 2u);
}

}  // namespace
}  // namespace brask
