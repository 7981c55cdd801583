#include "changes/rewind/timeline.h"

#include <algorithm>
#include <fstream>
#include <iterator>
#include <map>
#include <set>
#include <utility>

#include "base/files/change_time.h"
#include "changes/review/file_state.h"

namespace brask {

namespace fs = std::filesystem;

namespace {

constexpr const char* kUnkept =
    "Somebody else may have saved it before a command has changed it, and nothing was kept then";
constexpr const char* kSavedSince = "Somebody else may have saved it right after a command";
constexpr const char* kNotInGit = "A command may have changed it, and Git doesn't keep it";
constexpr const char* kUnknown = "?";

// A file, and when somebody has seen it.
struct Seen {
  FileThen file;
  std::uint64_t since = 0;       // others may have written from then on
  std::uint64_t at = 0;          // and everybody from then on
  std::uint64_t written_at = 0;  // the time that the file had, if that's known
};

class Timeline {
 public:
  Timeline(const RetiredWork& work, BetweenMoments& moments) : work_(work), moments_(moments) {}

  std::vector<FilePast> find() {
    for (std::size_t at = 0; at + 1 < work_.moments.size(); ++at) {
      find_between(at, at + 1);
      // Of what the next one has left out, the last knows at least what has become.
      if (at + 1 < last_ && moments_.has_gaps(at + 1)) find_between(at, last_);
    }
    // Without checkpoints all that commands have done to edited files is on record.
    const bool is_on_record =
        work_.moments.empty() && std::ranges::all_of(work_.unseen, &ToolSpan::is_watched);
    // What no checkpoint has, as what git is to ignore.
    for (const auto& [path, edits] : work_.edits) {
      if (!work_.moments.empty() && work_.held_at(last_, path)) continue;
      Row& row = rows_[path];
      if (work_.moments.empty()) add_steps(row, path, steps_of(path));
      const fs::path place = work_.workspace / path;
      add(row, {{path, digest_at(place)}, now_ms(), now_ms(), change_time(place)}, is_on_record);
    }
    std::vector<FilePast> all;
    for (auto& [path, row] : rows_) {
      join(row.past.changes);
      if (row.past.has(Whose::turns) || row.past.has(Whose::unclear)) {
        all.push_back(std::move(row.past));
      }
    }
    return all;
  }

 private:
  struct Row {
    FilePast past;
    Seen last;
    bool is_begun = false;
  };
  struct Step {
    const TurnStep* it;
    Whose whose;
    // When the tool ran whose doing is on record as this edit, if it is that of a command.
    std::optional<ToolSpan> tool;
  };

  // The steps on a file, in order.
  std::vector<Step> steps_of(const std::string& path) const {
    std::vector<Step> steps;
    for (const Whose whose : {Whose::turns, Whose::others}) {
      for (const TurnStep& it : of_file(whose == Whose::turns ? work_.edits : work_.others, path)) {
        steps.push_back({&it, whose, tool_around(it, whose)});
      }
    }
    if (work_.is_untimed) return steps;
    // What a tool has left when it was over may end with an edit of somebody else.
    std::ranges::stable_sort(steps, {}, [](const Step& it) {
      return std::pair(it.it->begun_at_ms, it.tool.has_value());
    });
    return steps;
  }

  // The last moment before a step. What was written while a checkpoint was made may be in it: then
  // only the text tells.
  std::size_t moment_before(const std::string& path, const Step& step) const {
    const TurnStep& it = *step.it;
    const std::uint64_t time =
        step.whose == Whose::others && it.ended_at_ms > 0 ? it.ended_at_ms : it.begun_at_ms;
    std::size_t then = work_.is_untimed ? 0 : last_;
    while (then > 0 && moments_.begin(then) > time + kClockTick) --then;
    // Nobody knows when a file was removed, but that what was removed had come before.
    while (then <= last_ && !it.is_claim() &&
           (it.after.empty() ? it.found_at_ms : it.begun_at_ms) <= moments_.time(then) &&
           work_.held_at(then, path) == it.after) {
      --then;
    }
    return then > last_ ? then : std::min(then, last_ - 1);
  }

  // Those before that moment which nobody has taken yet.
  std::vector<Step> take_steps(const std::string& path, std::size_t next) {
    const auto [known, is_new] = steps_.try_emplace(path);
    auto& by_moment = known->second;
    if (is_new) {
      for (const Step& step : steps_of(path)) {
        const std::size_t then = moment_before(path, step);
        if (then <= last_) by_moment[then].push_back(step);
      }
    }
    std::vector<Step> steps;
    while (!by_moment.empty() && by_moment.begin()->first < next) {
      std::ranges::move(by_moment.extract(by_moment.begin()).mapped(), std::back_inserter(steps));
    }
    return steps;
  }

  Seen seen_at(std::size_t moment, const std::string& path, std::string text) const {
    return {{path, std::move(text), moment},
            moments_.begin(moment),
            moments_.time(moment),
            moments_.changed_at(path, moment).value_or(0)};
  }

  void find_between(std::size_t at, std::size_t next) {
    std::set<std::string> paths;
    for (const auto& [path, change] : moments_.differences(at, next)) paths.insert(path);
    if (next == at + 1) {
      for (const auto* known : {&work_.edits, &work_.others}) {
        for (const auto& [path, steps] : *known) paths.insert(path);
      }
    }
    for (const std::string& path : paths) follow(path, at, next);
  }

  // Adds what has become of one file between these moments.
  void follow(const std::string& path, std::size_t at, std::size_t next) {
    const Differences& all = moments_.differences(at, next);
    const auto change = all.find(path);
    const bool is_changed = change != all.end();
    const auto steps = take_steps(path, next);
    if (!is_changed && steps.empty()) return;
    Row& row = rows_[path];
    Seen left = seen_at(next, path, is_changed ? change->second.after : "");
    // Git's ids are enough where nobody has the file on record.
    if (!work_.edits.contains(path) && !work_.others.contains(path)) {
      add_change(row, seen_at(at, path, change->second.before), std::move(left),
                 change->second.odd_mode);
      return;
    }
    const auto then = work_.held_at(at, path);
    if (!then && !row.is_begun && !steps.empty()) find_hidden(row, path, *steps.front().it);
    if (then && row.last.file.moment) row.last = seen_at(at, path, *then);
    if (then && (next == at + 1 || !row.is_begun)) add(row, seen_at(at, path, *then));
    add_steps(row, path, steps);
    if (!is_changed && moments_.leaves_out(next, path)) return;
    if (const auto text = is_changed ? work_.held_at(next, path) : then) {
      left.file.text = *text;
      add(row, std::move(left));
    }
  }

  // Of a file that git is to ignore only its time tells whether a command may have changed it
  // before anybody had it on record.
  void find_hidden(Row& row, const std::string& path, const TurnStep& first) const {
    const std::uint64_t begin = moments_.time(0);
    const std::uint64_t found = first.before.empty() ? first.begun_at_ms : first.found_at_ms;
    const bool was_there =
        !first.before.empty() || std::ranges::count(work_.moments.front().ignored, path) > 0;
    if (!was_there || found <= begin + kClockTick || !work_.ran_unseen(begin, found)) return;
    row.past.changes.push_back({.before = {path, kUnknown},
                                .after = {path, first.before},
                                .whose = Whose::unclear,
                                .why = kNotInGit});
  }

  void add_steps(Row& row, const std::string& path, const std::vector<Step>& steps) {
    for (const auto& [step, whose, tool] : steps) {
      // What a tool has found was there before the first edit that others have made beside it.
      if (row.is_begun || !tool || tool->begin > steps.front().it->begun_at_ms ||
          step->before == kUnknown) {
        continue;
      }
      add(row, {{path, step->before}, tool->begin, tool->begin, step->found_at_ms});
    }
    for (const auto& [step, whose, tool] : steps) {
      const std::uint64_t begin = tool ? tool->begin : step->begun_at_ms;
      // A writer who has died may have left anything.
      const bool is_cut_off = step->ended_at_ms == 0 && whose == Whose::others;
      const std::uint64_t end =
          is_cut_off ? step->end() : std::max(step->begun_at_ms, step->ended_at_ms);
      Seen left{{path, is_cut_off ? kUnknown : step->after},
                tool ? end : step->begun_at_ms,
                end,
                step->begun_at_ms};
      const std::string& found = step->before;
      // Nobody could tell whose it was.
      if (found == kUnknown) {
        add(row, std::move(left));
        continue;
      }
      // What somebody has staged or committed is his as it is.
      const bool is_claimed = whose == Whose::others && step->is_claim();
      // Others may have been at it for hours, or had a hand in it while a command ran.
      const bool has_begun = (tool || whose == Whose::others) && begin < row.last.at;
      if (!has_begun) add(row, {{path, found}, begin, begin, step->found_at_ms}, is_claimed);
      // What a tool has left when it was over may have the doing of others who were at work.
      if (tool) {
        add(row, std::move(left));
        continue;
      }
      if (row.last.file.text != left.file.text) {
        PastChange change{.before = row.last.file, .after = left.file, .whose = whose};
        if (is_cut_off) {
          change.whose = Whose::unclear;
          change.why = kOthersToo;
          change.is_of_both = true;
        }
        push(row, std::move(change));
      }
      row.last = std::move(left);
    }
  }

  std::optional<ToolSpan> tool_around(const TurnStep& edit, Whose whose) const {
    for (const ToolSpan& it : work_.unseen) {
      if (whose == Whose::turns && it.is_watched && edit.was_left_by_tool(it.begin, it.end))
        return it;
    }
    for (const AtWork& it : work_.beside) {
      if (whose == Whose::others && edit.was_left_by_tool(it.begin, it.end))
        return ToolSpan{it.begin, it.end};
    }
    return std::nullopt;
  }

  // The file as it was seen next. If it isn't the same, nobody has that on record.
  void add(Row& row, Seen now, bool is_others = false) {
    if (!row.is_begun) {
      row.is_begun = true;
      row.last = std::move(now);
      return;
    }
    if (row.last.file.text != now.file.text) {
      const Seen last = row.last;
      if (is_others) {
        push(row, {.before = last.file, .after = now.file});
        row.last = std::move(now);
      } else {
        add_change(row, last, std::move(now), "");
      }
      return;
    }
    if (!now.file.moment) now.file.moment = row.last.file.moment;
    // A checkpoint has what an edit has left.
    if (now.file.moment && !row.past.changes.empty()) {
      FileThen& left = row.past.changes.back().after;
      if (left.text == now.file.text && !left.moment) left.moment = now.file.moment;
    }
    row.last = std::move(now);
  }

  void add_change(Row& row, const Seen& from, Seen to, const std::string& odd_mode) {
    PastChange change{.before = from.file, .after = to.file, .odd_mode = odd_mode};
    judge(change, from, to);
    // What is in a folder that was moved has older times.
    const bool is_written = to.written_at > 0 && to.written_at >= from.since;
    if (change.whose == Whose::turns && is_written) {
      row.past.beside.push_back({to.file.path, to.written_at});
    }
    const bool goes_on = row.past.has(Whose::turns) || change.whose == Whose::unclear;
    if (goes_on && is_torn(change)) change.whose = Whose::turns;
    push(row, std::move(change));
    row.is_begun = true;
    row.last = std::move(to);
  }

  // Whether a power cut has left that of a file: nothing, or zero bytes where its text went on.
  // That is nobody's work, and none is lost with it.
  bool is_torn(const PastChange& change) const {
    const FileThen& now = change.after;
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
    const auto before = text(change.before);
    const std::size_t end = left->find_last_not_of('\0') + 1;
    return before && end < left->size() && before->starts_with(left->substr(0, end));
  }

  static void push(Row& row, PastChange change) {
    auto& all = row.past.changes;
    // Others may have put back what the turns had left, as "git merge --abort" does.
    if (change.whose == Whose::others && change.after.exists()) {
      for (auto it = all.end(); it != all.begin() && std::prev(it)->whose == Whose::turns; --it) {
        if (std::prev(it)->after.text == change.after.text) return void(all.erase(it, all.end()));
      }
    }
    all.push_back(std::move(change));
  }

  bool is_kept(const FileThen& it) const {
    return !it.exists() || it.moment || work_.find_kept(it.path, it.text, false);
  }

  // What somebody has done at a stretch is one change, but for what begins or ends with a text that
  // nobody has any more.
  void join(std::vector<PastChange>& changes) const {
    std::vector<PastChange> all;
    for (PastChange& it : changes) {
      if (all.empty() || it.whose == Whose::unclear || all.back().whose != it.whose ||
          all.back().after.text != it.before.text ||
          (is_kept(it.before) && !(is_kept(all.back().before) && is_kept(it.after)))) {
        all.push_back(std::move(it));
      } else if (all.back().before.text == it.after.text) {
        all.pop_back();
      } else {
        all.back().after = std::move(it.after);
      }
    }
    changes = std::move(all);
  }

  // Whose a change is that nobody has on record.
  void judge(PastChange& change, const Seen& from, const Seen& to) const {
    const std::string& path = change.after.path;
    if (!change.after.exists() && work_.renamed.contains(path)) return;  // by the user
    // A tool may begin or end right at a checkpoint.
    const std::uint64_t end = to.at - std::min(to.at, kClockTick + 1);
    ToolSpan when{from.at + 1, end};
    // It has changed between them, whatever its time says: a folder moves with all the times in it.
    const bool is_timed = change.after.exists() && to.written_at > 0;
    if (is_timed && to.written_at + kClockTick >= from.since) when = {to.written_at, to.written_at};
    const bool ran_then = work_.ran_unseen(when.begin, when.end);
    // What is new there may have come with its folder after it was written.
    const std::uint64_t come = change.before.exists() ? when.end : end;
    const bool ran = ran_then || work_.is_untimed || work_.ran_unseen(from.at + 1, come);
    if (!ran && !is_untold(from.at, to.at)) return;
    change.whose = Whose::unclear;
    change.why = kOthersToo;
    change.is_of_both = true;
    if (!ran || work_.is_untimed || work_.ran_beside(path, from.since, when.end)) return;
    change.is_brought = work_.brought.contains(path);
    if (change.is_brought) {
      change.why = kBrought;
      return;
    }
    // Of what a late tool has written its user hears by perhaps_his().
    const bool is_unkept = std::ranges::any_of(work_.unseen, [&](const ToolSpan& it) {
      const bool is_lost = it.is_late && !change.after.exists();
      return it.begin <= when.end + kClockTick && (is_lost || (it.is_unkept && from.at < it.begin));
    });
    change.why = is_unkept ? kUnkept : kSavedSince;
    change.is_of_both = is_unkept;
    if (!is_unkept && ran_then) change.whose = Whose::turns;
  }

  // Whether tools may have run between these times of which nobody has told.
  bool is_untold(std::uint64_t begin, std::uint64_t end) const {
    return std::ranges::any_of(
        work_.untold, [&](const ToolSpan& it) { return it.begin <= begin && end <= it.end; });
  }

  const RetiredWork& work_;
  BetweenMoments& moments_;
  const std::size_t last_ = moments_.last();
  std::map<std::string, Row> rows_;
  std::map<std::string, std::map<std::size_t, std::vector<Step>>> steps_;  // by the moment before
};

}  // namespace

bool FilePast::has(Whose whose) const {
  return std::ranges::count(changes, whose, &PastChange::whose) > 0;
}

std::vector<FilePast> pasts_of(const RetiredWork& work, BetweenMoments& moments) {
  return Timeline(work, moments).find();
}

}  // namespace brask
