/*
 * Checks that changes to one JSON document add up when tasks and processes make them at once, that
 * a change which throws isn't saved, and that malformed content reads as an empty value and is set
 * aside by the next change. The disabled test is the body of the second process: it takes the path
 * as its argument and reports when it has counted.
 */
#include "base/files/saved_document.h"

#include <gtest/gtest.h>

#include "base/async/task.h"
#include "base/files/other_process.h"
#include "base/files/read_file.h"
#include "base/files/temporary_directory.h"
#include "base/json/record_code.h"

namespace brask {
namespace {

struct Counters {
  std::uint64_t count = 0;
  JsonObject others;

  static void fields(auto& f, auto& it) {
    f("count", it.count);
    // Takes the members not named above, so that a change writes them back.
    f.others(it.others);
  }
};

// Each call has an object of its own, so callers share no mutex or known value in memory, and only
// the lock on the file keeps their changes apart.
void count_up(const std::filesystem::path& path, int times) {
  SavedDocument<Counters> document(path);
  for (int i = 0; i < times; ++i) document.change([](Counters& now) { ++now.count; });
}

TEST(SavedDocument, DISABLED_OtherProcessCounts) {
  count_up(OtherProcess::argument(), 100);
  OtherProcess::report("done");
}

TEST(SavedDocument, LosesNoChangeOfAnybody) {
  const TemporaryDirectory directory;
  const auto path = directory / "missing/counters.json";
  // There is no "count" in it, which reads as 0, and one member that Counters doesn't name.
  write_json_text(path, R"({"added by": "others"})");
  SavedDocument<Counters> document(path);
  EXPECT_EQ(document.get()->count, 0u);
  OtherProcess other("SavedDocument.DISABLED_OtherProcessCounts", path);
  TaskGroup<> group;
  for (int i = 0; i < 3; ++i) group.spawn([&] { count_up(path, 50); });
  for (int i = 0; i < 50; ++i) document.change([](Counters& now) { ++now.count; });
  while (!group.empty()) wait_for(group.next()).join();
  EXPECT_EQ(other.next_report(), "done");
  // 100 from the other process, 3 times 50 from the tasks and 50 from the loop here.
  EXPECT_EQ(document.get()->count, 300u);
  EXPECT_EQ(document.get()->others, JsonObject({{"added by", "others"}}));
}

TEST(SavedDocument, WritesOverNothingThatItCannotRead) {
  const TemporaryDirectory directory;
  const auto path = directory / "counters.json";
  SavedDocument<Counters> document(path, {.mode = kOwnerOnly});
  EXPECT_EQ(document.change([](Counters& now) { return ++now.count; }), 1u);
  // It counts to 2 in a copy, which is dropped when the exception passes save().
  EXPECT_THROW(document.change([](Counters& now) {
    ++now.count;
    throw Failure("No");
  }),
               Failure);
  EXPECT_EQ(document.get()->count, 1u);

  write_json_text(path, "{broken");
  EXPECT_EQ(document.get()->count, 0u);
  EXPECT_EQ(read_file(path), "{broken");  // looking touches nothing
  document.change([](Counters& now) { now.count = 7; });
  // A new object knows no value yet, so this 7 comes from the file.
  EXPECT_EQ(SavedDocument<Counters>(path).get()->count, 7u);
  std::size_t kept = 0;
  for (const auto& entry : std::filesystem::directory_iterator(directory.path())) {
    if (entry.path().native().find(".unreadable-") != std::string::npos) {
      kept += read_file(entry.path()) == "{broken";
    }
  }
  EXPECT_EQ(kept, 1u);
}

TEST(SavedDocument, TakesNothingElseForAnObject) {
  const TemporaryDirectory directory;
  const auto path = directory / "lists.json";
  // This is valid JSON but no object, so it has to read as an empty one.
  write_json_text(path, "[]");
  SavedDocument<JsonObject> document(path);
  EXPECT_EQ(*document.get(), JsonObject());
  document.change([](JsonObject& all) { all.set("a", JsonArray{1}); });
  EXPECT_EQ(read_json_file(path), Json({{"a", JsonArray{1}}}));
}

}  // namespace
}  // namespace brask
