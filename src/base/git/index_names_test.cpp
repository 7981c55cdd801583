/*
 * Compares what names_in_index reads from an index with what git makes of the same file, over
 * several index forms and both id lengths. Each round builds a repository with harmless names,
 * expects no alarm, then changes one name in the raw bytes so that it leads out, and expects both
 * the reader and run_git to object. Two further repositories cover unusual settings and a real
 * submodule.
 */
#include "base/git/index_names.h"

#include <gtest/gtest.h>

#include <string>

#include "base/failure_of.h"
#include "base/files/read_file.h"
#include "base/git/run_git.h"
#include "base/git/test_repository.h"

namespace brask {
namespace {

TEST(IndexNames, AreReadAsGitReadsThem) {
  const TestRepository part;
  part.write("file", "");
  part.commit();
  struct Form {
    std::string format, made;
  };
  // Version 4 shortens names by what they share with the one before. `add -N` and --skip-worktree
  // need extended flags, which make the head of an entry two bytes longer. "true" changes nothing,
  // as there only the id length matters.
  for (const auto& [format, made] :
       {Form{"sha1", "git update-index --index-version 2"},
        Form{"sha1", "git update-index --index-version 4"},
        Form{"sha1", "git add -N later; git update-index --skip-worktree b/...git"},
        Form{"sha1", "git update-index --split-index"},
        Form{"sha1", "git commit -qm x; git sparse-checkout set --sparse-index b"},
        Form{"sha256", "true"}}) {
    const TestRepository work;
    const auto sh = [&](const std::string& line) {
      const Output done = run({.program = "sh",
                               .arguments = {"-ec", line},
                               .directory = work.path(),
                               .environment = {{"GIT_AUTHOR_NAME", "A"},
                                               {"GIT_AUTHOR_EMAIL", "a@b"},
                                               {"GIT_COMMITTER_NAME", "A"},
                                               {"GIT_COMMITTER_EMAIL", "a@b"}}});
      ASSERT_TRUE(done.status.success()) << done.errors;
    };
    sh("rm -rf .git; git init -q --object-format=" + format +
       "; mkdir -p aa/a b dir..; for i in aa/a/x aa/file b/.gitignore b/...git dir../file later "
       "long/" +
       std::string(200, 'n') +
       "; do mkdir -p $(dirname $i); echo 1 > $i; done; git add aa b dir.. long;" + made);
    const auto names = [&] { return names_in_index(work / ".git/index", work / ".git/config"); };
    EXPECT_FALSE(names().lead_out) << format << made;
    // A split index counts as one that may have submodules, since its entries may lie in the
    // shared file; that is also what makes names_in_index go on to read that file.
    EXPECT_EQ(names().has_submodules, made.find("--split") != made.npos) << format << made;
    EXPECT_NO_THROW(git_bytes(work.path(), {"status"}));

    // Somebody else has packed it.
    for (const auto& entry : std::filesystem::directory_iterator(work / ".git")) {
      const std::string name = entry.path().filename();
      if (name != "index" && !name.starts_with("sharedindex.")) continue;
      std::string text = read_file(entry.path()).value();
      const std::size_t at = text.find("aa/a/x");
      if (at == text.npos) continue;
      // ".." is as long as "aa", so lengths and offsets in the entry stay right. This name sorts
      // first, so even version 4 has it in full.
      work.write(entry.path(), text.replace(at, 2, ".."));
    }
    // A sparse index may hold a folder in place of its files, and then there was no such name to
    // replace.
    EXPECT_TRUE(names().lead_out || made.find("sparse") != made.npos) << format << made;
    if (made.find("sparse") == made.npos) {
      EXPECT_NE(failure_of([&] { run_git(work.path(), {"status"}); }).find("names files elsewhere"),
                std::string::npos);
    }
  }
  // Settings may say how long ids are in another way.
  const TestRepository odd;
  run({.program = "sh",
       .arguments = {"-ec",
                     "rm -rf .git; git init -q --object-format=sha256; mkdir -p aa/a; echo > "
                     "aa/a/x; git add aa; printf '[core]\\nrepositoryformatversion = 1\\n"
                     "[extensions] objectformat = sha256\\n' > .git/config"},
       .directory = odd.path()});
  std::string text = read_file(odd / ".git/index").value();
  odd.write(".git/index", text.replace(text.find("aa/a/x"), 2, ".."));
  // The word "objectformat" anywhere in the settings is enough to have the index read with 32-byte
  // ids as well.
  EXPECT_TRUE(names_in_index(odd / ".git/index", odd / ".git/config").lead_out);

  const TestRepository work;
  work.write("file", "");
  work.commit();
  work.add_submodule(part, "sub");
  EXPECT_TRUE(names_in_index(work / ".git/index", work / ".git/config").has_submodules);
}

}  // namespace
}  // namespace brask
