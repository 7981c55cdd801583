#include "agent/workspace/ignore_walk.h"

#include <algorithm>
#include <array>
#include <atomic>
#include <vector>

#include "agent/workspace/ignore_rules.h"
#include "base/async/channel.h"
#include "base/async/task.h"

namespace brask {

namespace {

bool skip_search_dir(std::string_view name) {
  constexpr std::array<std::string_view, 5> kSkipped = {".git", ".svn", ".hg", "node_modules",
                                                        "target"};
  return std::ranges::count(kSkipped, name) > 0;
}

// A directory to list, or some files of one.
struct Work {
  std::string directory;
  IgnoreRules above;  // the rules of the directory around it
  std::vector<std::string> files;
};

class Walk {
 public:
  Walk(const std::string& start, bool shared) : below_(start.size() + 1), shared_(shared) {
    send({.directory = start, .above = IgnoreRules::around(start)});
  }

  void run(const FileVisitor& visitor) {
    while (auto work = todo_.take()) {
      // Once the walk has ended, what is left is only taken out.
      if (work->files.empty() && !ended_) list(*work);
      for (const std::string& name : work->files) {
        throw_if_cancelled();
        if (ended_) break;
        WalkedFile file{.path = work->directory + "/" + name};
        file.below = std::string_view(file.path).substr(below_);
        if (!visitor(file)) ended_ = true;
      }
      if (--unfinished_ == 0) todo_.close();
    }
  }

 private:
  void send(Work work) {
    ++unfinished_;
    todo_.send(std::move(work));
  }

  // Leaves the files to look at in `work`, and sends the rest off.
  void list(Work& work) {
    const IgnoreRules rules = work.above.enter(work.directory);
    std::vector<std::string> directories;
    std::error_code error;
    std::filesystem::directory_iterator entry(work.directory + "/", error);
    for (; !error && entry != std::filesystem::directory_iterator(); entry.increment(error)) {
      throw_if_cancelled();
      std::error_code ignored;
      if (entry->is_symlink(ignored)) continue;
      const bool is_directory = entry->is_directory(ignored);
      if (!is_directory && !entry->is_regular_file(ignored)) continue;
      std::string name = entry->path().filename();
      if (is_directory && skip_search_dir(name)) continue;
      if (rules.ignores(work.directory + "/" + name, is_directory)) continue;
      (is_directory ? directories : work.files).push_back(std::move(name));
    }
    std::ranges::sort(work.files);
    std::ranges::sort(directories);

    // So that no task is left alone with a large directory.
    constexpr std::size_t kShare = 64;
    while (shared_ && work.files.size() > kShare) {
      const auto share = work.files.end() - kShare;
      send({.directory = work.directory,
            .files = {std::move_iterator(share), std::move_iterator(work.files.end())}});
      work.files.erase(share, work.files.end());
    }
    for (const std::string& name : directories) {
      send({.directory = work.directory + "/" + name, .above = rules});
    }
  }

  const std::size_t below_;
  const bool shared_;
  Channel<Work> todo_;
  std::atomic<std::size_t> unfinished_ = 0;
  std::atomic<bool> ended_ = false;
};

}  // namespace

void walk_files(const std::filesystem::path& start, std::span<const FileVisitor> visitors) {
  const std::filesystem::path found = std::filesystem::canonical(start);
  if (!std::filesystem::is_directory(found)) {
    WalkedFile file{.path = found};
    file.below = std::string_view(file.path).substr(file.path.rfind('/') + 1);
    if (std::filesystem::is_regular_file(found)) visitors.front()(file);
    return;
  }
  Walk walk(found == "/" ? "" : found.string(), visitors.size() > 1);
  if (visitors.size() == 1) return walk.run(visitors.front());
  TaskGroup tasks;
  for (const FileVisitor& visitor : visitors) {
    tasks.spawn([&] { walk.run(visitor); });
  }
  while (!tasks.empty()) wait_for(tasks.next()).join();
}

}  // namespace brask
