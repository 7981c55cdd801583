/*
 * Runs the commands through `run_command` on a temporary directory and compares the lines they
 * print. `write` makes the files, `index` commits them with an engine that is closed again, and
 * `run` adds the repository and captures the output. Every run opens the index anew, so the
 * numbers expected in a test depend on what was committed before.
 */
#include "search/commands/engine_commands.h"

#include <gmock/gmock.h>

#include <fstream>

#include "base/failure_of.h"
#include "base/files/temporary_directory.h"
#include "search/commands/file_documents.h"
#include "search/index/index_engine.h"

namespace brask::search {
namespace {

using testing::HasSubstr;

class EngineCommands : public testing::Test {
 protected:
  EngineCommands() {
    // The counts below rest on these texts: `foo` stands on two lines of one file and in no other.
    write("a.txt", "foo\nfoo bar\n");
    write("b.txt", "bar\n");
  }

  // As a program that keeps an index of its own would do it.
  void index(std::vector<std::string> files) {
    IndexEngine engine({.index_dir = default_index(directory_.path())});
    for (const std::string& file : files) {
      engine.writer().add_document(read_document(directory_.path(), directory_ / file));
    }
    engine.writer().commit();
  }

  void write(const std::string& name, std::string_view text) {
    std::ofstream(directory_.path() / name, std::ios::binary) << text;
  }

  // What the command prints.
  std::string run(std::vector<std::string_view> arguments) {
    const Command root{.name = "quarrix", .commands = {engine_commands()}};
    const std::string repo = directory_.path();
    // The arguments are views, so `repo` has to outlive the call of `run_command`.
    arguments.insert(arguments.end(), {"--repo", repo});
    testing::internal::CaptureStdout();
    // Capturing must end on a throw too, since googletest allows only one capture at a time. The
    // exception then goes on to `failure_of`.
    try {
      EXPECT_EQ(run_command(root, "", arguments), 0);
    } catch (...) {
      testing::internal::GetCapturedStdout();
      throw;
    }
    return testing::internal::GetCapturedStdout();
  }

  TemporaryDirectory directory_;
};

TEST_F(EngineCommands, SearchWhatWasCommitted) {
  const std::string nothing =
      "candidate_docs=0 searches_with_match=0 matched_lines=0 matched_occurrences=0\n";
  // Searching before anything was indexed finds nothing and is no failure.
  EXPECT_EQ(run({"engine", "search", "foo"}), nothing);
  index({"a.txt", "b.txt"});
  EXPECT_EQ(run({"engine", "search", "-i", "FOO"}),
            "candidate_docs=1 searches_with_match=1 matched_lines=2 matched_occurrences=2\n");
  // Two documents took the numbers 1 and 2, and one commit made generation 1.
  EXPECT_EQ(run({"engine", "status"}),
            "generation=1 committed_seq_no=2 manifest_refreshed_seq_no=2 writer_last_seq_no=2 "
            "uncommitted_ops=0 pending_docs=0 active_segments=1 active_delete_segments=0\n");

  // The same file again, now without `foo`: its new text must take the place of the old one.
  write("a.txt", "bar");
  index({"a.txt"});
  EXPECT_EQ(run({"engine", "search", "foo", "--committed"}), nothing);
  // The second commit and the merge each add a generation to the first, which gives 3.
  EXPECT_EQ(run({"engine", "merge"}),
            "merged generation=3 active_segments=1 active_delete_segments=0\n");
}

TEST_F(EngineCommands, NumberChangesThatEndWithTheProgram) {
  index({"a.txt", "b.txt"});
  const std::string file = directory_.path() / "a.txt";
  // The number 3 follows the two committed changes. Nothing commits it, so the next command gets 3
  // again, and `refresh` is back at 2.
  EXPECT_EQ(run({"engine", "upsert", "--path", "a.txt"}), "upserted seq_no=3\n");
  EXPECT_EQ(run({"engine", "delete", "--path", file}), "deleted seq_no=3\n");
  EXPECT_EQ(run({"engine", "refresh"}), "refreshed seq_no=2\n");
  EXPECT_EQ(run({"engine", "flush"}), "flushed max_seq_no=0 segments=0 delete_segments=0\n");
  EXPECT_EQ(run({"engine", "commit"}), "committed seq_no=2\n");
  // How many files go is left open here.
  EXPECT_THAT(run({"engine", "vacuum"}), HasSubstr("vacuumed files="));
  // An absolute path isn't joined to the repository, so the check of the key refuses it.
  EXPECT_THAT(failure_of([&] {
                run({"engine", "upsert", "--path", "/etc/passwd"});
              }),
              testing::StartsWith("protocol error: path /etc/passwd is not under repo root "));
  EXPECT_THAT(failure_of([&] {
                run({"engine", "upsert", "--path", "gone"});
              }),
              testing::StartsWith("io error: "));
}

}  // namespace
}  // namespace brask::search
