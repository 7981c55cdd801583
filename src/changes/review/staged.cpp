#include "changes/review/staged.h"

#include <algorithm>

#include "base/files/replace_file.h"
#include "base/files/temporary_directory.h"
#include "base/git/linked_tree.h"
#include "base/git/raw_change.h"
#include "base/git/run_git.h"
#include "base/git/sparse_files.h"
#include "base/json/record_code.h"
#include "base/log/attempt.h"
#include "base/text/trim.h"
#include "changes/checkpoints/checkpoint_records.h"
#include "changes/checkpoints/own_repository.h"
#include "changes/review/file_state.h"
#include "changes/review/noted_path.h"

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

struct ToBeStaged {
  std::string path, mode;
  FileState state;
};

// Has git keep these texts, all at once. Gives what the index is to have, in their order.
std::vector<std::string> keep_texts(const fs::path& top, const std::vector<ToBeStaged>& files) {
  std::vector<std::string> entries;
  if (files.empty()) return entries;
  const TemporaryDirectory folder;
  std::string places;
  for (std::size_t at = 0; at < files.size(); ++at) {
    const FileState& state = files[at].state;
    const auto& text = state.link ? state.link : state.content;
    const fs::path place = text ? folder / std::to_string(at) : state.stored_at;
    if (text) replace_file(place, *text, {.may_be_lost = true});
    places += place.native() + '\n';
  }
  const std::string ids = git_bytes(top, {"hash-object", "-w", "--no-filters", "--stdin-paths"},
                                    {.changes = true, .input = std::move(places)});
  std::string_view rest = ids;
  for (const ToBeStaged& it : files) {
    entries.push_back(it.mode + " " + std::string(take_until('\n', rest)));
  }
  return entries;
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
  for (const std::string_view it : split_records(conflicts)) {
    const std::string path(path_of(it));
    settled[path].emplace_back(it);
    // With what the current commit has it doesn't differ from that.
    auto& ours =
        committed
            .try_emplace(path, std::string(RawChange::kNone) + " " + std::string(head.size(), '0'))
            .first->second;
    if (!staged.contains(path) && it.substr(0, it.find('\t')).ends_with(" 2")) {
      ours = it.substr(0, it.find('\t') - 2);
    }
  }
}

std::string Index::of(std::string_view path) const {
  const auto found = staged.find(path);
  return found == staged.end() ? "" : found->second;
}

std::set<std::string> unstage(const Index& index, const EditsOfFiles& edits, Staged before,
                              const fs::path& undo) {
  std::erase_if(before, [&](const auto& it) {  // its merge is over
    return it.second == CheckpointFileRecord::kConflict && !index.settled.contains(it.first);
  });
  struct File {
    const std::string& path;
    const std::vector<FileMutation>& edits;
    std::string entry;
  };
  std::vector<File> files;
  std::vector<std::string> ids;
  for (const auto& [path, gone] : edits) {
    const auto known = before.find(path);
    std::string entry = known == before.end() ? index.of(path) : known->second;
    if (entry.empty() && index.settled.contains(path)) entry = index.committed.at(path);
    if (gone.empty() || entry.empty() || entry == CheckpointFileRecord::kConflict) continue;
    ids.emplace_back(id_of(entry));
    files.push_back({path, gone, std::move(entry)});
  }
  const Blobs texts(index.top, ids);
  std::set<std::string> unclear;
  std::vector<ToBeStaged> left;
  for (std::size_t at = 0; at < files.size(); ++at) {
    const auto& [path, gone, entry] = files[at];
    const FileState now = state_of(entry, texts.texts()[at], gone);
    bool has_collisions = false;
    const auto rest = without(now, gone, &has_collisions);
    if (now.exists && (!rest || has_collisions)) unclear.insert(path);
    if (!rest || is_same(*rest, now)) continue;
    if (index.settled.contains(path)) {
      before[path] = CheckpointFileRecord::kConflict;
    } else if (!rest->exists) {
      before[path] = "";
    } else {
      const bool can_run = rest->mode ? (*rest->mode & kRunnable) != 0 : entry.starts_with("1007");
      left.push_back({path, rest->link ? "120000" : can_run ? "100755" : "100644", *rest});
    }
  }
  const auto entries = keep_texts(index.top, left);
  for (std::size_t at = 0; at < left.size(); ++at) {
    const auto committed = index.committed.find(left[at].path);
    const bool is_committed =
        committed != index.committed.end() && committed->second == entries[at];
    before[left[at].path] = is_committed ? "" : entries[at];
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
