/*
 * Finds the commit at HEAD by reading git's own files, and asks git itself only when these give no
 * id. HEAD holds either an id or the name of a reference; a reference is looked up as a file of
 * its own first and in packed-refs after that. Whatever can't be read counts as empty text, which
 * is no id, so each failed step simply leads on to the next.
 */
#include "search/workspace/git_head.h"

#include <string_view>

#include "base/files/link_target.h"
#include "base/files/read_file.h"
#include "base/git/linked_tree.h"
#include "base/text/lines.h"
#include "base/text/trim.h"
#include "base/text/utf8.h"
#include "search/workspace/git_look.h"

namespace brask::search {

namespace {

namespace fs = std::filesystem;

// Empty when it can't be read.
std::string read_trimmed(const fs::path& file) {
  return std::string(trim(readable_file(file).value_or("")));
}

// In either of git's two forms.
bool is_commit_id(std::string_view text) {
  return (text.size() == 40 || text.size() == 64) &&
         text.find_first_not_of("0123456789abcdefABCDEF") == text.npos;
}

// A line such as "^<id>", which follows a tag, fails the test for an id because of its first
// character.
std::optional<std::string> find_packed(const fs::path& directory, std::string_view reference) {
  const std::string packed = read_trimmed(directory / "packed-refs");
  // "<id> refs/heads/main". Other lines are comments, and what tags point to.
  for (const auto line : split_lines(packed)) {
    const std::string_view id = line.substr(0, line.find(' '));
    if (is_commit_id(id) && trim(line.substr(id.size())) == reference) return std::string(id);
  }
  return std::nullopt;
}

std::optional<std::string> read_head(const fs::path& root) {
  const auto git = git_directories(root);
  // A folder further down in a working tree is left to git.
  if (!git || git->top != root) return std::nullopt;
  const std::string head = read_trimmed(git->own / "HEAD");
  if (is_commit_id(head)) return head;
  if (!head.starts_with("ref:")) return std::nullopt;
  const std::string reference(trim(std::string_view(head).substr(4)));

  // Linked working trees share their branches.
  for (const auto& directory : {git->own, git->shared}) {
    // Comes before packed-refs, which may still have an older id for a reference that has moved
    // since. A file that names another reference is no id, and ends up with git.
    if (std::string id = read_trimmed(directory / reference); is_commit_id(id)) return id;
  }
  return find_packed(git->shared, reference);
}

}  // namespace

std::optional<std::string> resolve_git_head(const fs::path& root) {
  if (auto id = read_head(root)) return id;
  const Output output = git_look(root, {"rev-parse", "--verify", "HEAD"});
  const std::string id(trim(output.text));
  // On a branch without a commit git fails here, and there is no id.
  if (!output.status.success() || id.empty()) return std::nullopt;
  return id;
}

std::string canonical_repo_root(const fs::path& root) {
  return to_utf8(link_target(root).string());
}

}  // namespace brask::search
