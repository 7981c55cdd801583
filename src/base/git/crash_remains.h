// What a power cut, or the end of all programs at once, leaves in a repository in mid-work. Git
// never removes it, and refuses something there from then on, such as every "git fetch".
#pragma once

#include <chrono>
#include <filesystem>

#include "base/async/deadline.h"

namespace brask {

// Gives files their text again that git has written in the working trees of the repository around a
// directory, and that had not come to the disk when the power went. Whoever has called git, nobody
// has touched these since. To be called before anybody works there. Never fails.
void bring_back_texts(const std::filesystem::path& inside);

// Removes such things from the repository around a directory: references of checkpoints without a
// text, working trees that git has never finished, and locks on the stash, on branches that we have
// made and in trees that are set apart. Nothing goes while git is at work there, or before it is as
// old as that: who writes a reference without git needs a moment, too. Never fails.
void remove_crash_remains(const std::filesystem::path& inside,
                          Duration age = std::chrono::seconds(10));

// Removes the files without a text below a directory: git takes an empty object for whole, and
// never writes it anew. Leaves those that git is about to write, and follows no links. Never fails.
void remove_empty_files(const std::filesystem::path& directory);

// On record for as long as it lives: git is making a working tree at that path. Who finds the
// record of one whose maker was stopped takes away what git has made so far.
class TreeInTheMaking {
 public:
  explicit TreeInTheMaking(const std::filesystem::path& top);
  TreeInTheMaking(const TreeInTheMaking&) = delete;
  TreeInTheMaking& operator=(const TreeInTheMaking&) = delete;
  ~TreeInTheMaking();

  // Where the records are, for nobody else. To be called once, while the process has one thread
  // only. There are none before.
  static void keep_records_in(const std::filesystem::path& directory);

 private:
  std::filesystem::path record_;
};

}  // namespace brask
