/*
 * Tests WatchTree on real files in a temporary directory, by changing something there and
 * comparing it with what take() tells. Two tests let a RandomWriter loose and keep a Replica that
 * rereads just the paths it is told, so an untold change leaves it different from a Replica that
 * has read the whole tree. The others name the paths they expect, and settle() first, since take()
 * would otherwise still tell of the start.
 */
#include "base/files/watch.h"

#include <gmock/gmock.h>
#include <sys/stat.h>

#include <chrono>
#include <fstream>
#include <map>
#include <sstream>

#include "base/async/task.h"
#include "base/files/random_writer.h"
#include "base/files/temporary_directory.h"

namespace brask {
namespace {

namespace fs = std::filesystem;
using testing::ElementsAre;

void write(const fs::path& path, std::string_view text = "text") { std::ofstream(path) << text; }

std::string read(const fs::path& path) {
  std::ostringstream text;
  text << std::ifstream(path).rdbuf();
  return text.str();
}

// What somebody knows of a tree who only looks where he is told to.
class Replica {
 public:
  explicit Replica(fs::path root) : root_(std::move(root)) {}

  // Rereads the disk as it is now, not as it was when the change came, so one look is enough for a
  // path that has changed many times.
  void refresh(const TreeChanges& changes) {
    if (changes.all) look_at(root_);
    for (const std::string& path : changes.paths) look_at(path);
  }

  bool operator==(const Replica&) const = default;

  friend void PrintTo(const Replica& replica, std::ostream* out) {
    for (const auto& [path, content] : replica.content_) *out << path << ": " << content << '\n';
  }

 private:
  void look_at(const fs::path& path) {
    const std::string below = path.string() + "/";
    content_.erase(path);
    // '0' follows '/' in ASCII, so this range is all that lies below the path: for "r/d" it takes
    // "r/d/x" but leaves "r/d.txt" and "r/d0", which a search by mere prefix would take too.
    content_.erase(content_.lower_bound(below), content_.lower_bound(path.string() + "0"));
    std::error_code error;
    // Links aren't followed, so one that leads back up can't make this endless. What is gone has
    // lost its entry above and gets no new one.
    switch (fs::symlink_status(path, error).type()) {
      case fs::file_type::regular:
        content_[path] = read(path);
        break;
      case fs::file_type::symlink:
        content_[path] = "-> " + fs::read_symlink(path, error).string();
        break;
      case fs::file_type::directory:
        content_[path] = "directory";
        // With an error code instead of exceptions, since a directory may vanish during the walk
        // while a writer is at work.
        for (fs::directory_iterator entry(path, error), end; !error && entry != end;
             entry.increment(error)) {
          look_at(entry->path());
        }
        break;
      default:
        break;
    }
  }

  fs::path root_;
  std::map<std::string, std::string> content_;
};

class WatchTreeTest : public testing::Test {
 protected:
  // Waits until everything is watched, and told.
  static void settle(WatchTree& tree) {
    while (!tree.take().empty()) sleep_for(std::chrono::milliseconds(1));
  }

  WatchTreeTest() { fs::create_directory(root_); }

  const TemporaryDirectory directory_;
  const fs::path root_ = fs::canonical(directory_.path()) / "root";
};

TEST_F(WatchTreeTest, MissesNothing) {
  WatchTree tree({root_});
  Replica replica(root_);
  RandomWriter writer(root_, 1);
  int everything = 0;
  for (int round = 0; round < 500; ++round) {
    for (int changes = round % 7; changes > 0; --changes) writer.change();
    const TreeChanges changes = tree.take();
    everything += changes.all;
    replica.refresh(changes);
    Replica now(root_);
    now.refresh({.all = true});
    ASSERT_EQ(replica, now) << "in round " << round;
  }
  // Telling `all` each time would pass the comparison as well, so this bounds how often it
  // happens.
  EXPECT_LT(everything, 10);
}

TEST_F(WatchTreeTest, MissesNothingWhileOthersWrite) {
  WatchTree tree({root_});
  Replica replica(root_);
  for (unsigned round = 0; round < 5; ++round) {
    auto writing = spawn([&] {
      RandomWriter writer(root_, round);
      for (int changes = 0; changes < 500; ++changes) writer.change();
    });
    while (!writing.finished()) replica.refresh(tree.take());
    // Gets what was written after the last take() in the loop. Only now, with the writer done, do
    // both replicas look at the same files.
    replica.refresh(tree.take());
    Replica now(root_);
    now.refresh({.all = true});
    ASSERT_EQ(replica, now) << "in round " << round;
  }
}

TEST_F(WatchTreeTest, TellsWhatHasChangedAndNothingElse) {
  for (const char* name : {"d", "d/e", "full", "full/sub", "out"})
    fs::create_directory(root_ / name);
  for (const char* name : {"a", "b", "full/c", "full/sub/c", "out/a"}) write(root_ / name);
  // Opened before the watch begins, so that its case below sees just the write and not the
  // creation.
  std::ofstream kept_open(root_ / "log");
  WatchTree tree({root_},
                 [&](std::string_view path, bool) { return path == (root_ / "out").string(); });
  EXPECT_TRUE(tree.take().all);
  settle(tree);
  EXPECT_TRUE(tree.is_complete());

  const struct {
    const char* what;
    std::function<void()> action;
    // Relative to root_, sorted and without duplicates, as take() has to give them: writing d/f, a
    // and a again is told as a, d/f.
    std::vector<const char*> told;
  } cases[] = {
      {"nothing", [] {}, {}},
      {"read", [&] { read(root_ / "a"), fs::directory_iterator(root_ / "d"); }, {}},
      {"write",
       [&] { write(root_ / "d/f"), write(root_ / "a"), write(root_ / "a"); },
       {"a", "d/f"}},
      {"write and keep open", [&] { kept_open << "line" << std::flush; }, {"log"}},
      {"other rights", [&] { fs::permissions(root_ / "a", fs::perms::owner_all); }, {"a"}},
      {"move", [&] { fs::rename(root_ / "a", root_ / "d/a"); }, {"a", "d/a"}},
      {"link", [&] { fs::create_symlink("d", root_ / "link"); }, {"link"}},
      {"write behind a link", [&] { write(root_ / "link/a"); }, {"d/a"}},
      {"new directories",
       [&] { fs::create_directories(root_ / "n/e/w"), write(root_ / "n/e/w/f"); },
       {"n"}},
      {"write there", [&] { write(root_ / "n/e/w/f"); }, {"n/e/w/f"}},
      {"move a directory",
       [&] { fs::rename(root_ / "full", root_ / "n/full"); },
       {"full", "n/full"}},
      {"write there", [&] { write(root_ / "n/full/sub/c"); }, {"n/full/sub/c"}},
      {"move out", [&] { fs::rename(root_ / "n/full", directory_ / "full"); }, {"n/full"}},
      {"write there", [&] { write(directory_ / "full/sub/c"), write(directory_ / "full/c"); }, {}},
      {"move in", [&] { fs::rename(directory_ / "full", root_ / "full"); }, {"full"}},
      {"write there", [&] { write(root_ / "full/sub/c"); }, {"full/sub/c"}},
      {"move over an empty directory",
       [&] { fs::rename(root_ / "full", root_ / "d/e"); },
       {"d/e", "full"}},
      {"write there", [&] { write(root_ / "d/e/c"); }, {"d/e/c"}},
      {"write what is left out", [&] { write(root_ / "out/a"), write(root_ / "out/b"); }, {}},
  };
  // The cases build on each other and can't be reordered: "write behind a link" needs the link
  // from the case before it, and "move a directory" needs the n that "new directories" makes.
  for (const auto& it : cases) {
    it.action();
    std::vector<std::string> told;
    for (const char* name : it.told) told.push_back(root_ / name);
    const TreeChanges changes = tree.take();
    EXPECT_FALSE(changes.all) << it.what;
    EXPECT_EQ(changes.paths, told) << it.what;
    // Only the first take() is compared. What new directories still bring up is dropped here, or
    // it would be told in the next case.
    settle(tree);
  }
}

TEST_F(WatchTreeTest, WakesWhoWaits) {
  WatchTree tree({root_});
  settle(tree);
  EXPECT_EQ(wait_any(tree.changed(), at(after(std::chrono::milliseconds(50)))).index(), 1u);
  write(root_ / "a");
  wait_for(tree.changed());
  EXPECT_EQ(tree.take().paths, std::vector{(root_ / "a").string()});
}

TEST_F(WatchTreeTest, SumsUpWhatIsTooMuch) {
  fs::create_directories(root_ / "d/e");
  fs::create_directories(root_ / "d/f");
  WatchTree tree({root_});
  settle(tree);
  const auto write_many = [&](const fs::path& directory) {
    for (int file = 0; file < 1200; ++file) write(directory / std::to_string(file));
  };
  write(root_ / "a");
  write(root_ / "d/f/a");
  write_many(root_ / "d/e");
  // The 1200 names give way to d/e. With them d/f/a turns into d/f, though it is alone there,
  // while the file right in the root keeps its name.
  EXPECT_THAT(tree.take().paths, ElementsAre(root_ / "a", root_ / "d/e", root_ / "d/f"));
  write_many(root_);
  EXPECT_TRUE(tree.take().all);
  EXPECT_TRUE(tree.take().empty());
}

TEST_F(WatchTreeTest, StartsAnewWhenTheKernelLostEvents) {
  // Declared before the tree, so they outlive it: its predicate refers to both.
  Watched<bool> stopped, go_on;
  WatchTree tree({root_}, [&](std::string_view path, bool) {
    if (path.ends_with("/stop")) {
      stopped.set(true);
      // Holds up the handling of events while more pile up in the kernel. go_on stays true
      // afterwards, so a second question about this path returns at once.
      wait_for(go_on.until(true));
    }
    return false;
  });
  settle(tree);
  write(root_ / "stop");
  wait_for(stopped.until(true));
  // No file is told twice in a row, since the kernel would make one event of it.
  write(root_ / "a");
  write(root_ / "b");
  for (int event = 0; event < 20'000; ++event) {
    ::chmod((root_ / (event % 2 ? "a" : "b")).c_str(), 0600);
  }
  // Made after the flood, while nobody reads events, so that it takes a new look at the tree to
  // find it.
  fs::create_directory(root_ / "unheard");
  go_on.set(true);

  EXPECT_TRUE(tree.take().all);
  settle(tree);
  write(root_ / "unheard/a");
  EXPECT_EQ(tree.take().paths, std::vector{(root_ / "unheard/a").string()});
}

TEST_F(WatchTreeTest, WaitsForDirectoriesToBeOpened) {
  const fs::path closed = root_ / "closed";
  fs::create_directories(closed / "d");
  fs::permissions(closed, fs::perms::none);
  std::error_code error;
  if (fs::exists(closed / "d", error)) GTEST_SKIP() << "root may enter everything";
  WatchTree tree({root_});
  settle(tree);
  EXPECT_TRUE(tree.is_complete());
  fs::permissions(closed, fs::perms::owner_all);
  EXPECT_EQ(tree.take().paths, std::vector{closed.string()});
  // No settle() before this: once `closed` is told, what is inside has to be watched already.
  write(closed / "d/a");
  EXPECT_EQ(tree.take().paths, std::vector{(closed / "d/a").string()});
}

TEST_F(WatchTreeTest, FollowsARootThatIsReplaced) {
  const fs::path above = root_ / "above", root = above / "root";
  fs::create_directories(root / "d");
  WatchTree tree({root});
  settle(tree);

  fs::rename(above, root_ / "elsewhere");
  // As long as the root is gone, each take() has to say so again, not just the first.
  for (int times = 0; times < 3; ++times) EXPECT_TRUE(tree.take().all);
  EXPECT_FALSE(tree.is_complete());

  fs::create_directories(root / "d");
  EXPECT_TRUE(tree.take().all);
  settle(tree);
  EXPECT_TRUE(tree.is_complete());
  // The old directory lives on under another name, and a watch left on it would tell of this
  // write.
  write(root_ / "elsewhere/root/d/a");
  EXPECT_TRUE(tree.take().empty());
  write(root / "d/a");
  EXPECT_EQ(tree.take().paths, std::vector{(root / "d/a").string()});
}

}  // namespace
}  // namespace brask
