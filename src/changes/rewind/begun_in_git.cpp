#include "changes/rewind/begun_in_git.h"

#include <set>
#include <string_view>
#include <utility>

#include "base/files/change_time.h"
#include "base/files/read_file.h"
#include "base/git/linked_tree.h"
#include "base/git/run_git.h"
#include "base/log/attempt.h"
#include "base/text/fill_in.h"
#include "base/text/trim.h"
#include "changes/checkpoints/on_disk.h"
#include "changes/checkpoints/snapshot_files.h"
#include "changes/review/file_state.h"
#include "changes/review/staged.h"

namespace brask {

namespace fs = std::filesystem;

namespace {

// Whether the turns have begun what git has noted in this file, such as a merge.
bool have_begun(const RetiredWork& work, const fs::path& note) {
  const std::uint64_t begun = change_time(note);
  return begun > work.moments.front().captured_at_ms && work.ran_unseen(begun, begun) &&
         !work.ran_beside("", begun, begun);
}

// Ends what the turns have begun and nobody has concluded. The commit that concludes a merge counts
// as having all of the other branch: without the files that came from there, it would take them
// back for everybody. And a picked commit's author would get whatever is committed next.
void quit_merging(const RetiredWork& work) {
  const auto git = git_directories(work.workspace);
  if (!git) return;
  constexpr std::pair<const char*, const char*> kBegun[] = {
      {"MERGE_HEAD", "merge"}, {"CHERRY_PICK_HEAD", "cherry-pick"}, {"REVERT_HEAD", "revert"}};
  for (const auto& [note, command] : kBegun) {
    if (have_begun(work, git->own / note)) {
      git_bytes(work.workspace, {command, "--quit"}, {.changes = true});
    }
  }
}

// Ends the turns' rebase where the branch stands, with the files as they are. What git has put
// aside for the rebase is among the user's stashes then.
void quit_rebasing(const RetiredWork& work) {
  if (!work.rebased) return;
  for (std::vector<std::string> step : {std::vector<std::string>{"rebase", "--quit"},
                                        {"symbolic-ref", "HEAD", *work.rebased},
                                        {"reset", "-q"}}) {
    git_bytes(work.workspace, std::move(step), {.changes = true});
  }
}

// Of files that have gone back: those of which something was staged, until the turns left nothing
// but what is committed, as "git reset --hard" does.
std::vector<std::string> staged_until_reset(const RetiredWork& work,
                                            const std::vector<std::string>& files) {
  const CheckpointSnapshot &then = work.moments.front(), &now = work.moments.back();
  if (then.git_head != now.git_head) return {};
  std::set<std::string_view> reset(files.begin(), files.end());
  for (const CheckpointFileRecord& it : now.files) reset.erase(it.path);
  std::vector<std::string> paths;
  for (const CheckpointFileRecord& it : then.files) {
    if (it.staged && !it.in_conflict && reset.contains(it.path)) paths.push_back(it.path);
  }
  return paths;
}

// Files that a command of the turns has staged as they are, as "git add -A" does: also those of the
// user that stay, and what he has deleted or renamed since. What is staged in another form nobody
// else may have, so it isn't touched.
FilePaths staged_as_they_are(const RetiredWork& work) {
  FilePaths paths;
  const auto& moments = work.moments;
  // With the first moment at which it was so.
  using Staged = std::pair<std::string_view, std::size_t>;
  std::map<std::string_view, Staged> staged;
  for (std::size_t at = 0; at < moments.size(); ++at) {
    std::map<std::string_view, Staged> now;
    for (const CheckpointFileRecord& it : moments[at].files) {
      if (!it.staged) continue;
      const auto known = staged.find(it.path);
      const bool is_same = known != staged.end() && known->second.first == *it.staged;
      now.emplace(it.path, is_same ? known->second : Staged(*it.staged, at));
    }
    staged = std::move(now);
  }
  for (const CheckpointFileRecord& it : moments.back().files) {
    const std::size_t first = it.staged ? staged.at(it.path).second : 0;
    if (first == 0 || (!it.deleted && it.blob_oid != staged_id(it))) continue;
    const std::uint64_t begin = moments[first - 1].captured_at_ms + 1;
    const std::uint64_t end = moments[first].captured_at_ms;
    if (work.ran_unseen(begin, end - kClockTick - 1) && !work.ran_beside(it.path, begin, end) &&
        !work.is_on_others_record(it.path, begin, end)) {
      paths.insert(it.path);
    }
  }
  return paths;
}

// What went, of these files and of what is staged of others, by their places. Without a text where
// none is staged.
std::map<fs::path, TakenBack> taken_back(const RetiredWork& work,
                                         const std::vector<std::string>& files) {
  FilePaths all = staged_as_they_are(work), conflicts;
  all.insert(files.begin(), files.end());
  std::map<fs::path, TakenBack> taken;
  for (const std::string& path : all) taken[work.workspace / path];
  for (const CheckpointFileRecord& it : work.moments.front().files) {
    if (it.in_conflict && all.contains(it.path)) conflicts.insert(it.path);
  }
  FilePaths with_text = conflicts;  // git doesn't tell of one that was settled as it is committed
  for (const CheckpointFileRecord& it : work.moments.back().files) {
    if (!staged_id(it).empty() && all.contains(it.path)) with_text.insert(it.path);
    if (!it.in_conflict) continue;
    with_text.erase(it.path);
    // Nobody has settled it since.
    if (conflicts.contains(it.path)) taken.erase(work.workspace / it.path);
  }
  for (auto& [path, stood] : states_in_snapshot(work.moments.back(), with_text)) {
    const fs::path place = work.workspace / path;
    taken[place] = {{{path, look(place), stood}}, stood};
  }
  return taken;
}

}  // namespace

std::optional<std::string> find_rebased(const RetiredWork& work) {
  const auto git = git_directories(work.workspace);
  if (!git) return std::nullopt;
  for (const char* const name : {"rebase-merge", "rebase-apply"}) {
    const fs::path notes = git->own / name, branch = notes / "head-name";
    const std::string ref(trim(read_file(branch).value_or("")));
    if (!ref.starts_with("refs/heads/")) continue;
    // Each step changes the folder, and each commit the log.
    const bool is_theirs = have_begun(work, branch) && have_begun(work, notes) &&
                           have_begun(work, git->own / "logs/HEAD");
    return is_theirs ? std::optional(ref) : std::nullopt;
  }
  return std::nullopt;
}

std::map<std::string, std::string> lost_branches(const RetiredWork& work) {
  std::map<std::string, std::string> lost;
  if (work.moments.empty() || work.unseen.empty()) return lost;
  std::set<std::string_view> known;  // with what has another name
  for (const auto& [name, commit] : work.moments.back().branches) known.insert({name, commit});
  for (const auto& [name, commit] : work.moments.front().branches) {
    if (known.contains(name) || known.contains(commit)) continue;
    lost.emplace("git branch: " + name,
                 fill_in("It was deleted. \"git branch {} {}\" brings it back", name, commit));
  }
  return lost;
}

bool tidy_index(const RetiredWork& work, const std::vector<std::string>& files,
                const std::map<std::string, std::string>& renamed) {
  if (work.moments.empty()) return true;
  return attempt("changes", "What was taken back may still be staged", [&] {
    StagedBefore before;
    for (const CheckpointFileRecord& it : work.moments.front().files) {
      if (it.staged) before.emplace(work.workspace / it.path, *it.staged);
    }
    for (const auto& [old, now] : renamed) {
      const fs::path place = work.workspace / now;
      if (is_there(place)) before.insert_or_assign(place, staged_as_it_is(work.workspace, place));
    }
    quit_rebasing(work);
    quit_merging(work);
    give_back_staged(work.moments.front(), files);
    const auto unclear = unstage(taken_back(work, files), before);
    stage_again(work.workspace, staged_until_reset(work, files), before);
    if (!unclear.empty()) throw Failure("It is still staged in " + unclear.begin()->string());
  });
}

}  // namespace brask
