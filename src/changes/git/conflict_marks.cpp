#include "changes/git/conflict_marks.h"

#include "base/text/joined.h"

namespace brask {

namespace {

using Texts = std::vector<std::string>;

// Throws Failure when git has put marks into some of these files that are still there. A text may
// be about such marks: those that one of the sides has had don't count.
void refuse_marked(const PanelGit& git, Texts files, const std::vector<Texts>& sides) {
  for (const Texts& side : sides) {
    if (files.empty()) return;
    Texts look = plain_diff({"--name-only", "-z", "--diff-filter=AM", "-G^[<>]{7}( |$)"});
    look.insert(look.end(), side.begin(), side.end());
    files = git.names(std::move(look), files);
  }
  if (files.empty()) return;
  throw Failure("These files still have the marks of a conflict. Choose what is to stay there: " +
                joined(files, ", "));
}

}  // namespace

Texts in_conflict(const PanelGit& git, const Texts& paths) {
  return git.names({"diff", "--name-only", "--diff-filter=U", "-z"}, paths);
}

void refuse_marks(const PanelGit& git, const Texts& paths) {
  refuse_marked(git, in_conflict(git, paths), {{"--ours"}, {"--theirs"}});
}

// Git notes in its index which files were in conflict; others may well be about such marks.
void refuse_staged_marks(const PanelGit& git, bool all) {
  const auto tree = git.tree_around();
  if (!tree || tree->under_way().empty()) return;
  Texts settled = git.names({"ls-files", "--resolve-undo", "--full-name", "-z", ":/"});
  for (std::string& entry : settled) entry.erase(0, entry.find('\t') + 1);  // "100644 ID 1\ta"
  const Texts where = all ? Texts() : Texts{"--cached"};
  std::vector<Texts> sides = {where};
  sides[0].emplace_back("HEAD");
  for (const auto& [command, commit] : tree->under_way()) {
    if (commit.empty()) continue;
    sides.push_back(where);
    sides.back().push_back(commit);
  }
  refuse_marked(git, settled, sides);
}

}  // namespace brask
