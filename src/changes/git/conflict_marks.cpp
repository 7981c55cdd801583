#include "changes/git/conflict_marks.h"

#include "base/text/joined.h"

namespace brask {

namespace {

using Texts = std::vector<std::string>;

// Throws Failure when git has put marks into some of these files that are still there. A text may
// be about such marks: those that it has in the last commit don't count.
void refuse_marked(const PanelGit& git, const Texts& files, bool staged) {
  if (files.empty()) return;
  Texts look = plain_diff({"--name-only", "-z", "-G^[<>]{7}( |$)", "HEAD"});
  if (staged) look.emplace_back("--cached");
  const Texts marked = git.names(std::move(look), files);
  if (marked.empty()) return;
  throw Failure("These files still have the marks of a conflict. Choose what is to stay there: " +
                joined(marked, ", "));
}

}  // namespace

Texts in_conflict(const PanelGit& git, const Texts& paths) {
  return git.names({"diff", "--name-only", "--diff-filter=U", "-z"}, paths);
}

void refuse_marks(const PanelGit& git, const Texts& paths) {
  refuse_marked(git, in_conflict(git, paths), false);
}

// Git notes in its index which files were in conflict; others may well be about such marks.
void refuse_staged_marks(const PanelGit& git, bool all) {
  const auto tree = git.tree_around();
  if (!tree || tree->under_way().empty()) return;
  Texts settled = git.names({"ls-files", "--resolve-undo", "--full-name", "-z", ":/"});
  for (std::string& entry : settled) entry.erase(0, entry.find('\t') + 1);  // "100644 ID 1\ta"
  refuse_marked(git, settled, !all);
}

}  // namespace brask
