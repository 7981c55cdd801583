#include "base/files/json_file.h"

#include <gtest/gtest.h>

#include <fstream>
#include <functional>

#include "base/async/task.h"
#include "base/files/temporary_directory.h"

namespace brask {
namespace {

using namespace std::chrono_literals;

std::string failure(const std::function<void()>& call) {
  try {
    call();
    return "";
  } catch (const Failure& failure) {
    return failure.what();
  }
}

TEST(JsonFile, NamesTheFileThatCannotBeUsed) {
  const TemporaryDirectory directory;
  const std::string path = directory / "state.json";
  EXPECT_EQ(read_json_text(path), std::nullopt);
  EXPECT_EQ(json_file_stamp(path), std::nullopt);

  write_json_text(path, "\"\xff\"");
  EXPECT_EQ(failure([&] { read_json_text(path); }),
            "Failed to read JSON file " + path + ": it is not valid UTF-8");
  EXPECT_EQ(failure([&] { read_json_text(path + "/below"); }),
            "Failed to read JSON metadata " + path + "/below: Not a directory");
  EXPECT_EQ(failure([&] { read_json_text(directory.path()); }),
            "Failed to read JSON file " + directory.path().string() + ": Is a directory");
  EXPECT_EQ(failure([&] { write_json_text(path + "/below", ""); }),
            "Failed to create parent directory: Not a directory");
  EXPECT_EQ(failure([&] { write_json_text(directory.path(), ""); }),
            "Failed to replace JSON file: Is a directory");
  for (const char* none : {"", "/"}) {
    EXPECT_EQ(failure([&] { write_json_text(none, ""); }),
              std::string("Target path has no parent directory: ") + none);
  }
}

TEST(JsonFile, EveryWriteChangesTheStamp) {
  const TemporaryDirectory directory;
  const auto path = directory / "missing/folders/state.json";
  write_json_text(path, "1");
  const auto before = json_file_stamp(path);
  EXPECT_EQ(json_file_stamp(path), before);
  write_json_text(path, "2");
  EXPECT_NE(json_file_stamp(path), before);
}

TEST(JsonFile, ItsLockLiesBesideItAndDoesNotStopWriting) {
  const TemporaryDirectory directory;
  const auto path = directory / "folder/state.json";
  const auto lock = lock_json_file(path);
  write_json_text(path, "1");
  EXPECT_FALSE(FileLock::try_acquire(directory / "folder/state.json.lock"));
}

}  // namespace
}  // namespace brask
