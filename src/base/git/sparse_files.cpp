/*
 * Lets git itself work out what the sparse rules exclude: it reads the commit into a temporary
 * index over a scratch working tree, and the entries marked there are the answer. To restore lost
 * marks, that set is compared with the files git takes for deleted, and only then is the
 * repository's own index written.
 */
#include "base/git/sparse_files.h"

#include "base/files/temporary_directory.h"
#include "base/git/linked_tree.h"
#include "base/git/run_git.h"
#include "base/text/trim.h"

namespace brask {

std::set<std::string, std::less<>> sparse_files(const std::filesystem::path& top,
                                                const std::string& commit) {
  std::set<std::string, std::less<>> names;
  // Without rules git leaves out nothing, whatever its settings say.
  const auto directories = git_directories(top);
  if (!directories || !std::filesystem::exists(directories->own / "info/sparse-checkout")) {
    return names;
  }
  // The default keeps an unset value from being a failed command, which would throw, and the type
  // turns spellings such as "yes" or "1" into "true".
  const std::string sparse =
      git_bytes(top, {"config", "--type=bool", "--default=false", "core.sparseCheckout"});
  if (trim(sparse) != "true") return names;
  // In an empty working tree git does no more than mark these files in the index.
  const TemporaryDirectory scratch;
  const std::filesystem::path nothing = scratch / "nothing";
  std::filesystem::create_directory(nothing);
  const auto git = [&](std::vector<std::string> arguments) {
    arguments.insert(arguments.begin(),
                     {"--git-dir=" + directories->own.string(), "--work-tree=" + nothing.string()});
    return git_bytes(nothing, std::move(arguments),
                     {.changes = true, .index_file = scratch / "index"});
  };
  // Git applies the sparse rules in read-tree only together with "-u"; without it no entry would
  // be marked.
  git({"read-tree", "-m", "-u", commit});
  const std::string files = git({"ls-files", "-t", "-z"});
  for (const std::string_view file : split_records(files)) {
    // A record "S docs/a" gives "docs/a"; files that belong in the tree have another letter, such
    // as "H". The names are copied, as the records end with the output.
    if (file.starts_with("S ")) names.emplace(file.substr(2));
  }
  return names;
}

void leave_out_again(const std::filesystem::path& top, const std::string& commit,
                     const std::function<bool(std::string_view path)>& is_meant) {
  const auto left_out = sparse_files(top, commit);
  if (left_out.empty()) return;
  std::string marked;
  // Files that still have their mark aren't listed here, so only those that lost it come up.
  const std::string deleted = git_bytes(top, {"ls-files", "-z", "--deleted"});
  for (const std::string_view path : split_records(deleted)) {
    if (is_meant(path) && left_out.contains(path)) marked.append(path) += '\0';
  }
  if (marked.empty()) return;
  // "--stdin" has to come last: the options before it decide how the names are read and what is
  // done to them.
  git_bytes(top, {"update-index", "-z", "--skip-worktree", "--stdin"},
            {.changes = true, .input = std::move(marked)});
}

}  // namespace brask
