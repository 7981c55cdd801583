// FileWatch: tells the application what happens to the files that it shows.
#pragma once

#include <map>
#include <memory>
#include <string>
#include <vector>

#include "base/async/fair_guarded.h"
#include "base/async/guarded.h"
#include "base/async/task.h"
#include "base/files/file_events.h"
#include "base/rpc/event_bus.h"

namespace brask {

// "file-system-changed" brings what has happened, all of some 150 ms at a time, and without what
// builds, package managers and editors do for themselves. "file-watch-status-changed" says what is
// watched, and whether that works.
//
// For any number of tasks.
class FileWatch {
 public:
  // Paths are absolute. One that was watched with all below it stays so. For a large directory this
  // takes seconds, in which everything else goes on; it ends when the path is stopped. Throws
  // Failure.
  void start(const std::string& path, bool recursive, const EventBus& events);
  // Forgets what is watched under any of these names.
  void stop(const std::vector<std::string>& paths, const EventBus& events);
  // Begins anew with all that still exists, after a failure. Throws Failure.
  void retry(const EventBus& events);

  std::vector<std::string> watched_paths() const;
  // How many of them are watched with all below them.
  std::size_t recursive_count() const;
  Json status() const;

  // Stops everything, and says nothing of it.
  void close();

 private:
  struct Entry {
    std::string path;
    bool recursive = false;
  };
  struct State {
    std::map<std::string, Entry> watched;  // by path without slashes at its end
    Json failure;                          // null while all is well
  };

  struct Listening {
    std::shared_ptr<FileEvents> events;  // null while nothing is watched
    Task<> telling;                      // tells the application of them
  };

  // What is watched anew, and still has to be finished.
  struct Begun {
    std::shared_ptr<FileEvents> heard;
    std::vector<std::string> keys;
  };
  // Begins to watch all that is to be watched. Only while nothing is heard.
  Begun hear_all(Listening& listening, const EventBus& events);
  // Also ends what others still finish().
  void hear_nothing(Listening& listening);
  // May take long, so nobody holds `listening_` meanwhile.
  void finish(const Begun& begun, const EventBus& events);
  [[noreturn]] void fail(const std::string& path, const std::string& why, const EventBus& events);
  void tell_status(const EventBus& events) const;
  void keep_telling(FileEvents& heard, const EventBus& events);

  Guarded<State> state_;
  FairGuarded<Listening> listening_;
};

}  // namespace brask
