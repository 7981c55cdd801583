#include "changes/rewind/changed_files.h"

#include <algorithm>
#include <set>
#include <utility>

#include "base/files/change_time.h"
#include "changes/checkpoints/on_disk.h"
#include "changes/checkpoints/snapshot_files.h"
#include "changes/review/file_state.h"
#include "changes/rewind/between_moments.h"

namespace brask {

namespace fs = std::filesystem;

namespace {

constexpr const char* kSavedSince = "Somebody else may have saved it right after a command";
constexpr const char* kParked = "What a command had done to it may be in 'git stash'";

// First it looks between each two checkpoints for what unseen tools have done, such as commands.
// Then it takes the edits: what each has found, and whether anybody has come in between.
class Finder {
 public:
  explicit Finder(const RetiredWork& work) : work_(work), moments_(work) {}

  std::map<std::string, RetiredFile> find() {
    for (std::size_t at = 0; at + 1 < work_.moments.size(); ++at) {
      find_unseen(at, at + 1);
      // Of what the next one has left out, the last knows at least what has become.
      if (at + 1 < last_ && moments_.has_gaps(at + 1)) find_unseen(at, last_);
    }
    std::map<std::string, RetiredFile> files;
    for (const auto& [path, edits] : work_.edits) {
      RetiredFile file = edited(path, edits);
      const bool has_others = file.is_others_between || file.is_others_since;
      if ((has_others || file.is_changed_unseen) && are_all(path, edits)) {
        file = {.moment = 0, .found = &edits.front()};
      }
      // What others have added is in the last version that there was.
      if (file.is_others_between && !is_there_itself(work_.workspace, path)) {
        for (const TurnStep& it : edits) {
          if (it.before.empty()) continue;
          file.found = &it;
          if (file.moment) file.moment = moments_.before(it.begun_at_ms);
        }
        if (const auto last = last_before_deletion(path, edits)) {
          file.found = nullptr;
          file.moment = last;
        }
      }
      files.emplace(path, file);
    }
    for (const auto& [path, spans] : unseen_) {
      if (files.contains(path) || has_another_name(path, spans.back().second)) continue;
      const auto [at, next] = spans.front();
      RetiredFile file{
          .moment = at,
          .is_others_between =
              shared_.contains(path) || (next < last_ && is_others_between(path, next, last_ - 1)),
          .is_others_since = next < last_ && is_others_between(path, last_ - 1, last_),
          .is_changed_unseen = true,
          .odd_mode = moments_.differences(at, next).find(path)->second.odd_mode};
      // What others have added is in the last version that there was.
      if (file.is_others_between) file.moment = spans.back().first;
      files.emplace(path, std::move(file));
    }
    for (const auto& [path, doubt] : doubtful_) {
      const auto [it, is_new] = files.try_emplace(path);
      if (is_new || doubt == kSavedSince) it->second.doubt = doubt;
    }
    for (auto& [path, file] : files) {
      file.is_unkept = unkept_.contains(path);
      file.moved_from = of_file(moved_, path);
      if (file.is_changed_unseen) file.now = follow(path);
    }
    return files;
  }

 private:
  using Between = std::pair<std::size_t, std::size_t>;

  // Whether somebody else's edit is on record as the doing of a tool that ran for a while, and
  // unseen tools of the turns may have changed the file in that time: the record has that, too.
  bool may_have_doing(const TurnStep& edit, std::size_t at) const {
    return std::ranges::any_of(work_.beside, [&](const RetiredWork::Beside& it) {
      return it.begin <= edit.begun_at_ms && edit.begun_at_ms <= it.end + kClockTick &&
             it.end <= edit.end() && moments_.time(at) < edit.begun_at_ms &&
             work_.ran_unseen(std::max(it.begin, moments_.time(at)), edit.begun_at_ms);
    });
  }

  enum class Doing { none, doubtful, certain };

  // Whether a file that others have edited between a moment and the next was also changed before
  // or after these edits, while an unseen tool ran.
  Doing done_beside(const std::string& path, std::size_t at, std::size_t next,
                    const MomentChange& change) const {
    const auto is_unseen = [&](std::uint64_t changed) {
      return changed > moments_.time(at) && work_.ran_unseen(changed, changed);
    };
    const std::vector<TurnStep>& steps = work_.others.at(path);
    // The user may have given an edited file its name.
    const auto is_left_by_any = [&](const std::string& digest, std::uint64_t until) {
      const auto has_left = [&](const TurnStep& it) {
        return it.after == digest && it.begun_at_ms <= until;
      };
      return std::ranges::any_of(steps, has_left) ||
             std::ranges::any_of(work_.edits, [&](const auto& it) {
               return (it.first == path || !digest.empty()) &&
                      std::ranges::any_of(it.second, has_left);
             });
    };
    std::uint64_t last = 0;
    std::string left;
    bool is_doubtful = false;
    for (const TurnStep& it : steps) {
      if (it.end() < moments_.begin(at) || it.begun_at_ms > moments_.time(next)) continue;
      if (it.end() >= last) left = it.after;
      last = std::max(last, it.end());
      is_doubtful |= may_have_doing(it, at);
      const std::string& found = it.stood.empty() ? it.before : it.stood;
      if (is_left_by_any(found, it.begun_at_ms)) continue;
      // Files don't tell when they were removed, and some records not when they were written.
      const bool is_lost = found.empty() ? !change.is_new()
                                         : it.found_at_ms == 0 && work_.held_at(at, path) != found;
      const bool ran = work_.ran_unseen(moments_.time(at), it.begun_at_ms);
      if (is_lost ? ran : is_unseen(it.found_at_ms)) return Doing::certain;
      // A tool of somebody else may have written around what the tool had done.
      is_doubtful |= ran && it.begun_at_ms > moments_.time(at) &&
                     work_.ran_beside(path, moments_.time(at), it.begun_at_ms) &&
                     work_.held_at(at, path) != found;
    }
    if (change.is_gone() && !left.empty() && !is_left_by_any("", moments_.time(next))) {
      if (work_.ran_unseen(last, moments_.time(next))) return Doing::certain;
    } else if (const auto changed = moments_.changed_at(path, next)) {
      const auto when = span_of(*changed, at, next);
      // Right after the others only the text tells.
      const bool is_later =
          when.end > last + kClockTick || (when.end + kClockTick > last && last > 0 &&
                                           work_.held_at(next, path).value_or(left) != left);
      if (*changed + work_.time_grain > moments_.time(at) && is_later) {
        if (work_.ran_unseen(std::max(when.begin, last), when.end)) return Doing::certain;
        // Who has written it last may have written around what the tool had done.
        if (work_.ran_unseen(std::max(last, moments_.time(at)), when.end)) return Doing::doubtful;
      }
      if (!is_doubtful && !work_.ran_unseen(*changed, *changed)) return Doing::none;
    }
    return is_doubtful || is_cut_off(path) ? Doing::doubtful : Doing::none;
  }

  RetiredWork::Span span_of(std::uint64_t changed, std::size_t at, std::size_t next) const {
    return work_.when(changed, moments_.begin(at), moments_.time(next));
  }

  bool ran_unseen(const RetiredWork::Span& changed, bool only_unwatched = false) const {
    return work_.ran_unseen(changed.begin, changed.end, only_unwatched);
  }

  // Whether somebody else may have written a file and no unseen tool, since its time says only so
  // much. Some time passes between a tool and the checkpoints beside it.
  bool is_unclear(const RetiredWork::Span& changed) const {
    constexpr std::uint64_t kPause = 300;  // ms
    return changed.begin < changed.end &&
           std::ranges::none_of(work_.unseen, [&](const RetiredWork::Span& it) {
             return it.begin <= changed.begin + kPause && changed.end <= it.end + kPause;
           });
  }

  // Whether somebody else's writing has no end: its daemon may have died long ago, before a tool of
  // the turns has changed the file.
  bool is_cut_off(const std::string& path) const {
    return std::ranges::any_of(work_.others.at(path), [](const TurnStep& it) {
      return it.ended_at_ms == 0 && it.lost_at_ms == 0;
    });
  }

  // Whether tools may have run between these moments of which nobody has told.
  bool is_untold(std::size_t at, std::size_t next) const {
    return std::ranges::any_of(work_.untold, [&](const RetiredWork::Span& it) {
      return it.begin <= moments_.time(at) && moments_.time(next) <= it.end;
    });
  }

  // Whether somebody may have saved the file after that moment and before an unseen tool has
  // changed it. Of what the session had edited before, the tool has found that out, and so it has
  // of what was saved since the last checkpoint.
  bool may_be_saved_before(const std::string& path, std::size_t at, std::uint64_t until) const {
    const auto& edits = of_file(work_.edits, path);
    return std::ranges::any_of(work_.unseen, [&](const RetiredWork::Span& it) {
      const bool is_known = it.is_watched && std::ranges::any_of(edits, [&](const TurnStep& edit) {
                              return edit.begun_at_ms <= it.begin ||
                                     (edit.found_at_ms > 0 && edit.found_at_ms <= it.begin);
                            });
      return it.is_unkept && !is_known && moments_.time(at) < it.begin &&
             it.begin <= until + kClockTick;
    });
  }

  // The files that somebody else has parked between these moments. What a command had done to them
  // before is parked as well.
  FilePaths find_parked(std::size_t at, std::size_t next) {
    if (!parked_) parked_ = parked_by_others(work_);
    FilePaths files;
    for (const auto& [time_s, entry] : *parked_) {
      if (time_s < moments_.time(at) / 1000 || time_s > moments_.time(next) / 1000) continue;
      const Differences& all = moments_.differences(at, next);
      for (const auto& [path, file] : entry) {
        const auto change = all.find(path);
        std::string before = file.before;
        if (change != all.end()) {
          if (change->second.after != file.before) continue;
          before = change->second.before;
        } else if (time_s * 1000 < moments_.time(at)) {
          continue;  // it may have been parked before
        }
        files.insert(path);
        if (before != file.after) doubtful_.emplace(path, kParked);
      }
    }
    return files;
  }

  // Finds the files that unseen tools have changed between these moments.
  void find_unseen(std::size_t at, std::size_t next) {
    const bool is_untold = this->is_untold(at, next);
    if (!is_untold && !work_.ran_unseen(moments_.time(at), moments_.time(next))) return;
    std::multimap<std::string_view, std::string_view> before;  // contents and paths
    for (const std::size_t then : std::set{at + 1, next, last_}) {
      if (then > next && !moments_.has_gaps(next)) continue;
      for (const auto& [path, change] : moments_.differences(at, then)) {
        if (!change.is_new()) before.emplace(change.before, path);
      }
    }
    const FilePaths parked = find_parked(at, next);
    for (const auto& [path, change] : moments_.differences(at, next)) {
      if (parked.contains(path)) continue;
      const auto changed = moments_.changed_at(path, next);
      const auto when = span_of(changed.value_or(0), at, next);
      const bool has_others =
          work_.is_on_others_record(path, moments_.begin(at), moments_.time(next));
      if (has_others) {
        const Doing doing = done_beside(path, at, next, change);
        if (doing == Doing::doubtful) doubtful_[path] = kSavedSince;
        if (doing != Doing::certain) continue;
        shared_.insert(path);
      } else if (work_.ran_beside(path, moments_.begin(at),
                                  changed ? when.end : moments_.time(next))) {
        shared_.insert(path);
      }
      std::vector<std::string> old_places;
      if (change.is_new()) {
        const auto [first, end] = before.equal_range(change.after);
        for (auto it = first; it != end; ++it) old_places.emplace_back(it->second);
      }
      // Files don't tell that their folder was moved.
      const bool is_in_moved_folder = changed && *changed < moments_.time(at) &&
                                      std::ranges::any_of(old_places, [&](const fs::path& it) {
                                        return it.filename() == fs::path(path).filename();
                                      });
      // Nor does a folder that has taken the place of one.
      const bool is_lost =
          !changed || (change.is_gone() && (is_folder(work_.workspace / path) ||
                                            !is_there_itself(work_.workspace, path)));
      const bool ran = is_lost ? work_.ran_unseen(moments_.time(at), moments_.time(next))
                               : ran_unseen(when) && !is_unclear(when);
      // The last change may be that of the others.
      if (ran || has_others || is_in_moved_folder) {
        if (may_be_saved_before(path, at, changed ? when.end : moments_.time(next))) {
          if (shared_.insert(path).second) unkept_.insert(path);
        }
        unseen_[path].emplace_back(at, next);
        if (!old_places.empty()) moved_.try_emplace(path, std::move(old_places));
      } else if (is_untold && !work_.edits.contains(path)) {
        unseen_[path].emplace_back(at, next);
        shared_.insert(path);
      } else if (changed && work_.ran_unseen(moments_.time(at), when.end) &&
                 !is_left_by_edit(path, next)) {
        doubtful_[path] = kSavedSince;
      }
    }
  }

  bool is_unseen_doing(const std::string& path, std::size_t at) const {
    return std::ranges::count(of_file(unseen_, path), std::pair(at, at + 1)) > 0;
  }

  // Whether an edit of the turns has left what the file was at that moment.
  bool is_left_by_edit(const std::string& path, std::size_t moment) const {
    const auto& edits = of_file(work_.edits, path);
    const auto held = edits.empty() ? std::nullopt : work_.held_at(moment, path);
    return held && std::ranges::count(edits, *held, &TurnStep::after) > 0;
  }

  // From moment to moment, since the turns have first changed it. Nothing when they may have
  // removed it themselves.
  std::optional<Whereabouts> follow(const std::string& path) {
    if (work_.moments.empty() || work_.clock_went_back) return std::nullopt;
    const auto& unseen = of_file(unseen_, path);
    const auto& edits = of_file(work_.edits, path);
    std::size_t first = unseen.empty() ? last_ : unseen.front().first;
    if (!edits.empty()) first = std::min(first, moments_.before(edits.front().begun_at_ms));
    Whereabouts it{.path = path};
    for (std::size_t at = first; at < last_; ++at) {
      const Differences& all = moments_.differences(at, at + 1);
      const auto change = all.find(it.path);
      if (change == all.end()) continue;
      const bool is_unseen = is_unseen_doing(it.path, at);
      const bool is_own = is_unseen || is_left_by_edit(it.path, at + 1);
      it.is_clear &= !(is_unseen && shared_.contains(it.path)) && !work_.edits.contains(it.path);
      BetweenMoments::Moved now{.path = it.path};
      if (change->second.is_gone()) {
        now = moments_.moved_to(it.path, at);
        const auto doubt = doubtful_.find(it.path);
        const bool may_be_own = is_own || is_untold(at, at + 1) ||
                                (doubt != doubtful_.end() && doubt->second == kSavedSince);
        if (now.path.empty() && may_be_own) return std::nullopt;
        it.is_removed_by_others = now.path.empty();
        if (it.is_removed_by_others) break;
        (is_own ? it.is_moved_by_turns : it.is_moved_by_others) = true;
      }
      if (is_own) {
        it.doings.push_back({at, it.path, now.path});
      } else {
        it.is_changed_by_others |= !now.is_same;
      }
      it.path = now.path;
    }
    // Another file may have taken its place since.
    const bool is_known = is_there_itself(work_.workspace, path)
                              ? it.path == path && !it.is_removed_by_others
                              : it.path != path || it.is_removed_by_others;
    const bool is_theirs = !it.doings.empty() || !edits.empty();
    return is_known && is_theirs ? std::optional(std::move(it)) : std::nullopt;
  }

  // Whether the file differs between these moments, and no unseen tool has done that.
  bool is_others_between(const std::string& path, std::size_t from, std::size_t to) {
    for (std::size_t at = from; at < to; ++at) {
      if (!is_unseen_doing(path, at) && moments_.differences(at, at + 1).contains(path)) {
        return true;
      }
    }
    return false;
  }

  // Whether what an edit has found may be the doing of a command since then.
  bool may_be_unseen_doing(const std::string& path, const TurnStep& edit, std::uint64_t since,
                           bool only_unwatched = false) const {
    if (work_.is_on_others_record(path, since, edit.begun_at_ms)) return false;
    return edit.found_at_ms > 0
               ? edit.found_at_ms + work_.time_grain + kClockTick >= since &&
                     ran_unseen(work_.when(edit.found_at_ms, since, edit.begun_at_ms),
                                only_unwatched)
               : work_.ran_unseen(since, edit.begun_at_ms, only_unwatched);
  }

  // Whether a command has moved the file to where its first edit has found it, and no checkpoint
  // was made in between. Files don't tell that their folder was moved.
  bool was_moved_there(const std::string& path, const TurnStep& first, std::size_t own) {
    if (first.before.empty() || own >= last_ || !is_unseen_doing(path, own)) return false;
    return moments_.differences(own, own + 1).find(path)->second.is_new() &&
           work_.ran_unseen(moments_.time(own), first.begun_at_ms);
  }

  // Whether a command may have changed the file before its first edit, and somebody else around
  // that: it had changed since anybody last knew it.
  bool is_changed_by_both(const std::string& path, const TurnStep& first, std::size_t own) const {
    const TurnStep* last = nullptr;
    for (const TurnStep& it : of_file(work_.others, path)) {
      const bool is_between = moments_.begin(own) <= it.end() && it.end() <= first.begun_at_ms;
      if (is_between && (!last || last->end() <= it.end())) last = &it;
    }
    const std::uint64_t since = last ? last->end() : moments_.time(own);
    return first.found_at_ms > since && work_.ran_unseen(since, first.found_at_ms) &&
           (last ? last->after : work_.held_at(own, path).value_or(first.before)) != first.before;
  }

  // Whether a command may have changed the file before its first edit, and somebody else around
  // that, if git is to ignore it: only the time of the last change is known.
  bool may_have_hidden_doing(const std::string& path, const TurnStep& first) const {
    std::vector<const TurnStep*> steps;
    for (const TurnStep& it : of_file(work_.others, path)) {
      if (it.end() <= first.begun_at_ms) steps.push_back(&it);
    }
    std::ranges::stable_sort(steps, {}, &TurnStep::end);
    const bool was_there = std::ranges::count(work_.moments.front().ignored, path) > 0;
    if (first.before.empty()) {
      return was_there && work_.ran_unseen(moments_.time(0), first.begun_at_ms) &&
             std::ranges::none_of(steps, [](const TurnStep* it) { return it->after.empty(); });
    }
    steps.push_back(&first);
    const TurnStep* last = nullptr;
    return std::ranges::any_of(steps, [&](const TurnStep* it) {
      const std::uint64_t since = last ? last->end() : moments_.time(0);
      const bool is_changed = !last || last->after != it->before;
      last = it;
      return is_changed && it->found_at_ms > since + kClockTick &&
             work_.ran_unseen(since, it->found_at_ms);
    });
  }

  // Whether the file has changed between two of the turns, when none of their tools ran.
  bool has_changed_idly(const std::string& path, std::uint64_t since, std::uint64_t until) {
    for (std::size_t at = 0; at + 1 < work_.moments.size(); ++at) {
      const std::uint64_t begin = moments_.time(at), end = moments_.time(at + 1);
      const auto ran = [&](const RetiredWork::Span& it) {
        return begin < it.end && it.begin < end;
      };
      if (begin >= since && end <= until && std::ranges::none_of(work_.unseen, ran) &&
          moments_.differences(at, at + 1).contains(path)) {
        return true;
      }
    }
    return false;
  }

  // The last moment that has what others have written into the file, if it was deleted since and no
  // edit tells of that: a command may have done it while somebody else's tool ran.
  std::optional<std::size_t> last_before_deletion(const std::string& path,
                                                  const std::vector<TurnStep>& edits) {
    const auto& unseen = of_file(unseen_, path);
    if (unseen.empty() || edits.back().after.empty()) return std::nullopt;
    const auto [at, next] = unseen.back();
    if (!moments_.differences(at, next).find(path)->second.is_gone()) return std::nullopt;
    const auto held = work_.held_at(at, path);
    const bool has_others = held && std::ranges::count(edits, *held, &TurnStep::after) == 0;
    return has_others ? std::optional(at) : std::nullopt;
  }

  // Whether somebody else's tool ran before the file became what the edit has found.
  bool was_found_beside(const std::string& path, const TurnStep& edit, std::uint64_t since) const {
    return edit.found_at_ms > 0 &&
           work_.ran_beside(path, std::min(since, edit.found_at_ms), edit.found_at_ms);
  }

  // Whether a command has changed the file, and no edit that followed has taken note of that.
  bool is_changed_after_edits(const std::string& path, const std::vector<TurnStep>& edits) const {
    return std::ranges::any_of(of_file(unseen_, path), [&](const Between& span) {
      const auto changed = moments_.changed_at(path, span.second);
      return !changed || std::ranges::none_of(edits, [&](const TurnStep& it) {
        return *changed <= it.begun_at_ms + kClockTick &&
               it.begun_at_ms <= moments_.time(span.second) + kClockTick;
      });
    });
  }

  // Whether the edits tell all that has become of the file since the first moment: each has found
  // what the one before had left, and nobody has seen anything else there. Then it doesn't matter
  // who else was at work.
  bool are_all(const std::string& path, const std::vector<TurnStep>& edits) {
    if (work_.moments.empty() || work_.clock_went_back || work_.others.contains(path) ||
        have_others_doing(path, edits)) {
      return false;
    }
    for (std::size_t at = 0; at < last_; ++at) {
      const bool is_changed = moments_.differences(at, at + 1).contains(path);
      if (is_changed && !is_left_by_edit(path, at + 1)) return false;
    }
    std::string held = edits.front().before;
    for (const TurnStep& it : edits) {
      if (held != (it.stood.empty() ? it.before : it.stood)) return false;
      held = it.after;
    }
    return digest_at(work_.workspace / path) == held &&
           work_.held_at(0, path) == edits.front().before;
  }

  // Whether one of the edits is what a command had left when it was over, and somebody else's tool
  // ran before the file became that: it may have the doing of both.
  bool have_others_doing(const std::string& path, const std::vector<TurnStep>& edits) const {
    const auto is_of_both = [&](const RetiredWork::Span& command, const TurnStep& edit) {
      const std::uint64_t written = edit.begun_at_ms;
      return command.is_watched && command.begin <= written &&
             written <= command.end + kClockTick && command.end <= edit.end() &&
             std::ranges::any_of(of_file(unseen_, path), [&](const Between& it) {
               const std::uint64_t begin = std::max(command.begin, moments_.begin(it.first));
               const std::uint64_t end = std::min(written, moments_.time(it.second));
               return begin <= end && work_.ran_beside(path, begin, end);
             });
    };
    return std::ranges::any_of(edits, [&](const TurnStep& edit) {
      return std::ranges::any_of(work_.unseen,
                                 [&](const auto& command) { return is_of_both(command, edit); });
    });
  }

  // Whether an edited file had this name at that moment, and somebody has renamed it since: then it
  // goes back by its new one.
  bool has_another_name(const std::string& path, std::size_t then) const {
    const CheckpointFileRecord* const file = moments_.record(then, path);
    return file && file->sha256 && !is_there_itself(work_.workspace, path) &&
           std::ranges::any_of(work_.edits, [&](const auto& it) {
             return std::ranges::count(it.second, *file->sha256, &TurnStep::after) > 0;
           });
  }

  // What the last checkpoint before that moment has of a file that isn't as committed.
  std::optional<std::string> held_before(std::uint64_t then, const std::string& path) const {
    const auto next =
        std::ranges::upper_bound(work_.moments, then, {}, &CheckpointSnapshot::captured_at_ms);
    if (next == work_.moments.begin()) return std::nullopt;
    const auto last = static_cast<std::size_t>(next - work_.moments.begin()) - 1;
    const CheckpointFileRecord* const file = moments_.record(last, path);
    return file ? file->sha256 : std::nullopt;
  }

  // When a file was changed that has this time now.
  RetiredWork::Span last_change(const std::string& path, std::uint64_t changed) {
    if (work_.time_grain == 0) return {changed, changed};
    for (std::size_t next = work_.moments.size(); next-- > 1;) {
      if (moments_.differences(next - 1, next).contains(path)) {
        return span_of(changed, next - 1, next);
      }
    }
    return {changed, changed + work_.time_grain};
  }

  // What has become of a file that the turns have edited.
  RetiredFile edited(const std::string& path, const std::vector<TurnStep>& edits) {
    const TurnStep& first = edits.front();
    RetiredFile file{
        .found = &first,
        .is_others_between = shared_.contains(path),
        .is_changed_unseen = is_changed_after_edits(path, edits) || have_others_doing(path, edits)};
    const auto& unseen = of_file(unseen_, path);
    if (work_.clock_went_back && !work_.moments.empty()) {
      file.moment = 0;
      // Nobody knows whether a command or somebody else came before the edit.
      if (work_.held_at(0, path).value_or(first.before) != first.before) {
        file.found = nullptr;
        file.is_others_between = true;
      }
    } else if (!work_.moments.empty()) {
      const std::size_t own = moments_.before(first.begun_at_ms);
      file.moment = own;
      // A command may have been there first.
      if (!unseen.empty() && unseen.front().first < own) {
        file.moment = unseen.front().first;
        file.is_others_between |= is_others_between(path, *file.moment + 1, own);
        file.found = nullptr;
        // Somebody else may have written right before the edit.
        file.is_others_between |= first.found_at_ms + kClockTick >= moments_.begin(own) &&
                                  !work_.ran_unseen(first.found_at_ms, first.found_at_ms);
      } else if (was_moved_there(path, first, own) ||
                 may_be_unseen_doing(path, first, moments_.begin(own))) {
        file.found = nullptr;
        file.is_others_between |= was_found_beside(path, first, moments_.begin(own));
      } else if (is_changed_by_both(path, first, own)) {
        file.found = nullptr;
        file.is_others_between = true;
      }
      // Whether git is to ignore it takes a process, so it's asked last.
      file.may_have_more = (file.found || first.before.empty()) &&
                           may_have_hidden_doing(path, first) &&
                           files_among(work_.moments[own], {path}).empty();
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
    // Where a command has removed it since, what others had added after the edits has gone with it.
    const auto& others = of_file(work_.others, path);
    if (!others.empty() && !work_.moments.empty() && !is_there_itself(work_.workspace, path)) {
      const TurnStep& theirs = std::ranges::max(others, {}, &TurnStep::end);
      file.is_others_between |= theirs.end() > last->end() && !theirs.after.empty() &&
                                work_.ran_unseen(theirs.end(), moments_.time(last_));
    }
    if (known.contains(digest_at(place))) return file;
    const std::uint64_t changed = change_time(place);
    const auto when = last_change(path, changed);
    // What a pull has changed is among nobody's edits, nor is what its command has done before.
    const bool is_pulled =
        work_.brought.contains(path) && held_before(changed, path) == last->after;
    if (changed == 0 || !ran_unseen(when, !is_pulled) || is_unclear(when) ||
        work_.ran_beside(path, last->begun_at_ms, when.end) ||
        work_.is_on_others_record(path, last->begun_at_ms, when.end + kClockTick)) {
      file.is_others_since = true;
    }
    return file;
  }

  const RetiredWork& work_;
  BetweenMoments moments_;
  std::optional<std::vector<ParkedFiles>> parked_;
  const std::size_t last_ = moments_.last();
  // Files that unseen tools have changed, with the moments around each change.
  std::map<std::string, std::vector<Between>> unseen_;
  // Where new ones of these may have come from.
  std::map<std::string, std::vector<std::string>> moved_;
  std::set<std::string> shared_;  // those that others may have changed between the same moments
  std::set<std::string> unkept_;  // those of them that nobody else is known to have changed
  std::map<std::string, const char*> doubtful_;  // see RetiredFile::doubt
};

}  // namespace

std::map<std::string, RetiredFile> files_changed_by(const RetiredWork& work) {
  return Finder(work).find();
}

}  // namespace brask
