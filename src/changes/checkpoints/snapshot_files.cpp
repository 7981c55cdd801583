#include "changes/checkpoints/snapshot_files.h"

#include <algorithm>
#include <set>
#include <system_error>

#include "base/files/is_within.h"
#include "base/git/run_git.h"
#include "changes/checkpoints/checkpoint_trees.h"
#include "changes/checkpoints/on_disk.h"
#include "changes/checkpoints/own_repository.h"
#include "changes/checkpoints/snapshot_names.h"

namespace brask {

namespace fs = std::filesystem;

namespace {

// As "ls-tree" tells it, of a file that isn't among those of the snapshot. Empty when there was
// none.
std::string committed_entry(const CheckpointSnapshot& snapshot, const std::string& path) {
  const auto& tree = snapshot.store ? snapshot.head_tree : snapshot.checkpoint_commit;
  if (!tree) return "";
  return git_bytes(snapshot.workspace_path,
                   {"--literal-pathspecs", "ls-tree", "-z", *tree, "--", path});
}

}  // namespace

bool has_file(const CheckpointSnapshot& snapshot, const std::string& path) {
  const auto changed = std::ranges::find(snapshot.files, path, &CheckpointFileRecord::path);
  return changed == snapshot.files.end() ? !committed_entry(snapshot, path).empty()
                                         : !changed->deleted;
}

std::optional<FileState> file_in_snapshot(const CheckpointSnapshot& snapshot,
                                          const fs::path& file) {
  const fs::path& workspace = snapshot.workspace_path;
  if (!snapshot.checkpoint_commit || file == workspace || !is_within(file, workspace)) {
    return std::nullopt;
  }
  const std::string path = file.lexically_relative(workspace);
  for (const CheckpointOmission& it : snapshot.omissions) {
    if (it.path == path || path.starts_with(it.path + "/")) return std::nullopt;
  }
  const auto changed = std::ranges::find(snapshot.files, path, &CheckpointFileRecord::path);
  if (changed != snapshot.files.end()) {
    if (changed->deleted) return FileState();
    return FileState{
        .exists = true,
        .mode = changed->permissions,
        .content = git_in(place_of(snapshot), {"cat-file", "blob", changed->blob_oid.value()})};
  }
  const std::string entry = committed_entry(snapshot, path);
  if (entry.starts_with("100")) {
    // "100644 blob {id}\t{path}"
    const std::string id = entry.substr(12, entry.find('\t') - 12);
    const bool is_program = entry.starts_with("100755");
    return FileState{
        .exists = true,
        .mode = snapshot.permissions ? snapshot.permissions->of(path, is_program) : std::nullopt,
        .content = git_bytes(workspace, {"cat-file", "--filters", "--path=" + path, id})};
  }
  if (!entry.empty()) return std::nullopt;
  const Output ignored = run_git(workspace, {"check-ignore", "-q", "--no-index", "--", path});
  return ignored.status.code == 1 ? std::optional(FileState()) : std::nullopt;
}

std::vector<fs::path> files_in_snapshot(const CheckpointSnapshot& snapshot,
                                        const fs::path& folder) {
  const fs::path& workspace = snapshot.workspace_path;
  std::vector<fs::path> files;
  if (!snapshot.checkpoint_commit || folder == workspace || !is_within(folder, workspace)) {
    return files;
  }
  const std::string below = folder.lexically_relative(workspace).string() + "/";
  std::set<std::string_view> changed;
  for (const CheckpointFileRecord& it : snapshot.files) {
    if (!it.path.starts_with(below)) continue;
    changed.insert(it.path);
    if (!it.deleted) files.push_back(workspace / it.path);
  }
  const auto& tree = snapshot.store ? snapshot.head_tree : snapshot.checkpoint_commit;
  if (!tree) return files;
  const std::string committed = git_bytes(
      workspace, {"--literal-pathspecs", "ls-tree", "-r", "-z", "--name-only", *tree, "--", below});
  for (const std::string_view path : split_records(committed)) {
    if (!changed.contains(path)) files.push_back(workspace / path);
  }
  return files;
}

std::vector<std::string> hidden_since(const CheckpointSnapshot& then,
                                      const CheckpointSnapshot& now) {
  std::vector<std::string> hidden;
  if (!then.checkpoint_commit || !now.checkpoint_commit) return hidden;
  const auto is_file = [&](std::string_view path) {
    std::error_code error;
    const fs::path place = fs::path(now.workspace_path) / path;
    return fs::symlink_status(place, error).type() == fs::file_type::regular;
  };
  if (then.store && now.store && then.head_tree == now.head_tree) {
    // They differ only in what they list themselves.
    std::set<std::string_view> there;
    for (const CheckpointFileRecord& it : now.files) there.insert(it.path);
    const bool has_all = std::ranges::none_of(then.files, [&](const CheckpointFileRecord& it) {
      return !it.deleted && !there.contains(it.path) && is_file(it.path);
    });
    if (has_all) return hidden;
  }
  const CheckpointTrees trees(now.workspace_path, {&then, &now});
  const std::string gone = trees.git({"diff-tree", "-r", "-z", "--name-only", "--no-renames",
                                      "--diff-filter=D", trees.ids()[0], trees.ids()[1], "--"});
  std::set<std::string_view> omitted;
  for (const CheckpointOmission& it : now.omissions) omitted.insert(it.path);
  for (const std::string_view path : split_records(gone)) {
    if (!is_file(path) || omitted.contains(path)) continue;
    if (!is_behind_link(now.workspace_path, std::string(path))) hidden.emplace_back(path);
  }
  return hidden;
}

// Neither one that was deleted there nor a submodule has a text.
std::string staged_id(const CheckpointFileRecord& file) {
  const std::string staged = file.staged.value_or("");
  const bool has_text = staged.starts_with("10") || staged.starts_with("12");
  return has_text ? staged.substr(staged.find(' ') + 1) : "";
}

void give_back_staged(const CheckpointSnapshot& then, const std::vector<std::string>& files) {
  if (!then.store) return;
  std::vector<std::string> ids;
  for (const CheckpointFileRecord& it : then.files) {
    const std::string id = staged_id(it);
    if (!id.empty() && std::ranges::count(files, it.path) > 0) ids.push_back(id);
  }
  if (ids.empty()) return;
  std::string stream;
  const Blobs staged(*then.store, ids);
  for (const auto& text : staged.texts()) {
    if (!text) continue;
    stream += "blob\n";
    add_data(stream, *text);
  }
  git_in(then.workspace_path, {"fast-import", "--quiet", "--done"},
         {.changes = true, .input = stream + "done\n"});
}

}  // namespace brask
