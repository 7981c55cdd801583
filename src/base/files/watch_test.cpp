#include "base/files/watch.h"

#include <fcntl.h>
#include <gmock/gmock.h>
#include <stdio.h>
#include <sys/stat.h>
#include <unistd.h>

#include <chrono>
#include <fstream>
#include <map>
#include <random>

#include "base/async/task.h"
#include "base/files/read_file.h"
#include "base/files/temporary_directory.h"

namespace brask {
namespace {

namespace fs = std::filesystem;
using std::chrono::seconds;
using testing::IsEmpty;
using testing::UnorderedElementsAre;

void write(const fs::path& path, std::string_view text) { std::ofstream(path) << text; }

// What somebody knows of a tree who only looks where he is told to.
class Replica {
 public:
  explicit Replica(fs::path root) : root_(std::move(root)) {}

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
    content_.erase(content_.lower_bound(below), content_.lower_bound(path.string() + "0"));
    std::error_code error;
    switch (fs::symlink_status(path, error).type()) {
      case fs::file_type::regular:
        content_[path] = read_file(path).value_or("");
        break;
      case fs::file_type::symlink:
        content_[path] = "-> " + fs::read_symlink(path, error).string();
        break;
      case fs::file_type::directory:
        content_[path] = "directory";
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

// Does anything that can happen to files, in names so few that they meet.
class Writer {
 public:
  Writer(fs::path root, unsigned seed) : root_(std::move(root)), random_(seed) {}

  void change() {
    std::error_code error;  // half of it can't be done, which is fine
    const fs::path path = any_path();
    switch (pick(10)) {
      case 0:
        fs::remove_all(path, error);
        break;
      case 1:
      case 2:
        fs::rename(path, any_path(), error);
        break;
      case 3:
        ::renameat2(AT_FDCWD, path.c_str(), AT_FDCWD, any_path().c_str(), RENAME_EXCHANGE);
        break;
      case 4:
        fs::create_symlink(pick(2) ? "a" : "../b", path, error);
        break;
      case 5:
      case 6:
        fs::create_directories(path, error);
        write(path / "a", text());
        break;
      case 7:
        std::ofstream(path, std::ios::app) << text();
        break;
      default:
        write(path, text());
    }
  }

 private:
  int pick(int count) { return std::uniform_int_distribution(0, count - 1)(random_); }
  std::string text() { return std::to_string(pick(1'000'000)); }
  fs::path any_path() {
    fs::path path = root_;
    for (int depth = 1 + pick(4); depth > 0; --depth) path /= std::string(1, "abc"[pick(3)]);
    return path;
  }

  const fs::path root_;
  std::mt19937 random_;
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
  Writer writer(root_, 1);
  int everything = 0;
  for (int round = 0; round < 2000; ++round) {
    for (int changes = round % 7; changes > 0; --changes) writer.change();
    const TreeChanges changes = tree.take();
    everything += changes.all;
    replica.refresh(changes);
    Replica now(root_);
    now.refresh({.all = true});
    ASSERT_EQ(replica, now) << "in round " << round;
  }
  EXPECT_LT(everything, 10);
}

TEST_F(WatchTreeTest, MissesNothingWhileOthersWrite) {
  WatchTree tree({root_});
  Replica replica(root_);
  for (unsigned round = 0; round < 10; ++round) {
    auto writing = spawn([&] {
      Writer writer(root_, round);
      for (int changes = 0; changes < 1000; ++changes) writer.change();
    });
    while (!writing.finished()) replica.refresh(tree.take());
    replica.refresh(tree.take());
    Replica now(root_);
    now.refresh({.all = true});
    ASSERT_EQ(replica, now) << "in round " << round;
  }
}

}  // namespace
}  // namespace brask
