#include <algorithm>
#include <map>
#include <optional>
#include <set>
#include <string>

#include "base/git/linked_tree.h"
#include "base/git/run_git.h"
#include "changes/checkpoints/git_then.h"
#include "changes/checkpoints/on_disk.h"
#include "changes/checkpoints/own_repository.h"
#include "changes/checkpoints/snapshot_files.h"
#include "changes/undo/file_state.h"
#include "changes/undo/staged.h"

namespace brask {

namespace fs = std::filesystem;

namespace {

// The project's git may have forgotten these texts. What it still has would seem to be staged now.
void give_back_texts(const Index& index, const std::string& store, const Staged& wanted) {
  const fs::path objects = git_directories(index.top)->shared;
  std::vector<std::string> ids;
  for (const auto& [path, entry] : wanted) {
    if (has_text(entry)) ids.emplace_back(id_of(entry));
  }
  std::erase_if(ids, [&](const auto& id) { return is_there(object_file(objects, id)); });
  if (ids.empty()) return;
  std::string stream;
  const Blobs texts(store, ids);
  for (const auto& text : texts.texts()) {
    if (text) add_data(stream += "blob\n", *text);
  }
  git_in(index.top, {"fast-import", "--quiet", "--done"},
         {.changes = true, .input = stream + "done\n"});
}

// Whether something has begun between these moments that was under way at the second, such as a
// merge.
bool has_begun(const CheckpointSnapshot& before, const CheckpointSnapshot& after) {
  return !after.under_way.empty() &&
         (after.under_way != before.under_way || after.git_head != before.git_head);
}

}  // namespace

Staged staged_before(const Index& index, const std::vector<CheckpointSnapshot>& moments,
                     const WhoStaged& whose, EditsOfFiles& edits, std::set<std::string>& unclear) {
  Staged then;
  if (moments.empty() || moments.front().index_of() != index.top) return then;
  CheckpointSnapshot present{.workspace_path = index.top};
  note_git(present, git_directories(index.top).value(), index.head);
  const bool is_merging = has_begun(moments.front(), present);
  std::map<std::string, std::vector<const CheckpointFileRecord*>> seen;  // by moments
  for (const auto& [path, entry] : index.staged) seen[path];
  for (std::size_t at = 0; at < moments.size(); ++at) {
    for (const CheckpointFileRecord& it : moments[at].files) {
      if (it.in_index().empty() && !seen.contains(it.path)) continue;
      auto& files = seen[it.path];
      files.resize(moments.size());
      files[at] = &it;
    }
  }
  std::optional<std::set<std::string>> changed;  // git looks at all files for these
  const auto is_changed = [&](const std::string& path) {
    if (!changed) {
      const std::string listed =
          git_bytes(index.top, {"ls-files", "-z", "--modified", "--others", "--exclude-standard"});
      const auto names = split_records(listed);
      changed.emplace(names.begin(), names.end());
    }
    return changed->contains(path);
  };
  const fs::path top = without_links(index.top);
  for (auto& [path, files] : seen) {
    files.resize(moments.size());
    const std::string now = index.of(path);
    const auto gone = edits.find(path);
    if (now == Index::kConflict && gone == edits.end()) continue;  // isn't settled
    std::string entry = now, after = now;
    const CheckpointFileRecord* file = nullptr;
    std::uint64_t end = UINT64_MAX;
    for (std::size_t at = moments.size(); at-- > 0;) {
      const std::string before = files[at] ? files[at]->in_index() : "";
      const std::uint64_t begin = moments[at].captured_at_ms;
      if (before != after && entry == after) {
        // What a merge has staged, and how its conflicts were settled, has to be in its commit,
        // whoever has begun it: else that would take it back for everybody.
        const CheckpointSnapshot& next = at + 1 < moments.size() ? moments[at + 1] : present;
        const bool is_of_merge =
            is_merging && (before == Index::kConflict || has_begun(moments[at], next));
        const Whose by = is_of_merge ? Whose::others : whose(top / path, begin, end);
        if (by == Whose::unclear && !now.empty()) unclear.insert(path);
        if (by == Whose::turns) {
          entry = before;
          file = files[at];
        }
      }
      after = before;
      end = begin;
    }
    if (gone != edits.end() && entry == after) gone->second.clear();
    if (entry == now) continue;
    // What the file hasn't got any more is put away since, as by "git stash", or committed.
    const auto has_it = [&] {
      return has_text(entry) ? is_changed(path) : !file || file->deleted != is_there(top / path);
    };
    if (!now.empty() || has_it()) then.emplace(path, std::move(entry));
  }
  if (moments.front().store) give_back_texts(index, *moments.front().store, then);
  return then;
}

}  // namespace brask
