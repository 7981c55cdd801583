/*
 * Works out which files have to get back what they held before the given turns, and from which
 * source. For a file that differs between the two checkpoints of a turn, the checkpoints decide;
 * for the others it's the recorded edits and the copies kept with them. find_touched has to run
 * first, as the later steps ask touched_ which files the checkpoints answer for. Both ways follow
 * one rule: a file that is already as it was stays alone, and one that isn't as the last turn left
 * it raises a Failure.
 */
#include "changes/rollback/retired_files.h"

#include <algorithm>
#include <map>
#include <set>
#include <tuple>

#include "base/files/read_file.h"
#include "base/git/run_git.h"
#include "base/text/fill_in.h"

namespace brask {

namespace fs = std::filesystem;

namespace {

using Paths = std::set<std::string, std::less<>>;

// Serves a single call: plan() moves the result out. It keeps references to the caller's turns and
// snapshot, and touched_ points into those turns, so they have to outlive it.
class Planner {
 public:
  Planner(const fs::path& workspace, const std::vector<CapturedTurn>& turns,
          const CheckpointSnapshot& now)
      : workspace_(fs::canonical(workspace)), turns_(turns), now_(now) {}

  RestorePlan plan(std::vector<RetiredEdit> edits) {
    find_touched();
    restore_captured();
    const auto captured = captured_edits(edits);
    std::erase_if(edits, [&](const RetiredEdit& edit) {
      const std::string path = path_of(edit);
      // One turn's edit with another turn's checkpoints: neither tells what was there at first.
      const auto turn = edit.operation.turn_index;
      if (touched_.contains(path) && std::ranges::count(turns_, turn, &CapturedTurn::index) == 0)
        throw changed(path);
      // A touched file is planned already, so its edits would plan it twice. An untouched one that
      // the turn's own tree names ended the turn as it began, whatever the edits say.
      return touched_.contains(path) || captured.contains({edit.operation.turn_index, path});
    });
    std::map<fs::path, std::vector<RetiredEdit>> by_place;
    for (RetiredEdit& edit : edits) by_place[edit.place].push_back(std::move(edit));
    for (auto& [place, all] : by_place) restore_recorded(place, std::move(all));
    return std::move(plan_);
  }

 private:
  struct Touched {
    const CapturedTurn* first;
    const CapturedTurn* last;
  };

  // The files that two checkpoints have in different ways.
  const Paths& differences(const CheckpointSnapshot& from, const CheckpointSnapshot& to) {
    const std::string& a = from.checkpoint_commit.value();
    const std::string& b = to.checkpoint_commit.value();
    // Results are kept by ordered pair of commits. Later insertions leave references into a
    // std::map valid, and find_touched needs that: it walks one of these sets while is_same may
    // add another. A commit paired with itself keeps an empty set without running git.
    const auto [known, is_new] = differences_.try_emplace({a, b});
    if (!is_new || a == b) return known->second;
    const std::string text = git_bytes(
        workspace_, {"diff-tree", "-r", "-z", "--raw", "--no-abbrev", "--no-renames",
                     "--no-ext-diff", "--ignore-submodules=none", "--end-of-options", a, b, "--"});
    const auto records = split_records(text);
    // With -z a changed file gives two records: one like ":100644 100755 ...", then its path. The
    // old mode starts at 1 and the new one at 8. Without --no-renames a rename would bring a
    // second path and break the steps of two.
    for (std::size_t at = 0; at + 1 < records.size(); at += 2) {
      known->second.emplace(records[at + 1]);
      for (const std::string_view mode : {records[at].substr(1, 6), records[at].substr(8, 6)}) {
        // 000000 is the side where the file is missing. Other modes, such as 120000 for a symbolic
        // link, are just noted here; find_touched throws once a turn has changed such a path.
        const bool is_file = mode == "100644" || mode == "100755" || mode == "000000";
        if (!is_file) unsupported_.emplace(records[at + 1], mode);
      }
    }
    return known->second;
  }

  // Whether a file was the same at both moments. What was captured as it was on disk is compared
  // by its bytes: git may make others of them.
  bool is_same(const CheckpointSnapshot& from, const CheckpointSnapshot& to,
               const std::string& path) {
    const auto captured = [&](const CheckpointSnapshot& snapshot) -> const CheckpointFileRecord* {
      const auto found = std::ranges::find(snapshot.files, path, &CheckpointFileRecord::path);
      return found == snapshot.files.end() ? nullptr : &*found;
    };
    const auto* const a = captured(from);
    const auto* const b = captured(to);
    // Bytes decide only when both snapshots have a record of the file; with one or none, the git
    // trees do.
    if (a && b) return std::tie(a->sha256, a->deleted) == std::tie(b->sha256, b->deleted);
    return !differences(from, to).contains(path);
  }

  // Takes the turns in the order given, so they have to come oldest first for `first` and `last`
  // to be right.
  void find_touched() {
    for (const CapturedTurn& turn : turns_) {
      for (const std::string& path : differences(turn.before, turn.after)) {
        if (const auto mode = unsupported_.find(path); mode != unsupported_.end()) {
          throw Failure("Unsupported file mode in Git checkpoint: " + mode->second);
        }
        const auto [found, is_new] = touched_.try_emplace(path, &turn, &turn);
        Touched& it = found->second;
        // Compares with the last turn that touched the file, not the one just before. If turns 1
        // and 3 changed it, what 1 left has to be what 3 found.
        if (!is_new && !is_same(it.last->after, turn.before, path)) {
          throw Failure(fill_in("File '{}' changed between captured turns", path));
        }
        it.last = &turn;
      }
    }
  }

  void restore_captured() {
    std::map<const CapturedTurn*, Paths> by_turn;  // what it was the first to change
    for (const auto& [path, it] : touched_) {
      // This has to come before the next check: a file that was put back by hand differs from what
      // the last turn left, yet needs nothing.
      if (is_same(it.first->before, now_, path)) continue;
      if (!is_same(it.last->after, now_, path)) throw changed(path);
      by_turn[it.first].insert(path);
    }
    // Files are grouped because plan_restore takes one snapshot to go back to, and each file goes
    // back to the start of the first turn that changed it.
    for (auto& [turn, paths] : by_turn) {
      RestorePlan plan = plan_restore(workspace_, turn->before, now_, &paths);
      for (FileChange& change : plan.changes) {
        const std::string path = change.path.lexically_relative(workspace_);
        paths.erase(path);
        plan_.changes.push_back(std::move(change));
        plan_.restored.push_back(path);
      }
      // A path that has neither a change nor a place among the settled ones can't be accounted
      // for, so the whole plan is refused.
      std::erase_if(paths, [&](const std::string& path) { return plan.settled.contains(path); });
      if (!paths.empty()) throw changed(*paths.begin());
    }
  }

  // The result matches git's paths only if `place` lies under the canonical workspace, with no
  // symbolic links in between.
  std::string path_of(const RetiredEdit& edit) const {
    return edit.place.lexically_relative(workspace_);
  }

  // The turns and files of edits of which the checkpoints of the turn know more.
  std::set<std::pair<std::uint64_t, std::string>> captured_edits(
      const std::vector<RetiredEdit>& edits) const {
    std::map<std::uint64_t, Paths> by_turn;
    for (const RetiredEdit& edit : edits) {
      const std::string path = path_of(edit);
      if (!touched_.contains(path)) by_turn[edit.operation.turn_index].insert(path);
    }
    std::set<std::pair<std::uint64_t, std::string>> captured;
    for (const CapturedTurn& turn : turns_) {
      const auto paths = by_turn.find(turn.index);
      // Without paths, ls-tree would list the top of the whole tree.
      if (paths == by_turn.end()) continue;
      for (const CheckpointSnapshot* snapshot : {&turn.before, &turn.after}) {
        std::vector<std::string> arguments = {
            "ls-tree", "-z", "--name-only", "--end-of-options", snapshot->checkpoint_commit.value(),
            "--"};
        arguments.insert(arguments.end(), paths->second.begin(), paths->second.end());
        const std::string names = git_bytes(workspace_, std::move(arguments));
        for (const std::string_view path : split_records(names)) captured.emplace(turn.index, path);
      }
    }
    return captured;
  }

  // What git doesn't look after, such as files that it's told to ignore.
  void restore_recorded(const fs::path& place, std::vector<RetiredEdit> edits) {
    std::ranges::sort(edits, {}, [](const RetiredEdit& it) {
      return std::tuple(it.operation.turn_index, it.operation.timestamp_secs,
                        it.operation.timestamp_nanos);
    });
    const auto content = [](const fs::path& kept) {
      return kept.empty() ? std::nullopt : read_file(kept);
    };
    const RetiredEdit& first = edits.front();
    const RetiredEdit& last = edits.back();
    const std::string& shown = first.operation.file_path;
    for (std::size_t at = 1; at < edits.size(); ++at) {
      const auto& [from, to] = std::tie(edits[at - 1], edits[at]);
      // Only a gap between turns counts, as within a turn something unrecorded may have changed
      // the file. Equal paths of kept copies spare reading them. No file equals no file, since
      // both are nullopt.
      if (from.operation.turn_index != to.operation.turn_index && from.after != to.before &&
          content(from.after) != content(to.before)) {
        throw Failure(fill_in("File '{}' changed between captured turns", shown));
      }
    }
    const auto present = read_file(place);
    const auto wanted = content(first.before), left = content(last.after);
    // With one edit from a to b, a file holding a ends here, one holding b goes on, and one
    // holding x throws.
    if (present == wanted) return;
    if (present != left) throw changed(shown);
    FileChange change{.path = place};
    // The kept copy is read when the content is asked for, so it has to exist until then. The path
    // is captured by value because `edits` ends with this method.
    if (wanted) change.content = [kept = first.before] { return read_file(kept).value(); };
    // The recorded mode matters only for a file that has to be created anew.
    if (wanted && !present) change.executable = first.was_executable;
    if (present) change.is_expected = expect_bytes(*present);
    plan_.changes.push_back(std::move(change));
    plan_.restored.push_back(shown);
  }

  static Failure changed(const std::string& path) {
    return Failure(fill_in("File '{}' changed since its recorded snapshot", path));
  }

  const fs::path workspace_;
  const std::vector<CapturedTurn>& turns_;
  const CheckpointSnapshot& now_;
  std::map<std::pair<std::string, std::string>, Paths> differences_;
  std::map<std::string, std::string> unsupported_;  // modes, by path
  // Filled by find_touched, by path relative to the workspace.
  std::map<std::string, Touched> touched_;
  RestorePlan plan_;
};

}  // namespace

RestorePlan plan_rollback(const fs::path& workspace, const std::vector<CapturedTurn>& turns,
                          const CheckpointSnapshot& now, std::vector<RetiredEdit> edits) {
  return Planner(workspace, turns, now).plan(std::move(edits));
}

}  // namespace brask
