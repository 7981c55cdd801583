// What has become of each file since the first of the turns began that go: one change after the
// other, each from one text to the next, and each somebody's.
#pragma once

#include <cstddef>
#include <optional>
#include <string>
#include <vector>

#include "changes/review/perhaps_his.h"
#include "changes/rewind/between_moments.h"
#include "changes/rewind/retired_work.h"

namespace brask {

enum class Whose { turns, others, unclear };

// Why a file stays.
inline constexpr const char* kOthersToo =
    "Somebody else may have changed it as well, and nobody can tell these changes apart";
inline constexpr const char* kBrought = "It has come with commits that aren't the agent's";

// A file as it was at one time.
struct FileThen {
  std::string path;
  // As digest_of() has it, or git's id where only checkpoints have seen the file. Empty where there
  // was none, and "?" where nobody knows.
  std::string text;
  std::optional<std::size_t> moment = {};  // one whose checkpoint has it

  bool exists() const { return !text.empty(); }
};

struct PastChange {
  FileThen before, after;
  Whose whose = Whose::others;
  const char* why = nullptr;  // nobody can tell whose it is
  // Whether the turns have changed the file for sure, and somebody else may have as well.
  bool is_of_both = false;
  bool is_brought = false;    // with commits of others; the rest is the turns'
  std::string odd_mode = {};  // git's for a link or a submodule, if it was or is one

  bool is_move() const { return before.path != after.path; }
};

// The changes of a file, in order. There is at least one.
struct FilePast {
  std::vector<PastChange> changes;
  // When it was written while commands of the turns ran, by whomever.
  std::vector<ChangeBeside> beside = {};

  const std::string& path() const { return changes.back().after.path; }  // where it is, or was last
  bool has(Whose whose) const;
};

// Files that the turns have changed, or may have. A change belongs to who has it on record as an
// edit. One that nobody has on record is that of the turns if a tool of theirs was at work when the
// file got its time that may change any without a word, such as a command, and nobody else was.
std::vector<FilePast> pasts_of(const RetiredWork& work, BetweenMoments& moments);

}  // namespace brask
