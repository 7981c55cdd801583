#include "changes/git/conflict_marks.h"

#include <algorithm>

#include "base/text/joined.h"
#include "base/text/lines.h"

namespace brask {

namespace {

using Texts = std::vector<std::string>;

// Whether git has put marks into a file that was in conflict. A text may be about such marks: then
// one of the sides had them already.
bool has_new_marks(const PanelGit& git, const std::string& file, bool staged) {
  const auto marks = [&](const Texts& where, Texts paths) {
    Texts look = {"grep", "-ahE", "-e", "^[<>]{7}( |$)"};
    look.insert(look.end(), where.begin(), where.end());
    return git.run(std::move(look), {.paths = std::move(paths)}).text;
  };
  Texts sides;
  for (const std::string& entry :
       git.names({"ls-files", "-u", "--resolve-undo", "-z"}, {file})) {  // "100644 ID 2\ta"
    sides.push_back(entry.substr(7, entry.find(' ', 7) - 7));
  }
  const std::string before = sides.empty() ? "" : marks(sides, {});
  const std::string now = marks(staged ? Texts{"--cached"} : Texts(), {file});
  const auto known = split_lines(before);
  return !std::ranges::all_of(split_lines(now), [&](const std::string_view mark) {
    return std::ranges::count(known, mark) > 0;
  });
}

void refuse_marked(const PanelGit& git, Texts files, bool staged = false) {
  std::erase_if(files, [&](const auto& it) { return !has_new_marks(git, it, staged); });
  if (files.empty()) return;
  throw Failure("These files still have the marks of a conflict. Choose what is to stay there: " +
                joined(files, ", "));
}

}  // namespace

Texts in_conflict(const PanelGit& git, const Texts& paths) {
  return git.names({"diff", "--name-only", "--diff-filter=U", "-z"}, paths);
}

void refuse_marks(const PanelGit& git, const Texts& paths) {
  const Texts files = in_conflict(git, paths);
  if (!files.empty()) refuse_marked(git, git.names({"grep", "-lz", "-E", "^<{7}( |$)"}, files));
}

// Git notes in its index which files were in conflict; others may well be about such marks.
void refuse_staged_marks(const PanelGit& git, bool all) {
  const auto tree = git.tree_around();
  if (!tree || tree->under_way().empty()) return;
  Texts settled = git.names({"ls-files", "--resolve-undo", "--full-name", "-z", ":/"});
  for (std::string& entry : settled) entry.erase(0, entry.find('\t') + 1);  // "100644 ID 1\ta"
  settled.erase(std::ranges::unique(settled).begin(), settled.end());
  Texts look = {"grep", "-lz", "-E"};
  if (!all) look.emplace_back("--cached");
  look.emplace_back("^<{7} HEAD\r?$");
  if (!settled.empty()) refuse_marked(git, git.names(std::move(look), settled), !all);
}

}  // namespace brask
