/*
 * Keeps a set of watched directories and turns the raw file events below them into batches for the
 * application. Changes to that set run under `listening_`, which spans slow steps, while `state_`
 * holds the entries and the last failure and is locked for short steps, after `listening_` where
 * both are needed. hear_all() makes one FileEvents for the whole set and spawns keep_telling(),
 * which filters and merges events in a Batch until a deadline passes. Watching has two halves:
 * begin_watch() under the lock, then finish_watch() after it, with a Begun keeping the FileEvents
 * alive in between.
 */
#include "workspaces/watching/file_watch.h"

#include <sys/stat.h>

#include <algorithm>
#include <array>
#include <filesystem>
#include <set>
#include <string_view>
#include <system_error>
#include <utility>

#include "base/failure.h"
#include "base/json/as_list.h"
#include "base/text/utf8.h"
#include "base/text/without_slashes.h"
#include "base/time/wall_clock.h"

namespace brask {

namespace {

constexpr auto kTogether = std::chrono::milliseconds(150);
constexpr auto kNextLook = std::chrono::seconds(2);

const std::set<std::string, std::less<>> kIgnoredDirectories = {
    "node_modules", ".git",     ".svn",          ".hg",         "target", ".turbo",      ".vite",
    "dist",         "build",    "out",           ".next",       ".nuxt",  "__pycache__", "venv",
    ".venv",        "coverage", ".pytest_cache", ".mypy_cache", ".cache"};

std::string key_of(std::string_view path) { return std::string(directory_without_slashes(path)); }

// What editors and downloads leave for a moment.
bool is_passing(std::string_view name) {
  constexpr std::array<std::string_view, 10> kEndings = {
      "~", ".swp", ".swo", ".swn", ".tmp", ".temp", ".bak", ".old", ".part", ".crdownload"};
  constexpr std::array<std::string_view, 3> kNames = {".DS_Store", "Thumbs.db", "desktop.ini"};
  return std::ranges::any_of(kEndings, [&](auto ending) { return name.ends_with(ending); }) ||
         std::ranges::count(kNames, name) > 0 || name.starts_with(".#") ||
         (name.starts_with('#') && name.ends_with('#'));
}

// Whether the application wants to hear of a path, which lies in one of these directories.
bool is_wanted(std::string_view path, const std::vector<std::string>& roots) {
  // The deepest root decides: with roots "/p" and "/p/build", the path "/p/build/x" leaves
  // "build/x" and "x". The shorter "x" wins, so a directory that is itself watched is heard
  // although "build" is ignored.
  std::optional<std::string_view> below;
  for (const std::string& root : roots) {
    if (!path.starts_with(root)) continue;
    std::string_view rest = path.substr(root.size());
    // "/p" is also a prefix of "/pq/a", but the rest "q/a" has no slash in front, so it lies
    // elsewhere. The root "/" already ends in its slash, so there the rest needs none.
    if (!rest.empty() && rest[0] != '/' && root != "/") continue;
    rest.remove_prefix(rest.starts_with('/') ? 1 : 0);
    if (!below || rest.size() < below->size()) below = rest;
  }
  if (!below) return false;
  std::string_view name;
  for (std::string_view rest = *below; !rest.empty();) {
    name = rest.substr(0, rest.find('/'));
    // The last part has no slash behind it: for "b" this would take 2 of 1 characters, and
    // remove_prefix() mustn't go past the end. `name` keeps that last part for is_passing().
    rest.remove_prefix(std::min(name.size() + 1, rest.size()));
    if (kIgnoredDirectories.contains(name)) return false;
  }
  return !is_passing(name);
}

// What has happened lately, each thing once, and again only when a file has gone or come since.
class Batch {
 public:
  void add(const FileEvent& event, const std::vector<std::string>& roots) {
    using Kind = FileEvent::Kind;
    const bool is_here = is_wanted(event.path, roots);
    switch (event.kind) {
      case Kind::created:
        return add(is_here, "create", event.path);
      case Kind::changed:
        return add(is_here, "modify", event.path);
      case Kind::removed:
        return add(is_here, "remove", event.path);
      case Kind::unknown:
      case Kind::unheard:
        return add(is_here, "other", event.path);
      case Kind::renamed:
        break;
    }
    // A rename across the border of what is wanted becomes what the application can see of it:
    // "b.tmp" to "b" is a creation of "b", and "b" to "b.tmp" its removal.
    const bool was_here = is_wanted(event.from, roots);
    if (!was_here) return add(is_here, "create", event.path);
    if (!is_here) return add(true, "remove", event.from);
    add(true, "rename", event.path, event.from);
  }

  bool empty() const { return records_.empty(); }
  JsonArray take() {
    known_.clear();
    return std::exchange(records_, {});
  }

 private:
  // A kind is recorded once per key in a batch, but a removal makes room for a new creation or
  // change, and a creation for a new removal. So create, modify, modify, remove, create gives
  // create, modify, remove, create, and the order still shows that the file is back.
  void add(bool is_told, const char* kind, const std::string& path, const std::string& from = "") {
    const std::string key = from + "->" + path;
    if (std::string_view(kind) == "create") known_.erase({key, "remove"});
    if (std::string_view(kind) == "remove") {
      for (const char* before : {"create", "modify"}) known_.erase({key, before});
    }
    if (!is_told || !known_.emplace(key, kind).second) return;
    Json record{{"kind", kind}, {"path", to_utf8(path)}, {"timestamp", unix_seconds()}};
    if (!from.empty()) {
      record.set("from", to_utf8(from));
      record.set("to", to_utf8(path));
    }
    records_.push_back(std::move(record));
  }

  JsonArray records_;
  std::set<std::pair<std::string, std::string_view>> known_;
};

// 0 where nothing is.
dev_t disk_of(const std::string& path) {
  struct stat status;
  return ::stat(path.c_str(), &status) == 0 ? status.st_dev : 0;
}

Json failure_of(const std::string& path, const std::string& why) {
  return {{"code", "backend_unavailable"}, {"detail", why}, {"path", to_utf8(path)}};
}

}  // namespace

void FileWatch::start(const std::string& path, bool recursive, const EventBus& events) {
  std::error_code error;
  if (!std::filesystem::exists(path, error)) {
    throw Failure("Cannot watch non-existent path: '" + path + "'");
  }
  const std::string key = key_of(path);
  Begun begun;
  {
    const auto listening = listening_.lock();
    {
      const auto state = state_.lock();
      // The entry is made before the system is asked, and stays when fail() throws, so that
      // retry() can take it up again.
      Entry& watched = state->watched[key];
      // The old flag is read before the entry is replaced: "/p" with all below it, then "/p/"
      // without, leaves one entry, spelled "/p/" and still recursive.
      watched = {path, recursive || watched.recursive};
      recursive = watched.recursive;
    }
    if (listening->events) {
      try {
        listening->events->begin_watch(key, recursive);
      } catch (const std::system_error& refused) {
        fail(path, refused.code().message(), events);
      }
      state_.lock()->failure = {};
      begun = {listening->events, {key}};
    } else {
      begun = hear_all(*listening, events);
    }
  }
  // finish() may call stop(), which locks `listening_` itself, so this comes after the block above
  // has let go of it.
  finish(begun, events);
}

void FileWatch::stop(const std::vector<std::string>& paths, const EventBus& events) {
  const auto listening = listening_.lock();
  bool is_last = false;
  for (const std::string& path : paths) {
    const std::string key = key_of(path);
    bool was_watched = false;
    {
      const auto state = state_.lock();
      was_watched = state->watched.erase(key) > 0;
      is_last = state->watched.empty();
      if (is_last) state->failure = {};
    }
    if (was_watched && listening->events) listening->events->unwatch(key);
  }
  if (is_last) hear_nothing(*listening);
  tell_status(events);
}

void FileWatch::retry(const EventBus& events) {
  Begun begun;
  {
    const auto listening = listening_.lock();
    // This must come before entries are dropped, since hear_nothing() reads from them what to
    // unwatch.
    hear_nothing(*listening);
    {
      const auto state = state_.lock();
      std::erase_if(state->watched, [](const auto& it) {
        std::error_code error;
        return !std::filesystem::exists(it.second.path, error);
      });
      state->failure = {};
    }
    begun = hear_all(*listening, events);
  }
  finish(begun, events);
}

FileWatch::Begun FileWatch::hear_all(Listening& listening, const EventBus& events) {
  const auto watched = state_.lock()->watched;
  if (watched.empty()) return {};
  Begun begun;
  try {
    begun.heard = std::make_shared<FileEvents>(kIgnoredDirectories);
  } catch (const std::system_error& refused) {  // other programs may have used up what there is
    fail(watched.begin()->second.path, refused.code().message(), events);
  }
  for (const auto& [key, it] : watched) {
    try {
      begun.heard->begin_watch(key, it.recursive);
      begun.keys.push_back(key);
    } catch (const std::system_error& refused) {
      fail(it.path, refused.code().message(), events);
    }
  }
  state_.lock()->failure = {};
  // Set only once each path has begun. If one throws before, `events` stays null and the next
  // start() begins with all entries again.
  listening.events = begun.heard;
  const CancelShield shield;  // it goes on when the command has answered
  // `heard` is a reference, valid because hear_nothing() ends this task before it lets go of the
  // FileEvents. `events` is copied, as the caller's may be gone by then.
  listening.telling = spawn([this, &heard = *begun.heard, events] { keep_telling(heard, events); });
  return begun;
}

void FileWatch::hear_nothing(Listening& listening) {
  listening.telling = {};
  if (!listening.events) return;
  for (const auto watched = state_.lock()->watched; const auto& [key, it] : watched) {
    listening.events->unwatch(key);
  }
  listening.events.reset();
}

void FileWatch::finish(const Begun& begun, const EventBus& events) {
  try {
    for (const std::string& key : begun.keys) begun.heard->finish_watch(key);
  } catch (const Cancelled&) {
    // stop() has to wait for `listening_`, and the shield lets it do so in a task that is being
    // cancelled. It takes the keys out again, as nobody will finish them.
    const CancelShield shield;
    stop(begun.keys, events);
    throw;
  }
  tell_status(events);
}

void FileWatch::fail(const std::string& path, const std::string& why, const EventBus& events) {
  state_.lock()->failure = failure_of(path, why);
  tell_status(events);
  throw Failure("Failed to watch path '" + path + "': " + why);
}

void FileWatch::keep_telling(FileEvents& heard, const EventBus& events) {
  Batch batch;
  std::map<std::string, dev_t> gone;  // roots whose disk was pulled out, and what is there instead
  for (Deadline end = kNever;;) {
    // Index 0 brings events, 1 the end of the batch, 2 a look for disks that are back. A wait for
    // kNever doesn't end, which switches the last two off.
    auto won = wait_any(heard, at(end), at(gone.empty() ? kNever : after(kNextLook)));
    if (won.index() == 1) {
      end = kNever;
      events.emit("file-system-changed", batch.take());
      continue;
    }
    const auto watched = state_.lock()->watched;
    std::vector<std::string> roots;
    for (const auto& [key, it] : watched) roots.push_back(key);
    std::vector<FileEvent> told;
    if (won.index() == 0) told = std::get<0>(std::move(won));
    std::erase_if(gone, [&](const auto& root) {
      const auto& [key, instead] = root;
      const auto known = watched.find(key);
      if (known == watched.end()) return true;
      const dev_t disk = disk_of(key);
      // Say the directory under the mount point is on device 8: that was stored when the disk
      // went, and as long as 8 is found, nothing has come. Another number, say 50, means that a
      // disk is mounted, and the watch is set anew. With 0 the path is missing.
      if (disk == 0 || disk == instead) return false;
      try {
        heard.watch(key, known->second.recursive);
      } catch (const std::system_error&) {
        return false;
      }
      // What changed while nobody listened is unknown, so the root itself is told as "other".
      told.push_back({FileEvent::Kind::unknown, key});
      state_.lock()->failure = {};
      tell_status(events);
      return true;
    });
    for (const FileEvent& event : told) {
      batch.add(event, roots);
      if (event.kind != FileEvent::Kind::unheard) continue;
      if (watched.contains(event.path)) gone[event.path] = disk_of(event.path);
      state_.lock()->failure = failure_of(event.path, "the system can't watch it any more");
      tell_status(events);
    }
    // Counted from the first record, not the last: events at 0, 100 and 140 ms go out together at
    // 150 ms, and a steady stream can't put that off.
    if (end == kNever && !batch.empty()) end = after(kTogether);
  }
}

std::size_t FileWatch::recursive_count() const {
  const auto now = state_.lock();
  return static_cast<std::size_t>(std::ranges::count_if(
      now->watched, [](const auto& entry) { return entry.second.recursive; }));
}

std::vector<std::string> FileWatch::watched_paths() const {
  std::vector<std::string> paths;
  for (const auto now = state_.lock(); const auto& [key, watched] : now->watched)
    paths.push_back(to_utf8(watched.path));
  std::ranges::sort(paths);
  return paths;
}

Json FileWatch::status() const {
  const Json failure = state_.lock()->failure;
  return {{"failure", failure},
          {"healthy", failure.is_null()},
          {"watchedPaths", as_list(watched_paths())}};
}

void FileWatch::tell_status(const EventBus& events) const {
  events.emit("file-watch-status-changed", status());
}

void FileWatch::close() {
  const auto listening = listening_.lock();
  hear_nothing(*listening);
  state_.lock()->watched.clear();
}

}  // namespace brask
