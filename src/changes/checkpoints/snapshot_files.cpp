#include "changes/checkpoints/snapshot_files.h"

#include <algorithm>
#include <iterator>
#include <system_error>
#include <utility>

#include "base/crypto/hash.h"
#include "base/files/is_within.h"
#include "base/files/read_file.h"
#include "base/files/replace_file.h"
#include "base/files/temporary_directory.h"
#include "base/git/ignored.h"
#include "base/git/linked_tree.h"
#include "base/git/run_git.h"
#include "changes/checkpoints/on_disk.h"
#include "changes/checkpoints/own_repository.h"
#include "changes/checkpoints/snapshot_names.h"

namespace brask {

namespace fs = std::filesystem;

namespace {

constexpr std::size_t kMostNames = 1000;  // for one command line

// "100644 blob {id}\t{path}", as "ls-tree" tells it, of files that aren't among those of the
// snapshot. Nothing of those that there weren't.
std::string committed_entries(const CheckpointSnapshot& snapshot, const FilePaths& paths) {
  std::string entries;
  if (!snapshot.committed()) return entries;
  for (auto at = paths.begin(); at != paths.end();) {
    std::vector<std::string> arguments = {"--literal-pathspecs", "ls-tree", "-z",
                                          *snapshot.committed(), "--"};
    for (std::size_t count = 0; count < kMostNames && at != paths.end(); ++count) {
      arguments.push_back(*at++);
    }
    entries += git_bytes(snapshot.workspace_path, std::move(arguments));
  }
  return entries;
}

bool is_folder_entry(std::string_view entry) { return entry.starts_with("04"); }
std::string path_in(std::string_view entry) {
  return std::string(entry.substr(entry.find('\t') + 1));
}

// The files with rules for these: those in their folders and in those around.
FilePaths rules_for(const FilePaths& files) {
  FilePaths rules;
  for (fs::path folder : files) {
    do {
      folder = folder.parent_path();
      rules.insert(folder / ".gitignore");
    } while (rules.insert(folder / ".gitattributes").second && !folder.empty());
  }
  return rules;
}

// A working tree that has only what is put there, with an index of its own. So the rules for line
// ends, filters and ignored files are those of then, whatever an agent has made of them.
class TreeOfThen {
 public:
  TreeOfThen(const CheckpointSnapshot& then, const fs::path& folder)
      : workspace_(then.workspace_path),
        repository_(git_directories(workspace_).value_or(GitDirectories()).own),
        index_(folder / "index"),
        files_(folder / "files") {
    fs::create_directory(files_);
  }

  void write(const fs::path& path, std::string_view text) const {
    fs::create_directories((files_ / path).parent_path());
    replace_file(files_ / path, text, {.may_be_lost = true});
  }

  // Takes what "ls-tree -z" has told. Gives the place of the files.
  const fs::path& check_out(std::string entries) const {
    if (entries.empty()) return files_;
    git({"update-index", "-z", "--index-info"}, std::move(entries));
    git({"checkout-index", "--all"});
    keep_line_ends();
    return files_;
  }

  std::optional<FilePaths> ignored_among(const FilePaths& paths) const {
    return brask::ignored_among(files_, paths, repository_);
  }

 private:
  std::string git(std::vector<std::string> arguments, std::string input = {}) const {
    arguments.insert(arguments.begin(),
                     {"--git-dir=" + repository_, "--work-tree=" + files_.string()});
    return git_bytes(files_, std::move(arguments),
                     {.changes = true, .input = std::move(input), .index_file = index_});
  }

  // Git may give files other line ends than those have that were written here, and calls them
  // unchanged all the same. What stands there now tells which a file has; one that is gone gets
  // those of git.
  void keep_line_ends() const {
    const bool is_converted = git({"config", "--default=false", "core.autocrlf"}) == "true\n";
    std::string others;
    const std::string names = git({"ls-files", "-z"});
    for (const std::string_view path : split_records(names)) {
      const std::string now = readable_file(fs::path(workspace_) / path, 64 << 20).value_or("");
      std::ptrdiff_t lines = 0, plain = 0;
      for (std::size_t at = now.find('\n'); at != now.npos; at = now.find('\n', at + 1)) {
        ++lines;
        plain += at == 0 || now[at - 1] != '\r';
      }
      if (lines > 0 && (2 * plain > lines) == is_converted) others.append(path) += '\0';
    }
    if (others.empty()) return;
    git({"-c", is_converted ? "core.autocrlf=false" : "core.eol=crlf", "checkout-index", "-f", "-z",
         "--stdin"},
        std::move(others));
  }

  const std::string workspace_, repository_;
  const fs::path index_, files_;
};

}  // namespace

FilePaths files_among(const CheckpointSnapshot& snapshot, FilePaths paths) {
  FilePaths there;
  for (const CheckpointFileRecord& it : snapshot.files) {
    if (paths.erase(it.path) > 0 && !it.deleted) there.insert(it.path);
  }
  const std::string entries = committed_entries(snapshot, paths);
  for (const std::string_view entry : split_records(entries)) {
    if (!is_folder_entry(entry)) there.insert(path_in(entry));
  }
  return there;
}

std::optional<FileState> file_in_snapshot(const CheckpointSnapshot& snapshot,
                                          const fs::path& file) {
  const fs::path& workspace = snapshot.workspace_path;
  if (file == workspace || !is_within(file, workspace)) return std::nullopt;
  const FileStates states = states_in_snapshot(snapshot, {file.lexically_relative(workspace)});
  return states.empty() ? std::nullopt : std::optional(states.begin()->second);
}

FileStates states_in_snapshot(const CheckpointSnapshot& snapshot, FilePaths paths) {
  const TemporaryDirectory folder;
  FileStates states = files_of_then(snapshot, std::move(paths), folder.path()).states;
  for (auto& [path, it] : states) {
    if (!it.stored_at.empty()) it.content = read_file(std::exchange(it.stored_at, {}), kAnySize);
  }
  return states;
}

FilesOfThen files_of_then(const CheckpointSnapshot& snapshot, FilePaths paths,
                          const fs::path& folder) {
  FilesOfThen then;
  if (!snapshot.checkpoint_commit) return then;
  const FilePaths rules = rules_for(paths);
  FilePaths committed = rules;
  committed.insert(paths.begin(), paths.end());
  std::vector<const CheckpointFileRecord*> captured;
  std::vector<std::string> ids;
  FilePaths wanted;  // of these
  for (const CheckpointFileRecord& it : snapshot.files) {
    if (committed.erase(it.path) == 0) continue;
    const bool is_wanted = paths.erase(it.path) > 0;
    if (!it.deleted) {
      captured.push_back(&it);
      ids.push_back(it.blob_oid.value());
      if (is_wanted) wanted.insert(it.path);
    } else if (is_wanted) {
      then.states.emplace(it.path, FileState());
    }
  }
  // Of a folder that was left out some files may have been taken all the same.
  const auto take_below = [&](const std::string& place) {
    FilePaths taken;
    if (auto itself = paths.extract(place)) taken.insert(std::move(itself));
    const std::string below = place + "/";
    for (auto at = paths.lower_bound(below); at != paths.end() && at->starts_with(below);) {
      taken.insert(paths.extract(at++));
    }
    return taken;
  };
  for (const CheckpointOmission& it : snapshot.omissions) {
    paths.erase(it.path);
    if (!it.is_link()) take_below(it.path);
  }
  for (const std::string& it : snapshot.ignored) then.ignored.merge(take_below(it));
  if (paths.empty() && wanted.empty()) return then;  // git needs a while for the rest
  const TreeOfThen tree(snapshot, folder);
  const Blobs blobs(place_of(snapshot), ids);
  for (std::size_t at = 0; at < captured.size(); ++at) {
    const CheckpointFileRecord& it = *captured[at];
    const auto& text = blobs.texts()[at];
    if (!text || sha256_hex(*text) != it.sha256) {
      throw Failure("A checkpoint has lost its text of " + it.path);
    }
    if (rules.contains(it.path)) tree.write(it.path, *text);
    if (!wanted.contains(it.path)) continue;
    FileState& state = then.states[it.path];
    state = {.exists = true, .mode = it.permissions};
    (it.mode == CheckpointFileRecord::kLink ? state.link : state.content) = *text;
    if (it.mode == CheckpointFileRecord::kProgram) then.programs.insert(it.path);
  }
  if (paths.empty()) return then;
  const std::string entries = committed_entries(snapshot, committed);
  std::string index;
  for (const std::string_view entry : split_records(entries)) {
    if (entry.starts_with("160000")) {
      paths.erase(path_in(entry));  // nobody knows what another repository has there
    } else if (!is_folder_entry(entry)) {
      index.append(entry) += '\0';
    }
  }
  const fs::path& files = tree.check_out(std::move(index));
  for (const std::string_view entry : split_records(entries)) {
    const std::string path = path_in(entry);
    if (is_folder_entry(entry) || paths.erase(path) == 0) continue;
    FileState& state = then.states[path];
    state.exists = true;
    if (fs::is_symlink(files / path)) {
      state.link = fs::read_symlink(files / path);
      fs::remove(files / path);  // git answers nothing about what is behind a link
      continue;
    }
    const bool is_program = entry.starts_with("100755");
    if (is_program) then.programs.insert(path);
    if (snapshot.permissions) state.mode = snapshot.permissions->of(path, is_program);
    state.stored_at = files / path;
  }
  then.ignored.merge(tree.ignored_among(paths).value_or(paths));
  for (const std::string& path : paths) {
    if (!then.ignored.contains(path)) then.states.emplace(path, FileState());
  }
  return then;
}

}  // namespace brask
