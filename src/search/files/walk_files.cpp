/*
 * Walks a directory tree through a queue of work that all visitors share. Each run takes a piece,
 * lists it if it is a directory, gives the files to its visitor, and sends subdirectories and
 * surplus files back to the queue. A count of unfinished pieces closes the queue when it reaches
 * zero, which ends every run. A single visitor uses the same loop without a task and gets sorted
 * listings.
 */
#include "search/files/walk_files.h"

#include <dirent.h>
#include <sys/stat.h>
#include <sys/sysinfo.h>

#include <algorithm>
#include <atomic>
#include <cerrno>
#include <memory>
#include <system_error>
#include <utility>

#include "base/async/channel.h"
#include "base/async/task.h"
#include "search/files/ignore_rules.h"

namespace brask::search {

namespace {

// A directory to list, or some files of one.
struct Work {
  std::string directory;
  IgnoreRules above;  // the rules of the directory around it
  // Empty means that the directory is still to be listed. Files sent as a share have passed the
  // rules already, so they come without any.
  std::vector<std::string> files;
};

struct Entry {
  std::string name;
  unsigned char type;  // DT_REG and so on
};

struct CloseDirectory {
  void operator()(DIR* directory) const { ::closedir(directory); }
};

class Walk {
 public:
  // Skips the start and its slash: from "/r", the file "/r/a/b" is "a/b" below. The options are
  // kept by reference and have to outlive the walk.
  Walk(const std::string& start, const WalkOptions& options, bool shared)
      : options_(options), below_(start.size() + 1), shared_(shared) {
    send({.directory = start,
          .above = options.respect_ignore ? IgnoreRules::around(start) : IgnoreRules()});
  }

  void run(const FileVisitor& visitor) {
    WalkedFile file;
    while (auto work = todo_.take()) {
      if (work->files.empty() && !ended_) list(*work, file);
      for (const std::string& name : work->files) {
        throw_if_cancelled();
        if (ended_) return;
        place(file, work->directory, name);
        if (visitor(file)) continue;
        // Set before the queue is closed, so that the other runs stop at their next file.
        ended_ = true;
        todo_.close();
      }
      // Only after list has sent off the subdirectories. Counted down earlier, the queue could
      // close while they are still to come.
      if (--unfinished_ == 0) todo_.close();
    }
  }

 private:
  void send(Work work) {
    // Counted before it is sent, or another task could finish the piece first and bring the count
    // down too early.
    ++unfinished_;
    todo_.send(std::move(work));
  }

  void place(WalkedFile& file, const std::string& directory, const std::string& name) const {
    file.path.assign(directory).append("/").append(name);
    // A view into file.path, so it has to be cut anew whenever the path changes.
    file.below = std::string_view(file.path).substr(below_);
  }

  std::vector<Entry> entries_of(const std::string& directory) const {
    std::vector<Entry> entries;
    // The slash makes "/" of an empty start, which stands for the root directory.
    const std::unique_ptr<DIR, CloseDirectory> open(::opendir((directory + "/").c_str()));
    // readdir returns null at the end and on failure alike, and only errno tells them apart. So it
    // is zero before each call, also after lstat may have set it.
    errno = open ? 0 : errno;
    while (const dirent* entry = open ? ::readdir(open.get()) : nullptr) {
      const std::string_view name = entry->d_name;
      if (name == "." || name == "..") continue;
      entries.push_back({std::string(name), entry->d_type});
      struct stat status;
      // Some file systems don't give the type. lstat doesn't follow links, so a link stays one.
      if (entry->d_type == DT_UNKNOWN &&
          ::lstat((directory + "/").append(name).c_str(), &status) == 0) {
        entries.back().type = IFTODT(status.st_mode);
      }
      errno = 0;
    }
    // One that is gone by now has nothing to read, and what isn't for us to read is left out, as
    // git does. Who asks for such a place itself has to know.
    const bool is_start = directory.size() < below_;
    const bool is_left_out = errno == ENOENT || errno == ENOTDIR || (errno == EACCES && !is_start);
    if (errno != 0 && !is_left_out && options_.must_read_all) {
      throw std::system_error(errno, std::generic_category(), "Can't read " + directory);
    }
    return entries;
  }

  // Leaves the files to look at in `work`, and sends the rest off.
  void list(Work& work, WalkedFile& file) {
    std::vector<Entry> entries = entries_of(work.directory);
    if (!shared_) std::ranges::sort(entries, {}, &Entry::name);
    const auto has = [&](std::string_view name) {
      return std::ranges::find(entries, name, &Entry::name) != entries.end();
    };
    const IgnoreRules rules =
        options_.respect_ignore
            ? work.above.enter(work.directory, {has(".git"), has(".gitignore"), has(".ignore")})
            : work.above;

    std::vector<Work> directories;
    for (Entry& entry : entries) {
      throw_if_cancelled();
      const bool is_directory = entry.type == DT_DIR;
      const bool is_file = entry.type == DT_REG || (options_.links && entry.type == DT_LNK);
      if (!is_directory && !is_file) continue;
      place(file, work.directory, entry.name);
      if (options_.leaves_out && options_.leaves_out(file, is_directory)) continue;
      const bool hides = !options_.hidden && entry.name.starts_with('.');
      // A rule that decides comes before the dot: a hidden name that a rule takes back in is
      // visited.
      if (rules.ignores(file.path, is_directory).value_or(hides)) continue;
      if (is_directory) {
        directories.push_back({.directory = file.path, .above = rules});
      } else {
        work.files.push_back(std::move(entry.name));
      }
    }

    // So that no task is left alone with a large directory.
    constexpr std::size_t kShare = 64;
    // Taken from the end: 200 files send off three shares of 64 and keep 8.
    while (shared_ && work.files.size() > kShare) {
      const auto share = work.files.end() - kShare;
      send({.directory = work.directory,
            .files = {std::move_iterator(share), std::move_iterator(work.files.end())}});
      work.files.erase(share, work.files.end());
    }
    // Goes to the queue while this directory's own files are still in `work`, which is why a
    // single visitor sees those first.
    for (Work& directory : directories) send(std::move(directory));
  }

  const WalkOptions& options_;
  const std::size_t below_;
  const bool shared_;
  Channel<Work> todo_;
  std::atomic<std::size_t> unfinished_ = 0;
  std::atomic<bool> ended_ = false;
};

}  // namespace

void walk_files(const std::filesystem::path& start, std::span<const FileVisitor> visitors,
                const WalkOptions& options) {
  // Throws when nothing is there, and resolves links, so the paths built from it have none.
  const std::filesystem::path found = std::filesystem::canonical(start);
  if (!std::filesystem::is_directory(found)) {
    WalkedFile file{.path = found};
    file.below = std::string_view(file.path).substr(file.path.rfind('/') + 1);
    if (std::filesystem::is_regular_file(found)) visitors.front()(file);
    return;
  }
  Walk walk(found == "/" ? "" : found.string(), options, visitors.size() > 1);
  if (visitors.size() == 1) return walk.run(visitors.front());
  // Declared after the walk that its tasks use, and so destroyed before it.
  TaskGroup tasks;
  for (const FileVisitor& visitor : visitors) {
    tasks.spawn([&] { walk.run(visitor); });
  }
  while (!tasks.empty()) wait_for(tasks.next()).join();
}

// At least 1, because walk_files needs a first visitor.
std::size_t useful_visitors() { return static_cast<std::size_t>(std::clamp(::get_nprocs(), 1, 8)); }

}  // namespace brask::search
