/*
 * Makes real changes in a temporary tree and checks what FileEvents tells of them. Where a test
 * compares text, it acts, then calls told(), which writes a marker file and takes events until the
 * marker's own comes; so silence can be checked without waiting for a timeout. That needs root_ to
 * be watched first, or the marker is never heard of. MissesNothing instead replays the events onto
 * a set of paths until it equals what is on the disk.
 */
#include "base/files/file_events.h"

#include <gmock/gmock.h>
#include <sys/stat.h>

#include <chrono>
#include <fstream>
#include <set>

#include "base/async/task.h"
#include "base/files/random_writer.h"
#include "base/files/temporary_directory.h"

namespace brask {
namespace {

namespace fs = std::filesystem;
using std::chrono::milliseconds;
using Kind = FileEvent::Kind;

class FileEventsTest : public testing::Test {
 protected:
  // These directories exist before a test begins to watch, so no event tells of their creation.
  FileEventsTest() {
    fs::create_directories(root_ / "d");
    fs::create_directories(root_ / "built/deep");
  }

  static void write(const fs::path& path) { std::ofstream(path) << "text"; }

  // All up to now, which a file of its own marks; "+a" for what came, "*a" for what changed,
  // "-a" for what went, "a>b" for what moved. What changes at its creation isn't told twice.
  std::string told() {
    // A new number for each call, so that late events of an earlier marker can't end this one.
    const fs::path mark = root_ / ("mark" + std::to_string(++marks_));
    write(mark);
    std::string text;
    // `last` outlives the inner loop, so a repetition is also recognised when its two events come
    // in different batches.
    for (std::string last;;) {
      for (const FileEvent& event : wait_for(events_)) {
        if (event.path == mark) return text;
        // Events of earlier markers may still follow, such as the change after a creation.
        if (event.path.find("/mark") != std::string::npos) continue;
        const std::string name = name_of(event);
        // Drops a repeated event, and a change straight after another event with a one-letter sign
        // on the same path: after "+b", "*" and "b" make "*b", which is left out. substr(1) would
        // throw on an empty string, hence the 0 at the start.
        if (name != last && "*" + last.substr(last.empty() ? 0 : 1) != name) text += name + " ";
        last = name;
      }
    }
  }

  std::string name_of(const FileEvent& event) const {
    const auto below = [&](const std::string& path) {
      return fs::path(path).lexically_relative(root_).string();
    };
    if (event.kind == Kind::renamed) return below(event.from) + ">" + below(event.path);
    // The array turns a kind into a place in the string: removed is 2 and gives '-', unknown is 4
    // and gives 3, '?'. The 0 for renamed only fills its place, since that kind has returned
    // above.
    return "+*-?!"[std::array{0, 1, 2, 0, 3, 4}[static_cast<std::size_t>(event.kind)]] +
           below(event.path);
  }

  const TemporaryDirectory directory_;
  const fs::path root_ = fs::canonical(directory_.path()) / "root";
  FileEvents events_{{"built"}};
  int marks_ = 0;
};

// The cases share one tree and build on each other, so their order counts: "a" moves into "d",
// which becomes "e", which leaves root_. A write to "e/f" after that must be silent, though the
// directory was watched before it moved out.
TEST_F(FileEventsTest, TellsWhatHappens) {
  write(root_ / "a");
  events_.watch(root_, true);
  const struct {
    const char* what;
    std::function<void()> action;
    std::string told;
  } cases[] = {
      {"create", [&] { write(root_ / "b"); }, "+b "},
      {"write", [&] { write(root_ / "a"), write(root_ / "d/f"); }, "*a +d/f "},
      {"other rights", [&] { ::chmod((root_ / "a").c_str(), 0600); }, "*a "},
      {"remove", [&] { fs::remove(root_ / "b"); }, "-b "},
      {"move", [&] { fs::rename(root_ / "a", root_ / "d/a"); }, "a>d/a "},
      {"move a directory", [&] { fs::rename(root_ / "d", root_ / "e"), write(root_ / "e/f"); },
       "d>e *e/f "},
      {"move out", [&] { fs::rename(root_ / "e", directory_ / "e"); }, "-e "},
      {"write there", [&] { write(directory_ / "e/f"); }, ""},
      {"move in", [&] { fs::rename(directory_ / "e/f", root_ / "f"); }, "+f "},
      {"replace, as editors save",
       [&] { write(root_ / "f~"), fs::rename(root_ / "f~", root_ / "f"); }, "+f~ f~>f "},
      {"write what is passed over",
       [&] { write(root_ / "built/x"), write(root_ / "built/deep/x"); }, ""},
      {"remove that", [&] { fs::remove_all(root_ / "built"); }, "-built "},
  };
  for (const auto& it : cases) {
    it.action();
    EXPECT_EQ(told(), it.told) << it.what;
  }
}

// Three watches overlap here. "d/other" is silent because root_ is watched without its
// subdirectories and only one file in "d" is; "built" is heard although its name is passed over,
// because it is watched itself.
TEST_F(FileEventsTest, HearsOnlyWhatIsAskedFor) {
  write(root_ / "d/file");
  events_.watch(root_, false);
  events_.watch(root_ / "built", true);
  events_.watch(root_ / "d/file", true);  // needn't be a directory
  write(root_ / "d/other");
  write(root_ / "d/file");
  write(root_ / "built/deep/x");
  EXPECT_EQ(told(), "*d/file +built/deep/x ");

  // It may go and come again.
  fs::remove_all(root_ / "built");
  fs::create_directories(root_ / "built/new");
  // Only the end is compared, as the removal of what was in "built" may be told before its own.
  EXPECT_THAT(told(), testing::EndsWith("-built +built +built/new "));
  write(root_ / "built/new/x");
  EXPECT_EQ(told(), "+built/new/x ");

  // root_ stays watched, so told() still gets its marker while "built" is silent.
  events_.unwatch(root_ / "built");
  write(root_ / "built/new/y");
  write(root_ / "built/y");
  EXPECT_EQ(told(), "");
  EXPECT_THROW(events_.watch(root_ / "missing/path", true), std::system_error);
}

TEST_F(FileEventsTest, TellsPathsAsTheyWereGiven) {
  fs::create_directory_symlink(root_, directory_ / "link");
  events_.watch(directory_ / "link", true);
  write(root_ / "d/x");
  const auto events = wait_for(events_);
  // Through the link, not by the real path below root_.
  EXPECT_EQ(events.front(), (FileEvent{Kind::created, (directory_ / "link/d/x").string()}));
}

// Who only listens knows at any time which files there are.
TEST_F(FileEventsTest, MissesNothing) {
  events_.watch(root_, true);
  std::set<std::string> known = {root_ / "d", root_ / "built", root_ / "built/deep"};
  // Takes a path and all below it out of `known`, and returns what followed the path in each, ""
  // for the path itself. The set is sorted, but names with the same beginning can lie between: for
  // "/r/a", "/r/a-b" comes before "/r/a/x", so it is stepped over and doesn't end the search.
  const auto take_out = [&](const std::string& path) {
    std::vector<std::string> names;
    for (auto it = known.lower_bound(path); it != known.end() && it->starts_with(path);) {
      const std::string rest = it->substr(path.size());
      if (rest.empty() || rest.starts_with('/')) {
        names.push_back(rest);
        it = known.erase(it);
      } else {
        ++it;
      }
    }
    return names;
  };
  std::vector<FileEvent> news;
  for (unsigned round = 0; round < 100; ++round) {
    RandomWriter writer(root_, round);
    for (int changes = 0; changes < 50; ++changes) writer.change(false);
    std::set<std::string> there;
    for (const auto& entry : fs::recursive_directory_iterator(root_)) there.insert(entry.path());
    // The writer has finished by now, so `there` is final. A lost event leaves the two sets
    // unequal until the wait times out.
    while (known != there) {
      ASSERT_TRUE(within(std::chrono::seconds(60), [&] { news = wait_for(events_); }))
          << "in round " << round;
      for (const FileEvent& event : news) {
        if (event.kind == Kind::created) known.insert(event.path);
        if (event.kind == Kind::removed) take_out(event.path);
        if (event.kind != Kind::renamed) continue;
        const auto names = take_out(event.from);
        // What was at the new path has been replaced. The names from the old one are put back
        // below the new: with "a" moved to "b", "/x" becomes "b/x".
        take_out(event.path);
        // Inserted by itself too, since `names` is empty when the old path wasn't known.
        known.insert(event.path);
        for (const std::string& name : names) known.insert(event.path + name);
      }
    }
  }
}

// A large directory takes long, and nobody has to wait for it.
TEST_F(FileEventsTest, HearsOthersWhileAWatchIsUnfinished) {
  fs::create_directory(root_ / "other");
  events_.begin_watch(root_ / "d", true);
  events_.watch(root_, false);
  write(root_ / "other/unheard");
  write(root_ / "a");
  EXPECT_EQ(told(), "+a ");
  events_.unwatch(root_ / "d");
  fs::create_directory(root_ / "d/deep");
  // Has to return although the path was unwatched in between, and mustn't bring the watch back:
  // what is then written in "d/deep" stays untold.
  events_.finish_watch(root_ / "d");
  write(root_ / "d/deep/unheard");
  write(root_ / "b");
  EXPECT_EQ(told(), "+b ");
}

}  // namespace
}  // namespace brask
