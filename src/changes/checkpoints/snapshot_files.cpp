#include "changes/checkpoints/snapshot_files.h"

#include <algorithm>
#include <memory>
#include <system_error>
#include <utility>

#include "base/crypto/random.h"
#include "base/files/is_within.h"
#include "base/git/git_error.h"
#include "base/git/ignored.h"
#include "base/git/run_git.h"
#include "base/log/attempt.h"
#include "base/text/lines.h"
#include "changes/checkpoints/checkpoint_trees.h"
#include "changes/checkpoints/on_disk.h"
#include "changes/checkpoints/own_repository.h"
#include "changes/checkpoints/snapshot_names.h"

namespace brask {

namespace fs = std::filesystem;

namespace {

// As "ls-tree" tells it, of files that aren't among those of the snapshot. Nothing of those that
// there weren't.
std::string committed_entries(const CheckpointSnapshot& snapshot, const FilePaths& paths) {
  const auto& tree = snapshot.store ? snapshot.head_tree : snapshot.checkpoint_commit;
  std::string entries;
  if (!tree) return entries;
  constexpr std::ptrdiff_t kMostNames = 1000;  // for one command line
  for (auto at = paths.begin(); at != paths.end();) {
    std::vector<std::string> arguments = {"--literal-pathspecs", "ls-tree", "-z", *tree, "--"};
    for (std::ptrdiff_t count = 0; count < kMostNames && at != paths.end(); ++count) {
      arguments.push_back(*at++);
    }
    entries += git_bytes(snapshot.workspace_path, std::move(arguments));
  }
  return entries;
}

// Texts as git puts them into a working tree, by their ids and the paths of their files.
std::vector<std::string> checked_out(
    const std::string& workspace, const std::vector<std::pair<std::string, std::string>>& files) {
  std::vector<std::string> texts;
  if (files.empty()) return texts;
  // Git tells how long each is before its filters, and not behind them. So it's asked after each
  // for an object that there isn't, and the answer marks the end.
  const std::string nothing = new_uuid();
  std::string names;
  for (auto [id, path] : files) {
    std::ranges::replace(path, '\n', ' ');  // the filters go by folders and endings
    names += id + " " + path + "\n" + nothing + "\n";
  }
  const std::string all = git_bytes(workspace, {"cat-file", "--batch", "--filters"},
                                    {.runs = ItsPrograms::filters, .input = std::move(names)});
  const std::string mark = "\n" + nothing + " missing\n";
  std::string_view rest = all;
  for (const auto& [id, path] : files) {
    const bool is_there = !take_until('\n', rest).ends_with(" missing");
    const std::size_t end = rest.find(mark);
    if (!is_there || end == rest.npos) {
      throw GitError(GitError::command_failed, "Git has lost what was committed of " + path);
    }
    texts.emplace_back(rest.substr(0, end));
    rest.remove_prefix(end + mark.size());
  }
  return texts;
}

}  // namespace

bool has_file(const CheckpointSnapshot& snapshot, const std::string& path) {
  const auto changed = std::ranges::find(snapshot.files, path, &CheckpointFileRecord::path);
  return changed == snapshot.files.end() ? !committed_entries(snapshot, {path}).empty()
                                         : !changed->deleted;
}

std::optional<FileState> file_in_snapshot(const CheckpointSnapshot& snapshot,
                                          const fs::path& file) {
  const fs::path& workspace = snapshot.workspace_path;
  if (file == workspace || !is_within(file, workspace)) return std::nullopt;
  const FileStates states = states_in_snapshot(snapshot, {file.lexically_relative(workspace)});
  return states.empty() ? std::nullopt : std::optional(states.begin()->second);
}

FileStates states_in_snapshot(const CheckpointSnapshot& snapshot, FilePaths paths) {
  FileStates states;
  if (!snapshot.checkpoint_commit) return states;
  std::vector<const CheckpointFileRecord*> captured;
  std::vector<std::string> ids;
  for (const CheckpointFileRecord& it : snapshot.files) {
    if (paths.erase(it.path) == 0) continue;
    if (it.deleted) {
      states.emplace(it.path, FileState());
    } else {
      captured.push_back(&it);
      ids.push_back(it.blob_oid.value());
    }
  }
  // Of a folder that was left out some files may have been taken all the same.
  for (const CheckpointOmission& it : snapshot.omissions) {
    paths.erase(it.path);
    const std::string below = it.path + "/";
    auto at = paths.lower_bound(below);
    while (at != paths.end() && at->starts_with(below)) at = paths.erase(at);
  }
  const Blobs blobs(place_of(snapshot), ids);
  for (std::size_t at = 0; at < captured.size(); ++at) {
    const auto& text = blobs.texts()[at];
    const std::string& path = captured[at]->path;
    if (!text)
      throw GitError(GitError::command_failed, "A checkpoint has lost its text of " + path);
    states.emplace(path, FileState{.exists = true,
                                   .mode = captured[at]->permissions,
                                   .content = std::string(*text)});
  }
  std::vector<std::pair<std::string, std::string>> committed;
  const std::string entries = committed_entries(snapshot, paths);
  for (const std::string_view entry : split_records(entries)) {
    // "100644 blob {id}\t{path}"
    const std::size_t tab = entry.find('\t');
    const std::string path(entry.substr(tab + 1));
    if (paths.erase(path) == 0 || !entry.starts_with("100")) continue;
    const bool is_program = entry.starts_with("100755");
    committed.emplace_back(entry.substr(12, tab - 12), path);
    states.emplace(
        path, FileState{.exists = true,
                        .mode = snapshot.permissions ? snapshot.permissions->of(path, is_program)
                                                     : std::nullopt});
  }
  const auto texts = checked_out(snapshot.workspace_path, committed);
  for (std::size_t at = 0; at < texts.size(); ++at) {
    states.at(committed[at].second).content = texts[at];
  }
  const auto ignored = ignored_among(snapshot.workspace_path, paths);
  if (!ignored) return states;
  for (const std::string& path : paths) {
    if (!ignored->contains(path)) states.emplace(path, FileState());
  }
  return states;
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

std::map<fs::path, LastSeen> last_seen(const fs::path& workspace,
                                       const std::vector<CheckpointSnapshot>& moments,
                                       std::set<fs::path> files) {
  std::map<fs::path, LastSeen> seen;
  std::map<std::string, std::shared_ptr<const FilePaths>> trees;  // most moments have the same
  for (auto then = moments.rbegin(); then != moments.rend() && !files.empty(); ++then) {
    attempt<Failure>("changes", "A checkpoint can't be read", [&] {
      const std::string tree =
          (then->store ? then->head_tree : then->checkpoint_commit).value_or("");
      auto& committed = trees[tree];
      if (!committed) {
        const std::string names =
            tree.empty() ? "" : git_bytes(workspace, {"ls-tree", "-r", "-z", "--name-only", tree});
        const auto all = split_records(names);
        committed = std::make_shared<const FilePaths>(all.begin(), all.end());
      }
      const auto changed = std::make_shared<std::map<std::string, bool>>();
      for (const CheckpointFileRecord& it : then->files) changed->emplace(it.path, !it.deleted);
      const auto had = [workspace, committed, changed](const fs::path& file) {
        const std::string path = file.lexically_relative(workspace);
        const auto known = changed->find(path);
        return known == changed->end() ? committed->contains(path) : known->second;
      };
      FilePaths here;
      for (const fs::path& it : files) {
        if (had(it)) here.insert(it.lexically_relative(workspace));
      }
      FileStates states = states_in_snapshot(*then, here);
      for (const std::string& path : here) {
        files.erase(workspace / path);
        seen.emplace(workspace / path,
                     LastSeen{then->captured_at_ms, std::move(states[path]), had});
      }
    });
  }
  return seen;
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
