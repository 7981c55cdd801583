#include "base/files/file_events.h"

#include <algorithm>
#include <cerrno>
#include <chrono>
#include <map>
#include <system_error>
#include <unordered_map>
#include <utility>

#include "base/async/descriptor.h"
#include "base/async/fair_guarded.h"
#include "base/async/task.h"
#include "base/files/directory_tree.h"
#include "base/files/inotify_events.h"

namespace brask {

namespace {

using Kind = FileEvent::Kind;

constexpr std::uint32_t kHeard = IN_CREATE | IN_DELETE | IN_MOVED_FROM | IN_MOVED_TO | IN_MODIFY |
                                 IN_CLOSE_WRITE | IN_ATTRIB | IN_ONLYDIR | IN_EXCL_UNLINK;

// The two halves of a move come right after each other, unless somebody comes in between.
constexpr std::chrono::milliseconds kOtherHalf(5);

// What nobody takes is summed up some day.
constexpr std::size_t kMostEvents = 200'000;

// For how long the directories of a new watch may keep everybody else waiting.
constexpr std::chrono::milliseconds kOneGo(10);

std::string parent_of(const std::string& path) {
  const std::size_t slash = path.rfind('/');
  return slash == 0 ? "/" : path.substr(0, slash);
}

struct News {
  Guarded<std::vector<FileEvent>> events;
  Signal told;
};

// The directories that are watched, and what comes of that.
//
// A directory is watched before it is listed, so that nothing falls in between. Of what was
// asked for, the directory above is watched as well: it tells when that itself comes or goes.
struct Directories {
  struct Moved {
    std::string path;
    Deadline lost;  // by then it is clear that it went where nobody listens
  };

  enum class Because { asked, it_came, it_moved };

  Directories(std::set<std::string, std::less<>> passed_over, News& news)
      : passed_over(std::move(passed_over)), news(news) {
    if (!inotify) throw std::system_error(errno, std::generic_category(), "inotify_init");
  }

  // Tells what has happened, and gives the moment when there may be more to tell.
  Deadline keep_up() {
    take_inotify_events(inotify.get(), [&](const inotify_event& event) { hear(event); });
    settle_moves([now = Clock::now()](const Moved& it) { return now >= it.lost; });
    Deadline next = kNever;
    for (const auto& [cookie, it] : moved) next = std::min(next, it.lost);
    return next;
  }

  void hear(const inotify_event& event) {
    if (event.mask & IN_Q_OVERFLOW) return start_anew();
    const auto found = paths.find(event.wd);
    if (found == paths.end()) {
      // It has moved away.
      if (!(event.mask & IN_IGNORED)) ::inotify_rm_watch(inotify.get(), event.wd);
      return;
    }
    // Whatever is done meanwhile may change the list.
    const std::vector<std::string> directories = found->second;
    for (const std::string& directory : directories) {
      // What happens in one that has moved away is told where it went.
      settle_moves(
          [&](const Moved& it) { return it.path == directory || is_below(it.path, directory); });
      const auto known = numbers.find(directory);
      if (known == numbers.end() || known->second != event.wd) continue;

      if (event.mask & IN_IGNORED) {
        forget(directory);
      } else if (event.mask & IN_UNMOUNT) {
        tell({roots.contains(directory) ? Kind::unheard : Kind::unknown, directory});
      } else if (event.len > 0) {
        hear(event, path_in(directory, event.name));
      }
    }
  }

  void hear(const inotify_event& event, const std::string& path) {
    const bool is_directory = event.mask & IN_ISDIR;
    const bool wanted = is_wanted(path);
    auto half =
        event.mask & IN_MOVED_TO ? moved.extract(event.cookie) : decltype(moved)::node_type();
    settle_moves([&](const Moved& it) { return it.path == path || is_below(path, it.path); });
    if (event.mask & IN_MOVED_FROM) {
      if (wanted) moved[event.cookie] = {path, after(kOtherHalf)};
    } else if (event.mask & IN_DELETE) {
      if (wanted) tell({Kind::removed, path});
      forget_all(path);
    } else if (half) {
      const std::string& from = half.mapped().path;
      wanted ? tell({Kind::renamed, path, from}) : tell({Kind::removed, from});
      // It may have been found here already, before this was heard. Now it is told anew.
      forget_all(path);
      if (is_directory) look_into(path, Because::it_moved);
      forget_all(from);
    } else if (event.mask & (IN_CREATE | IN_MOVED_TO)) {
      if (wanted) tell({Kind::created, path});
      if (event.mask & IN_MOVED_TO) forget_all(path);
      if (is_directory) look_into(path, Because::it_came);
    } else if (wanted) {
      tell({Kind::changed, path});
    }
  }

  // Those that went where nobody listens, as far as `is_lost` knows.
  void settle_moves(const auto& is_lost) {
    std::erase_if(moved, [&](const auto& entry) {
      const Moved& it = entry.second;
      if (!is_lost(it)) return false;
      tell({Kind::removed, it.path});
      forget_all(it.path);
      return true;
    });
  }

  // The kernel has lost events. Directories may have come among them.
  void start_anew() {
    for (const auto& [root, recursive] : roots) {
      tell({Kind::unknown, root});
      look_into(root, Because::asked);
    }
  }

  // Whether somebody listens to what happens in a directory.
  bool is_heard(const std::string& directory) const {
    // What the kernel shows there are no files, and there is no end of it.
    if (directory == "/proc" || directory == "/sys") return false;
    return std::ranges::any_of(roots, [&](const auto& root) {
      const auto& [path, recursive] = root;
      return directory == path || (recursive && is_below(path, directory) &&
                                   !passes_over(std::string_view(directory).substr(path.size())));
    });
  }

  bool is_wanted(const std::string& path) const {
    return roots.contains(path) || is_heard(parent_of(path));
  }

  bool passes_over(std::string_view names) const {
    while (!names.empty()) {
      const std::size_t end = std::min(names.find('/'), names.size());
      if (passed_over.contains(names.substr(0, end))) return true;
      names.remove_prefix(std::min(end + 1, names.size()));
    }
    return false;
  }

  // Watches a directory, and those in it that are heard. What is in them is told, unless it has
  // been told already: at the same path, or, of one that moved, at the path before.
  void look_into(const std::string& top, Because because) {
    std::vector<std::string> directories;
    if (is_heard(top)) directories.push_back(top);
    look_into(directories, because, kNever);
  }

  // Stops at a moment in time, and leaves in the list what is still to be looked into.
  void look_into(std::vector<std::string>& directories, Because because, Deadline stop) {
    while (!directories.empty() && Clock::now() < stop) {
      throw_if_cancelled();
      const std::string directory = std::move(directories.back());
      directories.pop_back();
      const auto [error, before] = add(directory);
      if (error == ENOSPC || error == ENOMEM) {
        directories.clear();
        return tell({Kind::unheard, directory});
      }
      if (error != 0 || (before == Known::here && because == Because::it_came)) continue;
      const bool is_told = before == Known::here || because == Because::asked ||
                           (before == Known::elsewhere && because == Because::it_moved);
      list_directory(directory, [&](std::string_view name, bool is_directory) {
        std::string path = path_in(directory, name);
        if (!is_told) tell({Kind::created, path});
        if (is_directory && is_heard(path)) directories.push_back(std::move(path));
      });
      // If it has moved meanwhile, who knows what was listed. It is told where it went.
      if (kernel_number(directory) != numbers.at(directory)) forget(directory);
    }
  }

  // The number of the watch on what is at a path now; negative, with errno, when there is none.
  int kernel_number(const std::string& directory) const {
    // Only what was asked for may be a link.
    const std::uint32_t how = roots.contains(directory) ? kHeard : kHeard | IN_DONT_FOLLOW;
    return ::inotify_add_watch(inotify.get(), directory.c_str(), how);
  }

  enum class Known { nowhere, elsewhere, here };
  struct Added {
    int error = 0;
    Known before = Known::nowhere;
  };
  Added add(const std::string& directory) {
    const int number = kernel_number(directory);
    if (number < 0) return {errno};
    const auto known = numbers.find(directory);
    if (known != numbers.end() && known->second == number) return {0, Known::here};
    forget(directory);
    numbers[directory] = number;
    auto& all = paths[number];
    all.push_back(directory);
    return {0, all.size() == 1 ? Known::nowhere : Known::elsewhere};
  }

  // The kernel keeps the watch, which may have a new path already.
  void forget(const std::string& directory) {
    const auto known = numbers.extract(directory);
    if (!known) return;
    const auto at = paths.find(known.mapped());
    std::erase(at->second, directory);
    if (at->second.empty()) paths.erase(at);
  }

  void forget_all(const std::string& directory) {
    forget(directory);
    const auto [first, last] = all_below(numbers, directory);
    std::vector<std::string> gone;
    for (auto it = first; it != last; ++it) gone.push_back(it->first);
    for (const std::string& path : gone) forget(path);
  }

  void watch(const std::string& path, bool recursive) {
    roots[path] = recursive;
    // Without the one above it all but its own coming and going is heard.
    const int above = add(parent_of(path)).error;
    if (const int error = add(path).error; error != 0 && (error != ENOTDIR || above != 0)) {
      unwatch(path);
      throw std::system_error(error, std::generic_category(), path);
    }
    if (!recursive) drop_unheard();
  }

  bool is_recursive(const std::string& path) const {
    const auto root = roots.find(path);
    return root != roots.end() && root->second;
  }

  void unwatch(const std::string& path) {
    if (roots.erase(path) > 0) drop_unheard();
  }

  void drop_unheard() {
    std::set<std::string> above;
    for (const auto& [root, recursive] : roots) above.insert(parent_of(root));
    std::vector<std::string> gone;
    for (const auto& [directory, number] : numbers) {
      if (!above.contains(directory) && !is_heard(directory)) gone.push_back(directory);
    }
    for (const std::string& directory : gone) {
      const int number = numbers.at(directory);
      forget(directory);
      if (!paths.contains(number)) ::inotify_rm_watch(inotify.get(), number);
    }
  }

  void tell(FileEvent event) {
    {
      auto all = news.events.lock();
      // Whoever writes in small pieces would be told of each.
      if (!all->empty() && all->back() == event) return;
      if (all->size() >= kMostEvents) {
        all->clear();
        for (const auto& [root, recursive] : roots) all->push_back({Kind::unknown, root});
      } else {
        all->push_back(std::move(event));
      }
    }
    news.told.notify();
  }

  const std::set<std::string, std::less<>> passed_over;
  const Descriptor inotify{::inotify_init1(IN_NONBLOCK | IN_CLOEXEC)};
  News& news;
  std::map<std::string, bool> roots;  // and whether all below is heard
  // The watched directories by path and by the kernel's number. Links may give one several paths.
  std::map<std::string, int> numbers;
  std::unordered_map<int, std::vector<std::string>> paths;
  std::map<std::uint32_t, Moved> moved;  // first halves, by what links them to the second
};

}  // namespace

struct FileEvents::Impl {
  explicit Impl(std::set<std::string, std::less<>> passed_over)
      : directories(std::move(passed_over), news) {
    // It serves whoever comes, and not only the task that it was made in.
    const CancelShield shield;
    reader = spawn([this] {
      const int inotify = directories.lock()->inotify.get();
      for (;;) {
        const Deadline next = directories.lock()->keep_up();
        wait_any(ready::to_read(inotify), at(next));
      }
    });
  }

  News news;
  FairGuarded<Directories> directories;
  Task<> reader;
};

FileEvents::FileEvents(std::set<std::string, std::less<>> passed_over)
    : impl_(std::make_unique<Impl>(std::move(passed_over))) {}

FileEvents::~FileEvents() = default;

void FileEvents::begin_watch(const std::string& path, bool recursive) {
  impl_->directories.lock()->watch(path, recursive);
}

void FileEvents::finish_watch(const std::string& path) {
  std::vector<std::string> directories = {path};
  try {
    while (!directories.empty()) {
      const auto watched = impl_->directories.lock();
      if (!watched->is_recursive(path)) return;
      watched->look_into(directories, Directories::Because::asked, after(kOneGo));
    }
  } catch (const Cancelled&) {
    const CancelShield shield;
    unwatch(path);  // nobody hears of it, and half of it isn't heard
    throw;
  }
}

void FileEvents::unwatch(const std::string& path) { impl_->directories.lock()->unwatch(path); }

std::optional<std::vector<FileEvent>> FileEvents::try_take() {
  auto news = impl_->news.events.lock();
  if (news->empty()) return std::nullopt;
  return std::exchange(*news, {});
}

Wake FileEvents::wake() const { return {.signal = &impl_->news.told}; }

}  // namespace brask
