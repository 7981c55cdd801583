// FileEvents: hears what happens to files, one by one and in order: what has come, changed, gone
// or moved. Who only wants to know where to look again has it simpler with a WatchTree.
//
//   FileEvents events({"node_modules"});
//   events.watch("/home/me/project", true);
//   for (const FileEvent& event : wait_for(events)) show(event);
#pragma once

#include <functional>
#include <memory>
#include <optional>
#include <set>
#include <string>
#include <vector>

#include "base/async/wait.h"

namespace brask {

struct FileEvent {
  enum class Kind {
    created,
    changed,  // its content, rights or times
    removed,
    renamed,  // from `from`, also into another directory
    unknown,  // anything may have happened to it and what is in it
    unheard   // nothing is told from there: the system has no watch left, or the disk has gone
  };
  Kind kind;
  std::string path;
  std::string from = {};

  bool operator==(const FileEvent&) const = default;
};

// For any number of tasks; a source of what has happened since it was last taken from.
//
// Of a directory that comes, all that is in it is told too, and some of that may be told twice.
// One that moves or goes in one piece is told alone. Links aren't followed.
class FileEvents {
 public:
  // Every directory takes one of the system's watches, of which there are few. So those of the
  // given names aren't looked into, unless they are watched themselves.
  explicit FileEvents(std::set<std::string, std::less<>> passed_over = {});
  ~FileEvents();

  // Hears of a file or directory from now on, and of what is in it: in all directories below it,
  // or in itself only. It may go and come again. Events bear the path as it is given here, which
  // is absolute, but may lead through links. The latest word on a path counts. Throws
  // std::system_error when it can't be watched.
  void watch(const std::string& path, bool recursive) {
    begin_watch(path, recursive);
    finish_watch(path);
  }
  // The same in two steps. The second may take seconds, and ends early when the path isn't watched
  // any more; meanwhile everything else goes on.
  void begin_watch(const std::string& path, bool recursive);
  void finish_watch(const std::string& path);
  // What else is watched stays so.
  void unwatch(const std::string& path);

  std::optional<std::vector<FileEvent>> try_take();
  Wake wake() const;

 private:
  struct Impl;
  const std::unique_ptr<Impl> impl_;
};

}  // namespace brask
