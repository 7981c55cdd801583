#include "changes/rewind/restore_plan.h"

#include <sys/stat.h>

#include <algorithm>
#include <iterator>
#include <optional>
#include <set>
#include <system_error>
#include <utility>

#include "base/files/change_time.h"
#include "base/files/read_file.h"
#include "base/git/run_git.h"
#include "base/log/log.h"
#include "base/text/fill_in.h"
#include "base/text/lines.h"
#include "base/text/utf8.h"
#include "changes/checkpoints/moved_files.h"
#include "changes/checkpoints/on_disk.h"
#include "changes/checkpoints/snapshot_files.h"
#include "changes/checkpoints/staged_files.h"
#include "changes/rewind/checkpoint_files.h"
#include "changes/rewind/timeline.h"
#include "changes/undo/file_state.h"

namespace brask {

namespace fs = std::filesystem;

namespace {

constexpr const char* kOthersToo =
    "Somebody else may have changed it as well, or git, and nobody can tell these changes apart";
constexpr const char* kHasMoved = "It was moved, and can't go back to its old place";
constexpr const char* kNotKept = "Nothing has kept what it held before";

// All that is in a folder, but for folders.
std::set<std::string> files_below(const fs::path& folder) {
  std::set<std::string> files;
  for (const auto& entry : fs::recursive_directory_iterator(folder)) {
    if (!is_folder(entry.path())) files.insert(entry.path().lexically_relative(folder));
  }
  return files;
}

class Planner {
 public:
  explicit Planner(const RetiredWork& work) : work_(work), pasts_(pasts_of(work, &programs_)) {
    if (!work.moments.empty()) expect_ = expect_as_of(work.moments.back());
  }

  RestorePlan plan() {
    for (FilePast& past : pasts_) {
      std::ranges::copy(past.perhaps_his, std::back_inserter(plan_.perhaps_his));
      if (!past.has(Whose::others) && past.steps.back().after.exists()) own_.insert(past.path());
      for (const FileStep& it : past.steps) {
        if (!it.odd_mode.empty()) odd_modes_[it.after.path] = it.odd_mode;
      }
    }
    for (const FilePast& past : pasts_) {
      take_back(past);
      keep_what_it_held(past);
    }
    for (const auto& [file, edit] : work_.elsewhere) {
      if (digest_at(file) == edit.before) continue;
      plan_.leave({to_utf8(file)}, "It is outside of the folder in which this chat worked then");
    }
    for (auto& [moment, paths] : by_moment_) {
      take_from_checkpoint(work_.moments[moment], std::move(paths));
    }
    keep_what_has_come();
    keep_what_was_settled();
    // What stays may be in the way of others.
    for (std::size_t before = 0; before != changes_.size();) {
      before = changes_.size();
      keep_what_has_no_room();
      for (const auto& [home, now] : moved_) {
        if (goes(now) && !changes_.contains(home)) leave(now, kHasMoved);
      }
    }
    make_room();
    take_back_permissions();
    for (auto& [path, change] : changes_) change.may_stay = true;
    // But for what makes room for others: behind a link they would land elsewhere.
    for (const auto& [path, change] : changes_) {
      for (std::size_t end = path.find('/'); end != path.npos; end = path.find('/', end + 1)) {
        const auto around = changes_.find(path.substr(0, end));
        if (around != changes_.end()) around->second.may_stay = false;
      }
    }
    // First what goes, the inner files before the outer: others may take the place.
    for (auto it = changes_.rbegin(); it != changes_.rend(); ++it) {
      if (it->second.content) continue;
      plan_.removed.push_back(it->first);
      plan_.changes.push_back(std::move(it->second));
    }
    std::ranges::reverse(plan_.removed);
    for (auto& [path, change] : changes_) {
      if (!change.content) continue;
      plan_.restored.push_back(path);
      plan_.changes.push_back(std::move(change));
    }
    return std::move(plan_);
  }

 private:
  // The steps of the turns go, the newest first, and those of others stay.
  void take_back(const FilePast& past) {
    const std::string& now = past.path();
    if (past.is_settled)
      return leave_mixed(past, "Others have changed the same lines, and a merge has settled that");
    const auto unclear = std::ranges::find(past.steps, Whose::unclear, &FileStep::whose);
    if (unclear != past.steps.end()) plan_.leave({now}, unclear->why);
    const auto first = std::ranges::find_if(past.steps, &FileStep::is_reverted);
    if (first == past.steps.end()) return;
    std::string home = first->before.path;
    bool is_mixed = !first->before.commit.empty();  // what had come before can't go
    for (auto it = first; it != past.steps.end(); ++it) {
      is_mixed |= !it->is_reverted();
      if (it->is_move() && !it->is_reverted()) home = it->after.path;
    }
    const FileThen &then = first->before, &last = past.steps.back().after;
    const bool is_theirs = is_mixed && past.steps.back().is_reverted();  // what it was made again
    if (home == now && then.text == last.text && !is_theirs) return;
    const bool is_taken = (home != now || !last.exists()) &&
                          is_there_itself(work_.workspace, home) && !own_.contains(home);
    if (is_taken && home == now && !is_folder(work_.workspace / home)) {
      refuse(home);
      return plan_.leave({home}, "Another file has taken its place");
    }
    if (is_taken && home != now) {
      // An editor may have saved it by its old name, and gone on there.
      const auto held = is_mixed ? std::nullopt : state_of(then);
      if (held && held->content &&
          std::ranges::includes(lines_of(text_at(home)), lines_of(*held->content))) {
        return remove(now);
      }
      plan_.leave({home}, kOthersToo);
      return leave(now, kHasMoved);
    }
    if (is_mixed) return merge(past, home);
    if (home != now) remove(now);
    if (home != now && then.exists()) moved_[home] = now;
    if (give_back(then)) return;
    leave(then.path);
    if (is_there_itself(work_.workspace, now)) return;
    // What is gone comes back as somebody has seen it last.
    for (auto it = past.steps.rbegin(); it != past.steps.rend(); ++it) {
      if (it->before.exists() && give_back(it->before)) return;
    }
  }

  // What a file held that stays may be in a checkpoint alone, and that goes with the turns.
  void keep_what_it_held(const FilePast& past) {
    const std::string& path = past.path();
    if (!plan_.left.contains(path)) return;
    // There is nothing to keep of no file, nor of one whose text nobody has.
    std::set<std::string> known = {"", "?"};
    if (!changes_.contains(path)) known.insert(digest_at(work_.workspace / path));
    for (const FileStep& it : past.steps) {
      const bool is_committed =
          !it.before.commit.empty() || (it.before.moment && it.before.written_at_ms == 0);
      if (!it.before.exists() || is_committed || it.whose == Whose::others) continue;
      auto then = state_of(it.before);
      if (then && known.insert(digest_of(*then)).second) {
        plan_.held[path].push_back(*std::move(then));
      }
    }
  }

  std::string text_at(const std::string& path) const {
    return readable_file(work_.workspace / path).value_or("");
  }
  static std::set<std::string> lines_of(std::string_view text) {
    const auto lines = split_lines(text);
    return {lines.begin(), lines.end()};
  }

  // Takes the steps of the turns out of a file that others have changed as well.
  void merge(const FilePast& past, const std::string& home) {
    const std::string& now = past.path();
    if (!past.steps.back().after.exists() && !past.steps.back().is_reverted()) {
      const auto first = std::ranges::find_if(past.steps, &FileStep::is_reverted);
      if (first->before.exists()) leave_mixed(past, "Somebody has removed or moved it since");
      return;
    }
    std::vector<FileMutation> edits;
    bool has_collisions = false;
    for (const FileStep& it : past.steps) {
      if (!it.is_reverted()) continue;
      const auto before = state_of(it.before), after = state_of(it.after);
      if (!before || !after) {
        leave_mixed(past, home, kNotKept);
        continue;
      }
      FileMutation edit{it.after.path, *before, *after};
      // The next edit may bring back what one has put aside, as for a pull. Both are one then,
      // which has just what else they did. Between marks of a conflict nobody can tell that.
      const auto has_last = [&](const FileState& it) { return has_any(it, {&edits.back(), 1}); };
      if (!edits.empty() && edits.back().before.exists && has_last(edit.before) == true &&
          has_last(edit.after) == false && !has_marks(edit.after.content.value_or(""))) {
        edit.before = without(edit.before, {&edits.back(), 1}).value();
        edits.pop_back();
      }
      edits.push_back(std::move(edit));
    }
    const FileState present = look(work_.workspace / now);
    auto rest = without(present, edits, &has_collisions);
    if (rest && rest->exists && !edits.empty() && !edits.front().before.exists) {
      // Half a text is of no use to anybody, and they may have begun it themselves.
      leave_mixed(past, home, "It's new, and somebody else has gone on with it");
      edits.erase(edits.begin());
      has_collisions = false;
      rest = without(present, edits, &has_collisions);
    }
    if (!rest || (rest->exists && !rest->content)) return leave_mixed(past, kOthersToo);
    if (has_collisions) {
      leave_mixed(past, home,
                  "Somebody else has changed the same lines, and they stay as they are");
    }
    if (now != past.steps.front().before.path) plan_.renamed[past.steps.front().before.path] = home;
    if (home == now && is_same(*rest, present)) return;
    if (home != now || !rest->exists) remove(now);
    if (!rest->exists) return;
    FileChange change{.path = work_.workspace / home,
                      .content = [text = *rest->content] { return text; },
                      .executable = (rest->mode.value_or(0) & S_IXUSR) != 0,
                      .mode = rest->mode};
    if (home == now) change.is_expected = expect_(now, digest_of(present));
    changes_.insert_or_assign(home, std::move(change));
  }

  // What a file was, as the records or else the checkpoints have it.
  std::optional<FileState> state_of(const FileThen& then) {
    if (!then.exists()) return FileState();
    if (auto kept = work_.find_kept(then.path, then.text, then.moment.has_value())) return kept;
    if (!then.moment && then.commit.empty()) return std::nullopt;
    FileStates& known = states_[{then.moment, then.commit}];
    if (!known.contains(then.path)) {
      FilePaths paths = {then.path};
      for (const FilePast& past : pasts_) {
        if (!known.empty() || past.steps.size() == 1) continue;  // the turns' own
        for (const FileStep& step : past.steps) {
          for (const FileThen* const it : {&step.before, &step.after}) {
            const bool is_there = it->moment == then.moment && it->commit == then.commit;
            if (is_there && it->exists()) paths.insert(it->path);
          }
        }
      }
      known.merge(states_in_snapshot(
          then.moment ? work_.moments[*then.moment]
                      : CheckpointSnapshot{.workspace_path = work_.moments.front().workspace_path,
                                           .checkpoint_commit = then.commit},
          std::move(paths)));
    }
    const auto state = known.find(then.path);
    return state == known.end() ? std::nullopt : std::optional(state->second);
  }

  void remove(const std::string& path) {
    const fs::path place = work_.workspace / path;
    changes_.emplace(path,
                     FileChange{.path = place, .is_expected = expect_(path, digest_at(place))});
  }

  // Gives a file what it was then. False when nobody has that.
  bool give_back(const FileThen& then) {
    const std::string& path = then.path;
    const auto kept = work_.find_kept(path, then.text, then.moment.has_value());
    if (then.moment && (!kept || !then.exists())) {
      by_moment_[*then.moment].insert(path);
      return true;
    }
    const fs::path place = work_.workspace / path;
    const bool is_here = is_there_itself(work_.workspace, path);
    if (!then.exists()) {
      if (is_here) remove(path);
      return true;
    }
    FileChange change{.path = place};
    if (is_here && !is_folder(place)) {
      change.replaces_others = true;  // a link
      change.is_expected = expect_(path, digest_at(place));
    }
    constexpr std::string_view kLink = "-> ";
    if (then.text.starts_with(kLink)) {
      change.content = [leads_to = then.text.substr(kLink.size())] { return leads_to; };
      change.is_link = true;
    } else if (kept) {
      change.content = [text = kept->stored_at] { return read_file(text, kAnySize).value(); };
      change.stored_at = kept->stored_at;
      change.mode = kept->mode;
      const auto& edits = of_file(work_.edits, path);
      const auto mode = glance(place).mode;
      // Unless somebody else has changed the permissions since the last edit.
      if (kept->mode && mode && !edits.empty() && edits.back().mode_after == mode) {
        change.executable = (*kept->mode & S_IXUSR) != 0;
      }
    } else {
      return false;
    }
    for (const TurnStep& it : of_file(work_.edits, path)) {
      if (!change.folder_mode) change.folder_mode = it.folder_mode;
    }
    changes_.insert_or_assign(path, std::move(change));
    return true;
  }

  void take_from_checkpoint(const CheckpointSnapshot& then, FilePaths paths) {
    CheckpointFiles files = files_of_checkpoint(work_.workspace, then, work_.moments.back(), paths);
    for (const std::string& path : files.settled) paths.erase(path);
    for (const std::string& path : files.ignored) {
      if (!work_.edits.contains(path)) paths.erase(path);
    }
    for (auto& [path, change] : files.changes) {
      paths.erase(path);
      if (change.is_link) refuse(path);
      // Another file may have had the place before.
      if (change.content) changes_.erase(path);
      changes_.emplace(path, std::move(change));
    }
    for (const std::string& path : paths) leave(path);
  }

  void leave_mixed(const FilePast& past, const std::string& reason) {
    leave_mixed(past, past.path(), reason);
  }
  // The same of one that goes back to another place.
  void leave_mixed(const FilePast& past, const std::string& path, const std::string& reason) {
    const bool is_since = past.steps.back().whose == Whose::others;
    plan_.refusals.emplace(path, fill_in(is_since ? "File '{}' changed since its recorded snapshot"
                                                  : "File '{}' changed between captured turns",
                                         path));
    plan_.leave({path}, reason);
  }
  void leave(const std::string& path, const std::string& reason = kNotKept) {
    changes_.erase(path);
    plan_.leave({path}, reason);
    refuse(path, reason == kNotKept ? "" : ". " + reason);
  }
  void refuse(const std::string& path, const std::string& why = "") {
    const auto odd = odd_modes_.find(path);
    plan_.refusals.emplace(
        path,
        (odd == odd_modes_.end() ? fill_in("File '{}' changed since its recorded snapshot", path)
                                 : "Unsupported file mode in Git checkpoint: " + odd->second) +
            why);
  }
  bool goes(const std::string& path) const {
    const auto change = changes_.find(path);
    return change != changes_.end() && !change->second.content;
  }

  // The files in a folder, by their paths in there, if all of them go. Looks no further than the
  // first that stays, as what nobody may look into does.
  std::optional<std::set<std::string>> all_that_go(const std::string& folder) const {
    const fs::path place = work_.workspace / folder;
    std::set<std::string> files;
    std::error_code error;
    for (fs::recursive_directory_iterator it(place, error), end; !error && it != end;
         it.increment(error)) {
      if (is_folder(it->path())) continue;
      const std::string file = it->path().lexically_relative(place);
      if (!goes(folder + "/" + file)) return std::nullopt;
      files.insert(file);
    }
    return error ? std::nullopt : std::optional(std::move(files));
  }

  // A command may have moved a file there that isn't the turns': from where nobody keeps anything,
  // such as an ignored folder, or what somebody had just saved. Nobody else may have its text.
  void keep_what_has_come() {
    if (work_.moments.empty()) return;
    std::set<std::string> back, saved;
    for (const FilePast& past : pasts_) {
      const auto first = std::ranges::find_if(past.steps, &FileStep::is_reverted);
      if (first != past.steps.end() && !plan_.left.contains(first->before.path)) {
        back.insert(first->before.text);
      }
    }
    for (const auto& [path, steps] : work_.others) {
      if (!is_there_itself(work_.workspace, path)) saved.insert(steps.back().after);
    }
    for (const FilePast& past : pasts_) {
      const std::string& path = past.path();
      if (past.steps.front().before.exists() || !goes(path) || work_.edits.contains(path)) continue;
      const fs::path place = work_.workspace / path;
      const std::uint64_t born = born_at(place);
      const bool is_older = born != 0 && born + kClockTick < work_.moments.front().captured_at_ms;
      if ((!is_older && saved.empty()) || back.contains(past.steps.back().after.text)) continue;
      const std::string digest = digest_at(place);
      if ((is_older || saved.contains(digest)) && !back.contains(digest)) leave(path, kHasMoved);
    }
  }

  // Git knows few permissions, so no checkpoint differs where a command has changed just these. Nor
  // is it another text where one has made a file a program.
  void take_back_permissions() {
    if (work_.moments.empty() || !work_.moments.front().permissions) return;
    auto then = *work_.moments.front().permissions;
    const std::string tracked = git_bytes(work_.workspace, {"ls-files", "-z"});
    const auto names = split_records(tracked);
    FilePaths paths(names.begin(), names.end());
    for (const CheckpointFileRecord& it : work_.moments.front().files) {
      if (it.permissions) then.others[*paths.insert(it.path).first] = *it.permissions;
    }
    for (const std::string& path : paths) {
      const fs::path place = work_.workspace / path;
      const FileState present = glance(place);
      const auto program = programs_.find(path);
      const bool is_other = program != programs_.end();
      if (is_other) plan_.perhaps_his.push_back({path, present.changed_at_ms});
      const auto mode =
          then.of(path, is_other ? program->second : (present.mode.value_or(0) & S_IXUSR) != 0);
      if (!mode || !present.mode || present.mode == mode || plan_.left.contains(path)) continue;
      if (const auto known = changes_.find(path); known != changes_.end()) {
        FileChange& change = known->second;
        if (!is_other || !change.content || change.is_link) continue;
        change.executable = program->second;
        change.mode = mode;
        continue;
      }
      if (!is_other && !work_.ran_unseen(present.changed_at_ms, present.changed_at_ms)) continue;
      changes_.emplace(path,
                       FileChange{.path = place,
                                  .content = [place] { return read_file(place, kAnySize).value(); },
                                  .executable = (*mode & S_IXUSR) != 0,
                                  .mode = mode,
                                  .is_expected = expect_digest(digest_at(place))});
    }
  }

  // A file may have been in conflict before somebody has settled that. Its marks alone would pass
  // for text, and be committed. The index has the conflict again only if it had it then.
  void keep_what_was_settled() {
    if (work_.moments.empty() || !work_.moments.back().under_way.empty()) return;
    FilePaths open_then;
    for (const CheckpointFileRecord& it : work_.moments.front().files) {
      if (it.in_conflict) open_then.insert(it.path);
    }
    std::optional<Index> index;
    for (const std::string& path : written()) {
      const FileChange& change = changes_.at(path);
      if (change.stored_at.empty() && !has_marks(change.content())) continue;
      if (!change.stored_at.empty() && !has_marks(readable_file(change.stored_at).value_or(""))) {
        continue;
      }
      if (has_marks(readable_file(work_.workspace / path).value_or(""))) continue;
      if (!index)
        index.emplace(work_.workspace);  // "git stash pop" leaves conflicts without a merge
      const bool is_known = index->of(path) == Index::kConflict || index->settled.contains(path);
      if (!is_known || !open_then.contains(path)) leave(path, "Its conflict was settled since");
    }
  }

  std::vector<std::string> written() const {
    std::vector<std::string> paths;
    for (const auto& [path, change] : changes_) {
      if (change.content) paths.push_back(path);
    }
    return paths;
  }

  // Nothing is written behind a link, and a folder makes room for a file only when all that it has
  // was to go anyway.
  void keep_what_has_no_room() {
    for (const std::string& path : written()) {
      if (!is_reachable(path)) {
        leave(path, "Its folder is a link by now");
      } else if (is_folder(work_.workspace / path) && !all_that_go(path)) {
        leave(path, "A folder with files of others has taken its place");
      }
    }
  }

  void make_room() {
    for (const std::string& path : written()) {
      if (!is_folder(work_.workspace / path)) continue;
      const auto inside = all_that_go(path);
      for (const std::string& file : *inside) {
        changes_.erase(path + "/" + file);
        plan_.removed.push_back(path + "/" + file);
      }
      FileChange& change = changes_.at(path);
      change.replaces_others = true;
      change.is_expected = [inside](const fs::path& old) { return files_below(old) == inside; };
    }
  }

  bool is_reachable(const std::string& path) const {
    for (std::size_t end = path.find('/'); end != path.npos; end = path.find('/', end + 1)) {
      const std::string parent = path.substr(0, end);
      if (goes(parent) || !is_there(work_.workspace / parent)) return true;
      if (!is_folder(work_.workspace / parent)) return false;
    }
    return true;
  }

  const RetiredWork& work_;
  Programs programs_;
  std::vector<FilePast> pasts_;
  // Where there are no checkpoints nobody knows more than what was found.
  ExpectFile expect_ = [](const auto&, const auto& held) { return expect_digest(held); };
  std::set<std::string> own_;  // places of files that nobody else has changed
  std::map<std::string, std::string> odd_modes_;
  std::map<std::string, std::string> moved_;  // where files go back to, and where they are
  std::map<std::size_t, FilePaths> by_moment_;
  std::map<std::pair<std::optional<std::size_t>, std::string>, FileStates> states_;
  std::map<std::string, FileChange> changes_;
  RestorePlan plan_;
};

}  // namespace

void RestorePlan::leave(FilePaths files, const std::string& reason) {
  for (const auto* done : {&restored, &removed}) {
    for (const std::string& path : *done) files.erase(path);
  }
  for (const std::string& path : files) left.emplace(path, reason);
}

RestorePlan plan_restore(const RetiredWork& work) {
  RestorePlan plan = Planner(work).plan();
  for (const auto& [path, reason] : plan.left) {
    log_debug("changes", [&] { return path + " stays: " + reason; });
  }
  return plan;
}

}  // namespace brask
