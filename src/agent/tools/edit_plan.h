// Replacing texts in a file: where each belongs, and whether there is any doubt.
#pragma once

#include <cstddef>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "base/failure.h"
#include "base/json/record.h"

namespace brask {

struct EditHunk {
  std::string old_string;
  std::string new_string;
  bool replace_all = false;

  static void fields(auto& f, auto& it) {
    f("old_string", it.old_string, required);
    f("new_string", it.new_string, required);
    f("replace_all", it.replace_all);
  }
};

// A place in the original text that a hunk replaces, or might have meant.
struct EditSpan {
  std::size_t start = 0;
  std::size_t end = 0;
  std::size_t hunk = 0;  // its number, from 1
};

inline constexpr std::size_t kMostCandidates = 8;

// Why nothing was replaced, and the places that matter to it.
struct EditConflict : Failure {
  EditConflict(std::string_view reason, const std::string& message, std::optional<std::size_t> hunk,
               std::vector<EditSpan> candidates)
      : Failure(message), reason(reason), hunk(hunk), candidates(std::move(candidates)) {}

  std::string_view reason;  // "not_found", "ambiguous", "overlap" or "stale"
  std::optional<std::size_t> hunk;
  std::vector<EditSpan> candidates;
};

struct EditPlan {
  std::string text;             // with all replacements
  std::vector<EditSpan> spans;  // in the order of the text
};

// All hunks are looked for in the original text, with its kind of line ends. Their old
// strings must not be empty. Throws EditConflict.
EditPlan plan_edits(std::string_view original, std::vector<EditHunk> hunks);

}  // namespace brask
