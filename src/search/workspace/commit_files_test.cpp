/*
 * Checks which files of a commit commit_files() lists and what text CommitTexts gives for them.
 * Both tests build a small repository, commit it, and gather the texts by path through texts_of().
 * The second one changes the working tree in many ways, partly before and partly after the
 * CommitTexts is made, and expects the committed texts all the same.
 */
#include "search/workspace/commit_files.h"

#include <gmock/gmock.h>

#include <map>

#include "base/async/wait.h"
#include "base/git/test_repository.h"

namespace brask::search {
namespace {

using testing::ElementsAre;
using testing::Pair;

BuildConfig config_of(const TestRepository& repository) {
  BuildConfig config;
  config.repo_path = repository.path();
  config.storage_root = repository / "index";
  config.max_file_size = 20;
  return config;
}

using Texts = std::map<std::string, std::string>;  // by path

// Takes the CommitTexts from outside, so that a test can change files between its construction and
// the reads. A path for which read() gives nothing is left out.
Texts texts_of(const BuildConfig& config, const std::string& commit, CommitTexts& texts) {
  Texts found;
  for (const CommitFile& file : commit_files(config, commit)) {
    if (auto text = texts.read(file.path)) found[file.path] = *std::move(text);
  }
  return found;
}

Texts texts_of(const BuildConfig& config, const std::string& commit) {
  CommitTexts texts(config, commit);
  return texts_of(config, commit, texts);
}

TEST(CommitFiles, AreTheTextsThatAnIndexWants) {
  const TestRepository repository;
  repository.write("src/a.txt", "a");
  repository.write("src/.hidden/b.txt", "b");
  repository.write(".c", "c");
  repository.write(".quarrix-index/d", "d");
  repository.write("index/e", "e");
  // The limit of 20 bytes is inclusive: this one is wanted, the next with 21 isn't.
  repository.write("full", std::string(20, 'x'));
  repository.write("larger", std::string(21, 'x'));
  // With its length given, since a plain literal would end at the zero byte.
  repository.write("binary", std::string_view("x\0x", 3));
  repository.write("empty", "");
  std::filesystem::create_symlink("src/a.txt", repository / "link");
  const std::string commit = repository.commit();

  BuildConfig config = config_of(repository);
  EXPECT_THAT(
      texts_of(config, commit),
      ElementsAre(Pair("empty", ""), Pair("full", std::string(20, 'x')), Pair("src/a.txt", "a")));
  // Lets in ".c" and "src/.hidden/b.txt", but still not ".quarrix-index/d" or what lies in the
  // storage root, "index/e".
  config.include_hidden = true;
  EXPECT_THAT(texts_of(config, commit),
              ElementsAre(Pair(".c", "c"), Pair("empty", ""), Pair("full", testing::_),
                          Pair("src/.hidden/b.txt", "b"), Pair("src/a.txt", "a")));
}

// Whatever happens in the working tree, before or after git has looked at it.
TEST(CommitTexts, AreThoseOfTheCommit) {
  const TestRepository repository;
  std::map<std::string, std::string> committed;
  for (const std::string name :
       {"changed", "same size", "gone", "folder/file", "now a link", "é", "not checked out",
        "converted", "untouched", "changed later", "gone later"}) {
    repository.write(name, committed[name] = name + "\n");
  }
  const std::string commit = repository.commit();
  // Without this mark git would report the removal that follows as a deletion.
  repository.git({"update-index", "--skip-worktree", "not checked out"});
  std::filesystem::remove(repository / "not checked out");
  repository.write("changed", "other text");
  repository.write("same size", "size same\n");
  repository.write("é", "other\n");
  std::filesystem::remove(repository / "gone");
  std::filesystem::remove_all(repository / "folder");
  repository.write("folder", "a file now");
  std::filesystem::remove(repository / "now a link");
  std::filesystem::create_symlink("converted", repository / "now a link");
  // Checked out anew under this rule, the file has CRLF on disk while its blob keeps the plain
  // line feed.
  repository.write(".git/info/attributes", "converted text eol=crlf\n");
  std::filesystem::remove(repository / "converted");
  repository.git({"checkout", "--", "converted"});
  committed["converted"] = "converted\r\n";

  sleep_for(std::chrono::milliseconds(50));  // else it all could have changed after git looked

  const BuildConfig config = config_of(repository);
  CommitTexts texts(config, commit);
  repository.write("changed later", "later changed\n");
  std::filesystem::remove(repository / "gone later");
  EXPECT_EQ(texts_of(config, commit, texts), committed);

  // HEAD moves on while `commit` stays the one asked for. "converted" is now expected as its blob
  // has it, no longer with the CRLF from the disk.
  repository.commit();
  committed["converted"] = "converted\n";
  EXPECT_EQ(texts_of(config, commit), committed);
}

}  // namespace
}  // namespace brask::search
