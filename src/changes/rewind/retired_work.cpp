#include "changes/rewind/retired_work.h"

#include <algorithm>
#include <iterator>
#include <limits>
#include <system_error>
#include <tuple>

#include "base/files/change_time.h"
#include "base/files/is_within.h"
#include "base/files/read_file.h"
#include "base/git/commits_made.h"
#include "base/git/linked_tree.h"
#include "base/git/raw_change.h"
#include "base/git/run_git.h"
#include "base/log/log.h"
#include "base/text/ascii.h"
#include "base/text/lines.h"
#include "base/text/trim.h"
#include "base/text/utf8.h"
#include "base/time/wall_clock.h"
#include "changes/checkpoints/checkpoint_trees.h"
#include "changes/checkpoints/on_disk.h"
#include "changes/checkpoints/own_repository.h"
#include "changes/checkpoints/snapshot_files.h"
#include "changes/review/staged.h"

namespace brask {

namespace fs = std::filesystem;

namespace {

// What has changed from one moment to another.
struct MomentChange {
  bool is_gone = false;
  bool is_new = false;
  std::string content;  // git's id of what there was, or is now if the file is new
  std::string odd_mode = {};
};
using Differences = std::map<std::string, MomentChange, std::less<>>;

class Finder {
 public:
  explicit Finder(const RetiredWork& work) : work_(work) {
    for (const CheckpointSnapshot& moment : work_.moments) {
      LeftOut& it = left_out_.emplace_back();
      for (const CheckpointOmission& omission : moment.omissions) it.paths.insert(omission.path);
      if (it.paths.empty()) continue;
      for (const CheckpointFileRecord& file : moment.files) it.but.insert(file.path);
    }
  }

  std::map<std::string, RetiredFile> find() {
    for (std::size_t at = 0; at + 1 < work_.moments.size(); ++at) {
      find_unseen(at, at + 1);
      // Of what the next one has left out, the last knows at least what has become.
      if (at + 1 < last() && !left_out_[at + 1].paths.empty()) find_unseen(at, last());
    }
    std::map<std::string, RetiredFile> files;
    for (const auto& [path, edits] : work_.edits) {
      RetiredFile file = edited(path, edits);
      // What others have added is in the last version that there was.
      if (file.is_others_between && !is_there_itself(work_.workspace, path)) {
        for (const TurnStep& it : edits) {
          if (it.before.empty()) continue;
          file.found = &it;
          if (file.moment) file.moment = moment_before(it.begun_at_ms);
        }
      }
      files.emplace(path, file);
    }
    for (const auto& [path, spans] : unseen_) {
      if (files.contains(path) || has_another_name(path, spans.back().second)) continue;
      const auto [at, next] = spans.front();
      RetiredFile file{
          .moment = at,
          .is_others_between = shared_.contains(path) ||
                               (next < last() && is_others_between(path, next, last() - 1)),
          .is_others_since = next < last() && is_others_between(path, last() - 1, last()),
          .is_changed_unseen = true,
          .odd_mode = differences(at, next).find(path)->second.odd_mode};
      if (file.is_others_between && !is_there_itself(work_.workspace, path)) {
        file.moment = spans.back().first;
      }
      files.emplace(path, std::move(file));
    }
    for (const std::string& path : doubtful_)
      files.try_emplace(path, RetiredFile{.is_doubtful = true});
    for (const auto& [path, moved] : moved_) {
      std::tie(files.at(path).moved_at, files.at(path).moved_from) = moved;
    }
    return files;
  }

  // Whether the turns have begun what git has noted in this file, such as a merge.
  bool have_begun(const fs::path& note) const {
    const std::uint64_t begun = change_time(note);
    return begun > time(0) && ran_unseen(begun, begun) && !ran_beside("", begun, begun);
  }

 private:
  std::uint64_t time(std::size_t moment) const { return work_.moments[moment].captured_at_ms; }
  // Since when others may have written what the checkpoint of that moment doesn't have.
  std::uint64_t begin(std::size_t moment) const { return work_.moments[moment].whole_until(); }
  std::size_t last() const { return work_.moments.size() - 1; }
  // The last of them before `then`.
  std::size_t moment_before(std::uint64_t then) const {
    std::size_t at = 0;
    while (at + 2 < work_.moments.size() && time(at + 1) <= then) ++at;
    return at;
  }

  bool ran_unseen(std::uint64_t begin, std::uint64_t end, bool only_unwatched = false) const {
    return std::ranges::any_of(work_.unseen, [&](const RetiredWork::Span& it) {
      return begin <= it.end && it.begin <= end + kClockTick && !(only_unwatched && it.is_watched);
    });
  }

  bool is_on_others_record(const std::string& path, std::uint64_t begin, std::uint64_t end) const {
    const auto found = work_.others.find(path);
    return found != work_.others.end() &&
           std::ranges::any_of(found->second, [&](const TurnStep& it) {
             return begin <= it.end() && it.begun_at_ms <= end;
           });
  }

  // Whether a tool of somebody else may have written the file as well.
  bool ran_beside(const std::string& path, std::uint64_t begin, std::uint64_t end) const {
    return std::ranges::any_of(work_.beside, [&](const RetiredWork::Beside& it) {
      return begin <= it.end + kClockTick && it.begin <= end + kClockTick &&
             (it.folder.empty() || path.starts_with(it.folder + "/"));
    });
  }

  // Whether a file that others have edited between a moment and the next was also changed before
  // or after these edits, while an unseen tool ran.
  bool is_changed_beside(const std::string& path, std::size_t at, std::size_t next,
                         const MomentChange& change) const {
    const auto is_unseen = [&](std::uint64_t changed) {
      return changed > time(at) && ran_unseen(changed, changed);
    };
    const std::vector<TurnStep>& steps = work_.others.at(path);
    // The user may have given an edited file its name.
    const auto is_left_by_any = [&](const std::string& digest) {
      return std::ranges::count(steps, digest, &TurnStep::after) > 0 ||
             std::ranges::any_of(work_.edits, [&](const auto& it) {
               return (it.first == path || !digest.empty()) &&
                      std::ranges::count(it.second, digest, &TurnStep::after) > 0;
             });
    };
    std::uint64_t last = 0;
    bool is_left_there = false;
    for (const TurnStep& it : steps) {
      if (it.end() < begin(at) || it.begun_at_ms > time(next)) continue;
      if (it.end() >= last) is_left_there = !it.after.empty();
      last = std::max(last, it.end());
      if (is_left_by_any(it.before)) continue;
      // Files don't tell when they were removed.
      const bool is_lost = it.before.empty() && !change.is_new;
      if (is_lost ? ran_unseen(time(at), it.begun_at_ms) : is_unseen(it.found_at_ms)) return true;
    }
    if (change.is_gone && is_left_there && !is_left_by_any("")) return ran_unseen(last, time(next));
    const std::uint64_t changed = changed_at(path, next).value_or(0);
    return changed > last + kClockTick && is_unseen(changed);
  }

  // Whether the checkpoint of that moment says nothing of the file.
  bool leaves_out(std::size_t moment, const std::string& path) const {
    const auto& [paths, but] = left_out_[moment];
    if (paths.empty() || but.contains(path)) return false;
    if (moment == last() && !is_there_itself(work_.workspace, path)) return false;
    for (std::size_t end = path.find('/'); end != path.npos; end = path.find('/', end + 1)) {
      if (paths.contains(path.substr(0, end))) return true;
    }
    return paths.contains(path);
  }

  // Of files that both moments know. Between two that don't follow each other, only those that the
  // next one has left out.
  const Differences& differences(std::size_t at, std::size_t next) {
    const auto [found, is_new] = differences_.try_emplace({at, next});
    Differences& known = found->second;
    if (!is_new) return known;
    if (!trees_) {
      std::vector<const CheckpointSnapshot*> all;
      for (const CheckpointSnapshot& it : work_.moments) all.push_back(&it);
      trees_.emplace(work_.workspace, all);
    }
    // What others have committed may have come and gone between the two.
    const CheckpointSnapshot &before = work_.moments[at], &after = work_.moments[next];
    for (const CheckpointFileRecord& file : after.files) {
      if (file.deleted && before.git_head != after.git_head && work_.brought.contains(file.path) &&
          std::ranges::count(before.files, file.path, &CheckpointFileRecord::path) == 0) {
        known.emplace(file.path, MomentChange{.is_gone = true});
      }
    }
    const std::string &from = trees_->ids()[at], &to = trees_->ids()[next];
    if (from == to) return known;
    const std::string text =
        trees_->git({"diff-tree", "-r", "-z", "--raw", "--no-abbrev", "--no-renames",
                     "--no-ext-diff", "--end-of-options", from, to, "--"});
    for (const RawChange& it : raw_changes(text)) {
      MomentChange change{.is_gone = it.mode == RawChange::kNone,
                          .is_new = it.old_mode == RawChange::kNone};
      change.content = change.is_new ? it.id : it.old_id;
      for (const std::string_view mode : {it.old_mode, it.mode}) {
        if (mode != "100644" && mode != "100755" && mode != RawChange::kNone) {
          change.odd_mode = mode;
        }
      }
      const std::string path(it.path);
      if (leaves_out(at, path) || leaves_out(next, path)) continue;
      if (next > at + 1 && !leaves_out(at + 1, path)) continue;
      known.insert_or_assign(path, std::move(change));
    }
    return known;
  }

  // Nothing when nobody knows it any more.
  std::optional<std::uint64_t> changed_at(const std::string& path, std::size_t moment) const {
    const CheckpointSnapshot& then = work_.moments[moment];
    const auto file = std::ranges::find(then.files, path, &CheckpointFileRecord::path);
    if (file != then.files.end() && file->changed_at_ms > 0) return file->changed_at_ms;
    const std::uint64_t now = change_time(work_.workspace / path);
    if (now == 0 || now > then.captured_at_ms + kClockTick) return std::nullopt;
    return now;
  }

  bool is_untold(std::size_t at, std::size_t next) const {
    return std::ranges::any_of(work_.untold, [&](const RetiredWork::Span& it) {
      return it.begin <= time(at) && time(next) <= it.end;
    });
  }

  void find_unseen(std::size_t at, std::size_t next) {
    const bool is_untold = this->is_untold(at, next);
    if (!is_untold && !ran_unseen(time(at), time(next))) return;
    std::multimap<std::string_view, std::string_view> before;  // contents and paths
    for (const std::size_t then : std::set{at + 1, next, last()}) {
      if (then > next && left_out_[next].paths.empty()) continue;
      for (const auto& [path, change] : differences(at, then)) {
        if (!change.is_new) before.emplace(change.content, path);
      }
    }
    for (const auto& [path, change] : differences(at, next)) {
      const auto changed = changed_at(path, next);
      const bool has_others = is_on_others_record(path, begin(at), time(next));
      if (has_others) {
        if (!is_changed_beside(path, at, next, change)) continue;
        shared_.insert(path);
      } else if (ran_beside(path, begin(at), changed.value_or(time(next)))) {
        shared_.insert(path);
      }
      std::vector<std::string> old_places;
      if (change.is_new) {
        const auto [first, end] = before.equal_range(change.content);
        for (auto it = first; it != end; ++it) old_places.emplace_back(it->second);
      }
      // Files don't tell that their folder was moved.
      const bool is_in_moved_folder = changed && *changed < time(at) &&
                                      std::ranges::any_of(old_places, [&](const fs::path& it) {
                                        return it.filename() == fs::path(path).filename();
                                      });
      // Nor does a folder that has taken the place of one.
      const bool is_lost =
          !changed || (change.is_gone && (is_folder(work_.workspace / path) ||
                                          !is_there_itself(work_.workspace, path)));
      const bool ran = is_lost ? ran_unseen(time(at), time(next)) : ran_unseen(*changed, *changed);
      // The last change may be that of the others.
      if (ran || has_others || is_in_moved_folder) {
        unseen_[path].emplace_back(at, next);
        if (!old_places.empty()) moved_.try_emplace(path, at, std::move(old_places));
      } else if (is_untold && !work_.edits.contains(path)) {
        unseen_[path].emplace_back(at, next);
        shared_.insert(path);
      } else if (changed && ran_unseen(time(at), *changed)) {
        doubtful_.insert(path);
      }
    }
  }

  // Whether somebody else has changed the file from one moment to another.
  bool is_others_between(const std::string& path, std::size_t from, std::size_t to) {
    const auto known = unseen_.find(path);
    for (std::size_t at = from; at < to; ++at) {
      const bool is_known =
          known != unseen_.end() && std::ranges::count(known->second, std::pair(at, at + 1)) > 0;
      if (!is_known && differences(at, at + 1).contains(path)) return true;
    }
    return false;
  }

  // Whether what an edit has found may be the doing of a command since then.
  bool may_be_unseen_doing(const std::string& path, const TurnStep& edit, std::uint64_t since,
                           bool only_unwatched = false) const {
    if (is_on_others_record(path, since, edit.begun_at_ms)) return false;
    return edit.found_at_ms > 0 ? edit.found_at_ms + kClockTick >= since &&
                                      ran_unseen(edit.found_at_ms, edit.found_at_ms, only_unwatched)
                                : ran_unseen(since, edit.begun_at_ms, only_unwatched);
  }

  // The same of a file that git is to ignore, so that no checkpoint tells what it held. Others may
  // have written around what a command has done.
  bool has_hidden_doing(const std::string& path, const TurnStep& first, std::size_t own) const {
    if (own == 0 || first.before.empty() || has_file(work_.moments[own], path)) return false;
    if (may_be_unseen_doing(path, first, begin(0))) return true;
    const auto is_commands = [&](std::uint64_t found_at) {
      return found_at > time(0) && ran_unseen(found_at, found_at) &&
             !is_on_others_record(path, found_at, found_at);
    };
    const auto others = work_.others.find(path);
    return is_commands(first.found_at_ms) ||
           (others != work_.others.end() &&
            std::ranges::any_of(others->second, [&](const TurnStep& it) {
              return it.end() <= first.begun_at_ms && is_commands(it.found_at_ms);
            }));
  }

  // Whether the file has changed between two of the turns, when none of their tools ran.
  bool has_changed_idly(const std::string& path, std::uint64_t since, std::uint64_t until) {
    for (std::size_t at = 0; at + 1 < work_.moments.size(); ++at) {
      const std::uint64_t begin = time(at), end = time(at + 1);
      const auto ran = [&](const RetiredWork::Span& it) {
        return begin < it.end && it.begin < end;
      };
      if (begin >= since && end <= until && std::ranges::none_of(work_.unseen, ran) &&
          differences(at, at + 1).contains(path)) {
        return true;
      }
    }
    return false;
  }

  // Whether somebody else's tool ran before the file became what the edit has found.
  bool was_found_beside(const std::string& path, const TurnStep& edit, std::uint64_t since) const {
    return edit.found_at_ms > 0 &&
           ran_beside(path, std::min(since, edit.found_at_ms), edit.found_at_ms);
  }

  // Whether a command has changed the file, and no edit that followed has taken note of that.
  bool is_changed_after_edits(const std::string& path, const std::vector<TurnStep>& edits) const {
    const auto unseen = unseen_.find(path);
    return unseen != unseen_.end() && std::ranges::any_of(unseen->second, [&](const auto& span) {
             const auto changed = changed_at(path, span.second);
             return !changed || std::ranges::none_of(edits, [&](const TurnStep& it) {
               return *changed <= it.begun_at_ms + kClockTick &&
                      it.begun_at_ms <= time(span.second) + kClockTick;
             });
           });
  }

  // Whether an edited file had this name at that moment, and somebody has renamed it since: then it
  // goes back by its new one.
  bool has_another_name(const std::string& path, std::size_t then) const {
    const auto& files = work_.moments[then].files;
    const auto file = std::ranges::find(files, path, &CheckpointFileRecord::path);
    return file != files.end() && file->sha256 && !is_there_itself(work_.workspace, path) &&
           std::ranges::any_of(work_.edits, [&](const auto& it) {
             return std::ranges::count(it.second, *file->sha256, &TurnStep::after) > 0;
           });
  }

  // What the last checkpoint before that moment has of a file that isn't as committed.
  std::optional<std::string> held_before(std::uint64_t then, const std::string& path) const {
    const auto next =
        std::ranges::upper_bound(work_.moments, then, {}, &CheckpointSnapshot::captured_at_ms);
    if (next == work_.moments.begin()) return std::nullopt;
    const auto& files = std::prev(next)->files;
    const auto file = std::ranges::find(files, path, &CheckpointFileRecord::path);
    return file == files.end() ? std::nullopt : file->sha256;
  }

  RetiredFile edited(const std::string& path, const std::vector<TurnStep>& edits) {
    const TurnStep& first = edits.front();
    RetiredFile file{.found = &first,
                     .is_others_between = shared_.contains(path),
                     .is_changed_unseen = is_changed_after_edits(path, edits)};
    const auto unseen = unseen_.find(path);
    if (!work_.moments.empty()) {
      const std::size_t own = moment_before(first.begun_at_ms);
      file.moment = own;
      // A command may have been there first.
      if (unseen != unseen_.end() && unseen->second.front().first < own) {
        file.moment = unseen->second.front().first;
        file.is_others_between |= is_others_between(path, *file.moment + 1, own);
        file.found = nullptr;
        // Somebody else may have written right before the edit.
        file.is_others_between |= first.found_at_ms + kClockTick >= begin(own) &&
                                  !ran_unseen(first.found_at_ms, first.found_at_ms);
      } else if (may_be_unseen_doing(path, first, begin(own)) ||
                 has_hidden_doing(path, first, own)) {
        file.found = nullptr;
        file.is_others_between |= was_found_beside(path, first, begin(own));
      }
    }
    // What a command has done before the first edit isn't among the edits.
    file.is_changed_unseen |= !file.found;
    // Whatever these edits have left, or found at first, is nobody else's.
    std::set<std::string> known = {first.before};
    const TurnStep* last = nullptr;
    for (const TurnStep& it : edits) {
      if (last && !known.contains(it.before) &&
          (was_found_beside(path, it, last->begun_at_ms) ||
           has_changed_idly(path, last->begun_at_ms, it.begun_at_ms) ||
           !may_be_unseen_doing(path, it, last->begun_at_ms, true))) {
        file.is_others_between = true;
      }
      known.insert(it.after);
      last = &it;
    }
    const fs::path place = work_.workspace / path;
    if (known.contains(digest_at(place))) return file;
    const std::uint64_t changed = change_time(place);
    // What a pull has changed is among nobody's edits, nor is what its command has done before.
    const bool is_pulled =
        work_.brought.contains(path) && held_before(changed, path) == last->after;
    if (changed == 0 || !ran_unseen(changed, changed, !is_pulled) ||
        ran_beside(path, last->begun_at_ms, changed) ||
        is_on_others_record(path, last->begun_at_ms, changed + kClockTick)) {
      file.is_others_since = true;
    }
    return file;
  }

  const RetiredWork& work_;
  std::optional<CheckpointTrees> trees_;  // of all moments
  struct LeftOut {
    FilePaths paths;
    FilePaths but;  // files in such folders that were taken all the same
  };
  std::vector<LeftOut> left_out_;  // by moment
  using Between = std::pair<std::size_t, std::size_t>;
  std::map<Between, Differences> differences_;
  std::map<std::string, std::vector<Between>> unseen_;  // the moments around such changes
  // Where new files may have come from.
  std::map<std::string, std::pair<std::size_t, std::vector<std::string>>> moved_;
  std::set<std::string> doubtful_;  // see RetiredFile
  std::set<std::string> shared_;    // those that others have edited between the same moments
};

// Whether the file, or anything in the folder, was written or replaced after that moment.
bool is_written_since(const fs::path& path, std::uint64_t moment) {
  if (change_time(path) > moment) return true;
  if (!is_folder(path)) return false;
  std::error_code error;
  for (fs::directory_iterator it(path, error), end; !error && it != end; it.increment(error)) {
    if (it->path().filename() != ".git" && is_written_since(it->path(), moment)) return true;
  }
  return false;
}

// A path as a checkpoint names it may be written in another way on disk: it's always valid text.
fs::path find_on_disk(const fs::path& workspace, const std::string& shown) {
  const fs::path path = workspace / shown;
  if (is_there(path)) return path;
  std::error_code error;
  for (fs::directory_iterator it(path.parent_path(), error), end; !error && it != end;
       it.increment(error)) {
    if (to_utf8(it->path().filename().native()) == path.filename()) return it->path();
  }
  return {};
}

std::set<std::string_view> lines_in(const std::string& text) {
  const auto lines = split_lines(text);
  return {lines.begin(), lines.end()};
}

// Of files that have gone back: what is staged of them, if it has lines that went, or lacks some
// that came back. No checkpoint has seen most texts that a command stages on its way.
RefusedTexts staged_with_what_went(const RetiredWork& work, const std::vector<std::string>& files) {
  std::vector<std::string> paths, ids, old_ids;
  const CheckpointSnapshot& then = work.moments.back();
  for (const CheckpointFileRecord& it : then.files) {
    if (!it.staged || !it.staged->starts_with("100") || std::ranges::count(files, it.path) == 0) {
      continue;
    }
    paths.push_back(it.path);
    ids.push_back(it.staged->substr(it.staged->find(' ') + 1));
    old_ids.push_back(it.blob_oid.value_or("0"));  // of one that was deleted there is none
  }
  RefusedTexts refused;
  const Blobs staged(work.workspace, ids), old(then.store.value_or(then.workspace_path), old_ids);
  for (std::size_t at = 0; at < ids.size(); ++at) {
    const std::string was(old.texts()[at].value_or(""));
    const std::string is = read_file(work.workspace / paths[at]).value_or("");
    const std::string text(staged.texts()[at].value_or(""));
    const auto before = lines_in(was), after = lines_in(is), lines = lines_in(text);
    const auto differs = [&](std::string_view line) {
      return before.contains(line) != after.contains(line) &&
             before.contains(line) == lines.contains(line);
    };
    if (std::ranges::any_of(before, differs) || std::ranges::any_of(after, differs)) {
      refused[paths[at]].insert(ids[at]);
    }
  }
  return refused;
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
    if (Finder(work).have_begun(git->own / note)) {
      git_bytes(work.workspace, {command, "--quit"}, {.changes = true});
    }
  }
}

// The branch of a rebase that the turns have begun and nobody has concluded: it stands where it
// was, and git has only left it. Nothing when somebody else has gone on from there.
std::optional<std::string> find_rebased(const RetiredWork& work) {
  const auto git = git_directories(work.workspace);
  if (!git) return std::nullopt;
  for (const char* const name : {"rebase-merge", "rebase-apply"}) {
    const fs::path notes = git->own / name, branch = notes / "head-name";
    const std::string ref(trim(read_file(branch).value_or("")));
    if (!ref.starts_with("refs/heads/")) continue;
    // Each step changes the folder, and each commit the log.
    const Finder finder(work);
    const bool is_theirs = finder.have_begun(branch) && finder.have_begun(notes) &&
                           finder.have_begun(git->own / "logs/HEAD");
    return is_theirs ? std::optional(ref) : std::nullopt;
  }
  return std::nullopt;
}

// Ends it where the branch stands, with the files as they are. What git has put aside for it is
// among the user's stashes then.
void quit_rebasing(const RetiredWork& work) {
  if (!work.rebased) return;
  for (std::vector<std::string> step : {std::vector<std::string>{"rebase", "--quit"},
                                        {"symbolic-ref", "HEAD", *work.rebased},
                                        {"reset", "-q"}}) {
    git_bytes(work.workspace, std::move(step), {.changes = true});
  }
}

}  // namespace

std::optional<FileState> KeptState::load() const {
  if (digest.empty()) return FileState();
  if (blob.empty()) return std::nullopt;
  FileState state = look(blob);
  if (!state.exists) return std::nullopt;
  state.mode = mode;
  return state;
}

std::optional<fs::path> place_in(const fs::path& workspace, const fs::path& recorded) {
  fs::path inside;
  if (is_within(recorded, workspace)) {
    inside = recorded.lexically_relative(workspace);
  } else {
    // The way to the workspace may be named in another way.
    fs::path top;
    for (const fs::path& name : recorded) {
      top /= name;
      std::error_code error;
      if (fs::canonical(top, error) != workspace || error) continue;
      inside = recorded.lexically_relative(top);
      break;
    }
  }
  if (inside.empty() || inside == ".") return std::nullopt;
  const bool is_gits = std::ranges::any_of(
      inside, [](const fs::path& name) { return equal_ignoring_case(name.native(), ".git"); });
  return is_gits ? std::nullopt : std::optional(workspace / inside);
}

void RetiredWork::add(std::vector<TurnCheckpointRecord> checkpoints,
                      const std::vector<TurnCheckpointRecord>& in_turns, bool tells_all) {
  const auto now = static_cast<std::uint64_t>(unix_milliseconds());
  clock_went_back =
      !std::ranges::is_sorted(checkpoints, {}, &TurnCheckpointRecord::captured_at_ms) ||
      (!checkpoints.empty() && checkpoints.back().captured_at_ms > now + kClockTick);
  if (clock_went_back) {
    tells_all = true;
    untold.push_back({0, std::numeric_limits<std::uint64_t>::max()});
  } else {
    checkpoints.insert(checkpoints.end(), in_turns.begin(), in_turns.end());
    std::ranges::stable_sort(checkpoints, {}, &TurnCheckpointRecord::captured_at_ms);
  }
  const TurnCheckpointRecord* unnoted = nullptr;  // a turn of which nobody knows what ran
  const auto end_at = [&](std::uint64_t end) {
    if (unnoted) unseen.push_back({unnoted->captured_at_ms, end});
    unnoted = nullptr;
  };
  for (const TurnCheckpointRecord& it : checkpoints) {
    // Only the first moment of a turn has the permissions of all files.
    auto permissions = moments.empty() ? std::nullopt : moments.back().permissions;
    moments.push_back(it.snapshot);
    if (!moments.back().permissions) moments.back().permissions = std::move(permissions);
    if (!tells_all && it.boundary == TurnCheckpointBoundary::before_turn) {
      untold.push_back({it.captured_at_ms, it.captured_at_ms});
    } else if (!tells_all && !untold.empty()) {
      untold.back().end = it.captured_at_ms;
    }
    end_at(it.captured_at_ms);
    if (!it.notes_tools && it.boundary == TurnCheckpointBoundary::before_turn) unnoted = &it;
  }
  end_at(now);
}

void RetiredWork::add(const OpenReview& review, const std::string& session_id, const TurnCut& cut,
                      std::uint64_t since) {
  const ReviewIndex& index = review.index();
  const auto path_of = [&](const std::string& recorded) -> std::optional<std::string> {
    const auto place = place_in(workspace, review.resolve(recorded));
    if (!place) return std::nullopt;
    return place->lexically_relative(workspace).native();
  };
  const auto add_edit = [&](const std::string& session, const std::string& path,
                            const TurnStep& step) {
    if (session != session_id) {
      others[path].push_back(step);
    } else if (step.begun_at_ms >= since && cut.takes(step.turn_id, step.turn_index)) {
      edits[path].push_back(step);
    }
  };
  const auto noted = review.steps_since(since);
  for (const auto& [session, steps] : noted) {
    for (const TurnStep& it : steps) {
      if (it.file_path) {
        if (const auto path = path_of(*it.file_path)) {
          add_edit(session, *path, it);
        } else if (session == session_id && it.begun_at_ms >= since &&
                   cut.takes(it.turn_id, it.turn_index)) {
          elsewhere.emplace(review.resolve(*it.file_path), it);
        }
      } else if (session == session_id && it.begun_at_ms >= since) {
        if (it.ended_at_ms > 0 || it.is_running) {
          unseen.push_back({it.begun_at_ms, it.end(), it.ended_at_ms > 0});
          continue;
        }
        // It has died with its daemon, and nobody knows when. Others may have written since.
        Span& whole = untold.emplace_back(0, std::numeric_limits<std::uint64_t>::max());
        for (const CheckpointSnapshot& moment : moments) {
          const bool is_before = moment.captured_at_ms <= it.begun_at_ms;
          (is_before ? whole.begin : whole.end) = moment.captured_at_ms;
          if (!is_before) break;
        }
      } else if (session != session_id && it.end() >= since) {
        if (!session.empty()) sessions_beside.insert(session);
        const fs::path directory = it.directory.value_or(workspace);
        if (is_within(workspace, directory)) {
          beside.push_back({it.begun_at_ms, it.end()});
        } else if (is_within(directory, workspace)) {
          beside.push_back({it.begun_at_ms, it.end(), directory.lexically_relative(workspace)});
        }
      }
    }
  }
  for (const auto& [session, all] : index.sessions) {
    const auto steps = std::ranges::find(noted, session, &TurnSteps::session_id);
    for (const OperationRecord& it : all.operations) {
      const auto path = path_of(it.file_path);
      if (!path) continue;
      const auto keep = [&](const RecordedState& state) {
        const FileState then = review.state(state);
        const bool is_kept = then.content || !then.stored_at.empty();
        return KeptState{.digest = digest_of(then),
                         .blob = is_kept && !then.link ? review.blob_path(state) : fs::path(),
                         .mode = then.mode};
      };
      if (session == session_id) kept[*path].push_back({keep(it.before), keep(it.after)});
      // Earlier versions noted no steps.
      const bool is_noted =
          steps != noted.end() && std::ranges::any_of(steps->steps, [&](const auto& step) {
            return step.file_path == it.file_path && step.ended_at_ms == it.time_ms();
          });
      if (is_noted) continue;
      const auto digest = [&](const RecordedState& state) {
        return digest_of({.exists = state.existed, .content = review.content(state)});
      };
      add_edit(session, *path,
               {.turn_id = it.turn_id,
                .turn_index = it.turn_index,
                .begun_at_ms = it.time_ms(),
                .ended_at_ms = it.time_ms(),
                .file_path = it.file_path,
                .before = digest(it.before),
                .after = digest(it.after)});
    }
  }
  for (auto& [path, all] : edits) std::ranges::stable_sort(all, {}, &TurnStep::begun_at_ms);
}

void RetiredWork::add_moments_of_others(const CheckpointStore& checkpoints) {
  if (moments.empty()) return;
  for (const std::string& session : sessions_beside) {
    for (TurnCheckpointRecord& it : checkpoints.list_in_turns(session)) {
      const CheckpointSnapshot& first = moments.front();
      if (it.captured_at_ms > first.captured_at_ms && it.workspace_path == first.workspace_path &&
          it.snapshot.checkpoint_commit) {
        it.snapshot.permissions = first.permissions;
        moments.push_back(std::move(it.snapshot));
      }
    }
  }
  if (!clock_went_back) {
    std::ranges::stable_sort(moments, {}, &CheckpointSnapshot::captured_at_ms);
  }
}

void RetiredWork::add_now(CheckpointSnapshot now) {
  moments.push_back(std::move(now));
  if ((rebased = find_rebased(*this))) {
    CheckpointSnapshot& last = moments.back();
    last.git_branch = rebased->substr(std::string_view("refs/heads/").size());
    last.git_head = trim(git_bytes(workspace, {"rev-parse", *rebased}));
  }
  const auto &then = moments.front().git_head, &head = moments.back().git_head;
  if (!then || !head || then == head) return;
  const std::uint64_t begin = moments.front().captured_at_ms / 1000;
  const auto made_here = commits_made_since(workspace, begin);
  // Nobody may have the old one any more, once he has replaced it.
  const bool is_there = run_git(workspace, {"cat-file", "-e", *then}).status.success();
  const std::string since = is_there ? "^" + *then : "--max-age=" + std::to_string(begin);
  // "{id} {parent} {parent}"
  const std::string commits = git_bytes(workspace, {"rev-list", "--parents", since, *head});
  std::string ours, others;
  for (std::string_view line : split_lines(commits)) {
    const std::string_view id = take_until(' ', line);
    const bool is_merge = line.find(' ') != line.npos;
    if (made_here.contains(std::string(id))) {
      ours.append(id) += '\n';
    } else if (!is_merge) {
      others.append(id) += '\n';
    }
  }
  committed = files_in_commits(workspace, std::move(ours));
  brought = files_in_commits(workspace, std::move(others));
}

void RetiredWork::unstage(const std::vector<std::string>& files) const {
  if (moments.empty() || files.empty()) return;
  try {
    RefusedTexts texts = staged_with_what_went(*this, files);
    for (const std::string& path : files) texts[path].insert("");
    for (std::size_t at = 1; at < moments.size(); ++at) {
      for (const CheckpointFileRecord& it : moments[at].files) {
        const auto text = texts.find(it.path);
        if (text != texts.end() && it.blob_oid) text->second.insert(*it.blob_oid);
      }
    }
    StagedBefore before;
    for (const CheckpointFileRecord& it : moments.front().files) {
      if (it.staged) before.emplace(it.path, *it.staged);
    }
    quit_rebasing(*this);
    quit_merging(*this);
    give_back_staged(moments.front(), files);
    brask::unstage(workspace, texts, before);
  } catch (const std::exception& failure) {
    log_warning("changes",
                "What was taken back may still be staged: " + std::string(failure.what()));
  }
}

std::optional<std::string> RetiredWork::former_head() const {
  if (moments.empty() || moments.front().git_head == moments.back().git_head) return std::nullopt;
  return moments.front().git_head;
}

std::vector<std::string> RetiredWork::edited() const {
  std::vector<std::string> paths;
  for (const auto& [path, all] : edits) paths.push_back(path);
  return paths;
}

std::map<std::string, RetiredFile> files_changed_by(const RetiredWork& work) {
  return Finder(work).find();
}

namespace {

// Whether somebody else has written the file while such a tool ran, and it was gone before anything
// could keep what he had written.
bool was_never_kept(const RetiredWork& work, const std::string& path, const TurnStep& last) {
  const auto ran = std::ranges::any_of(work.unseen, [&](const RetiredWork::Span& it) {
    return it.begin <= last.end() + kClockTick && last.end() <= it.end + kClockTick;
  });
  if (!ran || last.after.empty()) return false;
  const auto next =
      std::ranges::upper_bound(work.moments, last.end(), {}, &CheckpointSnapshot::whole_until);
  if (next == work.moments.end() || !next->checkpoint_commit) return false;
  return !has_file(*next, path) &&
         std::ranges::count(next->omissions, path, &CheckpointOmission::path) == 0 &&
         run_git(work.workspace, {"check-ignore", "-q", "--no-index", "--", path}).status.code == 1;
}

}  // namespace

FilePaths lost_texts(const RetiredWork& work) {
  FilePaths names;
  for (const auto& [path, steps] : work.others) {
    const TurnStep& last = std::ranges::max(steps, {}, &TurnStep::end);
    if (was_never_kept(work, path, last)) names.insert(path);
  }
  return names;
}

FilePaths unseen_changes(const RetiredWork& work) {
  FilePaths names;
  std::uint64_t begin = std::numeric_limits<std::uint64_t>::max();
  for (const auto* spans : {&work.unseen, &work.untold}) {
    for (const RetiredWork::Span& it : *spans) begin = std::min(begin, it.begin - kClockTick);
  }
  if (begin == std::numeric_limits<std::uint64_t>::max() || work.moments.empty()) return names;
  const CheckpointSnapshot& then = work.moments.front();
  const CheckpointSnapshot& now = work.moments.back();
  for (const CheckpointOmission& it : then.omissions) {
    const fs::path place = find_on_disk(work.workspace, it.path);
    if (place.empty() || is_written_since(place, begin)) names.insert(it.path);
  }
  for (const std::string& path : then.ignored) {
    const fs::path place = find_on_disk(work.workspace, path);
    if (place.empty() || is_written_since(place, begin)) names.insert(path);
  }
  for (const CheckpointOmission& it : now.omissions) {
    const fs::path place = find_on_disk(work.workspace, it.path);
    if (!place.empty() && is_written_since(place, begin)) names.insert(it.path);
  }
  // Git tells nothing of files that the user has marked.
  for (const std::string& path : now.seen ? now.seen->marked : std::vector<std::string>()) {
    if (is_written_since(work.workspace / path, begin)) names.insert(to_utf8(path));
  }
  return names;
}

FilePaths changed_sparks(const RetiredWork& work, const fs::path& all) {
  const auto is_changed = [&](const fs::path& file) {
    const std::uint64_t changed = change_time(file);
    return std::ranges::any_of(work.unseen, [&](const RetiredWork::Span& it) {
      return it.begin <= changed + kClockTick && changed <= it.end + kClockTick;
    });
  };
  FilePaths names;
  std::error_code error;
  for (fs::directory_iterator spark(all, error), end; !error && spark != end;
       spark.increment(error)) {
    // What its page stores beside these is the user's.
    for (const char* const part : {"spark.json", "source", "assets"}) {
      const fs::path place = spark->path() / part;
      bool found = is_changed(place);
      std::error_code inner;
      for (fs::recursive_directory_iterator it(place, inner), last; !found && !inner && it != last;
           it.increment(inner)) {
        found = is_changed(it->path());
      }
      if (found) names.insert(to_utf8(spark->path().native()));
    }
  }
  return names;
}

}  // namespace brask
