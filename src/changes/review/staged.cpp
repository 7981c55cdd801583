/*
 * Takes edits back out of git's index and later gives the index back what it had, by way of git's
 * own commands. Index reads what differs from the current commit; an entry there is a mode and an
 * id, kConflict, or empty where nothing is staged. staged_then() goes back through the checkpoints
 * to find what a file had before the stagers whose work goes, and its result is passed to
 * unstage(), which takes the edits out of staged texts. Both unstage() and exchange_staged() end
 * in stage(), which writes a note into a directory before it changes entries. exchange_staged()
 * needs that same directory to turn the index round.
 */
#include "changes/review/staged.h"

#include <algorithm>

#include "base/files/change_time.h"
#include "base/files/json_file.h"
#include "base/git/linked_tree.h"
#include "base/git/raw_change.h"
#include "base/git/run_git.h"
#include "base/git/sparse_files.h"
#include "base/json/record_code.h"
#include "base/log/attempt.h"
#include "base/text/trim.h"
#include "changes/checkpoints/on_disk.h"
#include "changes/checkpoints/own_repository.h"
#include "changes/checkpoints/snapshot_files.h"
#include "changes/review/file_state.h"
#include "changes/review/noted_path.h"

namespace brask {

namespace fs = std::filesystem;

// What becomes of the index of a working tree.
struct StagingNote {
  struct File {
    NotedPath path;
    // Empty where nothing was staged. An exchange puts `before` in place only while the index
    // still has `left`.
    std::string before, left;  // as Index::of() tells it

    static void fields(auto& f, auto& it) {
      f("path", it.path, required);
      f("before", it.before);
      f("left", it.left);
    }
  };
  NotedPath top;
  // What the entries were compared with: an empty one means as committed, so under another head it
  // would stand for another text.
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

// Entries come in two forms: mode and id alone, as in the maps of Index, or followed by a stage, a
// tab and the path, as git lists them. This needs the second form.
std::string_view path_of(std::string_view entry) { return entry.substr(entry.find('\t') + 1); }
std::string_view mode_of(std::string_view entry) { return entry.substr(0, kModeLength); }
// Works for both forms. The id begins at 7: in "100644 abc 2" the next space is at 10, which
// leaves 3 characters; in "100644 abc" there is none, and substr() cuts the huge length down to
// the rest. An empty entry makes substr() throw, so callers have to rule it out.
std::string_view id_of(std::string_view entry) {
  return entry.substr(kModeLength + 1, entry.find(' ', kModeLength + 1) - kModeLength - 1);
}
// Regular files have 100644 or 100755, symbolic links 120000. A submodule (160000) or a missing
// file (000000) has no blob to look up here.
bool has_text(std::string_view entry) { return entry.starts_with("10") || entry.starts_with("12"); }

// Which of these texts git has forgotten.
std::set<std::string, std::less<>> forgotten(const fs::path& top, const std::string& ids) {
  std::set<std::string, std::less<>> missing;
  const std::string known = git_bytes(top, {"cat-file", "--batch-check"}, {.input = ids});
  // Git answers each id with a line: the id and "missing", or the id with its type and size. Once
  // the id is cut off, only the first kind is that single word.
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
      // A conflict can only come back from the stages that git has kept of it. Without them the
      // list stays empty, and the file is skipped below.
      const auto conflict = index.settled.find(path);
      if (conflict != index.settled.end()) stages = conflict->second;
    } else {
      // Empty means as committed, so the committed entry takes its place; the mode 000000 in it
      // drops a file that the commit lacks. at() finds the path, since the index has something
      // staged here and the constructor fills both maps together.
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
    // One missing text rules out the whole file: the index would otherwise point to an object that
    // isn't there, or hold half a conflict.
    if (stages.empty() || std::ranges::any_of(stages, is_missing)) continue;
    note.files.push_back({fs::path(path), index.of(path), wanted.at(path)});
    // What is there has to go first: the same with the mode 0, and without a stage.
    changes.append("0 ").append(id_of(stages.front())).append("\t" + path) += '\0';
    for (const std::string& it : stages) changes.append(it) += '\0';
  }
  if (changes.empty()) return;
  // Notes that are already in the directory are kept, since one undo may cover several trees. The
  // note is written before the index changes: if git fails after that, `left` doesn't match the
  // index and an exchange passes the file over, while a change without a note couldn't be turned
  // back.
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
    // Only files that are gone, had edits and lie outside the sparse checkout get the mark. Any
    // other deletion has to stay visible to git.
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
  // Needs at least one edit; unstage() skips files without any. The mode is taken over only if it
  // agrees with the entry on being runnable: 0600 fits 100644 and 0700 fits 100755, but 0700
  // doesn't fit 100644.
  const auto& left = edits.back().after.mode;
  if (left && ((*left & kRunnable) != 0) == entry.starts_with("100755")) state.mode = left;
  return state;
}

std::string entry_in(const Staged& staged, std::string_view path) {
  const auto found = staged.find(path);
  return found == staged.end() ? "" : found->second;
}

// The files that commits have changed since.
FilePaths committed_since(const CheckpointSnapshot& then, const Index& index) {
  FilePaths files;
  // If the checkpoint knows no commit, nothing can be compared and no file counts as committed
  // since.
  if (!then.git_head || then.git_head == index.head) return files;
  // Without rename detection a moved file is listed under both its old and its new path.
  const std::string names = git_bytes(
      index.top,
      {"diff-tree", "-r", "-z", "--name-only", "--no-renames", *then.git_head, index.head, "--"});
  for (const std::string_view path : split_records(names)) files.emplace(path);
  return files;
}

FilePaths changed_files(const fs::path& top) {
  // Untracked files count, too: one that was staged as new and then unstaged is unknown to the
  // index by now.
  const std::string names =
      git_bytes(top, {"ls-files", "-z", "--modified", "--others", "--exclude-standard"});
  const auto records = split_records(names);
  return {records.begin(), records.end()};
}

// Gives the project's git those texts that it has forgotten. The index stays as it is.
void give_back_texts(const Index& index, const std::string& store, const Staged& wanted) {
  std::string all, stream;
  for (const auto& [path, entry] : wanted) {
    if (has_text(entry)) all.append(id_of(entry)) += '\n';
  }
  if (all.empty()) return;
  const auto ids = forgotten(index.top, all);
  if (ids.empty()) return;
  const Blobs texts(store, {ids.begin(), ids.end()});
  for (const auto& text : texts.texts()) {
    // A text that the store lacks as well is passed over, and stage() later leaves its file alone.
    if (!text) continue;
    stream += "blob\n";
    add_data(stream, *text);
  }
  // With --done git takes a stream that ends without the closing "done" for an error, so a stream
  // that was cut off doesn't pass for a whole one.
  git_in(index.top, {"fast-import", "--quiet", "--done"},
         {.changes = true, .input = stream + "done\n"});
}

}  // namespace

std::string empty_tree(const fs::path& top) {
  // Without -w this only computes the id. It comes in the hash format of the repository, so its
  // length fits the other ids there.
  return std::string(trim(git_bytes(top, {"hash-object", "-t", "tree", "/dev/null"})));
}

fs::path top_of(const fs::path& place) {
  const auto git = git_directories(place.parent_path());
  return git ? git->top : fs::path();
}

std::optional<std::string> current_commit(const fs::path& directory) {
  const Output head = run_git(directory, {"rev-parse", "-q", "--verify", "HEAD"});
  // HEAD can't be resolved in a repository without commits either, which is no error here.
  return head.status.success() ? std::optional<std::string>(trim(head.text)) : std::nullopt;
}

Index::Index(fs::path tree) : top(std::move(tree)) {
  const auto git = git_directories(top);
  if (!git) throw Failure("There is no Git repository in " + top.string());
  const auto commit = current_commit(top);
  // Compared with the empty tree, whatever is staged counts as new, so a repository without
  // commits needs no other handling below.
  head = commit ? *commit : empty_tree(top);
  const std::string changes = git_bytes(
      top, {"diff-index", "--cached", "--raw", "-z", "--no-abbrev", "--no-renames", head});
  for (const RawChange& it : raw_changes(changes)) {
    const std::string path(it.path);
    committed[path] = std::string(it.old_mode) + " " + std::string(it.old_id);
    staged[path] = it.how.starts_with('U') ? CheckpointFileRecord::kConflict
                                           : std::string(it.mode) + " " + std::string(it.id);
  }
  const bool is_merging = !git->under_way().empty();
  // Outside a merge only staged files can keep a settled conflict, so without any the second
  // question to git is spared.
  if (!is_merging && staged.empty()) return;
  const std::string conflicts = git_bytes(top, {"ls-files", "--resolve-undo", "-z"});
  // As many zeros as an id has digits, 40 with SHA-1: the form in which git shows a file that
  // isn't there.
  const std::string none = std::string(RawChange::kNone) + " " + std::string(head.size(), '0');
  for (const std::string_view it : split_records(conflicts)) {
    const std::string path(path_of(it)), stage(it.substr(0, it.find('\t')));
    if (!is_merging && !staged.contains(path)) continue;
    settled[path].emplace_back(it);
    // With what the current commit has, which is our side, it doesn't differ from that.
    std::string& ours = committed.try_emplace(path, none).first->second;
    // Stage 2 is our side: "100644 abc 2" without its last 2 characters gives the entry "100644
    // abc". A file without that stage was missing on our side and keeps `none`.
    if (!staged.contains(path) && stage.ends_with(" 2")) ours = stage.substr(0, stage.size() - 2);
  }
  if (is_merging) return;
  // "git stash pop" may leave conflicts, too. As long as nobody has committed them our side is
  // there.
  std::erase_if(settled, [&](const auto& it) {
    // Builds the line for stage 2 from what the commit has, such as "100644 abc 2", a tab and the
    // path. Once the file has been committed with another text no stage matches, and the conflict
    // is dropped.
    return std::ranges::count(it.second, committed.at(it.first) + " 2\t" + it.first) == 0;
  });
}

std::string Index::of(std::string_view path) const { return entry_in(staged, path); }

StagedThen staged_then(const Index& index, const std::vector<CheckpointSnapshot>& moments,
                       const std::vector<Stager>& stagers, EditsOfFiles& edits) {
  StagedThen then;
  if (moments.empty()) return then;
  // The keys and pointers refer to `moments`, which must not change meanwhile. emplace() keeps the
  // first, so a record prevails over an omission of the same path.
  std::vector<std::map<std::string_view, const CheckpointFileRecord*>> seen;  // null if left out
  std::set<std::string> paths;
  for (const CheckpointSnapshot& moment : moments) {
    auto& files = seen.emplace_back();
    for (const CheckpointFileRecord& it : moment.files) {
      files.emplace(it.path, &it);
      if (!it.in_index().empty()) paths.insert(it.path);
    }
    for (const CheckpointOmission& it : moment.omissions) files.emplace(it.path, nullptr);
  }
  // A text that two staged files share has a single object, whose time can't tell which of them
  // was staged. Only a count of 1 is used below.
  std::map<std::string_view, int> texts;  // in how many files
  for (const auto& [path, entry] : index.staged) {
    ++texts[id_of(entry)];
    paths.insert(path);
  }
  const fs::path top = without_links(index.top), objects = git_directories(index.top)->shared;
  const FilePaths committed = committed_since(moments.front(), index);
  std::optional<FilePaths> changed;  // files that aren't as committed
  // When others have staged files last that they name.
  std::map<fs::path, std::uint64_t> claimed;
  for (const Stager& it : stagers) {
    if (it.goes) continue;
    std::uint64_t& last = claimed[it.when.folder];
    last = std::max(last, it.when.end);
  }
  for (const std::string& path : paths) {
    const fs::path place = top / path;
    const std::string now = index.of(path);
    // When others have staged it last, if anything tells: git notes when somebody needs a text.
    std::uint64_t others_at = has_text(now) && texts[id_of(now)] == 1
                                  ? change_time(object_file(objects, std::string(id_of(now))))
                                  : 0;
    for (const Stager& it : stagers) {
      // If that time falls into work that goes, it says nothing of others and must not stop the
      // way back.
      if (it.goes && it.when.on(place, others_at, others_at) && it.goes(path)) others_at = 0;
    }
    const auto claim = claimed.find(place);
    if (claim != claimed.end()) others_at = std::max(others_at, claim->second);
    std::string entry = now;
    const CheckpointFileRecord* file = nullptr;  // as it was when the index had that
    bool is_lost = false;                        // the file, too, was as committed then
    std::size_t next = moments.size();           // since then at the latest
    // Goes from the newest moment to the oldest; `entry` is what the index had from `next` on.
    // With B now, B in moment 1 and A in moment 0, moment 1 only moves `next` to 1. Moment 0 then
    // shows a change, and if only stagers that go were at work in between, `entry` becomes A and
    // `next` 0.
    for (std::size_t at = next; at-- > 0;) {
      const auto known = seen[at].find(path);
      const bool is_known = known != seen[at].end();
      // An omission tells nothing of the index, so `next` stays and the time to be explained
      // reaches back to an earlier moment.
      if (is_known && !known->second) continue;
      std::string earlier = is_known ? known->second->in_index() : "";
      if (earlier != entry) {
        const bool is_last = next == moments.size();
        // The time between two captures, less a tick and 1 ms at either end: with a tick of T,
        // captures at 1000 and 2000 give 1001 + T to 1999 - T.
        const std::uint64_t begin = moments[at].captured_at_ms + kClockTick + 1;
        const std::uint64_t end =
            is_last ? now_ms() : moments[next].captured_at_ms - kClockTick - 1;
        // Others staged the file after this moment, so a step back to it would take away theirs.
        if (others_at > moments[at].whole_until()) break;
        bool is_theirs = false, is_others = false;
        for (const Stager& it : stagers) {
          if (it.when.on(place, begin, end))
            (it.goes && it.goes(path) ? is_theirs : is_others) = true;
        }
        // Either may have staged it. That is reported only for what is staged now, before any step
        // back has been made.
        if (is_theirs && is_others && entry == now && !now.empty()) then.unclear.insert(path);
        // A change that nobody is known to have made stops the way back just like one by others;
        // steps already made remain.
        if (!is_theirs || is_others) break;
        entry = std::move(earlier);
        file = is_known ? known->second : nullptr;
        is_lost = !is_last && !seen[next].contains(path);
      }
      next = at;
    }
    const auto gone = edits.find(path);
    // The entry goes back to the first moment, so the edits aren't in it. With an empty list
    // unstage() doesn't try to take them out of it.
    if (next == 0 && gone != edits.end()) gone->second.clear();
    // No commit goes back, and a file that stays in conflict isn't settled.
    const bool stays = now.empty() ? committed.contains(path)
                                   : now == CheckpointFileRecord::kConflict && gone == edits.end();
    if (entry == now || stays) continue;
    // `entry` isn't empty here, so it came from a record and `file` isn't null.
    if (now.empty()) {
      if (!changed) changed = changed_files(index.top);
      // What the file hasn't got any more is put away since, as by "git stash".
      const bool has_it = has_text(entry)
                              ? changed->contains(path) && (!is_lost || gone != edits.end())
                              : !file->deleted || !is_there(place);
      if (!has_it && is_lost) then.lost.insert(path);
      if (!has_it) continue;
    }
    then.files.emplace(path, std::move(entry));
  }
  // Has to happen before unstage(), as stage() skips files whose text git doesn't have.
  if (moments.front().store) give_back_texts(index, *moments.front().store, then.files);
  return then;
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
    // A conflict settled with exactly our side leaves nothing staged. It is looked at all the
    // same, since the edits may have settled it.
    if (entry.empty() && index.settled.contains(path)) entry = index.committed.at(path);
    if (gone.empty() || entry.empty() || entry == CheckpointFileRecord::kConflict) continue;
    const std::string committed = entry_in(index.committed, path);
    files.push_back({path, gone, entry, committed.empty() ? entry : committed});
    // Two ids for each file, in this order: the loop below takes the texts off in the same pairs.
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
    // A file that is staged as deleted or empty has no text in which something of the edits could
    // be left, so it isn't reported.
    const bool has_text = now.exists && now.content != "";
    if (has_text && (!rest || has_collisions)) unclear.insert(path);
    if (!rest || is_same(*rest, now)) continue;
    if (index.settled.contains(path)) {
      before[path] = CheckpointFileRecord::kConflict;
    } else if (!rest->exists || is_same(*rest, then) || (!then.exists && rest->content == "")) {
      // Has stage() put the committed entry back, which takes a file that the commit lacks out of
      // the index.
      before[path] = "";
    } else if (const auto& left = rest->link ? rest->link : rest->content) {
      // A known mode decides; without one the file stays runnable if it was staged as 100755.
      const bool can_run = rest->mode ? (*rest->mode & kRunnable) != 0 : entry.starts_with("1007");
      // The text is written to git at once, because stage() would skip an entry whose id git
      // doesn't know.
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
        // Whatever differs from `left` was staged later and is kept.
        const bool is_still_so = index.of(path.native()) == left && !stay.contains(then.top / path);
        if (is_still_so) wanted.emplace(path, before);
      }
      // If the note has A before and B left, an index with B gets A, and the new note in `other`
      // has B before and A left. So the same function turns it back again.
      stage(index, wanted, other);
    });
  }
}

}  // namespace brask
