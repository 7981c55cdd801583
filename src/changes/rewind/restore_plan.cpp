#include "changes/rewind/restore_plan.h"

#include <sys/stat.h>

#include <algorithm>
#include <optional>
#include <set>
#include <system_error>
#include <utility>

#include "base/crypto/hash.h"
#include "base/files/is_within.h"
#include "base/files/read_file.h"
#include "base/git/linked_tree.h"
#include "base/git/run_git.h"
#include "base/text/fill_in.h"
#include "base/text/lines.h"
#include "base/text/trim.h"
#include "base/text/utf8.h"
#include "changes/checkpoints/on_disk.h"
#include "changes/checkpoints/snapshot_files.h"
#include "changes/review/file_state.h"
#include "changes/rewind/changed_files.h"
#include "changes/rewind/checkpoint_files.h"
#include "changes/rewind/edits_of_turns.h"
#include "changes/rewind/unkept_changes.h"

namespace brask {

namespace fs = std::filesystem;

namespace {

constexpr const char* kChangedSince = "File '{}' changed since its recorded snapshot";
constexpr const char* kOthersToo =
    "Somebody else may have changed it as well, and nobody can tell these changes apart";
constexpr const char* kUnkept =
    "Somebody else may have saved it before a command has changed it, and nothing was kept then";
constexpr const char* kLinked = "A link that stays leads there";
constexpr const char* kNotInGit = "A command may have changed it, and Git doesn't keep it";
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
  explicit Planner(const RetiredWork& work) : work_(work), files_(files_changed_by(work)) {}

  RestorePlan plan() {
    std::map<std::size_t, FilePaths> by_moment;
    FilePaths changed_since_commit;
    std::erase_if(files_, [&](const auto& it) {
      const auto& [path, file] = it;
      if (file.doubt) plan_.leave({path}, file.doubt);
      return file.doubt && !file.moment && !file.found;
    });
    plan_.renamed = find_renamed(work_, files_, edits_);
    done_elsewhere_ = edits_by_commands(work_, files_);
    const auto put_aside = find_put_aside(work_, files_, plan_.renamed, done_elsewhere_, edits_);
    for (const auto& [path, now] : plan_.renamed) followed_.insert(now);
    follow_moved();
    for (const auto& [path, file] : files_) {
      const fs::path place = work_.workspace / path;
      if (const auto where = put_aside.find(place); where != put_aside.end()) {
        leave(path, fill_in("What was done to it isn't here but in '{}'", where->second));
        continue;
      }
      if (followed_.contains(path)) continue;
      const bool is_here = is_there_itself(work_.workspace, path);
      if (const auto now = plan_.renamed.find(path); now != plan_.renamed.end()) {
        const bool is_on_record = !file.is_changed_unseen || is_moved_by_turns(path);
        if (is_on_record && subtract_edits(path, now->second)) continue;
        plan_.refusals.emplace(path, fill_in(kChangedSince, now->second));
        plan_.leave({now->second}, "It has changed since it was renamed");
        continue;
      }
      if (file.may_have_more) plan_.leave({path}, kNotInGit);
      if (file.found && (is_here ? digest_at(place) : "") == file.found->before) continue;
      // The user may have rejected all that the turns did to it: what was done is others' work.
      const bool is_gone = !is_here && !file.is_changed_unseen;
      if (is_gone && edits_.of(path) && edits_.of(path)->empty()) continue;
      // Somebody else has removed the file, and committed that: there is nothing to take back.
      if (!is_here && !file.is_changed_unseen && file.is_others_since &&
          work_.committed.contains(path) && !differs_from_commit(path, work_.moments.back())) {
        continue;
      }
      const bool is_brought = work_.brought.contains(path);
      // The file is as others have committed it. It stays, and the rest goes back all the same.
      if (is_brought && !work_.edits.contains(path) && !work_.committed.contains(path) &&
          !differs_from_commit(path, work_.moments.back())) {
        plan_.leave({path}, "It has come with commits that were made elsewhere");
        continue;
      }
      if (file.is_others_between || file.is_others_since || is_brought) {
        if (is_here && !file.is_changed_unseen && subtract_edits(path, path)) continue;
        if (is_brought && is_by_turns_alone(path, file)) {
          changed_since_commit.insert(path);
          continue;
        }
        plan_.refusals.emplace(
            path, fill_in(file.is_others_between ? "File '{}' changed between captured turns"
                                                 : kChangedSince,
                          path));
        // What is there, or comes back with the lines of others, still has those of the turns.
        if (file.is_others_between || is_here || is_brought) {
          plan_.leave({path}, file.is_unkept ? kUnkept : kOthersToo);
        }
        if ((is_here && !is_committed_again(path, file)) || is_brought) continue;
      }
      if (file.found && take_from_records(path, *file.found)) continue;
      if (file.moment) {
        by_moment[*file.moment].insert(path);
      } else {
        leave(path);
      }
    }
    plan_.leave(lost_texts(work_),
                "Somebody had just written there when a command removed that, and nothing kept it");
    for (const auto& [file, edit] : work_.elsewhere) {
      if (digest_at(file) == edit.before) continue;
      plan_.leave({to_utf8(file)}, "It is outside of the folder in which this chat works");
    }
    for (auto& [moment, paths] : by_moment) {
      take_from_checkpoint(work_.moments[moment], std::move(paths));
    }
    // These go back to what others have committed, which is newer than what the first edit found.
    for (const std::string& path : changed_since_commit) files_.at(path).found = nullptr;
    if (!changed_since_commit.empty()) {
      take_from_checkpoint(as_committed(), std::move(changed_since_commit));
    }
    keep_what_was_merged();
    keep_what_has_moved();
    keep_what_links_name();
    make_room();
    keep_what_has_moved();
    take_back_permissions();
    for (auto& [path, change] : changes_) {
      change.may_stay = true;
      if (change.content) give_back_permissions(path, change);
    }
    const auto has_to_change = [&](const std::string& path) {
      if (const auto it = changes_.find(path); it != changes_.end()) it->second.may_stay = false;
    };
    // What makes room for others: behind a link they would land elsewhere.
    for (const auto& [path, change] : changes_) {
      for (std::size_t end = path.find('/'); end != path.npos; end = path.find('/', end + 1)) {
        has_to_change(path.substr(0, end));
      }
    }
    // Where something has moved away its old place has to have it again.
    for (const auto& [path, file] : files_) {
      std::ranges::for_each(file.moved_from, has_to_change);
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
  static bool differs_from_commit(const std::string& path, const CheckpointSnapshot& then) {
    return std::ranges::count(then.files, path, &CheckpointFileRecord::path) > 0 ||
           std::ranges::count(then.omissions, path, &CheckpointOmission::path) > 0;
  }

  // Whether nobody else has made the file differ from what others have committed.
  bool is_by_turns_alone(const std::string& path, const RetiredFile& file) const {
    return !file.is_others_between && !file.is_others_since && !work_.committed.contains(path) &&
           !differs_from_commit(path, work_.moments.front());
  }
  // Whether commands have only put it back to what was committed all the time, as "git checkout"
  // does: then nothing stands there that nobody else has.
  bool is_committed_again(const std::string& path, const RetiredFile& file) const {
    const CheckpointSnapshot& now = work_.moments.back();
    return file.is_unkept && !file.is_others_since && !differs_from_commit(path, now) &&
           now.git_head == work_.moments.front().git_head;
  }
  // The workspace without anything that isn't committed.
  CheckpointSnapshot as_committed() const {
    CheckpointSnapshot it = work_.moments.back();
    it.checkpoint_commit = it.git_head;
    it.head_tree = trim(git_bytes(work_.workspace, {"rev-parse", *it.git_head + "^{tree}"}));
    it.files.clear();
    it.omissions.clear();
    return it;
  }

  // Whether an edited file is gone by what the turns have done.
  bool is_moved_by_turns(const std::string& path) const {
    const auto& edits = of_file(work_.edits, path);
    return !edits.empty() && edits.back().after.empty();
  }

  // Takes the edits of the turns out of a file that others have changed as well, or have moved to
  // `now`. False when nobody can.
  bool subtract_edits(const std::string& path, const std::string& now) {
    auto all = path == now ? edits_.of(path) : edits_where_moved(edits_.of(path));
    if (!all) return false;
    if (path != now && work_.edits.contains(now)) {
      const auto& later = edits_.of(now);
      if (!later) return false;
      all->insert(all->end(), later->begin(), later->end());
    }
    // Nobody sees what commands do to files that git is to ignore.
    const bool is_seen = work_.unseen.empty() || work_.moments.empty() ||
                         !files_among(work_.moments.back(), {now}).empty();
    if (!is_seen) return false;
    // Who has only moved a file hasn't made it. What the turns have moved goes back.
    return take_out(*all, now, is_moved_by_turns(path) ? path : now, path != now);
  }

  // Gives the file that is called `now` its old place again, without these edits. False when lines
  // collide, or when nothing would be left of a file that may not go.
  bool take_out(const std::vector<FileMutation>& edits, const std::string& now,
                const std::string& place, bool may_go) {
    const FileState present = look(work_.workspace / now);
    const auto rest = without(present, edits);
    if (!rest || (rest->exists ? !rest->content : !may_go)) return false;
    if (now == place && is_same(*rest, present)) return true;
    FileChange change{.path = work_.workspace / now,
                      .is_expected = expect_digest(digest_of(present))};
    if (now != place) {
      changes_.emplace(now, std::move(change));
      if (!rest->exists) return true;
      change = {.path = work_.workspace / place,
                .executable = (rest->mode.value_or(0) & S_IXUSR) != 0,
                .mode = rest->mode};
    }
    if (rest->exists) change.content = [text = *rest->content] { return text; };
    changes_.emplace(place, std::move(change));
    return true;
  }

  // Files that somebody else has changed or moved since commands of the turns did: there is one
  // text, so no old one comes back beside it.
  void follow_moved() {
    std::set<std::string> moved_to;
    for (const auto& [path, file] : files_) {
      for (const auto& it : file.now ? file.now->doings : std::vector<Whereabouts::Doing>()) {
        if (it.after != it.before) moved_to.insert(it.after);
      }
    }
    for (const auto& [path, file] : files_) {
      if (!file.now || plan_.renamed.contains(path) || moved_to.contains(path)) continue;
      const Whereabouts& now = *file.now;
      if (now.is_as_left()) continue;
      if (is_there_itself(work_.workspace, path)) {
        if (!followed_.contains(path) && take_back(path, now)) followed_.insert(path);
        continue;
      }
      followed_.insert(path);
      // Nor does anything come back at places where the file has been for a while.
      for (const auto& it : now.doings) {
        if (!is_there_itself(work_.workspace, it.after)) followed_.insert(it.after);
      }
      if (!now.is_removed_by_others) {
        followed_.insert(now.path);
        if (take_back(path, now)) continue;
        plan_.leave({now.path}, "It was moved, and somebody else has moved or changed it since");
      }
      plan_.refusals.emplace(path, fill_in(kChangedSince, path));
    }
  }

  // Takes what commands have done out of a file that others have changed or moved since. Where they
  // have moved it, it stays. False when nobody can tell whose all of it is.
  bool take_back(const std::string& path, const Whereabouts& now) {
    if (!now.is_clear || (now.is_moved_by_turns && now.is_moved_by_others)) return false;
    const auto all = done_elsewhere_.find(path);
    if (all == done_elsewhere_.end()) return false;
    if (!take_out(all->second, now.path, now.is_moved_by_turns ? path : now.path, path != now.path))
      return false;
    if (now.is_moved_by_others && now.path != path) plan_.renamed.emplace(path, now.path);
    return true;
  }

  // Git doesn't know most permissions, so no checkpoint differs where a command has changed nothing
  // else.
  void take_back_permissions() {
    constexpr std::size_t kMost = 1000;  // files of which a checkpoint notes them
    auto then = work_.moments.empty() ? std::nullopt : work_.moments.front().permissions;
    if (!then || then->others.size() >= kMost || work_.unseen.empty()) return;
    const std::string tracked = git_bytes(work_.workspace, {"ls-files", "-z"});
    const auto names = split_records(tracked);
    FilePaths paths(names.begin(), names.end());
    for (const CheckpointFileRecord& it : work_.moments.front().files) {
      if (!it.permissions) continue;
      then->others[it.path] = *it.permissions;
      paths.insert(it.path);
    }
    for (const std::string& path : paths) {
      const fs::path place = work_.workspace / path;
      const FileState present = glance(place);
      if (files_.contains(path) || changes_.contains(path) || !present.mode) continue;
      const bool can_run = (*present.mode & S_IXUSR) != 0;
      const auto before = then->of(path, can_run);
      const std::uint64_t changed = present.changed_at_ms;
      if (!before || before == present.mode || !work_.ran_unseen(changed, changed) ||
          work_.ran_beside(path, changed, changed) ||
          work_.is_on_others_record(path, changed, changed)) {
        continue;
      }
      changes_.emplace(path, FileChange{.path = place,
                                        .content = [place] { return read_file(place).value(); },
                                        .executable = can_run,
                                        .mode = before,
                                        .is_expected = expect_digest(digest_at(place))});
    }
  }

  // Unless somebody else has changed the permissions since the last edit.
  void give_back_permissions(const std::string& path, FileChange& change) const {
    const auto& kept = of_file(work_.kept, path);
    if (kept.empty()) return;
    const auto then = kept.front().before.mode;
    const auto now = glance(change.path).mode;
    if (!then || !now || then == now || kept.back().after.mode != now) return;
    change.mode = then;
    change.executable = (*then & S_IXUSR) != 0;
  }

  bool take_from_records(const std::string& path, const TurnStep& found) {
    const fs::path place = work_.workspace / path;
    FileChange change{.path = place};
    const bool is_here = is_there_itself(work_.workspace, path);
    if (is_here && !is_folder(place)) {
      change.replaces_others = true;  // a link
      change.is_expected = expect_digest(digest_at(place));
    }
    if (!found.before.empty()) {
      const KeptState* const state = work_.find_kept(path, found.before);
      if (!state) return false;
      change.content = [blob = state->blob] { return read_file(blob).value(); };
      change.mode = state->mode;
    } else if (!is_here) {
      return true;
    }
    changes_.emplace(path, std::move(change));
    return true;
  }

  void take_from_checkpoint(const CheckpointSnapshot& then, FilePaths paths) {
    CheckpointFiles files = files_of_checkpoint(work_.workspace, then, work_.moments.back(), paths);
    for (const std::string& path : files.settled) paths.erase(path);
    for (const std::string& path : files.ignored) {
      if (!work_.edits.contains(path)) paths.erase(path);
    }
    for (auto& [path, change] : files.changes) {
      const RetiredFile& file = files_.at(path);
      // The file may have been another one when the turns came to it.
      if (file.found) {
        const std::string held = change.content ? sha256_hex(change.content()) : "";
        if (held != file.found->before) continue;
        if (is_there_itself(work_.workspace, path)) change.executable.reset();
      }
      paths.erase(path);
      changes_.insert_or_assign(path, std::move(change));
    }
    for (const std::string& path : paths) {
      // The records may know at least what the first edit has found.
      const auto& edits = of_file(work_.edits, path);
      const bool is_new = !edits.empty() && edits.front().before.empty();
      if (!is_new || !take_from_records(path, edits.front())) leave(path);
    }
  }

  void leave(const std::string& path, const std::string& reason = kNotKept) {
    changes_.erase(path);
    plan_.leave({path}, reason);
    const auto file = files_.find(path);  // but for one that others have renamed
    const std::string mode = file == files_.end() ? "" : file->second.odd_mode;
    std::string refusal = mode.empty() ? fill_in(kChangedSince, path)
                                       : "Unsupported file mode in Git checkpoint: " + mode;
    if (reason != kNotKept) refusal += ". " + reason;
    plan_.refusals.emplace(path, std::move(refusal));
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

  // What was moved goes only when it's back in its old place, which others may have taken.
  void keep_what_has_moved() {
    for (const auto& [path, file] : files_) {
      std::error_code error;
      if (file.moved_from.empty() || !goes(path) || fs::is_empty(work_.workspace / path, error)) {
        continue;
      }
      const bool is_back = std::ranges::any_of(file.moved_from, [&](const std::string& old) {
        const auto known = files_.find(old);
        return known != files_.end() && known->second.moment <= file.moment &&
               (changes_.contains(old) || !plan_.left.contains(old));
      });
      if (!is_back) leave(path, "It was moved, and can't go back to its old place");
    }
  }

  // A file may have been in the middle of a merge that somebody has ended since. Without that
  // merge its conflicts would pass for text, and be committed.
  void keep_what_was_merged() {
    const auto git = git_directories(work_.workspace);
    if (!git || !git->under_way().empty()) return;
    std::vector<std::string> merged;
    for (const auto& [path, change] : changes_) {
      if (change.content && has_conflicts(change.content()) &&
          !has_conflicts(read_file(work_.workspace / path).value_or(""))) {
        merged.push_back(path);
      }
    }
    for (const std::string& path : merged) {
      leave(path, "It had conflicts then, and their merge has ended since");
    }
  }
  static bool has_conflicts(std::string_view text) {
    std::string_view next = "<<<<<<< ";
    for (const std::string_view line : split_lines(text)) {
      if (!line.starts_with(next)) continue;
      if (next.front() == '>') return true;
      next = ">>>>>>> ";
    }
    return false;
  }

  // A link that stays would lead nowhere.
  void keep_what_links_name() {
    if (work_.moments.empty() ||
        std::ranges::none_of(changes_, [](const auto& it) { return !it.second.content; })) {
      return;
    }
    // Nor do the files go that have moved behind a link.
    for (const auto& [path, file] : files_) {
      if (is_reachable(path)) continue;
      std::error_code error;
      const fs::path moved = fs::canonical(work_.workspace / path, error);
      const std::string target = moved.lexically_relative(work_.workspace);
      if (!error && goes(target)) leave(target, kLinked);
    }
    FilePaths links;
    const CheckpointSnapshot& now = work_.moments.back();
    for (const CheckpointOmission& it : now.omissions) links.insert(it.path);
    for (const CheckpointFileRecord& it : now.files) links.insert(it.path);
    if (now.seen) links.insert(now.seen->links.begin(), now.seen->links.end());
    for (const std::string& link : links) {
      std::error_code error;
      if (changes_.contains(link) || !fs::is_symlink(work_.workspace / link, error)) continue;
      const fs::path target = fs::canonical(work_.workspace / link, error);
      if (error || target == work_.workspace || !is_within(target, work_.workspace)) continue;
      const std::string path = target.lexically_relative(work_.workspace);
      if (!is_folder(target)) {
        if (goes(path)) leave(path, kLinked);
        continue;
      }
      // A folder goes with its last file.
      const auto inside = all_that_go(path);
      if (!inside) continue;
      for (const std::string& file : *inside) leave(path + "/" + file, kLinked);
    }
  }

  // Nothing is written behind a link, and a folder makes room for a file only when all that it has
  // was to go anyway.
  void make_room() {
    std::vector<std::string> writes;
    for (const auto& [path, change] : changes_) {
      if (change.content) writes.push_back(path);
    }
    for (const std::string& path : writes) {
      if (!is_reachable(path)) {
        leave(path, "Its folder is a link by now");
        continue;
      }
      if (!is_folder(work_.workspace / path)) continue;
      const auto inside = all_that_go(path);
      if (!inside) {
        leave(path, "A folder with files of others has taken its place");
        continue;
      }
      for (const std::string& file : *inside) changes_.erase(path + "/" + file);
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
  std::map<std::string, RetiredFile> files_;
  EditsOfTurns edits_{work_};
  std::set<std::string> followed_;  // all is said of these
  DoneEdits done_elsewhere_;
  std::map<std::string, FileChange> changes_;
  RestorePlan plan_;
};

}  // namespace

void RestorePlan::leave(const FilePaths& files, const std::string& reason) {
  for (const std::string& path : files) left.emplace(path, reason);
}

void RestorePlan::leave_rest(FilePaths files, const std::string& reason) {
  for (const auto* done : {&restored, &removed}) {
    for (const std::string& path : *done) files.erase(path);
  }
  leave(files, reason);
}

RestorePlan plan_restore(const RetiredWork& work) { return Planner(work).plan(); }

}  // namespace brask
