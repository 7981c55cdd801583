#include "changes/rewind/parked_files.h"

#include <algorithm>
#include <string_view>

#include "base/git/parked.h"
#include "base/git/raw_change.h"
#include "base/git/run_git.h"
#include "base/text/lines.h"
#include "base/text/numbers.h"

namespace brask {

namespace {

using Question = std::vector<std::string>;

void add_files(const RetiredWork& work, const Question& trees, ParkedFiles& entry) {
  Question question = {
      "diff-tree",     "-r", "-z", "--raw", "--no-abbrev", "--no-renames", "--no-ext-diff",
      "--no-commit-id"};
  question.insert(question.end(), trees.begin(), trees.end());
  const std::string text = git_bytes(work.workspace, std::move(question));
  const auto id_of = [](std::string_view mode, std::string_view id) {
    return std::string(mode == RawChange::kNone ? "" : id);
  };
  for (const RawChange& it : raw_changes(text)) {
    entry.files.emplace(it.path, ParkedFile{id_of(it.old_mode, it.old_id), id_of(it.mode, it.id)});
  }
}

}  // namespace

std::vector<ParkedFiles> parked_by_others(const RetiredWork& work) {
  std::vector<ParkedFiles> all;
  if (without_parked(parked_in(work.workspace), work.parked).empty()) return all;
  const std::string entries = git_bytes(work.workspace, {"stash", "list", "--format=%ct %H %P"});
  for (std::string_view entry : split_lines(entries)) {
    const auto time = parse_number<std::uint64_t>(take_until(' ', entry)).value_or(0);
    const std::string id(take_until(' ', entry));
    const bool is_own = std::ranges::any_of(
        work.parked, [&](const std::string& it) { return it.find(id) != it.npos; });
    if (is_own || time < work.moments.front().captured_at_ms / 1000) continue;
    ParkedFiles& it = all.emplace_back(time);
    add_files(work, {id + "^1", id}, it);
    // The last of three parents has what git didn't know.
    if (std::ranges::count(entry, ' ') == 2) add_files(work, {"--root", id + "^3"}, it);
  }
  return all;
}

}  // namespace brask
