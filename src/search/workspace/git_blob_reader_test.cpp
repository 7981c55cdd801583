/*
 * Checks that GitBlobReader returns the bytes a commit holds, stays in step with its running git
 * after odd requests, and replaces that git after a failure or a cancelled wait. The pool is then
 * read by many tasks at once, and its size is checked against the environment variable.
 */
#include "search/workspace/git_blob_reader.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <cstdlib>

#include "base/async/task.h"
#include "base/failure_of.h"
#include "base/git/test_repository.h"

namespace brask::search {
namespace {

using testing::HasSubstr;

TEST(GitBlobReader, ReadsWhatACommitHolds) {
  const TestRepository repository;
  const std::string large(300'000, 'x');
  // The names are chosen to mislead: one ends in " missing" as git's answer for an absent object
  // does, and one has a line break, which sends it through ls-tree first.
  const std::vector<std::pair<std::string, std::string>> files = {
      {"empty", ""},     {"large", large},        {"d/with missing", "1\n"},
      {"-a\nb", "line"}, {"caf\xE9", "\0\xFF\n"},
  };
  for (const auto& [name, text] : files) repository.write(name, text);
  const std::string commit = repository.commit();
  repository.write("large", "changed since");

  GitBlobReader reader(repository.path());
  for (const auto& [name, text] : files) EXPECT_EQ(reader.read_blob(commit, name), text) << name;
  // The other 299,997 bytes are still taken from the pipe, or they would be read as the next
  // answer.
  EXPECT_EQ(reader.read_blob(commit, "large", 3), "xxx");
  EXPECT_EQ(reader.read_blob(commit, "gone"), "");
  EXPECT_EQ(reader.read_blob(commit, "go\nne"), "");
  // What it doesn't understand doesn't confuse the next answer.
  EXPECT_THAT(failure_of([&] { reader.read_blob(commit, "d"); }),
              HasSubstr("unexpected git cat-file response for " + commit + ":d: "));
  // The folder's answer came with a size, so its bytes were read and dropped before the throw, and
  // the same git can go on.
  EXPECT_EQ(reader.read_blob(commit, "d/with missing"), "1\n");
}

TEST(GitBlobReader, StartsAnewAfterAFailureOrACancel) {
  const TemporaryDirectory directory;
  // No repository here, so git ends without an answer and the reader finds the end of its output.
  GitBlobReader nowhere(directory.path());
  const auto text = [&] { return failure_of([&] { nowhere.read_blob("HEAD", "a"); }); };
  EXPECT_THAT(text(), HasSubstr("git cat-file batch closed unexpectedly"));

  const TestRepository repository;
  repository.write("a", "1");
  // Large enough that the cancel is likely to land in the middle of an answer.
  repository.write("large", std::string(10'000'000, 'x'));
  repository.commit();
  GitBlobReader reader(repository.path());
  EXPECT_EQ(reader.read_blob("HEAD", "a"), "1");
  auto task = spawn([&] {
    for (;;) reader.read_blob("HEAD", "large");
  });
  sleep_for(std::chrono::milliseconds(50));
  task.cancel();
  EXPECT_THROW(task.join(), TaskCancelled);
  // A read takes the git out of its guard and puts it back only after a whole answer, so the
  // cancelled one is gone and this starts another.
  EXPECT_EQ(reader.read_blob("HEAD", "a"), "1");
}

TEST(GitBlobReaderPool, ServesManyAtOnce) {
  const TestRepository repository;
  for (int i = 0; i < 100; ++i) repository.write(std::to_string(i), "text " + std::to_string(i));
  const std::string commit = repository.commit();
  GitBlobReaderPool pool(repository.path());
  TaskGroup<> group;
  // The ranges overlap on purpose: files 7 to 99 are read by all eight tasks.
  for (int start = 0; start < 8; ++start) {
    group.spawn([&, start] {
      for (int i = start; i < 100; ++i) {
        EXPECT_EQ(pool.read_blob(commit, std::to_string(i)), "text " + std::to_string(i));
      }
    });
  }
  while (!group.empty()) wait_for(group.next()).join();
}

TEST(GitBlobReaderPool, HasTheSizeOfTheEnvironment) {
  const char* const name = "QUARRIX_GIT_BLOB_READER_POOL_SIZE";
  ::unsetenv(name);
  EXPECT_EQ(git_blob_readers(), 4u);
  // Zero and what doesn't parse, such as " 8", fall back to 4; 100 is cut to 16.
  for (const auto& [value, size] : std::vector<std::pair<const char*, std::uint64_t>>{
           {"", 4}, {"0", 4}, {"-1", 4}, {" 8", 4}, {"+8", 8}, {"100", 16}}) {
    ::setenv(name, value, 1);
    EXPECT_EQ(git_blob_readers(), size) << value;
  }
  ::unsetenv(name);
}

}  // namespace
}  // namespace brask::search
