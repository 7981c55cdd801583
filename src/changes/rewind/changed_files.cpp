#include "changes/rewind/changed_files.h"

#include <algorithm>
#include <set>
#include <span>
#include <utility>

#include "base/files/change_time.h"
#include "base/git/raw_change.h"
#include "changes/checkpoints/checkpoint_trees.h"
#include "changes/checkpoints/on_disk.h"

namespace brask {

namespace fs = std::filesystem;

namespace {

// What has become of a file from one moment to another.
struct Change {
  std::size_t from = 0, to = 0;
  bool is_gone = false;
  bool is_new = false;
  std::string content = {};  // git's id of what there was, or is now if the file is new
  std::string odd_mode = {};
};

// The checkpoints of all moments, and what has changed between them.
class Moments {
 public:
  explicit Moments(const RetiredWork& work) : work_(work), all_(work.moments) {
    for (const CheckpointSnapshot& moment : all_) {
      LeftOut& it = left_out_.emplace_back();
      for (const CheckpointOmission& omission : moment.omissions) it.paths.insert(omission.path);
      if (it.paths.empty()) continue;
      for (const CheckpointFileRecord& file : moment.files) it.but.insert(file.path);
    }
    // Else all that the turns have done is on record.
    if (all_.size() > 1 && !(work.unseen.empty() && work.untold.empty())) compare();
  }

  bool empty() const { return all_.empty(); }
  std::size_t last() const { return all_.empty() ? 0 : all_.size() - 1; }
  std::uint64_t time(std::size_t moment) const { return all_[moment].captured_at_ms; }
  // Since when others may have written what the checkpoint of that moment doesn't have.
  std::uint64_t begin(std::size_t moment) const {
    return all_.empty() ? 0 : all_[moment].whole_until();
  }
  // The last one before `then`, but for that of now.
  std::size_t before(std::uint64_t then) const {
    std::size_t at = 0;
    while (at + 2 < all_.size() && time(at + 1) <= then) ++at;
    return at;
  }

  const std::map<std::string, std::vector<Change>>& changes() const { return changes_; }
  // In order.
  std::span<const Change> changes_of(const std::string& path) const {
    const auto found = changes_.find(path);
    return found == changes_.end() ? std::span<const Change>() : std::span(found->second);
  }

  bool has(std::size_t moment, const std::string& path) const {
    const auto changes = changes_of(path);
    if (changes.empty()) return is_there_itself(work_.workspace, path);
    const auto next =
        std::ranges::find_if(changes, [&](const Change& it) { return it.from >= moment; });
    return next == changes.end() ? !changes.back().is_gone : !next->is_new;
  }

  // Where a new file may have come from.
  std::vector<std::string> old_places(const Change& change) const {
    std::vector<std::string> places;
    if (!change.is_new) return places;
    const auto [first, end] = old_places_.equal_range({change.from, change.content});
    for (auto it = first; it != end; ++it) places.push_back(it->second);
    return places;
  }

  // When the file was last written before the end of a change. Nothing when nobody knows it any
  // more, as of one that is gone.
  std::optional<std::uint64_t> written_at(const std::string& path, const Change& change) const {
    // Something else may have taken its place.
    const fs::path place = work_.workspace / path;
    const bool is_here = is_there_itself(work_.workspace, path);
    if (change.is_gone && (!is_here || is_folder(place))) return std::nullopt;
    const auto& files = all_[change.to].files;
    const auto file = std::ranges::find(files, path, &CheckpointFileRecord::path);
    const bool is_noted = file != files.end() && file->changed_at_ms > 0;
    const std::uint64_t written = is_noted ? file->changed_at_ms : change_time(place);
    if (written == 0 || written > time(change.to) + kClockTick) return std::nullopt;
    // Files don't tell that their folder was moved.
    const auto has_its_name = [&](const fs::path& it) { return it.filename() == place.filename(); };
    const bool is_moved =
        written < time(change.from) && std::ranges::any_of(old_places(change), has_its_name);
    return is_moved ? std::nullopt : std::optional(written);
  }

 private:
  void compare() {
    std::vector<const CheckpointSnapshot*> all;
    for (const CheckpointSnapshot& it : all_) all.push_back(&it);
    const CheckpointTrees trees(work_.workspace, all);
    for (std::size_t at = 0; at < last(); ++at) {
      compare(trees, at, at + 1);
      // Of what the next one has left out, the last knows at least what has become.
      if (at + 1 < last() && !left_out_[at + 1].paths.empty()) compare(trees, at, last());
    }
  }

  void compare(const CheckpointTrees& trees, std::size_t from, std::size_t to) {
    const CheckpointSnapshot &before = all_[from], &after = all_[to];
    std::map<std::string, Change> found;
    // What others have committed may have come and gone between the two.
    for (const CheckpointFileRecord& file : after.files) {
      if (file.deleted && before.git_head != after.git_head && work_.brought.contains(file.path) &&
          std::ranges::count(before.files, file.path, &CheckpointFileRecord::path) == 0) {
        found.emplace(file.path, Change{from, to, true});
      }
    }
    const std::string &old_tree = trees.ids()[from], &tree = trees.ids()[to];
    std::string text;
    if (old_tree != tree) {
      text = trees.git({"diff-tree", "-r", "-z", "--raw", "--no-abbrev", "--no-renames",
                        "--no-ext-diff", "--end-of-options", old_tree, tree, "--"});
    }
    for (const RawChange& it : raw_changes(text)) {
      const std::string path(it.path);
      if (leaves_out(from, path) || leaves_out(to, path)) continue;
      if (to > from + 1 && !leaves_out(from + 1, path)) continue;
      Change change{from, to, it.mode == RawChange::kNone, it.old_mode == RawChange::kNone};
      change.content = change.is_new ? it.id : it.old_id;
      for (const std::string_view mode : {it.old_mode, it.mode}) {
        if (mode != "100644" && mode != "100755" && mode != RawChange::kNone) {
          change.odd_mode = mode;
        }
      }
      found.insert_or_assign(path, std::move(change));
    }
    for (auto& [path, change] : found) {
      if (!change.is_new) old_places_.emplace(std::pair(from, change.content), path);
      changes_[path].push_back(std::move(change));
    }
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

  const RetiredWork& work_;
  const std::vector<CheckpointSnapshot>& all_;
  struct LeftOut {
    FilePaths paths;
    FilePaths but;  // files in such folders that were taken all the same
  };
  std::vector<LeftOut> left_out_;  // by moment
  std::map<std::string, std::vector<Change>> changes_;
  // The files that held a content before a change, by the moment and git's id of that.
  std::multimap<std::pair<std::size_t, std::string>, std::string> old_places_;
};

enum class Who {
  turns,          // those that go
  others,         // another chat, the user or a colleague
  others_around,  // the same, but maybe around what the turns had just done
  either          // nobody can tell
};

struct Write {
  Who who;
  std::size_t moment;              // the last one that has the file without it
  const TurnStep* edit = nullptr;  // if it is on record
  const Change* change = nullptr;  // if two moments tell of it

  bool may_be_theirs() const { return who == Who::turns || who == Who::either; }
};

// All that is known of those who have written a file.
class Trail {
 public:
  Trail(const RetiredWork& work, const Moments& moments, const std::string& path)
      : work_(work), moments_(moments), path_(path), seen_until_(moments.begin(0)) {
    add_steps(work.edits, true);
    add_steps(work.others, false);
    std::ranges::stable_sort(steps_, {}, [](const Step& it) { return it.edit->begun_at_ms; });
    auto step = steps_.begin();
    for (const Change& it : moments.changes_of(path)) {
      while (step != steps_.end() && step->edit->begun_at_ms <= moments.time(it.to)) follow(step++);
      follow(it);
    }
    while (step != steps_.end()) follow(step++);
    if (is_edited_) look_at_present();
  }

  // In order.
  const std::vector<Write>& writes() const { return writes_; }

 private:
  struct Step {
    const TurnStep* edit;
    bool is_theirs;  // of the turns that go
  };
  using Steps = std::vector<Step>;

  void add_steps(const std::map<std::string, std::vector<TurnStep>>& all, bool is_theirs) {
    const auto known = all.find(path_);
    if (known == all.end()) return;
    for (const TurnStep& it : known->second) {
      if (is_theirs || it.end() >= moments_.begin(0)) steps_.push_back({&it, is_theirs});
    }
  }

  // Whether one of these steps tells of a write at that time.
  static bool is_on_record(Steps::const_iterator begin, Steps::const_iterator end,
                           std::uint64_t written) {
    return std::any_of(begin, end, [&](const Step& it) {
      return it.edit->begun_at_ms <= written + kClockTick && written <= it.edit->end() + kClockTick;
    });
  }

  // Who has written the file when nobody has that on record: between these times, and at `written`
  // last.
  Who writer(std::uint64_t since, std::uint64_t until, std::optional<std::uint64_t> written) const {
    const std::uint64_t begin = written.value_or(since), end = written.value_or(until);
    if (work_.may_have_run(begin, end)) {
      // All that a tool does to a file that its chat has edited is on record, but for what it has
      // pulled.
      if (is_edited_ && !work_.brought.contains(path_)) return Who::either;
      return work_.others_ran(path_, since, end) ? Who::either : Who::turns;
    }
    if (is_edited_) return Who::others;
    const bool is_untold = std::ranges::any_of(work_.untold, [&](const RetiredWork::Span& it) {
      return it.begin <= since && until <= it.end;
    });
    if (is_untold) return Who::either;
    return written && work_.may_have_run(since, *written) ? Who::others_around : Who::others;
  }

  // An edit has found what the last sighting was, or somebody has written in between.
  void follow(Steps::const_iterator step) {
    const TurnStep& edit = *step->edit;
    const std::size_t moment = moments_.before(edit.begun_at_ms);
    const auto found_at = edit.found_at_ms > 0 ? std::optional(edit.found_at_ms) : std::nullopt;
    const bool goes_on = known_.contains(edit.before) ||
                         (found_at && is_on_record(steps_.cbegin(), step, *found_at));
    if (!goes_on && (is_edited_ || found_at > seen_until_ + kClockTick)) {
      writes_.push_back({writer(seen_until_, edit.begun_at_ms, found_at), moment});
    } else if (!goes_on && edit.before.empty() && !moments_.empty() &&
               moments_.has(moment, path_) &&
               work_.may_have_run(std::max(seen_until_, moments_.begin(moment)),
                                  edit.begun_at_ms)) {
      writes_.push_back({Who::turns, moment});  // which have deleted it
    }
    writes_.push_back({step->is_theirs ? Who::turns : Who::others, moment, &edit});
    if (step->is_theirs) known_.insert(edit.before);
    known_.insert(edit.after);
    is_edited_ |= step->is_theirs;
    is_gone_ = edit.after.empty();
    seen_until_ = std::max(seen_until_, edit.end());
  }

  void follow(const Change& change) {
    const auto written = moments_.written_at(path_, change);
    const bool is_told = written ? is_on_record(steps_.cbegin(), steps_.cend(), *written)
                                 : change.is_gone && is_gone_;
    const std::uint64_t end = moments_.time(change.to);
    if (!is_told) {
      const Who who = writer(moments_.begin(change.from), end, written);
      writes_.push_back({who, change.from, nullptr, &change});
    }
    seen_until_ = std::max(seen_until_, written.value_or(end));
  }

  void look_at_present() {
    const fs::path place = work_.workspace / path_;
    if (known_.contains(digest_at(place))) return;
    const std::uint64_t written = change_time(place);
    const bool is_told = !writes_.back().edit && written > 0 && written <= seen_until_;
    if (!is_told) writes_.push_back({Who::others, moments_.last()});
  }

  const RetiredWork& work_;
  const Moments& moments_;
  const std::string& path_;
  Steps steps_;
  std::vector<Write> writes_;
  std::set<std::string> known_;  // what the steps have left, and the turns have found
  bool is_edited_ = false;       // by the turns
  bool is_gone_ = false;         // as the last step has left it
  std::uint64_t seen_until_;     // all that was written until then is told
};

// Whether an edited file had this name at that moment, and somebody has renamed it since: then it
// goes back by its new one.
bool has_another_name(const RetiredWork& work, const std::string& path, std::size_t then) {
  const auto& files = work.moments[then].files;
  const auto file = std::ranges::find(files, path, &CheckpointFileRecord::path);
  return file != files.end() && file->sha256 && !is_there_itself(work.workspace, path) &&
         std::ranges::any_of(work.edits, [&](const auto& it) {
           return std::ranges::count(it.second, *file->sha256, &TurnStep::after) > 0;
         });
}

// Nothing when the turns haven't changed the file.
std::optional<RetiredFile> judge(const RetiredWork& work, const Moments& moments,
                                 const std::string& path) {
  const Trail trail(work, moments, path);
  const std::vector<Write>& writes = trail.writes();
  const auto first = std::ranges::find_if(writes, &Write::may_be_theirs);
  if (first == writes.end()) {
    const bool is_doubtful = std::ranges::count(writes, Who::others_around, &Write::who) > 0;
    return is_doubtful ? std::optional(RetiredFile{.is_doubtful = true}) : std::nullopt;
  }
  if (!work.edits.contains(path) && first->change &&
      has_another_name(work, path, first->change->to)) {
    return std::nullopt;
  }
  RetiredFile file;
  const auto go_back_before = [&](const Write& it) {
    file.found = it.edit;
    if (!moments.empty()) file.moment = it.moment;
  };
  go_back_before(*first);
  // That moment lacks what others have written since.
  file.is_others_between = !first->edit && std::any_of(writes.begin(), first, [&](const Write& it) {
    return it.moment >= first->moment;
  });
  for (auto it = first; it != writes.end(); ++it) {
    if (!it->may_be_theirs()) {
      file.is_others_since = true;
      continue;
    }
    file.is_others_between |= file.is_others_since || it->who == Who::either;
    file.is_others_since = false;
    file.is_changed_unseen |= !it->edit;
    if (!it->change) continue;
    if (file.odd_mode.empty()) file.odd_mode = it->change->odd_mode;
    if (file.moved_from.empty()) {
      file.moved_from = moments.old_places(*it->change);
      file.moved_at = it->change->from;
    }
  }
  // What others have added is in the last version that there was.
  if (file.is_others_between && !is_there_itself(work.workspace, path)) {
    for (const Write& it : writes) {
      const bool was_there = it.edit ? !it.edit->before.empty() : it.change != nullptr;
      if (it.may_be_theirs() && was_there) go_back_before(it);
    }
  }
  return file;
}

}  // namespace

std::map<std::string, RetiredFile> files_changed_by(const RetiredWork& work) {
  const Moments moments(work);
  FilePaths paths;
  for (const auto& [path, edits] : work.edits) paths.insert(path);
  for (const auto& [path, changes] : moments.changes()) paths.insert(path);
  std::map<std::string, RetiredFile> files;
  for (const std::string& path : paths) {
    if (auto file = judge(work, moments, path)) files.emplace(path, *std::move(file));
  }
  return files;
}

}  // namespace brask
