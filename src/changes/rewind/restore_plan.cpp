#include "changes/rewind/restore_plan.h"

#include <sys/stat.h>

#include <algorithm>
#include <iterator>
#include <optional>
#include <set>
#include <system_error>
#include <utility>

#include "base/files/read_file.h"
#include "base/git/run_git.h"
#include "base/log/log.h"
#include "base/text/fill_in.h"
#include "base/text/utf8.h"
#include "changes/checkpoints/moved_files.h"
#include "changes/checkpoints/on_disk.h"
#include "changes/checkpoints/snapshot_files.h"
#include "changes/review/file_state.h"
#include "changes/review/other_branches.h"
#include "changes/rewind/checkpoint_files.h"
#include "changes/rewind/timeline.h"

namespace brask {

namespace fs = std::filesystem;

namespace {

constexpr const char* kChangedSince = "File '{}' changed since its recorded snapshot";
constexpr const char* kChangedBetween = "File '{}' changed between captured turns";
constexpr const char* kHasMoved = "It was moved, and can't go back to its old place";
constexpr const char* kPerhapsMore =
    "It comes back as it was last seen, and somebody else may have changed it since";
constexpr const char* kNotKept = "Nothing has kept what it held before";

// Whether a folder has got its name after the last of its files.
bool has_moved_since_filled(const fs::path& folder) {
  struct stat status;
  if (::stat(folder.c_str(), &status) != 0) return false;
  const auto &moved = status.st_ctim, &filled = status.st_mtim;
  return std::pair(moved.tv_sec, moved.tv_nsec) > std::pair(filled.tv_sec, filled.tv_nsec);
}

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
  explicit Planner(const RetiredWork& work)
      : work_(work), moments_(work), pasts_(pasts_of(work, moments_)) {}

  RestorePlan plan() {
    for (const FilePast& past : pasts_) {
      std::ranges::copy(past.beside, std::back_inserter(plan_.beside));
    }
    follow_lost();
    for (const FilePast& past : pasts_) {
      for (const PastChange& it : past.changes) {
        if (!it.odd_mode.empty()) odd_modes_[it.after.path] = it.odd_mode;
      }
      if (!is_last_others(past)) own_.insert(past.path());
    }
    const auto put_aside = find_put_aside();
    for (const FilePast& past : pasts_) {
      const auto where = put_aside.find(work_.workspace / past.path());
      if (where != put_aside.end()) {
        leave(past.path(), fill_in("What was done to it isn't here but in '{}'", where->second));
      } else {
        take_back(past);
      }
    }
    for (const auto& [file, edit] : work_.elsewhere) {
      if (digest_at(file) == edit.before) continue;
      plan_.leave({to_utf8(file)}, "It is outside of the folder in which this chat works");
    }
    for (auto& [moment, paths] : by_moment_) {
      take_from_checkpoint(work_.moments[moment], std::move(paths));
    }
    // These go back to what others have committed.
    if (!as_committed_.empty()) take_from_checkpoint(as_committed(), std::move(as_committed_));
    keep_what_was_settled();
    // What stays may be in the way of others.
    for (std::size_t before = 0; before != changes_.size();) {
      before = changes_.size();
      keep_what_was_there();
      keep_what_has_moved();
      keep_what_has_no_room();
    }
    make_room();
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
    for (const auto& [old, now] : moved_) has_to_change(old);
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

  // The workspace without anything that isn't committed.
  CheckpointSnapshot as_committed() const {
    CheckpointSnapshot it = work_.moments.back();
    it.checkpoint_commit = it.git_head;
    it.files.clear();
    it.omissions.clear();
    return it;
  }

  // Whether a change is one of the turns, or may be and nothing of others can be lost with it: what
  // it has removed, or has put back to what is committed.
  bool goes(const PastChange& it) const {
    if (it.whose != Whose::unclear || !it.is_of_both) return it.whose == Whose::turns;
    const auto& moment = it.after.moment;
    return !it.after.exists() ||
           (moment && !differs_from_commit(it.after.path, work_.moments[*moment]) &&
            work_.moments.back().git_head == work_.moments.front().git_head);
  }

  static bool is_last_others(const FilePast& past) {
    return past.changes.back().whose != Whose::turns;
  }

  // Whether others have a file there now.
  bool is_taken(const std::string& path) const {
    return is_there_itself(work_.workspace, path) && !own_.contains(path);
  }

  // Whether the file is as it was, and nothing was there meanwhile that no commit has: a command
  // has looked at another branch.
  bool is_untouched(const FilePast& past) const {
    const FileThen& then = past.changes.front().before;
    if (then.path != past.path() || then.text != past.changes.back().after.text) return false;
    return std::ranges::all_of(past.changes, [&](const PastChange& it) {
      const auto& moment = it.after.moment;
      return moment && !differs_from_commit(it.after.path, work_.moments[*moment]);
    });
  }

  void take_back(const FilePast& past) {
    const auto& all = past.changes;
    const std::string& now = past.path();
    if (is_untouched(past)) return;
    if (work_.brought.contains(now) && take_back_brought(past)) return;
    for (const PastChange& it : all) {
      if (it.whose != Whose::unclear) continue;
      plan_.leave({now}, goes(it) ? kPerhapsMore : it.why);
      if (it.is_of_both) plan_.refusals.emplace(now, fill_in(kChangedBetween, now));
    }
    const auto first = std::ranges::find_if(all, [&](const PastChange& it) { return goes(it); });
    if (first == all.end()) return;
    if (!is_mixed(past)) {
      give_back(past, first->before);
    } else if (!all.back().after.exists() && !goes(all.back())) {
      if (first->before.exists()) plan_.refusals.emplace(now, fill_in(kChangedSince, now));
      plan_.leave({now}, "Somebody has removed or moved it since");
    } else if (!subtract(past)) {
      leave_mixed(past, kOthersToo);
      bring_back(past);
    }
  }

  void leave_mixed(const FilePast& past, const char* reason) {
    const char* const refusal = is_last_others(past) ? kChangedSince : kChangedBetween;
    plan_.refusals.emplace(past.path(), fill_in(refusal, past.path()));
    plan_.leave({past.path()}, reason);
  }

  // A file that is gone comes back as somebody has seen it last: so nothing in it is lost.
  void bring_back(const FilePast& past) {
    if (is_there_itself(work_.workspace, past.path())) return;
    for (auto it = past.changes.rbegin(); it != past.changes.rend(); ++it) {
      if (it->before.exists() && take(it->before, past)) return;
    }
  }

  // Gives a file what it was then, by the records or else a checkpoint. False when nobody has that.
  bool take(const FileThen& then, const FilePast& past) {
    const bool is_on_record = then.exists() || work_.edits.contains(then.path);
    if (is_on_record && take_from_records(then, past.changes.back().after)) return true;
    if (then.moment) by_moment_[*then.moment].insert(then.path);
    return then.moment.has_value();
  }

  // Files that a command has brought with commits of others.
  bool take_back_brought(const FilePast& past) {
    const std::string& path = past.path();
    const bool has_others = std::ranges::any_of(past.changes, [](const PastChange& it) {
      return it.whose != Whose::turns && !it.is_brought;
    });
    if (has_others) return false;
    if (!differs_from_commit(path, work_.moments.back())) {
      if (work_.edits.contains(path)) return false;
      plan_.leave({path}, kBrought);
      return true;
    }
    if (differs_from_commit(path, work_.moments.front())) return false;
    // The turns may have committed some of theirs, or somebody that the file is gone.
    if (!committed_) {
      FilePaths all = work_.brought;  // git is asked once
      std::erase_if(all, [&](auto& it) { return !differs_from_commit(it, work_.moments.back()); });
      committed_ = states_in_snapshot(as_committed(), std::move(all));
    }
    bool is_whole = true;
    const auto it = committed_->find(path);
    const bool is_back =
        it == committed_->end() ||
        (it->second.exists && has_any(it->second, edits_in(past, is_whole)) == false);
    if (is_back) as_committed_.insert(path);
    return is_back;
  }

  // The file is called `now`, and the turns are the last who have had a hand in it.
  void give_back(const FilePast& past, const FileThen& then) {
    const std::string& now = past.path();

    if (now != then.path) {
      if (is_taken(then.path)) {
        plan_.leave({then.path}, kOthersToo);
        return leave(now, kHasMoved);
      }
      moved_.emplace_back(then.path, now);
      if (then.moment) {
        by_moment_[*then.moment].insert(now);
      } else {
        // Where only checkpoints have seen it, its text is git's id.
        const FileThen& left = past.changes.back().after;
        const auto digest = left.moment ? work_.held_at(*left.moment, now) : std::nullopt;
        changes_.emplace(now, FileChange{.path = work_.workspace / now,
                                         .is_expected = expect_digest(digest.value_or(left.text))});
      }
    }
    if (take(then, past)) return;
    leave(then.path);
    bring_back(past);
  }

  // What a file was, as the records or else the checkpoints have it.
  std::optional<FileState> state_of(const FileThen& then, const FilePast& past) {
    if (!then.exists()) return FileState();
    for (const std::string& path : {then.path, past.path()}) {
      if (const KeptState* const kept = work_.find_kept(path, then.text, then.moment.has_value())) {
        if (auto state = kept->load()) return state;
      }
    }
    if (!then.moment) return std::nullopt;
    const auto [known, is_new] = states_.try_emplace(*then.moment);
    if (is_new) {
      FilePaths paths;
      const auto add = [&](const FileThen& it) {
        if (it.moment == then.moment && it.exists()) paths.insert(it.path);
      };
      for (const FilePast& past : pasts_) {
        if (!is_mixed(past)) continue;
        for (const PastChange& it : past.changes) {
          add(it.before);
          add(it.after);
        }
      }
      known->second = states_in_snapshot(work_.moments[*then.moment], std::move(paths));
    }
    const auto state = known->second.find(then.path);
    return state == known->second.end() ? std::nullopt : std::optional(state->second);
  }

  // Whether somebody else has changed the file since the turns began to.
  bool is_mixed(const FilePast& past) const {
    const auto is_ours = [&](const PastChange& it) { return goes(it); };
    const auto first = std::ranges::find_if(past.changes, is_ours);
    return !std::all_of(first, past.changes.end(), is_ours);
  }

  // What the turns have done to a file, but for steps of which nobody has the texts any more.
  std::vector<FileMutation> edits_in(const FilePast& past, bool& is_whole) {
    std::vector<FileMutation> edits;
    for (const PastChange& it : past.changes) {
      if (!goes(it)) continue;
      const auto before = state_of(it.before, past), after = state_of(it.after, past);
      is_whole &= before && after;
      if (before && after && !has_same_content(*before, *after)) {
        edits.push_back({it.after.path, *before, *after});
      }
    }
    return edits;
  }

  // Takes what the turns have done out of a file that others have changed as well. False when lines
  // collide, or nobody has the texts.
  bool subtract(const FilePast& past) {
    bool is_whole = true;
    const auto edits = edits_in(past, is_whole);
    if (!is_whole && edits.empty()) return false;
    const std::string& now = past.path();
    std::string place;  // where others have left it last
    bool is_moved_by_others = false;
    for (const PastChange& it : past.changes) {
      if (!it.is_move()) continue;
      if (!goes(it)) {
        is_moved_by_others = true;
        place.clear();
      } else if (place.empty()) {
        place = it.before.path;
      }
    }
    const FileState present = look(work_.workspace / now);
    bool has_collisions = false;
    const auto rest = without(present, edits, &has_collisions);
    if (!rest || (rest->exists && !rest->content)) return false;
    // A command may only have moved there what others had written.
    const bool is_new = !edits.empty() && !edits.front().before.exists;
    if (is_new && rest->exists && edits_of(past).empty()) return false;
    // Or his lines are all that stays there of a file that is back elsewhere.
    is_whole &= !is_new || !rest->exists || edits_of(past).front().before.empty();
    if (!rest->exists || place.empty()) place = now;
    if (place != now && is_taken(place)) {
      plan_.leave({place}, kOthersToo);
      return false;
    }
    if (is_moved_by_others) plan_.renamed.emplace(past.changes.front().before.path, place);
    if (has_collisions) {
      leave_mixed(past, "Somebody else has changed the same lines, and they stay as they are");
    } else if (!is_whole) {
      leave_mixed(past, kOthersToo);
    }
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

  // The edits on record of a file, whatever it is called by now.
  const std::vector<TurnStep>& edits_of(const FilePast& past) const {
    const auto& edits = of_file(work_.edits, past.path());
    return edits.empty() ? of_file(work_.edits, past.changes.front().before.path) : edits;
  }

  // Edited files that have got another name: what has become of them there goes on from that.
  void follow_lost() {
    // What the turns have made and moved seems to be as it was.
    std::set<std::string> known;
    for (const FilePast& past : pasts_) known.insert(past.path());
    for (const auto& [path, edits] : work_.edits) {
      const bool is_made =
          edits.front().before.empty() && !work_.moments.empty() && work_.held_at(0, path) == "";
      if (is_made && !known.contains(path) && !is_there_itself(work_.workspace, path)) {
        pasts_.push_back({{{.before = {path}, .after = {path}, .whose = Whose::turns}}});
      }
    }
    follow(work_.moved);
    follow(moves_seen());
    // Checkpoints have seen where others have taken what commands have written.
    std::map<std::string_view, std::string> places;  // by identities
    for (const CheckpointSnapshot& moment : work_.moments) {
      for (const CheckpointFileRecord& it : moment.files) {
        if (it.identity.empty()) continue;
        const auto [last, is_new] = places.try_emplace(it.identity, it.path);
        if (is_new || last->second == it.path) continue;
        const std::string old = std::exchange(last->second, it.path);
        const auto past = std::ranges::find(pasts_, old, &FilePast::path);
        if (past != pasts_.end() && is_last_others(*past)) go_on_at(old, it.path);
      }
    }
    // Others may have moved them on: their disk knows them.
    std::map<std::string, fs::path> lost;
    std::map<fs::path, fs::path> moved;
    auto renamed = work_.renamed;
    for (const FilePast& past : pasts_) {
      const fs::path place = work_.workspace / past.path();
      const auto& edits = edits_of(past);
      if (edits.empty() || is_there_itself(work_.workspace, past.path())) continue;
      if (auto next = renamed.extract(past.path())) {
        for (; next; next = renamed.extract(next.mapped()))
          moved[place] = work_.workspace / next.mapped();
        continue;
      }
      for (const auto* const all : {&edits, &of_file(work_.others, past.path())}) {
        for (const TurnStep& it : *all) lost.emplace(it.identity, place);
      }
    }
    moved.merge(find_moved(work_.workspace, lost));
    for (const auto& [old, now] : moved) {
      go_on_at(old.lexically_relative(work_.workspace), now.lexically_relative(work_.workspace));
    }
  }

  // Those that checkpoints have seen of files that others have changed since.
  std::vector<FileMove> moves_seen() {
    std::set<std::string> places;
    for (const FilePast& past : pasts_) {
      const bool is_here = is_there_itself(work_.workspace, past.path());
      if (is_here && is_mixed(past)) places.insert(past.path());
    }
    std::vector<FileMove> all;
    for (std::size_t at = work_.moments.size(); !places.empty() && at-- > 1;) {
      for (FileMove& it : moments_.moves(at - 1)) {
        if (!places.contains(it.second)) continue;
        places.insert(it.first);
        all.push_back(std::move(it));
      }
    }
    std::ranges::reverse(all);
    return all;
  }

  // The turns have moved these, one after the other. What is only on its way somewhere else has no
  // past of its own.
  void follow(const std::vector<FileMove>& moves) {
    std::map<std::string, std::string> on_way;  // from where, by the places
    for (const auto& [old, now] : moves) {
      const auto way = on_way.extract(old);
      const std::string& from = way ? way.mapped() : old;
      if (is_there_itself(work_.workspace, now) ||
          std::ranges::count(pasts_, now, &FilePast::path) > 0) {
        go_on_at(from, now);
      } else {
        on_way[now] = from;
      }
    }
    for (const auto& [now, from] : on_way) go_on_at(from, now);
  }

  // The file was moved from one place to another.
  void go_on_at(const std::string& from, const std::string& to) {
    const auto past = std::ranges::find(pasts_, from, &FilePast::path);
    const auto there = std::ranges::find(pasts_, to, &FilePast::path);
    if (past == pasts_.end() || is_there_itself(work_.workspace, from)) return;
    // It may have taken the place of another one, and both go back to their own.
    const auto& edits = edits_of(*past);
    const auto goes_on = [&](const FileThen& then) {
      return !then.exists() || (!edits.empty() && then.text == edits.back().after);
    };
    if (there != pasts_.end() && !goes_on(there->changes.front().before)) return;
    FileThen& left = past->changes.back().after;
    if (there != pasts_.end()) {
      const PastChange first = there->changes.front();
      const bool has_come = !first.before.exists();  // that was the move itself
      left = has_come ? first.after : first.before;
      std::move(there->changes.begin() + has_come, there->changes.end(),
                std::back_inserter(past->changes));
      pasts_.erase(there);
      return;
    }
    const FileThen& last = past->changes.back().before;
    std::string digest =
        last.moment ? work_.held_at(*last.moment, last.path).value_or("") : last.text;
    left = {to, last.text};
    for (const TurnStep& it : edits) {
      if (!it.after.empty()) left.text = digest = it.after;
    }
    const FileThen present{to, digest_at(work_.workspace / to)};
    if (digest != present.text) past->changes.push_back({.before = left, .after = present});
  }

  // Where what the turns have done is, by files that have nothing of it since it was put aside by
  // "git stash" or committed on another branch. "git stash pop" doesn't write over a file that is
  // back.
  std::map<fs::path, std::string> find_put_aside() {
    std::map<fs::path, AbsentEdits> absent;
    for (const FilePast& past : pasts_) {
      if (!is_mixed(past) || !past.has(Whose::turns)) continue;
      bool is_whole = true;
      const auto edits = edits_in(past, is_whole);
      if (!is_whole || edits.empty()) continue;
      const auto may_be_in = [edits](const FileState& state) {
        return state.exists && has_any(state, edits) != false;
      };
      const fs::path place = work_.workspace / past.path();
      if (may_be_in(look_in_place(place))) continue;
      const std::uint64_t since = work_.moments.empty() ? 0 : work_.moments.front().captured_at_ms;
      absent.emplace(place, AbsentEdits{since, may_be_in});
    }
    return other_branches_with(absent);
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
      if (changes_.contains(path) || plan_.left.contains(path) || !present.mode) continue;
      const bool can_run = (*present.mode & S_IXUSR) != 0;
      const auto before = then->of(path, can_run);
      const std::uint64_t changed = present.changed_at_ms;
      if (!before || before == present.mode || !work_.ran_unseen(changed, changed) ||
          work_.ran_beside(path, changed, changed) ||
          work_.is_on_others_record(path, changed, changed)) {
        continue;
      }
      changes_.emplace(path,
                       FileChange{.path = place,
                                  .content = [place] { return read_file(place, kAnySize).value(); },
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

  // `present` is what the file holds now, as far as anybody has seen.
  bool take_from_records(const FileThen& then, const FileThen& present) {
    const std::string& path = then.path;
    const fs::path place = work_.workspace / path;
    FileChange change{.path = place};
    const bool is_here = is_there_itself(work_.workspace, path);
    if (is_here && !is_folder(place)) {
      change.replaces_others = true;  // a link
      const bool is_seen = present.path == path && !fs::is_symlink(place);
      change.is_expected = expect_digest(is_seen ? present.text : digest_at(place));
    }
    constexpr std::string_view kLink = "-> ";
    if (then.text.starts_with(kLink)) {
      change.content = [leads_to = then.text.substr(kLink.size())] { return leads_to; };
      change.is_link = true;
    } else if (then.exists()) {
      const KeptState* const state = work_.find_kept(path, then.text, then.moment.has_value());
      if (!state) return false;
      change.content = [blob = state->blob] { return read_file(blob, kAnySize).value(); };
      change.stored_at = state->blob;
      change.mode = state->mode;
    } else if (!is_here) {
      return true;
    }
    for (const KeptEdit& it : of_file(work_.kept, path)) {
      if (!change.folder_mode) change.folder_mode = it.folder_mode;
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
      paths.erase(path);
      if (change.is_link) refuse(path);
      changes_.insert_or_assign(path, std::move(change));
    }
    for (const std::string& path : paths) leave(path);
  }

  void leave(const std::string& path, const std::string& reason = kNotKept) {
    changes_.erase(path);
    plan_.leave({path}, reason);
    refuse(path, reason == kNotKept ? "" : ". " + reason);
  }
  void refuse(const std::string& path, const std::string& why = "") {
    const auto odd = odd_modes_.find(path);
    plan_.refusals.emplace(path, (odd == odd_modes_.end()
                                      ? fill_in(kChangedSince, path)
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

  // What was moved goes only when it's back in its old place.
  void keep_what_has_moved() {
    for (const auto& [old, now] : moved_) {
      if (goes(now) && !changes_.contains(old) && plan_.left.contains(old)) {
        leave(now, kHasMoved);
      }
    }
  }

  // What the turns have only moved stays: what is older than they are, what somebody else has saved
  // before, and what he had put into a folder when it was moved. So does the only text that is left
  // of a file which doesn't go back.
  void keep_what_was_there() {
    if (work_.moments.empty()) return;
    const std::uint64_t begin = work_.moments.front().captured_at_ms;
    std::set<std::string> known, missing, saved;
    std::set<fs::path> moved;  // folders around files that were elsewhere before
    const auto has_come = [&](const std::string& path) {
      for (fs::path at = fs::path(path).parent_path(); moved.insert(at).second && !at.empty();) {
        at = at.parent_path();
      }
    };
    for (const FilePast& past : pasts_) {
      const FileThen& then = past.changes.front().before;
      const auto change = changes_.find(then.path);
      const bool is_back = past.changes.back().after.text == then.text ||
                           (change != changes_.end() && change->second.content);
      if (then.exists()) (is_back ? known : missing).insert(then.text);
      if (std::ranges::any_of(past.changes, &PastChange::is_move)) {
        has_come(past.path());
      }
    }
    std::erase_if(missing, [&](const std::string& it) { return known.contains(it); });
    for (const auto& [path, edits] : work_.edits) {
      for (const TurnStep& it : edits) known.insert(it.after);
    }
    for (const auto& [path, steps] : work_.others) {
      const auto change = changes_.find(path);
      const bool comes = change != changes_.end() && change->second.content;
      const std::string& text = steps.back().after;
      if (comes && digest_of({.exists = true, .content = change->second.content()}) == text) {
        known.insert(text);
      } else if (!is_there_itself(work_.workspace, path)) {
        saved.insert(text);
      }
    }
    const auto is_older = [&](const fs::path& place) {
      const std::uint64_t born = born_at(place);
      return born != 0 && born + kClockTick < begin;
    };
    const auto is_moved_by_others = [&](const PastChange& it) { return it.is_move() && !goes(it); };
    std::vector<std::string> made;
    for (const FilePast& past : pasts_) {
      const std::string path = past.path(), &text = past.changes.back().after.text;
      if (past.changes.front().before.exists()) continue;
      const fs::path place = work_.workspace / path;
      if (is_older(place)) has_come(path);
      if ((known.contains(text) && !missing.contains(text)) || !goes(path)) continue;
      // Edits are on record with other digests than checkpoints have.
      const std::string digest = digest_at(place);
      const bool is_only_one = missing.contains(text) || missing.contains(digest);
      if (known.contains(digest) && !is_only_one) continue;
      std::error_code error;
      if (saved.contains(digest) ||
          ((is_only_one || is_older(place)) && !fs::is_empty(place, error))) {
        leave(path, kHasMoved);
      } else if (std::ranges::none_of(past.changes, is_moved_by_others)) {
        made.push_back(path);
      }
    }
    for (const std::string& path : made) {
      for (fs::path folder = fs::path(path).parent_path(); !folder.empty();
           folder = folder.parent_path()) {
        const fs::path place = work_.workspace / folder;
        if (moved.contains(folder) && is_older(place) && has_moved_since_filled(place)) {
          leave(path, kHasMoved);
        }
      }
    }
  }

  // A file may have been in conflict before somebody has settled that. Its marks alone would pass
  // for text, and be committed.
  void keep_what_was_settled() {
    if (work_.moments.empty() || !work_.moments.back().under_way.empty()) return;
    std::vector<std::string> settled;
    constexpr std::uintmax_t kLarge = 8 << 20;
    std::error_code none;
    for (const auto& [path, change] : changes_) {
      const std::uintmax_t size = fs::file_size(change.stored_at, none);
      if (!none && size > kLarge) continue;  // no text that anybody merges
      if (change.content && has_marks(change.content()) &&
          !has_marks(readable_file(work_.workspace / path).value_or(""))) {
        settled.push_back(path);
      }
    }
    if (settled.empty()) return;
    const Index index(work_.workspace);  // "git stash pop" leaves conflicts without a merge
    for (const std::string& path : settled) {
      const bool is_open = index.of(path) == Index::kConflict;
      if (!is_open && !index.settled.contains(path)) leave(path, "Its conflict was settled since");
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
  BetweenMoments moments_;
  std::vector<FilePast> pasts_;
  std::map<std::string, std::string> odd_modes_;
  std::set<std::string> own_;    // places of files that the turns were the last to change
  std::vector<FileMove> moved_;  // by the turns, that go back
  std::map<std::size_t, FilePaths> by_moment_;
  std::map<std::size_t, FileStates> states_;
  FilePaths as_committed_;
  std::optional<FileStates> committed_;  // of files that were brought, and have changed since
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
