/*
 * Works out what commits that arrived between two checkpoints did to each file, and splits a
 * file's history into the steps of git and those of whoever ran it. The constructor turns each
 * jump of the branch into a map of changes through add(), and notes which files were in the middle
 * of a merge at either end. add_steps() then follows one file through the jumps in order and takes
 * out the changes it uses, so has() and changed() no longer see those afterwards.
 * brought_between() gives just the paths, without any of that state.
 */
#include "changes/rewind/brought_by_git.h"

#include <algorithm>
#include <string_view>

#include "base/git/git_error.h"
#include "base/git/raw_change.h"
#include "base/git/run_git.h"
#include "base/text/lines.h"
#include "base/text/trim.h"
#include "changes/checkpoints/staged_files.h"
#include "changes/git/merge_preview.h"

namespace brask {

namespace fs = std::filesystem;

namespace {

// What differs between the two commits, as raw_changes() reads it.
std::string changes_of(const fs::path& workspace, const HistoryJump& jump) {
  const auto tree = [&](const std::string& commit) {
    // Without a commit, as before the first one, the empty tree stands in, and every file of the
    // other side counts as added.
    return commit.empty() ? empty_tree(workspace) : commit;
  };
  return git_bytes(workspace, {"diff-tree", "-r", "-z", "--raw", "--no-abbrev", "-M",
                               "--no-ext-diff", tree(jump.from), tree(jump.to), "--"});
}

// The files that commits have removed or renamed which have come since the two ways parted.
FilePaths removed_since(const fs::path& workspace, const std::string& parted,
                        const std::string& commit) {
  const std::string told = changes_of(workspace, {parted, commit});
  FilePaths removed;
  for (const RawChange& it : raw_changes(told)) {
    // A renamed file is gone by its old name only, so that name is added separately.
    if (it.mode == it.kNone) removed.emplace(it.path);
    if (!it.moved_from.empty()) removed.emplace(it.moved_from);
  }
  return removed;
}

// Whether a commit may have ended what git was in the middle of then. Nobody knows what the first
// commit after it has taken along, nor does it matter what has become of that since.
bool was_concluded(const HistoryLog& log, const CheckpointSnapshot& then,
                   const CheckpointSnapshot& now) {
  return then.git_head != now.git_head ||
         log.has_gone_on_from(then.git_head.value_or(""), then.captured_at_ms / 1000);
}

}  // namespace

BroughtByGit::BroughtByGit(const HistoryLog& log, const CheckpointSnapshot& from,
                           const CheckpointSnapshot& to, const CheckpointSnapshot& now) {
  const fs::path workspace = from.workspace_path;
  try {
    for (const HistoryJump& it :
         log.between(from.git_head, from.whole_until() / 1000, to.git_head)) {
      add(workspace, it);
    }
  } catch (const GitError&) {  // git forgets what no branch has, and we keep the trees
    // Jumps that were read before the error are dropped as well, since the one comparison of trees
    // below covers the whole way and would tell of their changes twice.
    jumps_.clear();
    renamed_.clear();
    settled_.clear();
    come_by_ = {Whose::unclear, "Git has forgotten the commits that have changed it"};
    add(workspace, {from.head_tree.value_or(""), to.head_tree.value_or("")});
  }
  if (jumps_.empty() && from.under_way == to.under_way) return;
  // If the merge was still going on at the end, what counts is whether a commit has followed
  // since; if it had ended by then, whether one followed the start. Otherwise both sets stay
  // empty, and add_steps() treats the files as in no merge.
  if (!was_concluded(log, to.under_way.empty() ? from : to, now)) return;
  const auto note_half_merged = [](const CheckpointSnapshot& moment, FilePaths& paths) {
    if (moment.under_way.empty()) return;
    for (const CheckpointFileRecord& it : moment.files) {
      if (!it.in_index().empty()) paths.insert(it.path);
    }
  };
  note_half_merged(from, half_merged_before_);
  note_half_merged(to, half_merged_after_);
  // The ids are needed only to judge files that are in the middle of a merge at the end, so git
  // isn't asked for them otherwise.
  if (half_merged_after_.empty()) return;
  const std::string commit = to.git_head.value_or("");
  const std::string told = run_git(workspace, {"ls-tree", "-r", "-z", commit}).text;
  for (std::string_view path : split_records(told)) {  // "100644 blob {id}\t{path}"
    const std::string_view facts = take_until('\t', path);
    committed_.emplace(path, facts.substr(facts.rfind(' ') + 1));
  }
}

void BroughtByGit::add(const fs::path& workspace, const HistoryJump& jump) {
  const auto& [from, to, first] = jump;
  const auto ask = [&](std::vector<std::string> arguments) {
    return run_git(workspace, std::move(arguments)).text;
  };
  // A merge has what was there as its first parent, and what has come as its second.
  std::string parted = from, came = first;
  bool is_merge = false;
  if (!from.empty() && !first.empty()) {
    const std::string base = ask({"merge-base", from, to});
    // Histories with nothing in common have no base. Then `parted` stays at `from`, and the jump
    // counts as a forward one.
    if (!is_blank(base)) parted = trim(base);
    const std::string told = ask({"rev-list", "--parents", "-1", first, "--"});
    std::string_view parents = trim(told);
    // Git answers "{first} {parent} {parent}". The commit's own id is skipped; it's a merge if the
    // next one is `from` and another follows, which is what has come.
    take_until(' ', parents);
    is_merge = take_until(' ', parents) == from && !parents.empty();
    if (is_merge) came = take_until(' ', parents);
    if (is_merge || parted != from) {
      const std::string names =
          ask({"log", "--format=", "--name-only", "-z", "--no-merges", from + ".." + first, "--"});
      // These are only candidates, all files that the arriving commits touched. The loop below
      // strikes out those that really differ afterwards, which leaves the ones where nothing of it
      // has remained.
      for (const std::string_view it : split_records(names)) settled_.emplace(it);
    }
  }
  const bool is_forward = parted == from;
  const FilePaths removed = is_forward ? FilePaths() : removed_since(workspace, parted, to);
  const auto then = [](std::string_view path, std::string_view id, const std::string& commit) {
    const std::string text(id);
    return FileThen{.path = std::string(path), .text = text, .commit = commit, .id = text};
  };
  Changes& changes = jumps_.emplace_back();
  const std::string told = changes_of(workspace, jump);
  for (const RawChange& it : raw_changes(told)) {
    const bool has_gone = it.mode == it.kNone;
    // After a rebase or a reset, a file may be missing just because the commit that added it is no
    // longer in the branch. It counts as removed only if a commit since the parting did that.
    if (has_gone && !is_forward && !removed.contains(it.path)) continue;  // its commit has gone
    const std::string_view old = it.moved_from.empty() ? it.path : it.moved_from;
    settled_.erase(std::string(it.path));
    const Change change{then(old, it.before(), from), then(it.path, it.after(), to)};
    const bool is_copy = it.how.starts_with('C');
    if (!is_copy) changes.emplace(std::pair(old, it.path), change);
    if (old == it.path) continue;
    // A rename from a to b makes three entries: (a, b) for who followed it, (a, a) as a deletion
    // and (b, b) as a new file. A copy makes only the last, as its source stays.
    if (!is_copy) {
      renamed_.emplace(it.path, old);
      changes.emplace(std::pair(old, old), Change{change.before, then(old, "", to)});
    }
    changes.emplace(std::pair(it.path, it.path), Change{then(it.path, "", from), change.after});
  }
  if (is_merge || !is_forward) {
    // This has to come after the loop, which would strike out conflicted files that differ.
    for (std::string& it : preview_merge(workspace, from, came).conflicts) {
      settled_.insert(std::move(it));
    }
  }
}

FileThen BroughtByGit::add_steps(std::vector<FileStep>& steps, FileThen now, const FileThen& next,
                                 Doer by) {
  const auto add = [&](FileThen before, const FileThen& after, const Doer& who) {
    steps.push_back(
        {.before = std::move(before), .after = after, .whose = who.whose, .why = who.why});
  };
  const bool was_half_merged = half_merged_before_.contains(now.path),
             is_half_merged = half_merged_after_.contains(next.path);
  bool is_found = false;
  for (Changes& changes : jumps_) {
    // The rename that leads to the wanted name goes first, then what happened to the present name.
    // The change under the next name is a last resort, and only if the file was there on both
    // sides.
    auto found = changes.extract({now.path, next.path});
    if (!found) found = changes.extract({now.path, now.path});
    if (!found) {
      const auto here = changes.find({next.path, next.path});
      if (here != changes.end() && here->second.is_of_one_file()) found = changes.extract(here);
    }
    // A file still in the middle of a merge at the end gets no step from a commit here; the code
    // after the loop judges it. Its entry has been taken out all the same.
    if (!found || is_half_merged) continue;
    is_found = true;
    auto& [before, after] = found.mapped();
    changes.erase({after.path, after.path});
    // Say the file held A, the commit had B, and C has come. That gives A to B by `by`, then B to
    // C by git. If A is B, or a merge was under way, there is just one step, from A to C.
    if (was_half_merged || now.is_same(before)) {
      before = std::move(now);
    } else {
      add(std::move(now), before, by);
    }
    add(std::move(before), after, come_by_);
    now = std::move(after);
  }
  if (is_found || (!was_half_merged && !is_half_merged)) return now;
  // The last step began with the very text that the file has again, so the two cancel each other
  // out.
  if (!steps.empty() && steps.back().before.is_same(next)) {
    steps.pop_back();  // that was taken back, as by "git merge --abort"
  } else {
    // Git merges only what is committed. So the command has changed the file before that, too.
    const bool is_mixed = !was_half_merged && now.exists() && now.id != committed_[now.path];
    // A file that was deleted in the end holds no mixed text, so it isn't unclear on that account.
    const bool is_settled = was_half_merged && next.exists();
    add(std::move(now), next,
        is_settled || is_mixed
            ? Doer{Whose::unclear,
                   "It was changed in the middle of a merge, and nobody can tell "
                   "these changes apart"}
            : Doer());
  }
  return next;
}

bool BroughtByGit::has(const std::string& path, bool is_of_one_file) const {
  return std::ranges::any_of(jumps_, [&](const Changes& changes) {
    const auto change = changes.find({path, path});
    return change != changes.end() && change->second.is_of_one_file() == is_of_one_file;
  });
}

FilePaths BroughtByGit::changed() const {
  FilePaths paths;
  for (const Changes& changes : jumps_) {
    for (const auto& [names, change] : changes) {
      // A rename's entry under both names has a text on either side too, but it isn't one file
      // that stayed in place.
      if (names.first == names.second && change.is_of_one_file()) paths.insert(names.first);
    }
  }
  return paths;
}

FilePaths brought_between(const CheckpointSnapshot& from, const CheckpointSnapshot& to) {
  FilePaths paths;
  const auto add = [&](const HistoryJump& jump) {
    const std::string told = changes_of(from.workspace_path, jump);
    for (const RawChange& it : raw_changes(told)) paths.emplace(it.path);
  };
  try {
    const HistoryLog log(from.workspace_path);
    std::ranges::for_each(log.between(from.git_head, from.whole_until() / 1000, to.git_head), add);
  } catch (const GitError&) {  // as above
    // Paths found before the error stay in the set. If the trees can't be compared either, that
    // error goes to the caller.
    add({from.head_tree.value_or(""), to.head_tree.value_or("")});
  }
  return paths;
}

}  // namespace brask
