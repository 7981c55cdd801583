/*
 * Carries what isn't committed from one working tree to another that shows the given commit.
 * Staged changes go first, then unstaged ones, both as patches; new files and the ignored ones
 * that .worktreeinclude names are copied afterwards. A failure leaves what has already arrived
 * where it is, so undoing that is up to the caller.
 */
#include "changes/worktrees/local_changes.h"

#include <filesystem>
#include <vector>

#include "base/async/cancel.h"
#include "base/failure.h"
#include "base/files/copy_file.h"
#include "base/files/is_within.h"
#include "base/files/read_file.h"
#include "base/git/run_git.h"
#include "base/text/lines.h"
#include "base/text/trim.h"
#include "base/text/utf8.h"

namespace brask {

namespace {

namespace fs = std::filesystem;

// A patch that git can apply, whatever the user has set for those that he reads.
std::string patch(const std::string& directory, std::vector<std::string> of) {
  // The fixed options go in front, and the closing "--" keeps git from taking the commit for a
  // path.
  of.insert(of.begin(),
            {"--binary", "--unified=3", "--submodule=short", "--ignore-submodules=dirty"});
  of.emplace_back("--");
  return git_bytes(directory, plain_diff(std::move(of)));
}

void apply(const std::string& directory, std::string patch, std::vector<std::string> how = {}) {
  // Git apply reports an error for empty input, and having no changes is an ordinary case.
  if (patch.empty()) return;
  how.insert(how.begin(), {"apply", "--binary", "--whitespace=nowarn"});
  how.emplace_back("-");
  git_bytes(directory, std::move(how),
            {.changes = true, .fills_tree = true, .input = std::move(patch)});
}

void copy_files(const fs::path& from, const fs::path& to, const std::string& listed) {
  for (const std::string_view name : split_records(listed)) {
    throw_if_cancelled();
    const fs::path source = from / name, target = to / name;
    // The status is that of the entry itself, so even a link to a regular file is refused.
    if (!fs::is_regular_file(fs::symlink_status(source))) {
      throw Failure("Worktree copy only accepts regular files: " + to_utf8(name));
    }
    // Links in the parent path are resolved before any folder is made, because one of them could
    // lead out of the tree.
    if (!is_within(fs::weakly_canonical(target.parent_path()), to)) {
      throw Failure("Worktree copy path escapes the repository: " + to_utf8(name));
    }
    fs::create_directories(target.parent_path());
    copy_file_like(source, target);  // never over another one
  }
}

std::string ignored_but_wanted(const std::string& directory) {
  const fs::path file = fs::path(directory) / ".worktreeinclude";
  const auto status = fs::symlink_status(file);
  if (!fs::exists(status)) return "";
  if (!fs::is_regular_file(status)) throw Failure(".worktreeinclude must be a regular file");
  std::vector<std::string> arguments = {"ls-files",           "--others", "--ignored",
                                        "--exclude-standard", "-z",       "--"};
  // Without a pattern git would list every ignored file, caches included, so a file of mere
  // comments has to end in an empty answer. The patterns are pathspecs: "settings.local" means the
  // one at the top, not those in folders below.
  const std::size_t without_patterns = arguments.size();
  const std::string text = read_file(file).value_or("");
  for (const std::string_view line : split_lines(text)) {
    const std::string_view pattern = trim(line);
    if (!pattern.empty() && !pattern.starts_with('#')) arguments.emplace_back(pattern);
  }
  return arguments.size() == without_patterns ? "" : git_bytes(directory, std::move(arguments));
}

}  // namespace

void copy_local_changes(const std::string& from, const std::string& to, const std::string& commit) {
  // A file in conflict has several versions in the index, which the two patches below can't carry
  // over.
  if (!git_bytes(from, {"ls-files", "--unmerged"}).empty()) {
    throw Failure("Some files have merge conflicts; resolve them first, and try again");
  }
  try {
    // From commit to index, applied to index and files alike. If a file has "1" committed,
    // "staged" in the index and a further line on disk, both sides now say "staged"; the next
    // patch starts from there and adds the line on disk only.
    apply(to, patch(from, {"--cached", commit}), {"--index"});
    apply(to, patch(from, {}));
    // This has to follow the patches: a file taken out of the index but kept on disk is deleted by
    // the first patch and comes back here as a new one. Copied earlier, it would be in the way.
    copy_files(from, to, git_bytes(from, {"ls-files", "--others", "--exclude-standard", "-z"}));
    copy_files(from, to, ignored_but_wanted(from));
  } catch (const fs::filesystem_error& error) {
    throw Failure(std::string("Failed to copy local changes: ") + error.what());
  }
}

}  // namespace brask
