/*
 * Searches the stash and other branches for edits of a working tree's files. Each place becomes a
 * range for "git diff", and a file belongs to the first place whose diff brings one of its edits
 * in. Files that are found leave `edits`, so later places have less to look for. parked_since()
 * goes through the same parked ranges, but takes just the names of the files.
 */
#include "changes/review/kept_elsewhere.h"

#include <algorithm>
#include <optional>
#include <string_view>
#include <utility>
#include <vector>

#include "base/files/read_file.h"
#include "base/git/linked_tree.h"
#include "base/git/log_entry.h"
#include "base/git/parked.h"
#include "base/git/raw_change.h"
#include "base/git/run_git.h"
#include "base/log/attempt.h"
#include "base/text/trim.h"
#include "changes/checkpoints/on_disk.h"
#include "changes/checkpoints/own_repository.h"
#include "changes/checkpoints/staged_files.h"
#include "changes/undo/file_state.h"

namespace brask {

namespace fs = std::filesystem;

namespace {

// From which state to which, as "git diff" takes them.
using Range = std::vector<std::string>;

// Log times are whole seconds, so the limit is rounded down: with 5999 ms, whatever was parked in
// second 5 still counts.
std::vector<Range> parked_ranges(const fs::path& top, std::uint64_t since_ms) {
  std::vector<std::string> commits;
  for (const std::string& it : parked_in(top)) {
    if (LogEntry(it).seconds() >= since_ms / 1000) commits.push_back(parked_commit(it));
  }
  const auto git = git_directories(top);
  // Git notes the commit that it parks for a merge or rebase in these files rather than in the
  // stash. They are taken whatever their age, as no time is compared here.
  for (const char* const note : {"MERGE_AUTOSTASH", "rebase-merge/autostash"}) {
    const auto commit = git ? readable_file(git->own / note) : std::nullopt;
    if (commit) commits.emplace_back(trim(*commit));
  }
  std::vector<Range> ranges;
  const std::string nothing = commits.empty() ? "" : empty_tree(top);
  for (const std::string& it : commits) {
    // The first parent of a parked commit is the commit it was made on, so this range has the
    // changes to tracked files. The third parent exists just when untracked files were parked too.
    // Without it git fails on the second range, and changes_in() makes that an empty text.
    ranges.push_back({it + "^1", it});
    // What git didn't know has a commit of its own, if it was parked as well.
    ranges.push_back({nothing, it + "^3"});
  }
  return ranges;
}

std::set<std::string> branches_since(const fs::path& top, std::uint64_t since_ms) {
  std::set<std::string> names;
  const auto git = git_directories(top);
  if (!git) return names;
  const std::string log = readable_file(git->own / "logs/HEAD").value_or("");
  for (const std::string_view line : split_lines(log)) {
    const LogEntry entry(line);
    constexpr std::string_view kSwitched = "checkout: moving from ";  // "main to release"
    if (entry.seconds() < since_ms / 1000 || !entry.what.starts_with(kSwitched)) continue;
    // From "main to release" the first step takes "main", the next one drops "to", and "release"
    // is left.
    std::string_view to = entry.what.substr(kSwitched.size());
    names.emplace(take_until(' ', to));
    take_until(' ', to);
    names.emplace(to);
  }
  names.erase(git->branch().value_or(""));
  return names;
}

// Whoever has deleted a file that the current commit has gets it back, wherever else it is.
void leave_out_deleted(const fs::path& top, EditsOfFiles& edits) {
  // Saves the call of git in the usual case, where nothing is missing.
  if (std::ranges::all_of(edits, [&](const auto& it) { return is_there(top / it.first); })) return;
  const Output told = run_git(
      top, plain_diff({"--name-only", "-z", "--no-renames", "--diff-filter=D", "HEAD", "--"}));
  for (const std::string_view name : split_records(told.text)) {
    const auto its = edits.find(name);
    if (its != edits.end()) edits.erase(its);
  }
}

// What git says of that; nothing where there is no such state.
std::string changes_in(const fs::path& top, Range range) {
  // Full IDs are needed to read the contents afterwards. The "--" at the end keeps git from taking
  // a range for a path.
  range.insert(range.begin(), {"--raw", "-z", "--no-abbrev", "--find-renames"});
  range.push_back("--");
  const Output told = run_git(top, plain_diff(std::move(range)));
  return told.status.success() ? told.text : "";
}

}  // namespace

std::map<std::string, std::string> kept_elsewhere(const fs::path& top, std::uint64_t since_ms,
                                                  EditsOfFiles edits) {
  std::map<std::string, std::string> found;
  attempt("changes", "Git can't tell what is parked or on other branches", [&] {
    leave_out_deleted(top, edits);
    std::vector<std::pair<Range, std::string>> places;
    for (const std::string& name : branches_since(top, since_ms)) {
      // Three dots compare with the point where the two parted, so what the current branch alone
      // has done doesn't show. A checkout of a bare commit leaves its ID among the names. As there
      // is no such branch, git fails and nothing is found.
      places.emplace_back(Range{"HEAD...refs/heads/" + name}, name);
    }
    // These come after the branches, so an edit that is in both places is reported with the
    // branch's name.
    for (Range& it : parked_ranges(top, since_ms)) places.emplace_back(std::move(it), "");
    for (const auto& [range, branch] : places) {
      // Leaves the lambda alone; what was found so far is still returned.
      if (edits.empty()) return;
      const std::string told = changes_in(top, range);
      std::vector<std::string_view> paths;
      std::vector<std::string> ids;  // two for each path
      const auto add = [&](std::string_view path, std::string_view before, std::string_view after) {
        if (!edits.contains(path)) return;
        paths.push_back(path);
        ids.insert(ids.end(), {std::string(before), std::string(after)});
      };
      for (const RawChange& it : raw_changes(told)) {
        const bool is_moved = !it.moved_from.empty();
        const std::string none(it.id.size(), '0');
        // A rename makes two entries. When a file goes from a to b and its ID from 1 to 2, b gets
        // zeros and 2, as it wasn't there before, and a gets 1 and 2, so that its edits are found
        // under the old path too.
        add(it.path, is_moved ? none : it.old_id, it.id);
        if (is_moved) add(it.moved_from, it.old_id, it.id);
      }
      const Blobs blobs(top, ids);  // at once: there may be hundreds
      for (std::size_t at = 0; at < paths.size(); ++at) {
        const auto its = edits.find(paths[at]);
        // A path may come up twice in one diff, and the first hit has removed it.
        if (its == edits.end()) continue;
        const auto has_edit = [&](const std::optional<std::string_view>& text) {
          return has_any({.exists = text.has_value(), .content = std::optional<std::string>(text)},
                         its->second) == true;
        };
        // The text at index 2 * at is from before and the next one from after: for path 3 these
        // are 6 and 7. The place must have brought the edit in, so one that was there before
        // doesn't count.
        if (has_edit(blobs.texts()[2 * at]) || !has_edit(blobs.texts()[2 * at + 1])) continue;
        found.emplace(its->first, branch);
        edits.erase(its);
      }
    }
  });
  return found;
}

std::set<fs::path> parked_since(const fs::path& top, std::uint64_t since_ms) {
  std::set<fs::path> files;
  for (const Range& range : parked_ranges(top, since_ms)) {
    const std::string told = changes_in(top, range);
    for (const RawChange& it : raw_changes(told)) {
      // Both names of a renamed file count as touched.
      files.insert(top / it.path);
      if (!it.moved_from.empty()) files.insert(top / it.moved_from);
    }
  }
  return files;
}

}  // namespace brask
