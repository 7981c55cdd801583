/*
 * Reads the log of HEAD once, on construction, for the branches that the tree was switched from or
 * to, and keeps the commit where each parted from HEAD. Questions about a file then compare its
 * text at the branch's tip with its text at that commit, so edits from before the parting don't
 * count.
 */
#include "changes/review/other_branches.h"

#include <string_view>
#include <utility>
#include <vector>

#include "base/files/read_file.h"
#include "base/git/linked_tree.h"
#include "base/git/log_entry.h"
#include "base/git/run_git.h"
#include "base/log/attempt.h"
#include "base/text/trim.h"
#include "changes/checkpoints/own_repository.h"
#include "changes/review/file_state.h"

namespace brask {

OtherBranches::OtherBranches(std::filesystem::path top, std::uint64_t since_ms)
    : top_(std::move(top)) {
  const auto git = git_directories(top_);
  if (!git) return;
  const std::string log = readable_file(git->own / "logs/HEAD").value_or("");
  for (const std::string_view line : split_lines(log)) {
    const LogEntry entry(line);
    constexpr std::string_view kSwitched = "checkout: moving from ";  // "main to release"
    // The log has whole seconds, so a switch in the same second as since_ms still counts.
    if (entry.seconds() < since_ms / 1000 || !entry.what.starts_with(kSwitched)) continue;
    std::string_view to = entry.what.substr(kSwitched.size());
    const std::string_view from = take_until(' ', to);
    take_until(' ', to);
    for (const std::string& name : {std::string(from), std::string(to)}) {
      if (name == git->branch() || forks_.contains(name)) continue;
      // With the full name of the ref only local branches get through. For the hash of a detached
      // HEAD merge-base fails, and the name is dropped.
      const Output fork = run_git(top_, {"merge-base", "HEAD", "refs/heads/" + name});
      if (fork.status.success()) forks_.emplace(name, trim(fork.text));
    }
  }
}

std::string OtherBranches::with(const std::string& path,
                                std::span<const FileMutation> edits) const {
  std::string found;
  attempt("changes", "Git can't tell what other branches have", [&] {
    for (const auto& [name, fork] : forks_) {
      const Blobs blobs(top_, {"refs/heads/" + name + ":" + path, fork + ":" + path});
      std::vector<bool> have;
      for (const auto& text : blobs.texts()) {
        FileState then{.exists = text.has_value()};
        if (then.exists) then.content = std::string(*text);
        have.push_back(has_any(then, edits) == true);
      }
      // When several branches qualify, the last by name wins, as the map is sorted.
      if (have.at(0) && !have.at(1)) found = name;
    }
  });
  return found;
}

}  // namespace brask
