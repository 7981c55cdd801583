/*
 * Takes edits out of what git's index holds, and can swap such changes back and forth afterwards.
 * unstage() works out an entry for each edited file by taking the edits out of its staged text,
 * then hands the whole set to stage(), which writes a note to disk before it gives git the changes
 * in one go. exchange_staged() reads such notes, picks what still fits the index and calls stage()
 * with another directory, so the way back is noted by the same code. In these sets an empty entry
 * stands for what is committed.
 */
#include "changes/undo/staged.h"

#include <algorithm>

#include "base/files/json_file.h"
#include "base/git/linked_tree.h"
#include "base/git/raw_change.h"
#include "base/git/run_git.h"
#include "base/git/sparse_files.h"
#include "base/json/record_code.h"
#include "base/text/trim.h"
#include "changes/checkpoints/own_repository.h"
#include "changes/undo/file_state.h"
#include "changes/undo/noted_path.h"

namespace brask {

namespace fs = std::filesystem;

// What becomes of the index of a working tree.
struct StagingNote {
  struct File {
    NotedPath path;
    std::string before, left;              // as Index::of() tells it
    std::vector<NotedPath> conflict = {};  // as Index::open has it, if there was one before

    static void fields(auto& f, auto& it) {
      f("path", it.path, required);
      f("before", it.before);
      f("left", it.left);
      f("conflict", it.conflict, omit_if(it.conflict.empty()));
    }
  };
  NotedPath top;
  // If the index has another head than this later, exchange_staged() leaves the whole tree alone.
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
// Any of the three execute bits will do: 0744 & 0111 is 0100, so that can run, while 0640 & 0111
// is 0.
constexpr std::uint32_t kRunnable = 0111;

// Gives the index that, and notes it first. What it can't have any more stays as it is.
void stage(const Index& index, const Staged& wanted, const fs::path& undo) {
  std::map<std::string, std::vector<std::string>> entries;  // as git lists them
  std::string ids;
  for (const auto& [path, entry] : wanted) {
    if (entry == index.of(path)) continue;
    // Stays empty for a conflict whose stages aren't in `settled`; the loop over `entries` then
    // passes the path over.
    std::vector<std::string>& stages = entries[path];
    if (entry == Index::kConflict) {
      const auto conflict = index.settled.find(path);
      if (conflict != index.settled.end()) stages = conflict->second;
    } else {
      // Stage 0 is that of a path without conflict: "100644 ab12" for a.txt becomes "100644 ab12
      // 0", a tab and "a.txt".
      stages = {(entry.empty() ? index.committed.at(path) : entry) + " 0\t" + path};
    }
    for (const std::string& it : stages) {
      if (has_text(it)) ids.append(id_of(it)) += '\n';
    }
  }
  std::set<std::string, std::less<>> missing;
  // Git answers with the id and "missing" for an object it doesn't have. An index entry for such
  // an id would point at nothing, so a path is skipped as a whole if even one of its stages is
  // missing.
  const std::string known =
      ids.empty() ? "" : git_bytes(index.top, {"cat-file", "--batch-check"}, {.input = ids});
  for (std::string_view line : split_lines(known)) {
    const std::string_view id = take_until(' ', line);
    if (line == "missing") missing.emplace(id);
  }
  StagingNote note{index.top, index.head};
  std::string changes;
  for (const auto& [path, stages] : entries) {
    const auto is_missing = [&](const std::string& it) { return missing.contains(id_of(it)); };
    if (stages.empty() || std::ranges::any_of(stages, is_missing)) continue;
    note.files.push_back({fs::path(path), index.of(path), wanted.at(path)});
    if (index.of(path) == Index::kConflict) {
      // Staging the path drops the stages of its conflict from the index, so going back depends on
      // this copy.
      for (const fs::path it : index.open.at(path)) note.files.back().conflict.push_back({it});
    }
    // What is there has to go first: the same with the mode 0, and without a stage.
    changes.append("0 ").append(id_of(stages.front())).append("\t" + path) += '\0';
    for (const std::string& it : stages) changes.append(it) += '\0';
  }
  if (changes.empty()) return;
  // Earlier notes in this directory are kept, as there may be several trees. The file is written
  // before git runs: should git fail, the index doesn't have what `left` says, and
  // exchange_staged() passes those files over. The other way round, a change could stay that
  // nobody can take back.
  auto notes = read_json_file<StagingNotes>(undo / kStagingNotes).value_or(StagingNotes());
  notes.trees.push_back(std::move(note));
  write_json_file(undo / kStagingNotes, notes, {kOwnerOnly});
  git_bytes(index.top, {"update-index", "-z", "--index-info"},
            {.changes = true, .input = std::move(changes)});
}

// A file as it is staged. Its permissions are those that the last edit has left, if git can't tell
// them apart.
FileState state_of(std::string_view entry, const std::optional<std::string_view>& text,
                   const std::vector<FileMutation>& edits) {
  FileState state{.exists = !entry.starts_with(RawChange::kNone)};
  if (!state.exists) return state;
  (entry.starts_with("12") ? state.link : state.content) = text;
  // There must be at least one edit, which unstage() sees to. A mode of 0600 fits an entry with
  // 100644 and is taken over; with 100755 it isn't, and the mode stays unset.
  const auto& left = edits.back().after.mode;
  if (left && ((*left & kRunnable) != 0) == entry.starts_with("100755")) state.mode = left;
  return state;
}

}  // namespace

std::set<std::string> unstage(const Index& index, const EditsOfFiles& edits, Staged before,
                              const fs::path& undo) {
  std::erase_if(before, [&](const auto& it) {  // its merge is over
    return it.second == Index::kConflict && !index.settled.contains(it.first);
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
    // The conflict was settled with just what is committed. Without this the path would be skipped
    // as unstaged, and its conflict couldn't come back.
    if (entry.empty() && index.settled.contains(path)) entry = index.committed.at(path);
    if (gone.empty() || entry.empty() || entry == Index::kConflict) continue;
    const auto then = index.committed.find(path);
    files.push_back({path, gone, entry, then == index.committed.end() ? entry : then->second});
    ids.emplace_back(id_of(entry));
    ids.emplace_back(id_of(files.back().committed));
  }
  // Two ids for each file, the staged and the committed one, are read together. The loop below
  // must take two texts in each round, before any `continue`, or all later files get the wrong
  // ones.
  const Blobs texts(index.top, ids);
  const bool is_merging = !git_directories(index.top)->under_way().empty();
  auto text = texts.texts().begin();
  std::set<std::string> unclear;
  for (const auto& [path, gone, entry, committed] : files) {
    const FileState now = state_of(entry, *text++, gone);
    const FileState then = state_of(committed, *text++, gone);
    bool has_collisions = false;
    const auto rest = without(now, gone, &has_collisions);
    // A link, or a text that couldn't be had, counts as well, since an optional without a value
    // differs from "".
    const bool has_text = now.exists && now.content != "";
    if (has_text && (!rest || has_collisions)) unclear.insert(path);
    // Whatever `before` already says of the path remains, and stage() still applies it.
    if (!rest || is_same(*rest, now)) continue;
    const bool is_committed = is_same(*rest, then);
    const bool has_conflict = is_merging || has_marks(rest->content.value_or(""));
    if (index.settled.contains(path) && has_conflict) {
      before[path] = Index::kConflict;
    } else if (!rest->exists || is_committed || (!then.exists && rest->content == "")) {
      before[path] = "";
    } else if (const auto& left = rest->link ? rest->link : rest->content) {
      // Without a known mode the file can run if its old entry could: "1007" matches 100755 but
      // not 100644.
      const bool can_run = rest->mode ? (*rest->mode & kRunnable) != 0 : entry.starts_with("1007");
      // The text has to be stored as an object first, since the index refers to it by id. Read
      // from stdin without a path, it goes in as it is, with no filters applied.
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
  leave_out_again(index.top, index.head, [&](auto path) { return edits.contains(path); });
  return unclear;
}

void exchange_staged(const fs::path& undo, const fs::path& other, const std::set<fs::path>& stay) {
  const auto notes = read_json_file<StagingNotes>(undo / kStagingNotes);
  if (!notes) return;
  for (const StagingNote& then : notes->trees) {
    if (!fs::exists(then.top / ".git")) continue;  // nothing is staged there any more
    Index index(then.top);
    if (index.head != then.head) continue;  // it would take back what has come
    Staged wanted;
    for (const auto& [path, before, left, conflict] : then.files) {
      // If a note says that A became B, only a path that still has B gets A again. stage() then
      // notes B as `before` and A as `left`, so a call with the directories swapped turns it
      // round.
      const bool is_still_so = index.of(path.native()) == left && !stay.contains(then.top / path);
      if (!is_still_so) continue;
      wanted.emplace(path, before);
      // stage() looks up the stages of a conflict in `settled`, so they are put there as if it had
      // been settled just now.
      for (const fs::path& it : conflict) index.settled[path].push_back(it);
    }
    stage(index, wanted, other);
  }
}

}  // namespace brask
