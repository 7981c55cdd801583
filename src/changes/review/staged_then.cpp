#include <algorithm>
#include <map>
#include <optional>
#include <utility>

#include "base/git/linked_tree.h"
#include "base/git/run_git.h"
#include "changes/checkpoints/on_disk.h"
#include "changes/checkpoints/own_repository.h"
#include "changes/checkpoints/snapshot_files.h"
#include "changes/review/staged.h"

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

// Whether only those have staged the file between these times whose doing goes, and whether others
// have as well.
std::pair<bool, bool> staged_by(const std::vector<Stager>& stagers, const std::string& path,
                                const fs::path& place, std::uint64_t begin, std::uint64_t end) {
  bool is_theirs = false, is_others = false;
  for (const Stager& it : stagers) {
    // What somebody has staged by its name stays his, whatever commands have staged before.
    const bool is_claim = !it.goes && it.when.folder == place && begin <= it.when.end;
    const bool was_at_work = it.when.begin < end && begin < it.when.end &&
                             (it.when.folder.empty() || is_within(place, it.when.folder));
    if (is_claim || was_at_work) (it.goes && it.goes(path) ? is_theirs : is_others) = true;
  }
  return {is_theirs, is_others};
}

}  // namespace

StagedThen staged_then(const Index& index, const std::vector<CheckpointSnapshot>& moments,
                       const std::vector<Stager>& stagers, EditsOfFiles& edits) {
  StagedThen then;
  if (moments.empty() || moments.front().index_of() != index.top) return then;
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
  std::optional<std::string> changed;  // git looks at all files for these
  const auto is_changed = [&](const std::string& path) {
    if (!changed) {
      changed =
          git_bytes(index.top, {"ls-files", "-z", "--modified", "--others", "--exclude-standard"});
    }
    return std::ranges::count(split_records(*changed), path) > 0;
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
        const auto [is_theirs, is_others] = staged_by(stagers, path, top / path, begin, end);
        if (is_theirs && is_others && !now.empty()) then.unclear.insert(path);
        if (is_theirs && !is_others) {
          entry = before;
          file = files[at];
        }
      }
      after = before;
      end = begin;
    }
    if (gone != edits.end() && entry == after) gone->second.clear();  // it was staged before
    if (entry == now) continue;
    // What the file hasn't got any more is put away since, as by "git stash", or committed.
    const auto has_it = [&] {
      return has_text(entry) ? is_changed(path) : !file || file->deleted != is_there(top / path);
    };
    if (!now.empty() || has_it()) then.files.emplace(path, std::move(entry));
  }
  if (moments.front().store) give_back_texts(index, *moments.front().store, then.files);
  return then;
}

}  // namespace brask
