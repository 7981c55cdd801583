// What has become of each file since the first of the turns began that go: one step after the
// other, each from one text to the next, and each somebody's.
#pragma once

#include <cstddef>
#include <map>
#include <optional>
#include <string>
#include <vector>

#include "changes/review/perhaps_his.h"
#include "changes/rewind/retired_work.h"

namespace brask {

// A file as it was at one time.
struct FileThen {
  std::string path;
  // As digest_of() has it, or git's id where nobody has the file on record. Empty where there was
  // none.
  std::string text;
  std::optional<std::size_t> moment = {};  // one whose checkpoint has it
  std::uint64_t written_at_ms = 0;         // if anybody knows
  std::string commit = {};                 // one that has it
  std::string id = {};                     // git's of the text, where anybody knows

  bool exists() const { return !text.empty(); }
  bool is_same(const FileThen& other) const {
    return path == other.path && (text == other.text || (!id.empty() && id == other.id));
  }
};

struct FileStep {
  FileThen before, after;
  Whose whose = Whose::others;
  std::string odd_mode = {};  // git's for a link or a submodule, if it was or is one
  const char* why = "";       // nobody knows whose it is, if that's unclear

  bool is_move() const { return before.path != after.path; }
  // Whether it's taken back. What is gone comes back in any case: nobody loses anything by it.
  bool is_reverted() const {
    return whose == Whose::turns || (whose == Whose::unclear && !after.exists());
  }
};

// The steps of a file, in order. There is at least one.
struct FilePast {
  std::vector<FileStep> steps = {};
  // When it was written while commands of the turns ran.
  std::vector<ChangeBeside> perhaps_his = {};
  // Others have changed it as well, and whoever merged that has left nothing of it, or has settled
  // a conflict there. So nobody can tell what it would be without the turns.
  bool is_settled = false;

  const std::string& path() const { return steps.back().after.path; }  // where it is, or was last
  bool has(Whose whose) const;
};

// Files that the turns have changed, or may have. An edit on record belongs to who has made it. All
// else that has changed from one checkpoint to the next belongs to the turns if a tool of theirs
// ran meanwhile that may change any file, such as a command, and to others if none did. Where
// others ran such a tool at the same time nobody knows. What a pull, merge or rebase has brought
// belongs to others, whoever called it.
//
// `programs` gets the files that the turns have made a program, or none any more, and whether each
// was one before: it may have the same text, and so no past.
using Programs = std::map<std::string, bool>;
std::vector<FilePast> pasts_of(const RetiredWork& work, Programs* programs = nullptr);

}  // namespace brask
