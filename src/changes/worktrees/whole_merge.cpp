#include "changes/worktrees/whole_merge.h"

#include <atomic>
#include <set>

#include "base/async/parallel.h"
#include "base/files/own_place.h"
#include "base/files/read_file.h"
#include "base/files/replace_file.h"
#include "base/files/wait_for_disks.h"
#include "base/git/raw_change.h"
#include "base/git/sparse_files.h"
#include "base/git/tree_lock.h"
#include "base/log/attempt.h"
#include "base/text/trim.h"
#include "changes/git/panel_git.h"
#include "changes/worktrees/worker_git.h"

namespace brask {

namespace {

namespace fs = std::filesystem;

// What is on record, and behind it the new files of the merge that the user has had before, with
// the same text.
enum Fact : std::size_t { kBefore, kAfter, kSource, kFacts };

bool is_committed(const UnfinishedTree& noted) {
  return PanelGit(noted.top).head() != noted.facts[kBefore];
}

std::set<std::string_view> names_in(const std::string& output) {
  const auto names = split_records(output);
  return {names.begin(), names.end()};
}

// Leaves what is neither the text that git was to write there nor its beginning.
void put_back(const fs::path& top, const RawChange& file) {
  const fs::path path = file.path, folder = own_place(top, path.parent_path()),
                 place = folder / path.filename();
  if (fs::exists(fs::symlink_status(place))) {
    const auto now = text_at(place);
    const bool is_merged =
        now && !file.after().empty() &&
        (now->empty() || text_in_tree(top, path, file.after()).starts_with(*now));
    if (!is_merged) return;
  }
  if (file.before().empty()) {
    std::error_code is_in_use;
    fs::remove(place);
    for (fs::path at = folder; at != top && fs::remove(at, is_in_use);) at = at.parent_path();
    return;
  }
  const std::string text = text_in_tree(top, path, file.before());
  fs::create_directories(folder);
  if (file.old_mode == "120000") {
    fs::remove(place);
    return fs::create_symlink(text, place);
  }
  constexpr auto kRuns = fs::perms::owner_exec | fs::perms::group_exec | fs::perms::others_exec;
  replace_file(place, text, {.may_be_lost = true});
  fs::permissions(place, kRuns,
                  file.old_mode == "100755" ? fs::perm_options::add : fs::perm_options::remove);
}

void take_back(const UnfinishedTree& noted) {
  const std::string &top = noted.top.native(), &before = noted.facts[kBefore],
                    &after = noted.facts[kAfter];
  const std::string merged = git(top, {"diff-tree", "-r", "-z", before, after}),
                    changed = git(top, {"diff-index", "--name-only", "-z", before}),
                    unlike = git(top, {"diff-index", "--cached", "--name-only", "-z", after});
  const auto touched = names_in(changed), not_staged = names_in(unlike);
  const auto left_out = sparse_files(top, before);
  std::vector<RawChange> fresh, known;
  GitOptions staged = kChanges;
  for (RawChange it : raw_changes(merged)) {
    const bool was_there = std::ranges::count(noted.facts, it.path) > 0;
    if (!not_staged.contains(it.path)) staged.paths.emplace_back(it.path);
    // Git leaves submodules as they are.
    if (it.mode == "160000" || it.old_mode == "160000" || left_out.contains(it.path)) continue;
    if (was_there) it.old_mode = it.mode;
    if (was_there) it.old_id = it.id;
    if (it.before().empty())
      fresh.push_back(it);
    else if (was_there || touched.contains(it.path))
      known.push_back(it);
  }
  std::atomic<bool> is_whole = true;
  // When the new ones are gone the others have their places, and room on a full disk.
  for (const auto* files : {&fresh, &known}) {
    each_in_parallel(processor_count(), *files, [&](const RawChange& it) {
      // One whose filter fails keeps no other from it.
      if (!attempt("git", std::string(it.path), [&] { put_back(top, it); })) is_whole = false;
    });
  }
  if (!staged.paths.empty()) git(top, {"reset", "--quiet", before}, staged);
  wait_for_disks({top});
  if (!is_whole) throw Failure("Some files can't be put back yet");
}

// The caller keeps others out of the tree.
void finish(const UnfinishedTree& noted) {
  const auto tree = git_directories(noted.top);
  const auto merging = tree ? readable_file(tree->own / "MERGE_HEAD") : std::nullopt;
  const bool is_over = is_committed(noted);
  // Git may have been stopped while it noted that. Any other one is the user's, and so are
  // conflicts.
  const bool is_ours = (merging ? noted.facts[kSource].starts_with(trim(*merging)) : !is_over) &&
                       conflicting_files(noted.top).empty();
  if (is_ours && !is_over) take_back(noted);
  if (is_ours) git(noted.top, {"merge", "--quit"}, kChanges);
  forget_unfinished(noted);
}

}  // namespace

UnfinishedTree begin_merge(const fs::path& top, const MergePreview& merge,
                           const std::string& source) {
  std::vector<std::string> facts = {commit_of(top, "HEAD"), merge.after, source};
  for (const WrittenFile& it : merge.files) {
    if (it.is_new && text_at(top / it.path)) facts.push_back(it.path);
  }
  return note_unfinished(top, std::move(facts));
}

void end_merge(const UnfinishedTree& begun) {
  attempt("git", "Half of a merge may be in " + begun.top.native(), [&] {
    if (is_committed(begun)) return forget_unfinished(begun);
    remove_crash_remains(begun.top);  // somebody may have killed git alone
    finish(begun);
  });
}

void end_left_merges(const fs::path& top) {
  for (const UnfinishedTree& it : unfinished_trees()) {
    const bool is_meant = top.empty() || it.top == top;
    if (!is_meant || it.facts.size() < kFacts || !fs::exists(it.top)) continue;
    attempt("git", "Half of a merge may be in " + it.top.native(), [&] {
      remove_crash_remains(it.top);  // which may wait
      const LockedFiles alone = lock_for_git(it.top, true);
      if (fs::exists(it.record)) finish(it);  // whoever had the lock may have done it
    });
  }
}

}  // namespace brask
