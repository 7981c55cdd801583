// raw_changes: reading what git prints with "--raw -z --no-abbrev", and "--no-renames" or "-M".
#pragma once

#include <string_view>
#include <utility>
#include <vector>

#include "base/text/lines.h"

namespace brask {

// All of it lives as long as the output.
struct RawChange {
  static constexpr std::string_view kNone = "000000";  // the mode where there is no file

  std::string_view old_mode, mode;
  std::string_view old_id, id;
  std::string_view how;  // "U" for a conflict, "R100" for a file that has another name
  std::string_view path;
  std::string_view moved_from = {};

  // Git's ids of the texts; empty where there is no file.
  std::string_view before() const { return old_mode == kNone ? std::string_view() : old_id; }
  std::string_view after() const { return mode == kNone ? std::string_view() : id; }
};

inline std::vector<RawChange> raw_changes(std::string_view output) {
  std::vector<RawChange> changes;
  while (!output.empty()) {
    // ":100644 100755 {id} {id} M", and behind it the path.
    std::string_view facts = take_until('\0', output);
    if (facts.starts_with(':')) facts.remove_prefix(1);
    RawChange& it = changes.emplace_back();
    for (std::string_view* fact : {&it.old_mode, &it.mode, &it.old_id, &it.id}) {
      *fact = take_until(' ', facts);
    }
    it.how = facts;
    it.path = take_until('\0', output);
    // Where several new files have the text of one that is gone, git calls all but one copies.
    if (it.how.starts_with('R') || it.how.starts_with('C')) {
      it.moved_from = std::exchange(it.path, take_until('\0', output));
    }
  }
  return changes;
}

}  // namespace brask
