// What a power cut, or the end of all programs at once, leaves in a repository in mid-work. Git
// never removes it, and refuses something there from then on, such as every "git fetch".
#pragma once

#include <chrono>
#include <filesystem>
#include <string>
#include <vector>

#include "base/async/deadline.h"

namespace brask {

// Gives files their text again that git has written in the working trees of the repository around a
// directory, and that had not come to the disk when the power went. Whoever has called git, nobody
// has touched these since. To be called before anybody works there. Never fails.
void bring_back_texts(const std::filesystem::path& inside);

// Removes such things from the repository around a directory: references of checkpoints without a
// text, working trees that git has never finished, and locks on branches, on the stash, and in the
// first tree and those that are set apart. Nothing goes while git is at work there, or before it is
// as old as that: who writes a reference without git needs a moment, too. Never fails.
void remove_crash_remains(const std::filesystem::path& inside,
                          Duration age = std::chrono::seconds(10));

// Removes the files without a text below a directory: git takes an empty object for whole, and
// never writes it anew. Leaves those that git is about to write, and follows no links. Never fails.
void remove_empty_files(const std::filesystem::path& directory);

// A working tree whose files git is about to write, on record until somebody removes that. Who
// finds the record of one that was stopped takes back what git has done so far.
struct UnfinishedTree {
  std::filesystem::path top;
  std::vector<std::string> facts = {};  // on a merge; none where git makes the whole tree
  std::filesystem::path record = {};    // nothing where nobody keeps them
};
UnfinishedTree note_unfinished(const std::filesystem::path& top,
                               std::vector<std::string> facts = {});
void forget_unfinished(const UnfinishedTree& noted);
std::vector<UnfinishedTree> unfinished_trees();

// A whole one that git is making as long as this lives.
class TreeInTheMaking {
 public:
  explicit TreeInTheMaking(const std::filesystem::path& top) : noted_(note_unfinished(top)) {}
  TreeInTheMaking(const TreeInTheMaking&) = delete;
  TreeInTheMaking& operator=(const TreeInTheMaking&) = delete;
  ~TreeInTheMaking() { forget_unfinished(noted_); }

 private:
  const UnfinishedTree noted_;
};

// Where the records are, for nobody else. To be called once, while the process has one thread only.
void note_unfinished_in(const std::filesystem::path& directory);

}  // namespace brask
