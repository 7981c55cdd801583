#include "changes/rewind/begun_in_git.h"

#include <algorithm>
#include <set>
#include <string_view>
#include <utility>

#include "base/files/change_time.h"
#include "base/files/read_file.h"
#include "base/git/linked_tree.h"
#include "base/git/run_git.h"
#include "base/log/attempt.h"
#include "base/text/lines.h"
#include "base/text/trim.h"
#include "changes/checkpoints/on_disk.h"
#include "changes/checkpoints/own_repository.h"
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

// Of files that have gone back: what is staged of them, if it has anything that went, or lacks what
// came back. No checkpoint has seen most texts that a command stages on its way.
RefusedTexts staged_with_what_went(const RetiredWork& work, const std::vector<std::string>& files) {
  const std::set<std::string_view> gone_back(files.begin(), files.end());
  std::vector<std::string> paths, ids;
  const CheckpointSnapshot& then = work.moments.back();
  for (const CheckpointFileRecord& it : then.files) {
    if (staged_id(it).empty() || !gone_back.contains(it.path)) continue;
    paths.push_back(it.path);
    ids.push_back(staged_id(it));
  }
  RefusedTexts refused;
  const FileStates held = states_in_snapshot(then, {paths.begin(), paths.end()});
  const Blobs staged(work.workspace, ids);
  for (std::size_t at = 0; at < ids.size(); ++at) {
    const std::string& path = paths[at];
    const FileMutation went{path, look(work.workspace / path), held.at(path)};
    const FileState text{.exists = true, .content = std::string(staged.texts()[at].value_or(""))};
    const auto rest = without(text, {&went, 1});
    if (!rest || !has_same_content(*rest, text)) refused[path].insert(ids[at]);
  }
  return refused;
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

// Git's ids of what the current commit has of the files that are in conflict again: with that the
// turns may have settled it.
void add_committed(const RetiredWork& work, RefusedTexts& texts) {
  std::vector<std::string> paths;
  for (const CheckpointFileRecord& it : work.moments.front().files) {
    if (it.in_conflict && texts.contains(it.path)) paths.push_back(it.path);
  }
  if (paths.empty()) return;
  std::vector<std::string> look = {"--literal-pathspecs", "ls-tree", "-z", "HEAD", "--"};
  look.insert(look.end(), paths.begin(), paths.end());
  const std::string committed = git_bytes(work.workspace, std::move(look));
  for (std::string_view entry : split_records(committed)) {  // "{mode} blob {id}\t{path}"
    const std::string_view facts = take_until('\t', entry);
    texts.find(entry)->second.emplace(facts.substr(facts.rfind(' ') + 1));
  }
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

void tidy_index(const RetiredWork& work, const std::vector<std::string>& files,
                const std::map<std::string, std::string>& renamed) {
  if (work.moments.empty() || files.empty()) return;
  attempt("changes", "What was taken back may still be staged", [&] {
    RefusedTexts texts = staged_with_what_went(work, files);
    for (const std::string& path : files) texts[path].insert("");  // that the file is deleted
    add_committed(work, texts);
    StagedBefore before;
    for (const CheckpointFileRecord& it : work.moments.front().files) {
      if (it.staged) before.emplace(it.path, *it.staged);
    }
    for (const auto& [old, now] : renamed) {
      const fs::path place = work.workspace / now;
      if (is_there(place)) before.insert_or_assign(now, staged_as_it_is(work.workspace, place));
    }
    quit_rebasing(work);
    quit_merging(work);
    give_back_staged(work.moments.front(), files);
    unstage(work.workspace, texts, before);
    stage_again(work.workspace, staged_until_reset(work, files), before);
  });
}

}  // namespace brask
