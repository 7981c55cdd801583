#include "changes/rewind/timeline.h"

#include <algorithm>
#include <fstream>
#include <iterator>
#include <map>
#include <set>
#include <utility>

#include "base/files/change_time.h"
#include "base/git/history_log.h"
#include "base/git/raw_change.h"
#include "changes/checkpoints/checkpoint_trees.h"
#include "changes/checkpoints/moved_files.h"
#include "changes/checkpoints/on_disk.h"
#include "changes/checkpoints/snapshot_files.h"
#include "changes/rewind/brought_by_git.h"
#include "changes/undo/file_state.h"

namespace brask {

namespace fs = std::filesystem;

namespace {

constexpr const char* kUnknown = "?";

class Timeline {
 public:
  explicit Timeline(const RetiredWork& work) : work_(work), history_(work.workspace) {
    for (const auto* const all : {&work.edits, &work.others}) {
      for (const auto& [path, steps] : *all) {
        on_record_.insert(path);
        for (const TurnStep& it : steps) {
          if (it.moved_from.empty()) continue;
          moved_[it.moved_from] = path;
          came_from_[path] = it.moved_from;
        }
      }
    }
    std::vector<const CheckpointSnapshot*> moments;
    for (const CheckpointSnapshot& it : work.moments) {
      moments.push_back(&it);
      FilePaths& left_out = left_out_.emplace_back();
      for (const CheckpointOmission& omission : it.omissions) {
        left_out.insert(omission.path + (omission.is_link() ? "" : "/"));
      }
      // Of one that was renamed while a checkpoint was made it may know neither name.
      for (const auto& [now, old] : came_from_) {
        if (left_out.contains(old + "/")) left_out.insert(now + "/");
      }
      auto& files = uncommitted_.emplace_back();
      for (const CheckpointFileRecord& file : it.files) files.emplace(file.path, &file);
    }
    if (moments.size() < 2) return;
    trees_.emplace(work.workspace, moments);
    changes_ = trees_->changes();
  }

  std::vector<FilePast> find() {
    for (std::size_t at = 0; at + 1 < work_.moments.size(); ++at) {
      add_between(at, at + 1);
      // Of what the next one has left out the last may know what has become.
      if (at + 2 < work_.moments.size() && left_out_[at + 1] != left_out_[at]) {
        add_between(at, work_.moments.size() - 1);
      }
    }
    FilePaths unkept;
    std::map<std::string, fs::path> lost;  // by what their disk knows of them
    for (const auto& [path, edits] : work_.edits) {
      const std::size_t last = work_.moments.size() - 1;
      const bool is_kept = !work_.moments.empty() && held_at(0, path) && !is_left_out(last, path) &&
                           held_at(last, path);
      if (is_kept) continue;
      unkept.insert(path);
      if (is_there_itself(work_.workspace, place_now(path))) continue;
      for (const TurnStep& it : edits) lost.emplace(it.identity, work_.workspace / path);
    }
    const std::uint64_t since = work_.moments.empty() ? 0 : work_.moments.front().captured_at_ms;
    for (const auto& [old, now] : find_moved(work_.workspace, lost, since)) {
      moved_[old.lexically_relative(work_.workspace)] = now.lexically_relative(work_.workspace);
    }
    std::map<std::string, FilePaths> names;  // by where the files are now
    for (const std::string& path : unkept) names[place_now(path)].insert(path);
    for (const auto& [path, all] : names) add_records(path, all);
    for (auto& [path, row] : rows_) done_.push_back(std::move(row.past));
    for (FilePast& it : done_) join(it.steps);
    std::erase_if(
        done_, [](const FilePast& it) { return !it.has(Whose::turns) && !it.has(Whose::unclear); });
    return std::move(done_);
  }
  const Programs& programs() const { return programs_; }

 private:
  struct Row {
    FilePast past;
    std::optional<FileThen> last = {};
    std::uint64_t seen_at = 0;
    bool is_on_record = false;  // all that watched tools have done to it
    bool is_cut_off = false;    // somebody's writing
  };
  struct Step {
    std::string path;
    const TurnStep* it;
    Whose whose;
    std::optional<ToolSpan> tool;  // that has left this, whoever was at work beside it
    bool tells_beginning = false;  // only what was there when the tool began
  };

  // What a checkpoint has of a file that wasn't as its commit had it; else null.
  const CheckpointFileRecord* file_at(std::size_t moment, const std::string& path) const {
    const auto file = uncommitted_[moment].find(path);
    return file == uncommitted_[moment].end() ? nullptr : file->second;
  }
  std::optional<std::string> held_at(std::size_t moment, const std::string& path) const {
    return work_.held_at(moment, path, file_at(moment, path));
  }

  // Whether the checkpoint of that moment says nothing of the file.
  bool is_left_out(std::size_t moment, const std::string& path) const {
    const FilePaths& left_out = left_out_[moment];
    // The checkpoint may have some of such a folder all the same.
    if (left_out.empty() || file_at(moment, path)) return false;
    const bool is_last = moment + 1 == left_out_.size();
    if (is_last && !is_there_itself(work_.workspace, path)) return false;
    for (std::size_t end = path.find('/'); end != path.npos; end = path.find('/', end + 1)) {
      if (left_out.contains(path.substr(0, end + 1))) return true;
    }
    return left_out.contains(path) || left_out.contains(path + "/");
  }

  static std::uint64_t begun_at(const Step& step) {
    return step.tells_beginning ? step.tool->begin : step.it->begun_at_ms;
  }
  // When they were put on record: the clock of the disk is another one.
  static std::uint64_t noted_at(const Step& step) {
    return step.tells_beginning ? begun_at(step) : std::max(begun_at(step), step.it->ended_at_ms);
  }
  static void sort(std::vector<Step>& steps) { std::ranges::stable_sort(steps, {}, noted_at); }

  // How many of these steps, in order, a checkpoint has. Those that were made while it was may be
  // missing there: what the file held then tells.
  static std::size_t count_in(const CheckpointSnapshot& moment, const std::vector<Step>& steps,
                              const std::string& text) {
    const auto count_while = [&](const auto& holds) -> std::size_t {
      return std::ranges::find_if_not(steps, holds) - steps.begin();
    };
    const std::size_t sure = count_while(
        [&](const Step& it) { return noted_at(it) + kClockTick < moment.whole_until(); });
    const std::size_t most = std::max(
        sure, count_while([&](const Step& it) { return begun_at(it) < moment.captured_at_ms; }));
    for (std::size_t at = most; at > sure; --at) {
      if (steps[at - 1].it->after == text) return at;
    }
    for (std::size_t at = sure; at < most; ++at) {
      if (steps[at].it->before == text) return at;
    }
    return most;
  }

  // What is on record of a file between these times.
  std::vector<Step> steps_of(const std::string& path, std::uint64_t begin,
                             std::uint64_t end) const {
    std::vector<Step> steps;
    const auto left_by = [](const TurnStep& step, const auto& tools) {
      const auto tool = std::ranges::find_if(
          tools, [&](const auto& it) { return step.was_left_by_tool(it.begin, it.end); });
      return tool == tools.end() ? std::nullopt : std::optional(ToolSpan{tool->begin, tool->end});
    };
    for (const TurnStep& it : of_file(work_.edits, path)) {
      steps.push_back({path, &it, Whose::turns, left_by(it, work_.unseen)});
    }
    for (const TurnStep& it : of_file(work_.others, path)) {
      steps.push_back({path, &it, Whose::others, left_by(it, work_.beside)});
    }
    std::erase_if(steps, [&](const Step& step) {
      const std::uint64_t begun = step.tool ? step.tool->begin : step.it->begun_at_ms;
      return noted_at(step) + kClockTick < begin || end <= begun;
    });
    sort(steps);
    return steps;
  }

  // Whether others have given a file another name. That is on record as a move, and else as one
  // that goes and another with its text that comes.
  bool have_renamed(const std::string& old, const std::string& now) const {
    if (old == now) return false;
    return std::ranges::any_of(of_file(work_.others, now), [&](const TurnStep& it) {
      const auto has_gone = [&](const TurnStep& then) {
        return then.after.empty() && then.before == it.after && !it.after.empty();
      };
      return !it.moved_from.empty() ||
             (it.before.empty() && std::ranges::any_of(of_file(work_.others, old), has_gone));
    });
  }

  // Adds what has become of files from one checkpoint to the next, or to the last one: then only of
  // those that the next has left out.
  void add_between(std::size_t at, std::size_t end) {
    const CheckpointSnapshot &from = work_.moments[at], &to = work_.moments[at + 1];
    BroughtByGit brought(history_, from, work_.moments[end], work_.moments.back());
    const std::string told = end == at + 1 ? changes_[at] : trees_->changes(at, end);
    const auto counts = [&](const std::string& path) {
      return !is_left_out(at, path) && !is_left_out(end, path) &&
             (end == at + 1 || is_left_out(at + 1, path));
    };
    std::set<std::string> unchanged = on_record_;
    // A command may have given a file its own text again after git had changed it, as who settles a
    // conflict for himself.
    FilePaths put_back;
    for (const std::string& path : brought.changed()) {
      if (!id_at(at, end, path).empty()) unchanged.insert(*put_back.insert(path).first);
    }
    struct Text {
      std::string_view id, mode;
    };
    const auto add_change = [&](const std::string& before, const Text& old_text,
                                const std::string& after, const Text& text) {
      unchanged.erase(before);
      unchanged.erase(after);
      if (!brought.has_changed(after)) note_mode(after, old_text.mode, text.mode, from, to);
      if (before != after) move(before, after);
      std::string odd_mode;
      for (const std::string_view mode : {old_text.mode, text.mode}) {
        const bool is_odd = mode != "100644" && mode != "100755" && mode != RawChange::kNone;
        if (is_odd) odd_mode = mode;
      }
      add(rows_[after], seen(at, before, old_text.id), seen(end, after, text.id), from, to, brought,
          odd_mode);
    };
    constexpr Text kNoText = {"", RawChange::kNone};
    std::map<std::string, Text> gone, made;
    std::map<std::string, std::string> alike;  // from where git guesses that new ones have come
    for (const RawChange& it : raw_changes(told)) {
      const std::string path(it.path), old(it.moved_from.empty() ? it.path : it.moved_from);
      const Text before(it.old_id, it.old_mode), after(it.id, it.mode);
      const bool was_there = it.old_mode != RawChange::kNone,
                 is_there = it.mode != RawChange::kNone;
      if (was_there && is_there && path == old) {
        if (counts(path)) add_change(path, before, path, after);
        continue;
      }
      if (was_there && counts(old)) gone.emplace(old, before);
      if (is_there && !is_left_out(at, path) && !is_left_out(end, path)) made.emplace(path, after);
      if (path != old) alike.emplace(path, old);
    }
    const auto came_from = [&](const std::string& path, const std::string& old) {
      const auto file = gone.extract(old);
      if (!file) return false;
      if (end > at + 1) left_out_[at + 1].insert(path + "/");
      add_change(old, file.mapped(), path, made.at(path));
      return true;
    };
    // What somebody has moved is on record. Git goes by the texts, which several files may have.
    std::erase_if(made, [&](const auto& it) {
      const auto by_git = brought.renamed().find(it.first);
      if (by_git != brought.renamed().end() && came_from(it.first, by_git->second)) return true;
      std::string old = it.first;
      for (std::size_t steps = 0; steps < came_from_.size() && !gone.contains(old); ++steps) {
        const auto known = came_from_.find(old);
        if (known == came_from_.end()) return false;
        old = known->second;
      }
      return came_from(it.first, old);
    });
    std::erase_if(made, [&](const auto& it) {
      // A file that somebody has made may have the text of one that is gone.
      const auto is_new = [](const Step& step) {
        return step.it->before.empty() && !step.tool && step.it->moved_from.empty();
      };
      const auto old = alike.find(it.first);
      return old != alike.end() && !brought.has_come_or_gone(it.first) &&
             !brought.has_come_or_gone(old->second) &&
             (have_renamed(old->second, it.first) ||
              std::ranges::none_of(steps_of(it.first, from.whole_until(), to.captured_at_ms),
                                   is_new)) &&
             came_from(it.first, old->second);
    });
    std::erase_if(made, [&](const auto& it) { return !counts(it.first); });
    for (const auto& [path, text] : gone) add_change(path, text, path, kNoText);
    for (const auto& [path, text] : made) add_change(path, kNoText, path, text);
    for (const std::string& path : unchanged) {
      if (end > at + 1 || !counts(path) ||
          (!put_back.contains(path) &&
           steps_of(path, from.whole_until(), to.captured_at_ms).empty())) {
        continue;
      }
      FileThen same = seen(at, path, id_at(at, end, path));
      // What has become of one that came and was renamed meanwhile is told by its new name.
      if (same.text == kUnknown || (!same.exists() && moved_.contains(path))) continue;
      FileThen after = same;
      after.written_at_ms = 0;
      after.moment = end;
      add(rows_[path], same, after, from, to, brought);
    }
    for (const std::string& path : brought.settled()) {
      const auto row = rows_.find(path);
      if (row != rows_.end()) row->second.past.is_settled |= row->second.past.has(Whose::turns);
    }
  }

  void note_mode(const std::string& path, std::string_view before, std::string_view after,
                 const CheckpointSnapshot& from, const CheckpointSnapshot& to) {
    constexpr std::string_view kPlain = "100644", kProgram = "100755";
    const bool could_run = before == kProgram;
    if (after != (could_run ? kPlain : kProgram) || (!could_run && before != kPlain)) return;
    // Whoever has committed that means it.
    if (!file_at(work_.moments.size() - 1, path)) return;
    if (work_.whose(path, from.captured_at_ms, to.captured_at_ms).whose == Whose::turns) {
      programs_.emplace(path, could_run);
    } else {
      programs_.erase(path);  // others have decided on that since
    }
  }

  // Git's id of what a file held at both moments that had another text in a commit; else nothing.
  std::string id_at(std::size_t begin, std::size_t end, const std::string& path) const {
    for (const std::size_t moment : {begin, end}) {
      if (const auto* const file = file_at(moment, path)) return file->blob_oid.value_or("");
    }
    return "";
  }

  FileThen seen(std::size_t moment, const std::string& path, std::string_view id) const {
    const auto* const file = file_at(moment, path);
    return {.path = path,
            .text = on_record_.contains(path) ? held_at(moment, path).value_or(kUnknown)
                                              : std::string(id),
            .moment = moment,
            .written_at_ms = file ? file->changed_at_ms : 0,
            .id = std::string(id)};
  }

  void move(const std::string& from, const std::string& to) {
    auto row = rows_.extract(from);
    if (on_record_.contains(from) != on_record_.contains(to)) {
      on_record_.insert({from, to});
      const auto look_up = [&](FileThen& it) {
        if (it.moment) it.text = held_at(*it.moment, it.path).value_or(kUnknown);
      };
      if (row) look_up(*row.mapped().last);
      for (std::size_t at = 0; row && at < row.mapped().past.steps.size(); ++at) {
        look_up(row.mapped().past.steps[at].before);
        look_up(row.mapped().past.steps[at].after);
      }
    }
    if (const auto there = rows_.extract(to)) done_.push_back(std::move(there.mapped().past));
    if (!row) return;
    row.key() = to;
    rows_.insert(std::move(row));
  }

  // Adds what has become of a file from one checkpoint to the next.
  void add(Row& row, const FileThen& before, const FileThen& after, const CheckpointSnapshot& from,
           const CheckpointSnapshot& to, BroughtByGit& brought, const std::string& odd_mode = "") {
    std::vector<Step> steps;
    FilePaths names = {before.path, after.path};
    // One may have come and been renamed since.
    for (auto old = came_from_.find(after.path); !before.exists() && old != came_from_.end();
         old = came_from_.find(old->second)) {
      if (held_at(*after.moment, old->second) != "" || !names.insert(old->second).second) {
        break;
      }
    }
    for (const std::string& path : names) {
      std::ranges::copy(steps_of(path, from.whole_until(), to.captured_at_ms),
                        std::back_inserter(steps));
    }
    // The checkpoints have what a tool has left, but not always what was there when it began.
    for (Step& it : steps) {
      it.tells_beginning = it.tool && (it.path == before.path || it.path == after.path);
    }
    sort(steps);
    std::erase_if(steps, [](const Step& it) {
      const std::uint64_t found = it.it->found_at_ms;
      return (it.tells_beginning && (found == 0 || found > it.tool->begin)) ||
             !it.it->moved_from.empty() || (it.it->before.empty() && it.it->after.empty());
    });
    const bool is_renamed = std::ranges::any_of(
        names, [&](const std::string& old) { return have_renamed(old, after.path); });
    if (is_renamed) {
      std::erase_if(steps, [](const Step& it) {
        return it.whose == Whose::others && (it.it->before.empty() || it.it->after.empty());
      });
    }
    const std::size_t begin = count_in(from, steps, before.text),
                      end = std::max(begin, count_in(to, steps, after.text));
    steps = {steps.begin() + static_cast<std::ptrdiff_t>(begin),
             steps.begin() + static_cast<std::ptrdiff_t>(end)};
    // Of what he has pulled himself only git has the texts, unless it's there to the end.
    std::erase_if(steps, [&](const Step& it) {
      return it.whose == Whose::others && !it.it->after.empty() && it.it->after != after.text &&
             !work_.texts.contains(it.it->after) && brought.has_changed(it.path);
    });
    if (work_.whose(after.path, from.captured_at_ms, to.captured_at_ms).whose == Whose::others) {
      std::erase_if(steps, [](const Step& it) { return it.whose == Whose::others; });
    }
    see(row, before, from.captured_at_ms, {}, &brought);
    add(row, steps, &brought);
    if (is_renamed && row.last && row.last->path != after.path) {
      FileThen moved = *row.last;
      moved.path = after.path;
      see(row, moved, from.captured_at_ms, Whose::others);
    }
    if (before.is_same(after) && row.last && row.last->is_same(after)) {
      add_put_back(row, after, from, to, brought);
    }
    see(row, after, to.captured_at_ms, {}, &brought);
    if (!odd_mode.empty() && !row.past.steps.empty()) row.past.steps.back().odd_mode = odd_mode;
  }

  // The file has the same text as before, though git has changed it meanwhile.
  void add_put_back(Row& row, const FileThen& after, const CheckpointSnapshot& from,
                    const CheckpointSnapshot& to, BroughtByGit& brought) {
    const Doer by = work_.whose(after.path, from.captured_at_ms, to.captured_at_ms);
    if (by.whose == Whose::others || !brought.has_changed(after.path)) return;
    auto& steps = row.past.steps;
    FileThen now = brought.add_steps(steps, *row.last, after, by);
    if (!now.is_same(after)) {
      steps.push_back({.before = std::move(now), .after = after, .whose = by.whose, .why = by.why});
    }
  }

  void add(Row& row, const std::vector<Step>& steps, BroughtByGit* brought = nullptr) {
    for (const auto& [path, it, whose, tool, tells_beginning] : steps) {
      if (tells_beginning) {
        see(row, {path, it->before, {}, it->found_at_ms}, tool->begin, {}, brought);
        continue;
      }
      const bool has_come_before = it->begun_at_ms <= row.seen_at + kClockTick;
      if (has_come_before && row.last->text == it->after && !it->is_claim()) continue;
      // What somebody has staged or committed is his as it is. But a command may have written it
      // that had ended right before, and nobody has seen the file in between.
      const auto has_written = [&](const ToolSpan& tool) {
        return tool.end <= it->begun_at_ms && it->found_at_ms <= tool.end + kClockTick &&
               tool.begin <= it->found_at_ms + kClockTick;
      };
      std::optional<Whose> by;
      if (it->is_claim() && std::ranges::none_of(work_.unseen, has_written)) by = whose;
      see(row, {path, it->before, {}, it->found_at_ms}, it->begun_at_ms, by, brought);
      row.is_cut_off |= it->ended_at_ms == 0;  // nobody knows until when that went on
      if (!row.is_cut_off) see(row, {path, it->after}, it->begun_at_ms, whose);
    }
  }

  // The file as it was seen next, and whose doing that is, if it's on record.
  void see(Row& row, const FileThen& next, std::uint64_t at, std::optional<Whose> known = {},
           BroughtByGit* brought = nullptr) {
    if (next.text == kUnknown) return;
    const std::uint64_t since = std::exchange(row.seen_at, std::max(row.seen_at, at));
    const auto last = std::exchange(row.last, next);
    auto& steps = row.past.steps;
    if (!last || (last->text == next.text && (last->path == next.path || !next.exists()))) {
      if (last && !next.moment) row.last->moment = last->moment;
      if (!steps.empty() && steps.back().after.text == next.text) steps.back().after = *row.last;
      return;
    }
    const auto [by, doubt] =
        known ? std::pair(Doer{*known}, "") : whose_is(row, *last, next, since, at);
    const Whose whose = by.whose;
    if (whose == Whose::others && next.exists() && next.path == last->path) {
      // They may have put back what the turns had left, as "git merge --abort" does. But what the
      // turns have taken from others since has to come back.
      bool has_own = false;
      for (auto it = steps.end(); it != steps.begin(); --it) {
        const FileStep& step = *std::prev(it);
        const bool is_own = step.whose != Whose::others;
        if (!is_own && has_own) break;
        if (is_own && step.after.text == next.text && step.after.path == next.path) {
          return void(steps.erase(it, steps.end()));
        }
        has_own |= is_own;
      }
    }
    FileThen now = *last;
    if (!known && whose != Whose::others) {
      if (brought) now = brought->add_steps(steps, std::move(now), next, by);
      if (now.is_same(next)) {
        if (!steps.empty()) steps.back().after = next;
        return;
      }
      if (whose == Whose::turns) {
        const std::uint64_t written =
            next.written_at_ms > 0 ? next.written_at_ms : committed_at(next, since, at);
        row.past.perhaps_his.push_back({next.path, std::min(written, at)});
      }
    }
    steps.push_back({.before = std::move(now),
                     .after = next,
                     .whose = *doubt ? Whose::unclear : whose,
                     .why = *doubt ? doubt : by.why});
  }

  // No checkpoint tells when a file was written that is as its commit has it, or that is gone. It
  // was by the end of the last tool, unless somebody has committed anything since. 0 where the user
  // may have saved it right before a tool that has committed it, and nobody has looked in between.
  std::uint64_t committed_at(const FileThen& next, std::uint64_t since, std::uint64_t at) const {
    std::uint64_t end = 0;
    for (const ToolSpan& it : work_.unseen) {
      if (it.begin >= at || it.end <= since) continue;
      if (it.is_unkept && since < it.begin) return 0;
      end = std::max(end, it.end);
    }
    const auto head = next.moment ? work_.moments[*next.moment].git_head : std::nullopt;
    const bool is_known = end > 0 && head && history_.came_to(*head, at / 1000) <= end / 1000;
    return is_known ? end : at;
  }

  // Whose doing it is that a file has become `next`, where nobody has that on record: by who was at
  // work until it was written. Of what is the turns' by that somebody else may still have done the
  // last. Says why, then.
  std::pair<Doer, const char*> whose_is(const Row& row, const FileThen& last, const FileThen& next,
                                        std::uint64_t since, std::uint64_t at) const {
    if (row.past.has(Whose::turns) && is_torn(last, next)) return {{Whose::turns}, ""};
    // Who has begun after it was written last hasn't done so.
    const std::uint64_t written = next.written_at_ms;
    const bool tells = next.path == last.path && since < written;
    const std::uint64_t until = tells ? std::min(at, written) + kClockTick : at;
    // Agents of other programs write when they like, and tell of it. Where the file gets that text
    // again later it may be somebody else's doing, such as what he has taken from his stash.
    const auto has_left = [&](const TurnStep& it) {
      return it.after == next.text && since <= it.end() + kClockTick;
    };
    const bool is_told = next.exists() && !work_.untold.empty() &&
                         !work_.ran_beside(next.path, since, until) &&
                         std::ranges::any_of(of_file(work_.edits, next.path), has_left);
    const Doer by =
        is_told ? Doer{Whose::turns} : work_.whose(next.path, since, until, row.is_on_record);
    if (by.whose == Whose::others) return {by, ""};
    // Nobody has kept what was saved right before a late tool has removed it.
    const bool is_lost =
        !next.exists() && std::ranges::any_of(work_.unseen, [&](const ToolSpan& it) {
          return it.is_late && it.begin <= at && since <= it.end;
        });
    const char* const doubt =
        row.is_cut_off ? "The application was stopped while it wrote there, and nobody knows what "
                         "came after that"
        : is_lost      ? "Somebody may have saved it right before it was removed"
        : !is_told && was_written_beside(written, since, at)
            ? "It was saved last when no command of these turns is known to have run"
            : "";
    return {by, doubt};
  }

  // Whether a power cut has left that of a file: nothing, or zero bytes where its text went on.
  // That is nobody's work, and none is lost with it.
  bool is_torn(const FileThen& before, const FileThen& now) const {
    std::ifstream file(work_.workspace / now.path, std::ios::binary | std::ios::ate);
    if (!now.exists() || !now.moment || !file) return false;
    if (file.tellg() > 0 && file.seekg(-1, std::ios::end).get() != 0) return false;
    const auto text = [&](const FileThen& then) -> std::optional<std::string> {
      if (!then.moment) return std::nullopt;
      const auto state = file_in_snapshot(work_.moments[*then.moment], work_.workspace / then.path);
      return state ? state->content : std::nullopt;
    };
    const auto left = text(now);
    if (!left || left->empty()) return left.has_value();
    const auto whole = text(before);
    const std::size_t end = left->find_last_not_of('\0') + 1;
    return whole && end < left->size() && whole->starts_with(left->substr(0, end));
  }

  // Whether no tool of the turns ran when a file was written last, if that was between these times:
  // what moves with its folder keeps an older one.
  bool was_written_beside(std::uint64_t written, std::uint64_t since, std::uint64_t moment) const {
    const bool is_untold = std::ranges::any_of(
        work_.untold, [&](const ToolSpan& it) { return it.begin <= written && written <= it.end; });
    return written > since && std::ranges::none_of(work_.unseen, [&](const ToolSpan& it) {
             return it.begin < moment && written <= it.end + kClockTick &&
                    (is_untold || it.begin <= written + kClockTick);
           });
  }

  // What somebody has done at a stretch is one step, but for what begins or ends with a text that
  // nobody has any more. Where nobody knows who it was, one may have undone what the other did.
  void join(std::vector<FileStep>& steps) const {
    std::vector<FileStep> all;
    for (FileStep& it : steps) {
      if (all.empty() || all.back().whose != it.whose ||
          all.back().is_reverted() != it.is_reverted() ||
          (is_kept(it.before) && !(is_kept(all.back().before) && is_kept(it.after)))) {
        all.push_back(std::move(it));
        continue;
      }
      all.back().after = std::move(it.after);
      const FileStep& last = all.back();
      const bool is_nothing = last.before.text == last.after.text && !last.is_move();
      if (is_nothing && last.whose != Whose::unclear) all.pop_back();
    }
    steps = std::move(all);
  }

  bool is_kept(const FileThen& it) const {
    return !it.exists() || it.moment || !it.commit.empty() || work_.texts.contains(it.text);
  }

  // Where records say that a file was moved.
  std::string place_now(std::string path) const {
    for (std::size_t steps = 0; steps < moved_.size(); ++steps) {
      const auto next = moved_.find(path);
      if (next == moved_.end()) break;
      path = next->second;
    }
    return path;
  }

  // The same for a file that no checkpoint has, such as one that git is to ignore. What commands
  // have done to it is on record, and so is where they have moved it.
  void add_records(const std::string& now, FilePaths names) {
    Row& row = rows_[now] = {};
    names.insert(now);
    std::vector<Step> all;
    for (const std::string& path : names) {
      std::ranges::copy(steps_of(path, 0, UINT64_MAX), std::back_inserter(all));
    }
    sort(all);
    for (const Step& step : all) {
      const std::string& path = step.path;
      const TurnStep& it = *step.it;
      const bool is_tool = step.tool && step.whose == Whose::turns;
      if (!row.last) {
        // A command may have removed it before anybody had it on record.
        const bool was_there = it.before.empty() && !work_.moments.empty() &&
                               std::ranges::count(work_.moments.front().ignored, path) > 0;
        if (was_there) row.past.steps.push_back({{path, "?"}, {path, ""}, Whose::turns});
        row.last = FileThen{it.moved_from.empty() ? path : it.moved_from, it.before};
      }
      row.is_on_record = true;
      if (!it.moved_from.empty()) {
        see(row, {path, it.after}, it.begun_at_ms, step.whose);
      } else if (!is_tool) {
        see(row, {path, it.before}, it.begun_at_ms);
        see(row, {path, it.after}, it.begun_at_ms, step.whose);
      } else {
        see(row, {path, it.before}, step.tool->begin);
        row.is_on_record = false;
        auto beside = steps_of(path, step.tool->begin, step.tool->end);
        std::erase_if(beside, [](const Step& other) { return other.whose == Whose::turns; });
        add(row, beside);
        see(row, {path, it.after}, step.tool->end);
      }
    }
    row.is_on_record = true;
    const bool is_here = !is_behind_link(work_.workspace, now);
    see(row, {now, is_here ? digest_at(work_.workspace / now) : ""}, UINT64_MAX);
  }

  const RetiredWork& work_;
  std::optional<CheckpointTrees> trees_;  // of all moments
  std::vector<std::string> changes_;      // from each to the next
  std::set<std::string> on_record_;
  // Edited files by where they were, and the other way round.
  std::map<std::string, std::string> moved_, came_from_;
  // By the checkpoints: what they have left out, with "/" behind folders and files that are too
  // large, and the files that weren't as their commit had them.
  std::vector<FilePaths> left_out_;
  std::vector<std::map<std::string_view, const CheckpointFileRecord*>> uncommitted_;
  const HistoryLog history_;
  std::map<std::string, Row> rows_;  // by where the files are
  Programs programs_;
  std::vector<FilePast> done_;  // those whose places others have taken
};

}  // namespace

bool FilePast::has(Whose whose) const {
  return std::ranges::count(steps, whose, &FileStep::whose) > 0;
}

std::vector<FilePast> pasts_of(const RetiredWork& work, Programs* programs) {
  Timeline timeline(work);
  std::vector<FilePast> pasts = timeline.find();
  if (programs) *programs = timeline.programs();
  return pasts;
}

}  // namespace brask
