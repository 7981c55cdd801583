#include "changes/review/left_in_stash.h"

#include "base/files/read_file.h"
#include "base/git/linked_tree.h"
#include "base/git/log_entry.h"
#include "base/git/parked.h"
#include "base/git/run_git.h"
#include "base/text/fill_in.h"
#include "base/text/trim.h"

namespace brask {

namespace fs = std::filesystem;

std::map<std::string, std::string> changed_stash(const CheckpointSnapshot& then) {
  std::map<std::string, std::string> reasons;
  if (!then.parked) return reasons;  // nobody has looked
  const Parked all = parked_in(then.workspace_path);
  const auto message = [](const std::string& entry) { return entry.substr(entry.find('\t') + 1); };
  for (const std::string& it : without_parked(*then.parked, all)) {
    reasons.emplace("git stash: " + message(it),
                    fill_in("It was taken from there. \"git stash store {}\" parks it again",
                            parked_commit(it)));
  }
  for (std::size_t at = 0; at < all.size(); ++at) {
    if (without_parked({all[at]}, *then.parked).empty()) continue;
    // It may be the user's, or have what is nowhere else, such as ignored files.
    const std::string entry = fill_in("stash@{{}}", all.size() - 1 - at);
    reasons.emplace(fill_in("git {}: {}", entry, message(all[at])),
                    fill_in("It was parked meanwhile, and is still there. \"git stash apply {}\" "
                            "brings what it has",
                            entry));
  }
  return reasons;
}

std::set<fs::path> parked_since(const fs::path& top, std::uint64_t since_ms) {
  std::vector<std::string> commits;
  for (const std::string& it : parked_in(top)) {
    if (LogEntry(it).seconds() >= since_ms / 1000) commits.push_back(parked_commit(it));
  }
  const auto git = git_directories(top);
  for (const char* const note : {"MERGE_AUTOSTASH", "rebase-merge/autostash"}) {
    const auto commit = git ? readable_file(git->own / note) : std::nullopt;
    if (commit) commits.emplace_back(trim(*commit));
  }
  std::set<fs::path> files;
  for (const std::string& it : commits) {
    // What git didn't know has a commit of its own, if it was parked as well.
    for (const Output& told :
         {run_git(top, {"diff-tree", "-r", "-z", "--name-only", it + "^1", it}),
          run_git(top, {"ls-tree", "-r", "-z", "--name-only", "--full-tree", it + "^3"})}) {
      for (const std::string_view name : split_records(told.text)) files.insert(top / name);
    }
  }
  return files;
}

}  // namespace brask
