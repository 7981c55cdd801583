/*
 * Keeps the checkpoints of a session on disk: those at the boundaries of turns in one index, those
 * made within turns as single files beside it. A capture takes the newest known record as its
 * base, holds a shared lock on the working tree, writes the new record, and only then releases the
 * snapshots it pushed out. Records name their git repositories by path, which is put right after
 * reading, as the folder of our own ones may have moved. When sessions are forgotten, these paths
 * tell where references have to be released. A background task does that for deleted sessions and
 * tidies the repositories afterwards.
 */
#include "changes/checkpoints/checkpoint_store.h"

#include <algorithm>
#include <iterator>
#include <map>
#include <ranges>
#include <tuple>

#include "base/containers/add_once.h"
#include "base/crypto/random.h"
#include "base/files/change_time.h"
#include "base/files/entries_in.h"
#include "base/files/read_file.h"
#include "base/files/replace_file.h"
#include "base/files/saved_document.h"
#include "base/git/tree_lock.h"
#include "base/log/attempt.h"
#include "base/text/numbers.h"
#include "base/text/utf8.h"
#include "changes/checkpoints/file_lists.h"
#include "changes/checkpoints/own_repository.h"
#include "changes/checkpoints/portable_path.h"
#include "changes/checkpoints/snapshot_files.h"
#include "changes/checkpoints/snapshot_names.h"
#include "settings/workspace_keys.h"

namespace brask {

namespace fs = std::filesystem;

namespace {

constexpr std::size_t kLongestSessionId = 128;
constexpr const char* kInTurns = "in-turns";
constexpr const char* kBeingReplaced = "the files of the project are being replaced elsewhere";
constexpr const char* kIndex = "session-workspace-checkpoints.json";

// Throws Failure for the index of another session or of a newer version, which nobody writes over.
void check(const CheckpointIndex& index, const std::string& session_id, const fs::path& path) {
  const auto corrupt = [&](const std::string& why) {
    return Failure("checkpoint store is corrupt at " + path.string() + ": " + why);
  };
  if (index.schema_version > CheckpointIndex::kVersion) {
    throw Failure("checkpoint schema " + std::to_string(index.schema_version) +
                  " is newer than supported schema " + std::to_string(CheckpointIndex::kVersion));
  }
  // Without a session id but with checkpoints an index isn't new, and is refused by the next test.
  if (index.session_id.empty() && index.checkpoints.empty()) return;  // a new one
  if (index.session_id != session_id) {
    throw corrupt("index belongs to session " + index.session_id + " instead of " + session_id);
  }
  for (const TurnCheckpointRecord& it : index.checkpoints) {
    if (it.session_id == session_id) continue;
    throw corrupt("checkpoint " + it.checkpoint_id + " belongs to session " + it.session_id);
  }
}

// Files that git didn't know then. It may say nothing more of one by now, or no more than that its
// folder has too many.
std::vector<std::string> new_files(const std::optional<TurnCheckpointRecord>& then) {
  std::vector<std::string> files;
  if (!then) return files;
  for (const CheckpointFileRecord& it : then->snapshot.files) {
    if (it.untracked && !it.deleted) files.push_back(it.path);
  }
  return files;
}

// The newest one whose files are known, if it's the newest at all. `known` is another that would do
// if it's newer, or has the same.
std::optional<TurnCheckpointRecord> find_last(
    CheckpointIndex& index, const fs::path& directory,
    const std::optional<TurnCheckpointRecord>& known = {}) {
  // Goes by the time of capture and not by the place in the index, which is sorted by turn.
  const auto last =
      std::ranges::max_element(index.checkpoints, {}, &TurnCheckpointRecord::captured_at_ms);
  if (last == index.checkpoints.end()) return std::nullopt;
  // With `known` captured at 5000 and the last at 4000 the caller keeps its own. It does so too
  // when the digests are equal, and two missing ones count as equal.
  if (known && (known->captured_at_ms > last->captured_at_ms ||
                known->snapshot.index_digest == last->snapshot.index_digest)) {
    return std::nullopt;
  }
  return has_files(directory, *last) ? std::optional(*last) : std::nullopt;
}

// Holds for checkpoints of up to 1000 files; capture_in_turn() keeps fewer of longer ones. With
// 4000 files it is 128 * 1000 / 4000 = 32.
constexpr std::size_t kMostInTurns = 128;

// Says until when nothing had changed since such a checkpoint. This is written again and again, and
// the checkpoint may be long.
fs::path until_file(fs::path file) { return file.replace_extension(".until"); }

// By their times, which their names begin with. Behind these come those of other working trees,
// which have folders of their own there.
std::vector<fs::path> files_in_turns(const fs::path& directory, bool with_others = false) {
  std::vector<fs::path> files = entries_in(directory), others;
  std::ranges::sort(files);
  // Goes down one level and no further, as the inner call leaves `with_others` false.
  for (std::size_t at = 0; with_others && at < files.size(); ++at) {
    std::ranges::move(files_in_turns(files[at]), std::back_inserter(others));
  }
  // The ".until" files go, so that without the others the last entry is the newest checkpoint.
  // capture_in_turn() relies on that.
  std::erase_if(files, [](const fs::path& it) { return it.extension() != ".json"; });
  std::ranges::move(others, std::back_inserter(files));
  return files;
}

}  // namespace

// Goes by the name of the parent folder alone and doesn't look at the disk. If ours are now in
// /new/repos, then /old/repos/ab becomes /new/repos/ab, while a path under a folder of another
// name, such as the user's project, stays as it is. Doing it twice changes nothing more.
std::string CheckpointStore::found_now(const std::string& repository) const {
  const fs::path path = repository;
  const bool is_ours = path.parent_path().filename() == repositories_.filename();
  return is_ours ? (repositories_ / path.filename()).string() : repository;
}

// The new paths are in the copy that is given back; it is create() that writes them into the
// index.
CheckpointIndex CheckpointStore::settled(CheckpointIndex index) const {
  for (TurnCheckpointRecord& it : index.checkpoints) {
    if (it.snapshot.store) it.snapshot.store = found_now(*it.snapshot.store);
  }
  for (std::string& it : index.repositories) it = found_now(it);
  return index;
}

// Doesn't check() whose index it is. list() and forget() do so after reading, create() and
// truncate() before they change it.
CheckpointIndex CheckpointStore::read_index(const std::string& session_id) const {
  return settled(*SavedDocument<CheckpointIndex>(index_path(session_id)).get());
}

// Gives nothing for malformed JSON, so that one damaged file doesn't keep the others from being
// read.
std::optional<TurnCheckpointRecord> CheckpointStore::read_in_turn(const fs::path& file) const {
  std::optional<TurnCheckpointRecord> record;
  attempt<MalformedJsonFile>("changes", "",
                             [&] { record = read_json_file<TurnCheckpointRecord>(file); });
  if (!record) return record;
  if (record->snapshot.store) record->snapshot.store = found_now(*record->snapshot.store);
  const auto until = readable_file(until_file(file));
  // Replaces what the record itself says. A text that is no number counts as 0, as if nobody had
  // looked again.
  if (until) record->unchanged_until_ms = parse_number<std::uint64_t>(*until).value_or(0);
  return record;
}

void CheckpointStore::release(std::vector<CheckpointSnapshot> snapshots) const {
  if (snapshots.empty()) return;
  // truncate() hands over snapshots with their paths as stored, so these are put right here once
  // more.
  for (CheckpointSnapshot& it : snapshots) {
    if (it.store) it.store = found_now(*it.store);
  }
  release_snapshots(snapshots);
}

// The id becomes the name of a folder, so it is checked here before any path is made of it. The
// public methods that take a session's id or moment come through here.
fs::path CheckpointStore::index_path(const std::string& session_id) const {
  if (session_id.size() > kLongestSessionId || !is_portable_name(session_id)) {
    throw Failure("invalid session id: " + session_id);
  }
  const fs::path directory = directory_ / session_id;
  // Links aren't followed: one in place of the folder is refused even if it leads to a directory.
  // A missing folder passes, as a new session has none yet.
  const fs::file_status there = fs::symlink_status(directory);
  if (fs::exists(there) && !fs::is_directory(there)) {
    throw Failure(
        "invalid workspace path: checkpoint session directory is not a regular directory: " +
        directory.string());
  }
  return directory / kIndex;
}

TurnCheckpointRecord CheckpointStore::create(const CheckpointMoment& moment,
                                             const fs::path& workspace) {
  const fs::path path = index_path(moment.session_id);
  if (moment.turn_id.empty()) throw Failure("invalid checkpoint request: turn_id is empty");
  if (moment.workspace_id.empty()) {
    throw Failure("invalid checkpoint request: workspace_id is empty");
  }
  const bool is_before = moment.boundary == TurnCheckpointBoundary::before_turn;
  // Turn 3 gives "3-before" and "3-after". A turn captured once more thus has the same id, and
  // replaces its earlier record below.
  const std::string id = std::to_string(moment.turn_index) + (is_before ? "-before" : "-after");
  // Serves to find a base for the capture. What gets written is the index that change() hands
  // over, which may have others' checkpoints by then.
  CheckpointIndex known = read_index(moment.session_id);
  const fs::path directory = path.parent_path();
  const auto last = find_last(known, directory);
  // Shared, so that captures needn't wait for each other. It is held until the method returns.
  const auto tree = lock_tree(workspace, FileLockMode::shared, kBeingReplaced);
  // At the end of a turn the files that were untracked in the last checkpoint are named to the
  // capture, since git may have stopped listing them during the turn.
  const auto hidden = is_before ? also_keeps(workspace) : new_files(last);
  const TurnCheckpointRecord record = TurnCheckpointRecord::of(
      id, moment,
      capture_workspace(workspace, repositories_, moment.session_id, id, {.permissions = is_before},
                        hidden, last ? &last->snapshot : nullptr));

  std::vector<CheckpointSnapshot> dropped;  // what replaces one of the same id has its reference
  SavedDocument<CheckpointIndex>(path).change([&](CheckpointIndex& index) {
    check(index, moment.session_id, path);
    index = settled(std::move(index));
    index.session_id = moment.session_id;
    // forget() looks for references in the repositories listed here; one that is missing from the
    // list could keep them.
    for (const std::string& it : {record.snapshot.repository, record.snapshot.store.value_or("")}) {
      if (!it.empty()) add_once(index.repositories, it);
    }
    auto& all = index.checkpoints;
    std::erase_if(all, [&](const auto& it) { return it.checkpoint_id == id; });
    // The list is sorted, so the front has the lowest turn. One goes for the one that comes, and
    // the count stays at the limit. A record replaced under its own id has been taken out before,
    // and costs no other its place.
    if (all.size() >= kMostCheckpoints) {
      dropped.push_back(std::move(all.front().snapshot));
      all.erase(all.begin());
    }
    all.push_back(record);
    // The new one needn't belong at the end: turn 2 may be captured anew while turn 5 is on
    // record.
    std::ranges::stable_sort(all, {}, [](const TurnCheckpointRecord& it) {
      return std::tie(it.turn_index, it.boundary, it.checkpoint_id);
    });
    // Waits until `all` is what will be stored, since forget_other_files() goes by it.
    for (TurnCheckpointRecord& it : all) put_files_aside(directory, it);
    forget_other_files(directory, all);
  });
  // Comes after the index is written. If it ends in between, some references stay too long, but no
  // record is left without its commit.
  release(std::move(dropped));
  return record;
}

void CheckpointStore::capture_in_turn(const CheckpointMoment& moment, const fs::path& workspace,
                                      bool is_other) {
  const fs::path path = index_path(moment.session_id);
  fs::path directory = path.parent_path() / kInTurns;
  // Other working trees have a folder each, so that their newest checkpoint isn't taken for a base
  // of this one.
  if (is_other) directory /= readable_key(to_utf8(workspace.native()));
  const auto known = files_in_turns(directory);
  auto last = known.empty() ? std::nullopt : read_in_turn(known.back());
  // Looked at from 1000 on and seen unchanged at 5000, the base counts as whole until 5000. Files
  // written before that needn't be suspected again.
  if (last && last->unchanged_until_ms > 0) {
    last->snapshot.looked_at_ms = last->unchanged_until_ms;
  }
  bool is_first = false;  // since somebody has saved files between two turns
  // The index tells of the session's own workspace, so it is no base for another tree.
  if (!is_other) {
    CheckpointIndex index = read_index(moment.session_id);
    if (auto begun = find_last(index, path.parent_path(), last)) {
      last = std::move(begun);
      is_first = true;
    }
  }
  const auto tree = lock_tree(workspace, FileLockMode::shared, kBeingReplaced);
  // Taken before the capture. A file saved while that runs may be missed, so no later time may be
  // claimed for it.
  const std::uint64_t looked_at = change_time_from_now();
  // The time comes first, as files_in_turns() sorts by name. The random end tells two of the same
  // millisecond apart.
  const std::string id =
      "tool-" + std::to_string(unix_milliseconds()) + "-" + new_hex_id().substr(0, 12);
  auto snapshot = capture_workspace(workspace, repositories_, moment.session_id, id,
                                    {.untold_file = 1 << 20, .permissions = false}, new_files(last),
                                    last ? &last->snapshot : nullptr, !is_first);
  // Without a commit, as where there is no git, nothing is written and the older ones stay.
  if (!snapshot.checkpoint_commit) return;
  // The same reference means that nothing has changed since the last one. Then its ".until" file
  // gets the new time, and no further record is made.
  if (last && last->snapshot.checkpoint_ref == snapshot.checkpoint_ref) {
    // Lost by a power cut, it only tells less.
    return replace_file(until_file(known.back()), std::to_string(looked_at),
                        {.mode = kOwnerOnly, .may_be_lost = true});
  }
  // Who goes back reads them all.
  const std::size_t most = kMostInTurns * 1000 / std::max(1000UL, snapshot.files.size());
  write_json_file(directory / (id + ".json"),
                  TurnCheckpointRecord::of(id, moment, std::move(snapshot)));
  std::vector<CheckpointSnapshot> dropped;
  std::error_code ignored;
  for (std::size_t at = 0; at + most <= known.size(); ++at) {
    // A malformed file has no snapshot to release, but is removed all the same.
    if (auto record = read_in_turn(known[at])) dropped.push_back(std::move(record->snapshot));
    fs::remove(known[at], ignored);
    fs::remove(until_file(known[at]), ignored);
  }
  release(std::move(dropped));
}

// A checkpoint seen unchanged later is given twice: captured at 1000 and unchanged until 4000, it
// appears with both times. Those of other working trees come last, so the whole list isn't in the
// order of time.
std::vector<TurnCheckpointRecord> CheckpointStore::list_in_turns(
    const std::string& session_id) const {
  std::vector<TurnCheckpointRecord> records;
  for (const fs::path& file :
       files_in_turns(index_path(session_id).parent_path() / kInTurns, true)) {
    const auto record = read_in_turn(file);
    if (!record || record->session_id != session_id) continue;
    records.push_back(*record);
    if (record->unchanged_until_ms <= record->captured_at_ms) continue;
    records.push_back(*record);
    CheckpointSnapshot& snapshot = records.back().snapshot;
    records.back().captured_at_ms = record->unchanged_until_ms;
    // Both times are set, as whole_until() prefers the look to the capture.
    snapshot.captured_at_ms = snapshot.looked_at_ms = record->unchanged_until_ms;
  }
  return records;
}

// Waits for whoever holds `coming_` for this session, so that an announced checkpoint is in the
// index when it's read. The lock is let go at once and keeps nobody out during the reading.
std::vector<TurnCheckpointRecord> CheckpointStore::list(const std::string& session_id) const {
  { const auto nothing_more = coming_.lock(session_id); }
  CheckpointIndex index = read_index(session_id);
  check(index, session_id, index_path(session_id));
  return std::move(index.checkpoints);
}

// Doesn't wait for announced checkpoints as list() does. It gives nothing also when the record is
// there but its files are not.
std::optional<CheckpointSnapshot> CheckpointStore::at_turn(const std::string& session_id,
                                                           const std::string& turn_id,
                                                           TurnCheckpointBoundary boundary) const {
  for (TurnCheckpointRecord& it : read_index(session_id).checkpoints) {
    const bool is_meant = it.turn_id == turn_id && it.boundary == boundary;
    if (is_meant && has_files(index_path(session_id).parent_path(), it)) return it.snapshot;
  }
  return std::nullopt;
}

// Takes away the given turn and those after it: with 5, turns 3 and 4 stay while 5 and 6 go.
// Checkpoints made within turns aren't touched.
std::vector<TurnCheckpointRecord> CheckpointStore::truncate(const std::string& session_id,
                                                            std::uint32_t turn_index) {
  const auto stays = [&](const TurnCheckpointRecord& it) { return it.turn_index < turn_index; };
  // Leaves the index unwritten when there is nothing to remove. list() has also waited for
  // announced checkpoints by then.
  if (std::ranges::all_of(list(session_id), stays)) return {};
  const fs::path path = index_path(session_id);
  std::vector<TurnCheckpointRecord> removed;
  SavedDocument<CheckpointIndex>(path).change([&](CheckpointIndex& index) {
    check(index, session_id, path);
    auto& all = index.checkpoints;
    // Stable, so that both the index and the records given back keep their order.
    const auto gone = std::ranges::stable_partition(all, stays);
    std::ranges::move(gone, std::back_inserter(removed));
    all.erase(gone.begin(), gone.end());
  });
  std::vector<CheckpointSnapshot> snapshots;
  for (const TurnCheckpointRecord& it : removed) snapshots.push_back(it.snapshot);
  release(std::move(snapshots));
  return removed;
}

// The ".until" files hold a time and no path, so they are passed over.
void CheckpointStore::follow(const ProjectMove& move) {
  for (const fs::path& session : entries_in(directory_)) {
    move.follow_in(session / kIndex);
    for (const fs::path& file : files_in_turns(session / kInTurns, true)) move.follow_in(file);
  }
}

// First collects from the indexes which repositories hold something, then releases it, and removes
// the folders last. A session whose index can't be read or is refused stays as it is, and the
// others go on.
void CheckpointStore::forget(const std::vector<std::string>& session_ids) {
  std::vector<fs::path> directories;
  std::map<std::string, std::vector<std::string>> sessions;  // by the repositories that have them
  const auto trying = [](const std::string& what, const auto& act) {
    attempt("changes", "Checkpoints of " + what + " stay", [&] { act(); });
  };
  for (const std::string& id : session_ids) {
    trying(id, [&] {
      const fs::path directory = index_path(id).parent_path();
      if (!fs::exists(directory)) return;
      const CheckpointIndex index = read_index(id);
      check(index, id, directory);
      std::set<std::string> places(index.repositories.begin(), index.repositories.end());
      // Adds the workspaces themselves, as earlier versions put their commits into the project.
      for (const TurnCheckpointRecord& it : index.checkpoints) {
        if (it.snapshot.checkpoint_ref) places.insert(it.workspace_path);
      }
      // Grouped by place, so that a repository shared by many sessions is gone through once for
      // all of them.
      for (const std::string& it : places) sessions[it].push_back(id);
      directories.push_back(directory);
    });
  }
  const auto release_all = [&] {
    for (const auto& [place, ids] : sessions) {
      // The plain comparison will do, as read_index() has already put the paths of ours right.
      const bool is_ours = fs::path(place).parent_path() == repositories_;
      trying(place, [&] {
        if (fs::exists(place)) release_snapshots(place, ids, is_ours);
      });
    }
  };
  if (directories.empty()) return;
  // Before the folders go, because their indexes are what tells the places. If the daemon ends in
  // between, the next upkeep still finds them.
  release_all();
  for (const fs::path& it : directories) trying(it, [&] { fs::remove_all(it); });
  // Another daemon may just have made its last one. What comes even later is on record again, and
  // goes with the next upkeep.
  release_all();
  // Wakes the task of start_upkeep(), which tidies up the repositories. Where no session had a
  // folder this isn't reached.
  has_forgotten_.set(true);
}

TurnCheckpointRecord CheckpointStore::create_safety_snapshot(const TurnCheckpointRecord& target,
                                                             const fs::path& workspace) {
  free_reserves(repositories_);
  const std::string id =
      "rewind-" + std::to_string(unix_milliseconds()) + "-" + new_hex_id().substr(0, 12);
  // All that the target has in another way may be replaced, also what git ignores by now.
  const CaptureLimits limits{.all_since = target.snapshot.whole_until()};
  const fs::path directory = index_path(target.session_id).parent_path();
  CheckpointIndex index = read_index(target.session_id);
  // Two records are used here: the session's newest is the base of the capture, while the target
  // tells which untracked files must be looked at.
  const auto last = find_last(index, directory);
  TurnCheckpointRecord then = target;
  // The lists may lie in a file of their own; without them new_files() would find none.
  load_files(directory, then);
  const TurnCheckpointRecord record = TurnCheckpointRecord::of(
      id, target,
      capture_workspace(workspace, repositories_, target.session_id, id, limits, new_files(then),
                        last ? &last->snapshot : nullptr));
  // Has the target's session, turn and boundary but lies outside the index, so list() doesn't show
  // it and create() never counts it.
  write_json_file(directory / "rewind-safety" / (id + ".json"),
                  Json{{"snapshotId", id},
                       {"sessionId", target.session_id},
                       {"createdAtMs", record.captured_at_ms},
                       {"checkpoint", to_json(record)}});
  return record;
}

void CheckpointStore::start_upkeep(std::function<bool(const std::string&)> is_deleted,
                                   std::function<void()> then) {
  // Who deletes one chat may delete more, and git packs all texts anew each time.
  static constexpr auto kMoreToCome = std::chrono::minutes(1);
  upkeep_ = spawn([this, is_deleted = std::move(is_deleted), then = std::move(then)] {
    // The waiting is in the last part of the loop, so the first round begins at once. Later ones
    // come a minute after something was forgotten, or after an hour and a minute without that.
    for (;; wait_any(has_forgotten_.until(true), at(after(std::chrono::hours(1)))),
            sleep_for(kMoreToCome)) {
      std::vector<std::string> left;
      // Goes by the folders on disk, and so also finds sessions that were deleted while no daemon
      // ran.
      for (const fs::path& it : entries_in(directory_)) left.push_back(it.filename());
      std::erase_if(left, std::not_fn(is_deleted));
      forget(left);
      // Comes after forget(), which sets it itself and would cause another round for nothing. It
      // comes before the tidying, so that a deletion during that still leads to a new round.
      has_forgotten_.set(false);
      then();
      tidy_own_repositories(repositories_);
    }
  });
}

// Equal texts will do even if the directory is gone. Otherwise two paths to one directory, as
// through a link, count as the same, and an error as different.
bool same_workspace_path(const std::string& a, const std::string& b) {
  std::error_code gone;
  return a == b || fs::equivalent(a, b, gone);
}

}  // namespace brask
