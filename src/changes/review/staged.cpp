#include "changes/review/staged.h"

#include <algorithm>

#include "base/git/linked_tree.h"
#include "base/git/raw_change.h"
#include "base/git/run_git.h"
#include "base/git/sparse_files.h"
#include "base/json/record_code.h"
#include "base/log/attempt.h"
#include "base/text/trim.h"
#include "changes/checkpoints/checkpoint_store.h"
#include "changes/checkpoints/own_repository.h"
#include "changes/checkpoints/snapshot_files.h"
#include "changes/review/file_state.h"
#include "changes/review/noted_path.h"
#include "changes/review/review_store.h"
#include "changes/review/turn_steps.h"

namespace brask {

namespace fs = std::filesystem;

// What becomes of the index of a working tree.
struct StagingNote {
  struct File {
    NotedPath path;
    std::string before, left;  // as Index::of() tells it

    static void fields(auto& f, auto& it) {
      f("path", it.path, required);
      f("before", it.before);
      f("left", it.left);
    }
  };
  NotedPath top;
  std::string head;
  std::vector<File> files = {};

  static void fields(auto& f, auto& it) {
    f("treePath", it.top, required);
    f("head", it.head, required);
    f("files", it.files, required);
  }
};
struct StagingNotes {
  std::vector<StagingNote> trees;
  static void fields(auto& f, auto& it) { f("trees", it.trees, required); }
};

template struct RecordCode<StagingNotes>;

namespace {

constexpr const char* kStagingNotes = "staged.json";
constexpr std::size_t kModeLength = 6;
constexpr std::uint32_t kRunnable = 0111;

std::string_view path_of(std::string_view entry) { return entry.substr(entry.find('\t') + 1); }
std::string_view mode_of(std::string_view entry) { return entry.substr(0, kModeLength); }
std::string_view id_of(std::string_view entry) {
  return entry.substr(kModeLength + 1, entry.find(' ', kModeLength + 1) - kModeLength - 1);
}
bool has_text(std::string_view entry) { return entry.starts_with("10") || entry.starts_with("12"); }

// Which of these texts git has forgotten.
std::set<std::string, std::less<>> forgotten(const fs::path& top, const std::string& ids) {
  std::set<std::string, std::less<>> missing;
  const std::string known = git_bytes(top, {"cat-file", "--batch-check"}, {.input = ids});
  for (std::string_view line : split_lines(known)) {
    const std::string_view id = take_until(' ', line);
    if (line == "missing") missing.emplace(id);
  }
  return missing;
}

// Gives the index that, and notes it first. What it can't have any more stays as it is.
void stage(const Index& index, const Staged& wanted, const fs::path& undo) {
  std::map<std::string, std::vector<std::string>> entries;  // as git lists them
  std::string ids;
  for (const auto& [path, entry] : wanted) {
    if (entry == index.of(path)) continue;
    std::vector<std::string>& stages = entries[path];
    if (entry == CheckpointFileRecord::kConflict) {
      const auto conflict = index.settled.find(path);
      if (conflict != index.settled.end()) stages = conflict->second;
    } else {
      stages = {(entry.empty() ? index.committed.at(path) : entry) + " 0\t" + path};
    }
    for (const std::string& it : stages) {
      if (has_text(it)) ids.append(id_of(it)) += '\n';
    }
  }
  const auto missing =
      ids.empty() ? std::set<std::string, std::less<>>() : forgotten(index.top, ids);
  StagingNote note{index.top, index.head};
  std::string changes;
  for (const auto& [path, stages] : entries) {
    const auto is_missing = [&](const std::string& it) { return missing.contains(id_of(it)); };
    if (stages.empty() || std::ranges::any_of(stages, is_missing)) continue;
    note.files.push_back({fs::path(path), index.of(path), wanted.at(path)});
    // What is there has to go first: the same with the mode 0, and without a stage.
    changes.append("0 ").append(id_of(stages.front())).append("\t" + path) += '\0';
    for (const std::string& it : stages) changes.append(it) += '\0';
  }
  if (changes.empty()) return;
  auto notes = read_json_file<StagingNotes>(undo / kStagingNotes).value_or(StagingNotes());
  notes.trees.push_back(std::move(note));
  write_json_file(undo / kStagingNotes, notes, {kOwnerOnly});
  git_bytes(index.top, {"update-index", "-z", "--index-info"},
            {.changes = true, .input = std::move(changes)});
}

// In a sparse checkout git no longer knows that it was to leave a file out once somebody has
// written it, and takes it for deleted when it is gone.
void leave_out_again(const Index& index, const EditsOfFiles& files) {
  const auto left_out = sparse_files(index.top, index.head);
  if (left_out.empty()) return;
  std::string marked;
  const std::string deleted = git_bytes(index.top, {"ls-files", "-z", "--deleted"});
  for (const std::string_view path : split_records(deleted)) {
    if (files.contains(path) && left_out.contains(path)) marked.append(path) += '\0';
  }
  if (marked.empty()) return;
  git_bytes(index.top, {"update-index", "-z", "--skip-worktree", "--stdin"},
            {.changes = true, .input = std::move(marked)});
}

// A file as it is staged. Its permissions are those that the last edit has left, if git can't tell
// them apart.
FileState state_of(std::string_view entry, const std::optional<std::string_view>& text,
                   const std::vector<FileMutation>& edits) {
  FileState state{.exists = mode_of(entry) != RawChange::kNone};
  if (!state.exists) return state;
  (entry.starts_with("12") ? state.link : state.content) = text;
  const auto& left = edits.back().after.mode;
  if (left && ((*left & kRunnable) != 0) == entry.starts_with("100755")) state.mode = left;
  return state;
}

// The index at a moment of a turn.
struct StagedThen {
  std::string turn;
  CheckpointSnapshot snapshot;
  Staged staged = {};
  std::set<std::string> apart = {};  // files that had another text

  StagedThen(std::string turn_id, CheckpointSnapshot then)
      : turn(std::move(turn_id)), snapshot(std::move(then)) {
    for (const CheckpointFileRecord& it : snapshot.files) {
      if (!it.in_index().empty()) staged.emplace(it.path, it.in_index());
      if (it.staged && staged_id(it) != it.blob_oid.value_or("")) apart.insert(it.path);
    }
  }
};

std::string entry_in(const Staged& staged, std::string_view path) {
  const auto found = staged.find(path);
  return found == staged.end() ? "" : found->second;
}

}  // namespace

std::string empty_tree(const fs::path& top) {
  return std::string(trim(git_bytes(top, {"hash-object", "-t", "tree", "/dev/null"})));
}

fs::path top_of(const fs::path& place) {
  const auto git = git_directories(place.parent_path());
  return git ? git->top : fs::path();
}

std::optional<std::string> current_commit(const fs::path& directory) {
  const Output head = run_git(directory, {"rev-parse", "-q", "--verify", "HEAD"});
  return head.status.success() ? std::optional<std::string>(trim(head.text)) : std::nullopt;
}

Index::Index(fs::path tree) : top(std::move(tree)) {
  const auto git = git_directories(top);
  if (!git) throw Failure("There is no Git repository in " + top.string());
  file = git->own / "index";
  stamp = json_file_stamp(file);
  const auto commit = current_commit(top);
  head = commit ? *commit : empty_tree(top);
  const std::string changes = git_bytes(
      top, {"diff-index", "--cached", "--raw", "-z", "--no-abbrev", "--no-renames", head});
  for (const RawChange& it : raw_changes(changes)) {
    const std::string path(it.path);
    committed[path] = std::string(it.old_mode) + " " + std::string(it.old_id);
    staged[path] = it.how.starts_with('U') ? CheckpointFileRecord::kConflict
                                           : std::string(it.mode) + " " + std::string(it.id);
  }
  if (git->under_way().empty()) return;
  const std::string conflicts = git_bytes(top, {"ls-files", "--resolve-undo", "-z"});
  const std::string none = std::string(RawChange::kNone) + " " + std::string(head.size(), '0');
  for (const std::string_view it : split_records(conflicts)) {
    const std::string path(path_of(it)), stage(it.substr(0, it.find('\t')));
    settled[path].emplace_back(it);
    // With what the current commit has, which is our side, it doesn't differ from that.
    std::string& ours = committed.try_emplace(path, none).first->second;
    if (!staged.contains(path) && stage.ends_with(" 2")) ours = stage.substr(0, stage.size() - 2);
  }
}

std::string Index::of(std::string_view path) const { return entry_in(staged, path); }

Staged staged_before(const OpenReview& review, const std::string& session_id,
                     const std::vector<std::string>& turns, const std::vector<TurnSteps>& steps,
                     const Index& index, const MeantStaging& is_meant, EditsOfFiles& edits) {
  Staged before;
  const CheckpointStore* const checkpoints = review.checkpoints();
  if (!checkpoints) return before;
  std::vector<StagedThen> moments;
  const auto add = [&](const std::string& turn, CheckpointSnapshot then) {
    if (then.workspace_path == index.top) moments.emplace_back(turn, std::move(then));
  };
  for (const std::string& turn : turns) {
    for (const auto boundary :
         {TurnCheckpointBoundary::before_turn, TurnCheckpointBoundary::after_turn}) {
      auto then = checkpoints->at_turn(session_id, turn, boundary);
      if (!then) break;
      add(turn, *std::move(then));
    }
  }
  const auto is_same = [&](const StagedThen& it) { return it.staged == index.staged; };
  if (!std::ranges::all_of(moments, is_same)) {
    for (TurnCheckpointRecord& it : checkpoints->list_in_turns(session_id)) {
      if (std::ranges::count(turns, it.turn_id) > 0) add(it.turn_id, std::move(it.snapshot));
    }
  }
  std::ranges::stable_sort(moments, {},
                           [](const StagedThen& it) { return it.snapshot.captured_at_ms; });

  const auto ran_alone = [&](const fs::path& file, std::uint64_t from, std::uint64_t to) {
    const auto ran = [&](const TurnStep& it) { return it.may_have_written(file, from, to); };
    return review.steps_of_others(steps, session_id, file, from, to).empty() &&
           std::ranges::all_of(steps, [&](const TurnSteps& it) {
             return std::ranges::any_of(it.steps, ran) == (it.session_id == session_id);
           });
  };
  std::set<std::string> paths;
  for (const StagedThen& moment : moments) {
    for (const auto& [path, entry] : moment.staged) paths.insert(path);
  }
  std::vector<std::set<fs::path>> again(moments.size());  // what is staged as it was at each
  for (const std::string& path : paths) {
    std::string now = index.of(path);
    // Somebody may have staged the same again since.
    const bool is_others = std::ranges::any_of(
        review.steps_of_others(steps, session_id, index.top / path,
                               moments.back().snapshot.captured_at_ms),
        [](const TurnStep& it) { return it.after == it.before && !it.after.empty(); });
    for (std::size_t at = is_others ? 0 : moments.size() - 1; at > 0; --at) {
      const StagedThen &then = moments[at], &earlier = moments[at - 1];
      if (entry_in(then.staged, path) != now) break;
      std::string entry = entry_in(earlier.staged, path);
      if (entry == now) continue;
      if (then.turn != earlier.turn || !is_meant(then.turn, path) || then.apart.contains(path) ||
          (!entry.empty() && earlier.snapshot.git_head != index.head) ||
          !ran_alone(index.top / path, earlier.snapshot.captured_at_ms,
                     then.snapshot.whole_until())) {
        break;
      }
      if (!entry.empty()) again[at - 1].insert(index.top / path);
      now = before[path] = std::move(entry);
    }
    const bool is_older =
        moments.front().turn == turns.front() && entry_in(moments.front().staged, path) == now;
    if (is_older && edits.contains(path)) edits[path].clear();
  }
  for (std::size_t at = 0; at < again.size(); ++at) {
    if (!again[at].empty()) give_back_staged(moments[at].snapshot, again[at]);
  }
  return before;
}

std::set<std::string> unstage(const Index& index, const EditsOfFiles& edits, Staged before,
                              const fs::path& undo) {
  std::erase_if(before, [&](const auto& it) {  // its merge is over
    return it.second == CheckpointFileRecord::kConflict && !index.settled.contains(it.first);
  });
  struct File {
    const std::string& path;
    const std::vector<FileMutation>& edits;
    std::string entry, committed;
  };
  std::vector<File> files;
  std::vector<std::string> ids;
  for (const auto& [path, gone] : edits) {
    const auto known = before.find(path);
    std::string entry = known == before.end() ? index.of(path) : known->second;
    if (entry.empty() && index.settled.contains(path)) entry = index.committed.at(path);
    if (gone.empty() || entry.empty() || entry == CheckpointFileRecord::kConflict) continue;
    const std::string committed = entry_in(index.committed, path);
    files.push_back({path, gone, entry, committed.empty() ? entry : committed});
    ids.emplace_back(id_of(entry));
    ids.emplace_back(id_of(files.back().committed));
  }
  const Blobs texts(index.top, ids);
  auto text = texts.texts().begin();
  std::set<std::string> unclear;
  for (const auto& [path, gone, entry, committed] : files) {
    const FileState now = state_of(entry, *text++, gone);
    const FileState then = state_of(committed, *text++, gone);
    bool has_collisions = false;
    const auto rest = without(now, gone, &has_collisions);
    const bool has_text = now.exists && now.content != "";
    if (has_text && (!rest || has_collisions)) unclear.insert(path);
    if (!rest || is_same(*rest, now)) continue;
    if (index.settled.contains(path)) {
      before[path] = CheckpointFileRecord::kConflict;
    } else if (!rest->exists || is_same(*rest, then) || (!then.exists && rest->content == "")) {
      before[path] = "";
    } else if (const auto& left = rest->link ? rest->link : rest->content) {
      const bool can_run = rest->mode ? (*rest->mode & kRunnable) != 0 : entry.starts_with("1007");
      before[path] = (rest->link ? "120000 "
                      : can_run  ? "100755 "
                                 : "100644 ") +
                     std::string(trim(git_bytes(index.top, {"hash-object", "-w", "--stdin"},
                                                {.changes = true, .input = *left})));
    } else {
      unclear.insert(path);
    }
  }
  stage(index, before, undo);
  leave_out_again(index, edits);  // the files that go may be such
  return unclear;
}

void exchange_staged(const fs::path& undo, const fs::path& other, const std::set<fs::path>& stay) {
  const auto notes = read_json_file<StagingNotes>(undo / kStagingNotes);
  if (!notes) return;
  for (const StagingNote& then : notes->trees) {
    attempt("changes", "What was staged isn't so again", [&] {
      const Index index(then.top);
      if (index.head != then.head) return;  // it would take back what has come
      Staged wanted;
      for (const auto& [path, before, left] : then.files) {
        const bool is_still_so = index.of(path.native()) == left && !stay.contains(then.top / path);
        if (is_still_so) wanted.emplace(path, before);
      }
      stage(index, wanted, other);
    });
  }
}

}  // namespace brask
