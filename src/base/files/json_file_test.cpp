/*
 * Runs reads, writes, stamps and locks on real files in temporary directories, and compares whole
 * messages and whole file contents, so a change of wording or format shows up here.
 */
#include "base/files/json_file.h"

#include <gtest/gtest.h>

#include "base/failure_of.h"
#include "base/files/atomic_write_json.h"
#include "base/files/read_file.h"
#include "base/files/temporary_directory.h"
#include "base/json/record_code.h"

namespace brask {
namespace {

TEST(JsonFile, NamesTheFileThatCannotBeUsed) {
  const TemporaryDirectory directory;
  const std::string path = directory / "state.json";
  EXPECT_EQ(read_json_text(path), std::nullopt);
  EXPECT_EQ(json_file_stamp(path), std::nullopt);

  // The byte 0xff occurs nowhere in UTF-8. Writing doesn't check the text, so it gets to the disk
  // and only reading fails.
  write_json_text(path, "\"\xff\"");
  EXPECT_EQ(failure_of([&] { read_json_text(path); }),
            "Failed to read JSON file " + path + ": it is not valid UTF-8");
  // The file from above now stands where a directory should be, which is an error and not a
  // missing file.
  EXPECT_EQ(failure_of([&] { read_json_text(path + "/below"); }),
            "Failed to read JSON metadata " + path + "/below: Not a directory");
  EXPECT_EQ(failure_of([&] { read_json_text(directory.path()); }),
            "Failed to read JSON file " + directory.path().string() + ": Is a directory");
  EXPECT_EQ(failure_of([&] { write_json_text(path + "/below", ""); }),
            "Failed to create parent directory: Not a directory: " + path);
  // Its parent exists, so this gets past make_parent and fails only at the replacement.
  EXPECT_EQ(failure_of([&] { write_json_text(directory.path(), ""); }),
            "Failed to replace JSON file: Is a directory");
  for (const char* none : {"", "/"}) {
    EXPECT_EQ(failure_of([&] { write_json_text(none, ""); }),
              std::string("Target path has no parent directory: ") + none);
  }
}

struct Registry {
  int version = 1;
  std::string name;

  static void fields(auto& f, auto& it) {
    f("version", it.version, required);
    f("name", it.name);
  }
};

TEST(JsonFile, HoldsARecordOrAnyValue) {
  const TemporaryDirectory directory;
  const std::string path = directory / "state.json";
  EXPECT_FALSE(read_json_file<Registry>(path));
  write_json_file(path, Registry{2, "ünï"});
  EXPECT_EQ(read_file(path), R"({"version":2,"name":"ünï"})");
  EXPECT_EQ(read_json_file<Registry>(path).value().name, "ünï");
  // The members are in another order than in the file; equality doesn't depend on it.
  EXPECT_EQ(read_json_file(path), Json({{"name", "ünï"}, {"version", 2}}));

  // What can't be parsed is told apart from what can't be read, and stays.
  for (const char* text : {"", "{\"name\":\"a\"}", "{\"version\":2"}) {
    // In turn: no JSON at all, a record without its required version, and an object that is cut
    // short.
    write_json_text(path, text);
    EXPECT_THROW(read_json_file<Registry>(path), MalformedJsonFile) << text;
    EXPECT_EQ(read_file(path), text);
  }
  // Unlike write_json_file, this sorts the members, indents them and ends with a line break.
  atomic_write_json(path, {{"b", 1}, {"a", 2}});
  EXPECT_EQ(read_file(path), "{\n  \"a\": 2,\n  \"b\": 1\n}\n");
}

TEST(JsonFile, EveryWriteChangesTheStamp) {
  const TemporaryDirectory directory;
  const auto path = directory / "missing/folders/state.json";
  write_json_text(path, "1");
  const auto before = json_file_stamp(path);
  EXPECT_EQ(json_file_stamp(path), before);
  // Both texts are one byte long, so the length can't tell them apart; another part of the stamp
  // has to.
  write_json_text(path, "2");
  EXPECT_NE(json_file_stamp(path), before);
}

TEST(JsonFile, ItsLockLiesBesideItAndDoesNotStopWriting) {
  const TemporaryDirectory directory;
  const auto path = directory / "folder/state.json";
  // The folder isn't there yet: locking makes it.
  const auto lock = lock_json_file(path);
  write_json_text(path, "1");
  EXPECT_FALSE(FileLock::try_acquire(directory / "folder/state.json.lock"));
}

}  // namespace
}  // namespace brask
