#include "changes/review/undo.h"

#include <gtest/gtest.h>

#include "base/files/read_file.h"
#include "base/files/temporary_directory.h"
#include "base/git/test_repository.h"
#include "changes/review/file_state.h"

namespace brask {
namespace {

// A commit would conclude the merge with one side only.
TEST(Undos, SettleNoConflict) {
  const TestRepository work;
  const TemporaryDirectory files;
  const auto commit = [&](const char* text) {
    work.write("a", text);
    work.commit();
  };
  commit("base\n");
  work.git({"switch", "-q", "-c", "other"});
  commit("theirs\n");
  work.git({"switch", "-q", "main"});
  commit("ours\n");
  EXPECT_THROW(work.git({"merge", "other"}), std::runtime_error);
  const std::string conflict = work.git({"ls-files", "--unmerged"});
  const auto both = read_file(work / "a").value();
  const FileState left = look(work / "a");

  const Undos undos(StorageRoots::from_user_root(files.path()));
  const UndoScope scope{"chat", work.path()};
  const auto undo = undos.begin(scope);
  work.write("a", "resolved\n");
  undo->keep(work / "a", look(work / "a"), left);
  undo->save();
  work.write("a", both);
  undos.bring_back("chat", scope.id);
  EXPECT_EQ(read_file(work / "a"), "resolved\n");
  EXPECT_EQ(work.git({"ls-files", "--unmerged"}), conflict);

  // Nor is one plain text where the merge was over meanwhile.
  work.write("a", both);
  const UndoScope of_merge{"chat", work.path()};
  const auto merged = undos.begin(of_merge);
  merged->keep(work / "a", look(work / "a"), {.exists = true, .content = "ours\n"});
  merged->save();
  work.git({"merge", "--abort"});
  undos.bring_back("chat", of_merge.id);
  EXPECT_EQ(read_file(work / "a"), both);
  EXPECT_EQ(work.git({"ls-files", "--unmerged"}), conflict);
}

}  // namespace
}  // namespace brask
