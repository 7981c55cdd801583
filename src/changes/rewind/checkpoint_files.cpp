#include "changes/rewind/checkpoint_files.h"

#include <sys/stat.h>

#include <iterator>
#include <memory>

#include "base/files/read_file.h"
#include "base/files/temporary_directory.h"
#include "base/git/git_error.h"
#include "base/git/ignored.h"
#include "base/git/linked_tree.h"
#include "base/git/raw_change.h"
#include "base/git/run_git.h"
#include "base/git/sparse_files.h"
#include "base/text/lines.h"
#include "changes/checkpoints/checkpoint_trees.h"
#include "changes/checkpoints/on_disk.h"
#include "changes/checkpoints/portable_path.h"
#include "changes/review/file_state.h"

namespace brask {

namespace fs = std::filesystem;

namespace {

enum class Kind { none, file, link, other };

// Of what git has in a tree.
Kind kind_of_mode(std::string_view mode) {
  if (mode.starts_with("100")) return Kind::file;
  if (mode == "120000") return Kind::link;
  return mode == RawChange::kNone ? Kind::none : Kind::other;
}

// A path that may not be what it was.
struct Difference {
  Kind then = Kind::none;  // in the trees of the two commits
  Kind now = Kind::none;
  bool is_program = false;  // then
  // How it was captured. What wasn't is as git puts it into a working tree.
  const CheckpointFileRecord* was = nullptr;
  const CheckpointFileRecord* is = nullptr;
};

class Planner {
 public:
  Planner(const fs::path& workspace, const CheckpointSnapshot& then, const CheckpointSnapshot& now,
          const FilePaths& only)
      : workspace_(workspace),
        then_(then),
        now_(now),
        only_(only),
        trees_(workspace, {&then, &now}) {}

  CheckpointFiles plan() {
    find_differences();
    if (differences_.empty()) return std::move(files_);
    std::vector<std::string> names;
    for (const auto& [path, it] : differences_) names.push_back(path);
    trees_.read_files(trees_.ids()[0], names, *scratch_ / "index");
    pass_over_sparse_files();
    find_removals();
    find_contents();
    return std::move(files_);
  }

 private:
  // With an index of our own.
  std::string git(std::vector<std::string> arguments, std::string input = {}) const {
    return trees_.git(std::move(arguments),
                      {.input = std::move(input), .index_file = *scratch_ / "index"});
  }
  // The same with a working tree that has nothing but what is checked out there. So the rules for
  // line ends, filters and ignored files are those of then, whatever an agent has made of them.
  Output git_in(const fs::path& tree, std::vector<std::string> arguments, std::string input) const {
    const fs::path repository = git_directories(workspace_).value().own;
    arguments.insert(arguments.begin(),
                     {"--git-dir=" + repository.string(), "--work-tree=" + tree.string()});
    return run_git(tree, std::move(arguments),
                   {.runs = ItsPrograms::filters,
                    .input = std::move(input),
                    .index_file = *scratch_ / "index",
                    .objects = trees_.objects()});
  }
  void check_out(std::string names, const fs::path& directory,
                 std::vector<std::string> arguments = {"checkout-index"}) const {
    fs::create_directory(directory);
    arguments.insert(arguments.end(), {"-z", "--stdin"});
    const Output output = git_in(directory, std::move(arguments), std::move(names));
    if (!output.status.success()) {
      throw GitError(GitError::command_failed, git_complaint(output));
    }
  }

  void find_differences() {
    const std::string text = git({"diff-tree", "-r", "-z", "--raw", "--no-abbrev", "--no-renames",
                                  "--no-ext-diff", trees_.ids()[0], trees_.ids()[1], "--"});
    for (const RawChange& it : raw_changes(text)) {
      differences_[std::string(it.path)] = {.then = kind_of_mode(it.old_mode),
                                            .now = kind_of_mode(it.mode),
                                            .is_program = it.old_mode == "100755"};
    }
    // Files that are equal in both trees may differ on disk, where git makes other bytes of them.
    for (const auto* snapshot : {&then_, &now_}) {
      for (const CheckpointFileRecord& file : snapshot->files) {
        if (file.deleted) continue;
        const auto [found, is_new] = differences_.try_emplace(file.path);
        Difference& it = found->second;
        if (is_new) {
          const bool is_link = file.mode == CheckpointFileRecord::kLink;
          it = {.then = is_link ? Kind::link : Kind::file,
                .now = is_link ? Kind::link : Kind::file,
                .is_program = file.mode == CheckpointFileRecord::kProgram};
        }
        (snapshot == &then_ ? it.was : it.is) = &file;
      }
    }
    FilePaths omitted_then, omitted_now;
    for (const CheckpointOmission& it : then_.omissions) omitted_then.insert(it.path);
    for (const CheckpointOmission& it : now_.omissions) omitted_now.insert(it.path);
    std::erase_if(differences_, [&](const auto& it) {
      const auto& [path, difference] = it;
      if (!only_.contains(path) || !is_inner_path(path) || omitted_now.contains(path) ||
          omitted_then.contains(path)) {
        return true;
      }
      // Whether there was a file in a folder that was left out nobody knows.
      return difference.then == Kind::none && is_in_any(path, omitted_then);
    });
    FilePaths same;
    for (const std::string& path : only_) {
      const bool is_known = is_inner_path(path) && !omitted_then.contains(path) &&
                            !omitted_now.contains(path) && !is_in_any(path, omitted_then) &&
                            !is_in_any(path, omitted_now);
      if (is_known && !differences_.contains(path)) same.insert(path);
    }
    // What git is to ignore is in neither, and may be anything.
    const auto ignored = ignored_among(workspace_, same);
    for (const std::string& path : same) {
      if (!ignored || !ignored->contains(path) || kind_here(path) == Kind::none) {
        files_.settled.insert(path);
      }
    }
  }

  // What the user has git leave out of the working tree wasn't there then either.
  void pass_over_sparse_files() {
    for (const std::string& file : sparse_files(workspace_, trees_.ids()[0], trees_.objects())) {
      const auto found = differences_.find(file);
      if (found == differences_.end() || kind_here(found->first) != Kind::none) continue;
      files_.settled.insert(found->first);
      differences_.erase(found);
    }
  }

  // What a link in the place of a folder leads to has another path.
  Kind kind_here(const std::string& path) const {
    const FileState here =
        is_behind_link(workspace_, path) ? FileState() : glance(workspace_ / path);
    if (!here.exists) return Kind::none;
    return here.link ? Kind::link : here.stored_at.empty() ? Kind::other : Kind::file;
  }

  // What has come since. The rules of then say what that is: a file that was to be ignored isn't
  // new, whatever an agent has done to the rules.
  void find_removals() {
    std::string names;
    for (const auto& [path, it] : differences_) {
      if (it.then != Kind::none || (it.now != Kind::file && it.now != Kind::link)) continue;
      if (kind_here(path) != it.now) {
        files_.settled.insert(path);
        continue;
      }
      files_.changes.emplace(path, FileChange{.path = workspace_ / path,
                                              .is_expected = is_as_now(path),
                                              .replaces_others = true});
      names += path + '\0';
    }
    if (names.empty()) return;
    const fs::path rules = *scratch_ / "rules";
    check_out(git({"ls-files", "-z", "--", ":(glob)**/.gitignore"}), rules);
    const Output ignored =
        git_in(rules, {"check-ignore", "--no-index", "-z", "--stdin"}, std::move(names));
    constexpr int kNone = 1;
    if (!ignored.status.success() && ignored.status.code != kNone) {
      throw GitError(GitError::command_failed, git_complaint(ignored));
    }
    for (const std::string_view path : split_records(ignored.text)) {
      files_.changes.erase(std::string(path));
      files_.ignored.emplace(path);
    }
  }

  void find_contents() {
    std::string clean;
    for (const auto& [path, it] : differences_) {
      if (it.then == Kind::file && !it.was) clean += path + '\0';
    }
    if (!clean.empty()) {
      check_out(clean, checked_out_);
      keep_plain_line_ends(clean);
    }
    FilePaths captured;
    for (const auto& [path, it] : differences_) {
      if (it.then != Kind::file) continue;
      if (is_as_then(path, it)) {
        files_.settled.insert(path);
        continue;
      }
      const Kind here = kind_here(path);
      // One that is in no checkpoint of now nobody could bring back.
      if (it.now == Kind::none && (here == Kind::file || here == Kind::link)) continue;
      FileChange change{.path = workspace_ / path,
                        .executable = it.is_program,
                        .is_expected = is_as_now(path),
                        .replaces_others = true};
      if (it.was) {
        change.mode = it.was->permissions;
        captured.insert(path);
      } else {
        if (then_.permissions) change.mode = then_.permissions->of(path, it.is_program);
        change.content = [scratch = scratch_, file = checked_out_ / path] {
          return read_file(file).value();
        };
      }
      files_.changes.emplace(path, std::move(change));
    }
    // As they were on disk, and not as git would make them.
    for (const auto& [path, state] : states_in_snapshot(then_, std::move(captured))) {
      if (digest_of(state) != differences_.at(path).was->sha256) {
        throw Failure("checkpoint blob is corrupt: " + path);
      }
      files_.changes.at(path).content = [text = state.content.value()] { return text; };
    }
  }

  // With "core.autocrlf" git gives files other line ends than those have that were written here,
  // and calls them unchanged all the same. The user's index knows how large each was when it last
  // was as staged: exactly as large, if its line ends are. One that it has forgotten is as all
  // others are.
  void keep_plain_line_ends(const std::string& names) const {
    if (git({"config", "--default=false", "core.autocrlf"}) != "true\n") return;
    // "100644 {id} 0\t{path}", and behind it lines such as "  size: 4\tflags: 0".
    const std::string text = git_bytes(workspace_, {"ls-files", "-z", "--stage", "--debug"});
    std::vector<std::pair<std::string_view, std::string_view>> files;  // and their sizes on disk
    std::string ids;
    for (std::string_view rest = text; !rest.empty();) {
      const std::string_view entry = take_until('\0', rest);
      const std::string_view head = entry.substr(0, entry.find('\t'));
      constexpr std::string_view kSize = "\n  size: ";
      const std::size_t size = rest.find(kSize);
      if (size == rest.npos || head.size() == entry.size()) break;
      rest.remove_prefix(size + kSize.size());
      files.emplace_back(entry.substr(head.size() + 1), take_until('\t', rest));
      take_until('\n', rest);
      ids.append(head, 7, head.rfind(' ') - 7) += '\n';
    }
    const std::string sizes = git({"cat-file", "--batch-check=%(objectsize)"}, std::move(ids));
    const auto staged = split_lines(sizes);
    std::map<std::string_view, bool> is_converted;
    bool is_any = false;
    for (std::size_t at = 0; at < files.size() && at < staged.size(); ++at) {
      const auto& [path, size] = files[at];
      if (size == "0" && staged[at] != "0") continue;  // git isn't sure
      is_any |= is_converted[path] = size != staged[at];
    }
    std::string plain;
    for (const std::string_view path : split_records(names)) {
      const auto known = is_converted.find(path);
      if (!(known == is_converted.end() ? is_any : known->second)) plain.append(path) += '\0';
    }
    if (plain.empty()) return;
    check_out(std::move(plain), checked_out_,
              {"-c", "core.autocrlf=false", "checkout-index", "-f"});
  }

  bool is_as_then(const std::string& path, const Difference& it) const {
    constexpr std::uint32_t kRun = S_IXUSR | S_IXGRP | S_IXOTH;
    const fs::path file = workspace_ / path;
    return kind_here(path) == Kind::file &&
           ((glance(file).mode.value_or(0) & kRun) != 0) == it.is_program &&
           digest_at(file) ==
               (it.was ? it.was->sha256.value_or("") : digest_at(checked_out_ / path));
  }

  // Whether a file is still what the checkpoint of now has.
  std::function<bool(const fs::path&)> is_as_now(const std::string& path) const {
    const CheckpointFileRecord* is = differences_.at(path).is;
    const bool is_told = is && is->sha256 && is->mode != CheckpointFileRecord::kLink;
    return expect_digest(is_told ? *is->sha256 : digest_at(workspace_ / path));
  }

  const fs::path& workspace_;
  const CheckpointSnapshot& then_;
  const CheckpointSnapshot& now_;
  const FilePaths& only_;
  const CheckpointTrees trees_;
  const std::shared_ptr<const TemporaryDirectory> scratch_ =
      std::make_shared<const TemporaryDirectory>();
  const fs::path checked_out_ = *scratch_ / "files";
  std::map<std::string, Difference, std::less<>> differences_;
  CheckpointFiles files_;
};

}  // namespace

bool is_in_any(std::string_view path, const FilePaths& folders) {
  for (std::size_t end = path.find('/'); end != path.npos; end = path.find('/', end + 1)) {
    if (folders.contains(path.substr(0, end))) return true;
  }
  return false;
}

CheckpointFiles files_of_checkpoint(const fs::path& workspace, const CheckpointSnapshot& then,
                                    const CheckpointSnapshot& now, const FilePaths& only) {
  // A link may have taken the place of the project's folder.
  if (then.workspace_path != now.workspace_path) {
    throw Failure("invalid workspace path: checkpoint belongs to " + then.workspace_path +
                  " but restore target is " + now.workspace_path);
  }
  return Planner(workspace, then, now, only).plan();
}

}  // namespace brask
