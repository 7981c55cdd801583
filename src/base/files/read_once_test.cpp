/*
 * Counts how often the reader runs while the file changes under it, to show that ReadOnce goes by
 * the stamp taken before the reading.
 */
#include "base/files/read_once.h"

#include <gtest/gtest.h>

#include <stdexcept>

#include "base/files/read_file.h"
#include "base/files/temporary_directory.h"

namespace brask {
namespace {

TEST(ReadOnce, ReadsAgainWhateverHasChanged) {
  const TemporaryDirectory directory;
  const std::string path = directory / "state.json";
  ReadOnce<std::string> texts(1);
  int readings = 0;
  // `then` runs after the content is read and before it is kept: the place for a write or a
  // failure in between.
  const auto text = [&](const auto& then) {
    return texts.get(path, json_file_stamp(path), [&] {
      ++readings;
      std::string found = read_file(path).value_or("none");
      then();
      return found;
    });
  };
  const auto write = [&](const char* next) { return [&, next] { write_json_text(path, next); }; };

  EXPECT_EQ(text(write("first")), "none");
  EXPECT_EQ(text(write("other")), "first");  // written while it was read, with the same length
  EXPECT_THROW(text([] { throw std::runtime_error("no memory"); }), std::runtime_error);
  EXPECT_EQ(text([] {}), "other");
  // The reading that threw counts too, and left nothing to reuse.
  EXPECT_EQ(readings, 4);
  EXPECT_EQ(text([] {}), "other");
  EXPECT_EQ(readings, 4);
}

}  // namespace
}  // namespace brask
