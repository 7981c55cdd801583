/*
 * Checks plan_rollback from its two sides. The first test gives it recorded edits and no turns, in
 * a table of short strings; the second gives it real checkpoints of a repository and no edits.
 * Both look at the returned plan or the Failure, and neither applies a plan to the disk.
 */
#include "changes/rollback/retired_files.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <fstream>

#include "base/failure_of.h"
#include "base/files/read_file.h"
#include "base/files/temporary_directory.h"
#include "base/git/test_repository.h"
#include "changes/checkpoints/capture.h"

namespace brask {
namespace {

// Of files that git doesn't look after only the recorded edits tell.
TEST(PlanRollback, KnowsWhatIsAnAgentsDoing) {
  struct Case {
    std::string edits;  // "1ab" has made "b" of "a" in turn 1, and "-" is no file
    char present;
    std::string outcome;  // what the file is to hold; "=" when nothing is to happen
  };
  const std::string in_between = "File 'f' changed between captured turns";
  const std::string since = "File 'f' changed since its recorded snapshot";
  // In "1ab 2bc" with c present, the last edit left c, so the file is untouched since and goes
  // back to a. "2bc 1ab" has to give the same, because the turn counts before the time.
  for (const auto& it : std::vector<Case>{{"1ab", 'b', "a"},
                                          {"1ab 2bc", 'c', "a"},
                                          {"2bc 1ab", 'c', "a"},
                                          {"1-a 2ab", 'b', "-"},
                                          {"1a-", '-', "a"},
                                          {"1ab", 'a', "="},
                                          {"1-a 2a-", '-', "="},
                                          {"1ab 1cd", 'd', "a"},  // a command may do the rest
                                          {"1ab 2cd", 'd', in_between},
                                          {"1ab", 'x', since},
                                          {"1ab", '-', since},
                                          {"1a-", 'x', since}}) {
    const TemporaryDirectory directory;
    // Canonical like the planner's own workspace path, so that the one can be taken relative to
    // the other.
    const auto place = std::filesystem::canonical(directory.path()) / "f";
    const auto keep = [&](char content) -> std::filesystem::path {
      if (content == '-') return {};
      // Each copy is named after its content, so one letter is one path. No edit may use the
      // letter f, or its copy would overwrite the file under test.
      std::ofstream(directory / std::string(1, content)) << content;
      return directory / std::string(1, content);
    };
    if (it.present != '-') std::ofstream(place) << it.present;
    std::vector<RetiredEdit> edits;
    // An edit takes three characters and a space, hence steps of 4. The offset also serves as the
    // time, so later in the string is later in the turn.
    for (std::size_t at = 0; at < it.edits.size(); at += 4) {
      OperationRecord operation{.turn_index = static_cast<std::uint64_t>(it.edits[at] - '0'),
                                .file_path = "f",
                                .timestamp_secs = at};
      edits.push_back({place, operation, keep(it.edits[at + 1]), keep(it.edits[at + 2])});
    }
    std::string outcome = "=";
    const std::string failure = failure_of([&] {
      // With no turns, no commit is asked for and git isn't run, so an empty snapshot and a plain
      // directory will do.
      const RestorePlan plan = plan_rollback(directory.path(), {}, {}, std::move(edits));
      if (plan.changes.empty()) return;
      EXPECT_EQ(plan.restored, std::vector<std::string>{"f"});
      // A change without content takes the file away.
      outcome = plan.changes[0].content ? plan.changes[0].content() : "-";
    });
    EXPECT_EQ(failure.empty() ? outcome : failure, it.outcome) << it.edits << it.present;
  }
}

// A file that has become a directory comes back, and what git was to ignore then is nobody's.
TEST(PlanRollback, TakesBackWhatHasChangedItsKind) {
  const TestRepository work;
  work.write("file", "1");
  work.write(".gitignore", "out\n");
  work.commit();
  work.write("out", "mine");
  const auto before = capture_workspace(work.path(), "s", "0-before");
  // The file has to go first, as its name is to become a directory.
  std::filesystem::remove(work / "file");
  work.write("file/inside", "2");
  // From here on "out" is no longer ignored, so the second checkpoint has it though its bytes are
  // the same.
  work.write(".gitignore", "");
  const auto after = capture_workspace(work.path(), "s", "0-after");
  const RestorePlan plan = plan_rollback(work.path(), {{0, before, after}}, after, {});
  // "file/inside" and "out" differ between the checkpoints too, but get no change of their own and
  // must not raise a Failure either.
  EXPECT_THAT(plan.restored, testing::UnorderedElementsAre("file", ".gitignore"));
  EXPECT_EQ(plan.changes.size(), 2u);

  // The paths that the turn changed are still as it left them. What stands in the way is a new
  // file inside the directory that would have to give way to "file".
  work.write("file/users", "3");
  const auto now = capture_workspace(work.path(), "s", "now");
  EXPECT_THROW(plan_rollback(work.path(), {{0, before, after}}, now, {}), Failure);
}

}  // namespace
}  // namespace brask
