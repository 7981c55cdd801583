#include "memory/history/snapshots.h"

#include <algorithm>

#include "base/async/cancel.h"
#include "base/async/wait.h"
#include "base/git/run_git.h"
#include "base/json/record_code.h"
#include "base/text/ascii.h"
#include "base/text/in_quotes.h"
#include "base/text/lines.h"
#include "base/text/os_error.h"
#include "base/text/trim.h"
#include "base/text/utf8.h"
#include "memory/files/scope_files.h"
#include "memory/records/memory_failure.h"
#include "memory/records/words.h"

template struct brask::RecordCode<brask::MemoryConsolidationDiff>;
template struct brask::RecordCode<brask::MemoryRollbackResult>;

namespace brask {

namespace {

// Among what git ignores, so that people can commit the files around it.
const std::string kRepository = ".index/history";

constexpr std::string_view kBaseline = "Memory workspace baseline",
                           kConsolidation = "Memory consolidation: ";
const std::vector<std::string> kMemoryFiles{"--", ":(top,glob)MEMORY.md", ":(top,glob)topics/*.md"};

std::vector<std::string> split_at_zero(std::string_view text) {
  std::vector<std::string> parts;
  while (!text.empty()) {
    const std::string_view part = take_until('\0', text);
    if (!part.empty()) parts.emplace_back(part);
  }
  return parts;
}

Failure command_failed(const std::string& what, const Output& output) {
  constexpr std::size_t kShown = 2000;
  const std::string said = to_utf8(output.errors);
  return Failure("Memory snapshot command `" + what + "` failed (exit " +
                 std::to_string(output.status.code) +
                 "): " + std::string(trim(last_characters(said, kShown))));
}

Failure no_such_commit(const std::string& id) {
  return Failure("Memory snapshot commit " + id + " was not found in any memory scope");
}

std::vector<std::string> joined(std::vector<std::string> a, const std::vector<std::string>& b) {
  a.insert(a.end(), b.begin(), b.end());
  return a;
}

}  // namespace

Failure MemorySnapshots::unavailable(const std::string& why) const {
  return Failure("Memory snapshot repository is unavailable at " + in_quotes(root_.string()) +
                 ": " + why);
}

Output MemorySnapshots::git(std::vector<std::string> arguments) const {
  return git(std::move(arguments), kRepository);
}

Output MemorySnapshots::git(std::vector<std::string> arguments,
                            const std::string& directory) const {
  // No hook, filter or setting of anybody has a say in it.
  std::vector<std::string> all{"--git-dir=" + directory,
                               "--work-tree=.",
                               "--no-replace-objects",
                               "-c",
                               "core.autocrlf=false",
                               "-c",
                               "commit.gpgsign=false",
                               "-c",
                               "log.showSignature=false",
                               "-c",
                               "user.name=Brask",
                               "-c",
                               "user.email=memory@brask.invalid"};
  if (directory.empty()) all.clear();
  Command command = git_command(root_.string(), joined(std::move(all), arguments),
                                {.changes = true, .shell_path = false});
  std::erase_if(command.environment,
                [](const auto& variable) { return to_lower(variable.first).starts_with("git_"); });
  command.environment["GIT_CONFIG_NOSYSTEM"] = "1";
  command.environment["GIT_CONFIG_GLOBAL"] = "/dev/null";
  command.environment["GIT_TERMINAL_PROMPT"] = "0";
  command.environment["GIT_OPTIONAL_LOCKS"] = "0";
  command.environment["GIT_NO_LAZY_FETCH"] = "1";
  try {
    return run(std::move(command), {.time = std::chrono::minutes(5)});
  } catch (const std::system_error&) {
    throw unavailable("Git is unavailable for Memory snapshots");
  }
}

std::string MemorySnapshots::read(const std::string& what,
                                  std::vector<std::string> arguments) const {
  const Output output = git(std::move(arguments));
  if (output.status.code != 0) throw command_failed(what, output);
  return output.text;
}

bool MemorySnapshots::exists() const {
  std::error_code error;
  const auto repository = root_ / kRepository;
  if (!std::filesystem::exists(std::filesystem::symlink_status(repository, error))) {
    take_over_older();
  }
  if (!std::filesystem::exists(std::filesystem::symlink_status(repository, error))) return false;
  // A crash of an older version may have left it empty.
  if (std::filesystem::is_directory(repository) && std::filesystem::is_empty(repository, error)) {
    return false;
  }
  refuse_links(repository);
  keep_programs_out(repository);
  return true;
}

void MemorySnapshots::refuse_links(const std::filesystem::path& repository) const {
  std::error_code error;
  if (std::filesystem::symlink_status(repository, error).type() !=
      std::filesystem::file_type::directory) {
    throw unavailable("expected a directory");
  }
  for (const char* shared : {"commondir", "worktrees", "gitdir"}) {
    if (std::filesystem::exists(std::filesystem::symlink_status(repository / shared, error))) {
      throw unavailable("refusing a shared Git worktree");
    }
  }
  // Whatever a link leads to would be written.
  std::filesystem::recursive_directory_iterator entry(repository, error);
  for (const decltype(entry) end; !error && entry != end; entry.increment(error)) {
    if (entry->is_symlink(error)) throw unavailable("refusing links to other places");
    if (entry->path().filename() == "objects") entry.disable_recursion_pending();
  }
}

void MemorySnapshots::check_ours() const {
  const Output first = git({"log", "--max-parents=0", "--format=%s", "HEAD"});
  if (first.status.code != 0 || trim(first.text) != kBaseline) {
    throw unavailable("not a Memory snapshot repository");
  }
}

// A project may bring this repository along, with settings that name programs. So it always has the
// same ones, before git sees it, and attributes that go before all others.
void MemorySnapshots::keep_programs_out(const std::filesystem::path& repository) const {
  constexpr std::pair<const char*, std::string_view> kPlain[] = {
      {"config", "[core]\n\trepositoryformatversion = 0\n\tbare = false\n"},
      {"info/attributes", "* merge diff -filter -text -ident -working-tree-encoding\n"}};
  for (const auto& [name, text] : kPlain) {
    if (read_memory_file(repository / name) != text) write_memory_file(repository / name, text);
  }
}

std::vector<std::string> MemorySnapshots::files(const std::string& directory) const {
  const Output listed = git(
      {"ls-files", "-z", "--cached", "--others", "--exclude-standard", "--", "MEMORY.md", "topics"},
      directory);
  if (listed.status.code != 0) throw command_failed("list Memory paths", listed);
  std::vector<std::string> paths = split_at_zero(listed.text);
  std::erase_if(paths, [](const auto& path) { return !is_memory_file(path); });
  // Left out of the repositories of others, not of this one.
  const std::string not_shared = "topics/" + std::string(kNotShared) + ".md";
  std::error_code none;
  if (std::filesystem::exists(root_ / not_shared, none)) paths.push_back(not_shared);
  std::ranges::sort(paths);
  paths.erase(std::ranges::unique(paths).begin(), paths.end());
  for (const std::string& path : paths) {
    std::error_code error;
    const auto type = std::filesystem::symlink_status(root_ / path, error).type();
    if (type != std::filesystem::file_type::regular &&
        type != std::filesystem::file_type::not_found) {
      throw unavailable("unexpected file type at " + path);
    }
  }
  return paths;
}

void MemorySnapshots::stage(const std::vector<std::string>& paths,
                            const std::string& directory) const {
  if (paths.empty()) return;
  const Output added =
      git(joined({"--literal-pathspecs", "add", "-A", "-f", "--"}, paths), directory);
  if (added.status.code != 0) throw command_failed("stage new Memory paths", added);
}

void MemorySnapshots::commit_paths(const std::string& message,
                                   const std::vector<std::string>& paths,
                                   const std::string& directory) const {
  // Whatever else is staged stays out of it.
  std::vector<std::string> arguments{"--literal-pathspecs", "commit", "--quiet", "-m", message};
  arguments.insert(arguments.end(), {paths.empty() ? "--allow-empty" : "--only", "--"});
  const Output committed = git(joined(std::move(arguments), paths), directory);
  if (committed.status.code != 0) throw command_failed("commit Memory paths", committed);
}

// A git that was killed leaves its locks, and they would keep out every later one. Nobody but the
// holder of the scope's lock changes this repository; at most a dead daemon's git is still busy.
void MemorySnapshots::remove_old_locks() const {
  constexpr std::chrono::seconds kPatience(3);
  const auto patience = after(kPatience);
  for (const std::string& directory : {kRepository, kRepository + "/refs/heads"}) {
    std::error_code error;
    for (const auto& file : std::filesystem::directory_iterator(root_ / directory, error)) {
      if (file.path().extension() != ".lock") continue;
      while (std::filesystem::exists(file.path(), error) && Clock::now() < patience) {
        sleep_for(std::chrono::milliseconds(50));
      }
      std::filesystem::remove(file.path(), error);
    }
  }
}

// Older versions had it in ".git", where it kept the files from being committed anywhere else. One
// in which somebody has committed anything is his.
void MemorySnapshots::take_over_older() const {
  std::error_code error;
  const auto older = root_ / ".git";
  if (std::filesystem::symlink_status(older, error).type() !=
      std::filesystem::file_type::directory) {
    return;
  }
  const Output subjects = git({"log", "--all", "--format=%s"}, ".git");
  const auto is_ours = [](std::string_view subject) { return subject.starts_with("Memory "); };
  const auto lines = split_lines(subjects.text);
  if (subjects.status.code != 0 || lines.empty() || lines.back() != kBaseline ||
      !std::ranges::all_of(lines, is_ours)) {
    return;
  }
  std::filesystem::create_directories((root_ / kRepository).parent_path(), error);
  std::filesystem::rename(older, root_ / kRepository, error);
  if (error) throw unavailable(os_error(error));
}

void MemorySnapshots::prepare() const {
  if (exists()) {
    check_ours();
    remove_old_locks();
    abandon_rollback();
    return;
  }
  std::error_code error;
  const auto is_directory = [&](const char* name) {
    return std::filesystem::is_directory(root_ / name, error);
  };
  if (is_directory("objects") &&
      (is_directory("refs") || std::filesystem::exists(root_ / "HEAD"))) {
    throw unavailable("workspace is a Git metadata directory");
  }
  // It gets its place when it is whole, so that no crash leaves half of one.
  const std::string place = ".index/new-snapshots";
  std::filesystem::remove_all(root_ / place, error);
  std::filesystem::create_directories(root_ / place, error);
  const Output made = git({"init", "--quiet", "--template=", place}, "");
  if (made.status.code != 0) throw command_failed("git init", made);
  const std::string repository = place + "/.git";
  keep_programs_out(root_ / repository);
  const auto paths = files(repository);
  stage(paths, repository);
  commit_paths(std::string(kBaseline), paths, repository);
  std::filesystem::remove(root_ / kRepository, error);  // an empty one
  std::filesystem::rename(root_ / repository, root_ / kRepository, error);
  if (error) throw unavailable(os_error(error));
  std::filesystem::remove_all(root_ / place, error);
}

std::optional<std::string> MemorySnapshots::commit(const std::string& message) const {
  stage(files(kRepository), kRepository);
  // Files that are gone are among them.
  const auto changed = split_at_zero(read(
      "list changed Memory files",
      joined({"diff", "--cached", "--no-renames", "--name-only", "-z", "HEAD"}, kMemoryFiles)));
  if (changed.empty()) return std::nullopt;
  commit_paths(message, changed, kRepository);
  return head();
}

std::optional<std::string> MemorySnapshots::find(const std::string& given) const {
  constexpr std::size_t kShortest = 7, kLongest = 40;
  const std::string id(trim(given));
  const bool is_id = id.size() >= kShortest && id.size() <= kLongest &&
                     id.find_first_not_of("0123456789abcdefABCDEF") == id.npos;
  if (!is_id || !exists()) return std::nullopt;
  const Output full = git({"rev-parse", "--verify", "--quiet", id + "^{commit}"});
  if (full.status.code != 0) return std::nullopt;
  std::string commit(trim(full.text));
  if (git({"merge-base", "--is-ancestor", commit, "HEAD"}).status.code != 0) return std::nullopt;
  return commit;
}

MemoryConsolidationDiff MemorySnapshots::diff(const std::string& id) const {
  constexpr std::size_t kLargest = 200'000;
  const auto commit = find(id);
  if (!commit) throw no_such_commit(id);
  const std::string log = to_utf8(read("git log", {"log", "-1", "--format=%s%x1f%cI", *commit}));
  const std::size_t end = std::min(log.find('\x1f'), log.size());
  MemoryConsolidationDiff diff{
      .commit_id = *commit,
      .committed_at = std::string(trim(log.substr(std::min(end + 1, log.size()))))};
  const auto fields = split_at_zero(read(
      "git show --name-status",
      joined({"show", "--no-renames", "--name-status", "-z", "--format=", *commit}, kMemoryFiles)));
  for (std::size_t at = 0; at + 1 < fields.size(); at += 2) {
    const std::string& path = fields[at + 1];
    const Output patch =
        git({"show", "--no-renames", "--no-textconv", "--format=", "--patch", "--no-color",
             "--no-ext-diff", *commit, "--", ":(top,literal)" + path});
    const char kind = trim(fields[at]).front();
    diff.files.push_back(
        {.path = path,
         .status = kind == 'A'   ? MemoryFileChangeStatus::added
                   : kind == 'D' ? MemoryFileChangeStatus::removed
                                 : MemoryFileChangeStatus::modified,
         .diff = patch.status.code == 0
                     ? cut_bytes(to_utf8(patch.text), kLargest, "\n… diff truncated\n")
                     : "Unable to render the diff for " + path + ": " +
                           std::string(trim(to_utf8(patch.errors)))});
  }
  const std::size_t count = diff.files.size();
  diff.summary = std::string(trim(log.substr(0, end))) + " (" + std::to_string(count) + " file" +
                 (count == 1 ? ")" : "s)");
  return diff;
}

void MemorySnapshots::forget(const std::string& word) const {
  if (!exists()) return;
  check_ours();
  // What can't be read may have the word as well.
  const Output found = git({"log", "-1", "--format=%H", "-S" + word});
  if (found.status.success() && is_blank(found.text)) return;
  std::error_code error;
  std::filesystem::remove_all(root_ / kRepository, error);
  if (error) throw unavailable(os_error(error));
}

std::optional<std::string> MemorySnapshots::last_consolidation() const {
  if (!exists() || !git({"log", "-1", "--format=%s"}).text.starts_with(kConsolidation)) {
    return std::nullopt;
  }
  check_ours();
  return has_changes() ? std::nullopt : std::optional(head());
}

std::string MemorySnapshots::head() const {
  return std::string(trim(read("git rev-parse HEAD", {"rev-parse", "HEAD"})));
}

bool MemorySnapshots::has_changes() const {
  return !is_blank(read("git status", joined({"status", "--porcelain", "--untracked-files=no",
                                              "--ignore-submodules=all"},
                                             kMemoryFiles)));
}

void MemorySnapshots::abandon_rollback() const {
  std::error_code error;
  if (!std::filesystem::exists(root_ / kRepository / "REVERT_HEAD", error)) return;
  const Output subject = git({"log", "-1", "--format=%s", "REVERT_HEAD"});
  if (subject.status.code == 0 && subject.text.starts_with(kConsolidation))
    git({"revert", "--abort"});
}

MemoryRollbackResult MemorySnapshots::roll_back(const std::string& id) const {
  const auto commit = find(id);
  if (!commit) throw no_such_commit(id);
  check_ours();
  remove_old_locks();
  if (!read("git log", {"log", "-1", "--format=%s", *commit}).starts_with(kConsolidation)) {
    throw invalid_memory("only consolidation commits can be rolled back");
  }
  abandon_rollback();
  for (const char* busy : {"MERGE_HEAD", "REVERT_HEAD", "CHERRY_PICK_HEAD", "rebase-merge",
                           "rebase-apply", "sequencer"}) {
    std::error_code error;
    if (std::filesystem::exists(root_ / kRepository / busy, error)) {
      throw unavailable("unfinished Git operation (" + std::string(busy) +
                        "); inspect the workspace before continuing");
    }
  }
  // What was remembered since stays, unless it is about the very same lines.
  this->commit("Memory changes before a rollback");

  // Half a rollback is worse than one that comes although nobody waits for it any more.
  const CancelShield whole;
  const Output reverted = git({"revert", "--no-commit", "-Xno-renames", *commit});
  if (reverted.status.code != 0) {
    abandon_rollback();
    const std::string said = to_lower(reverted.text + "\n" + reverted.errors);
    if (said.find("conflict") == said.npos && said.find("could not apply") == said.npos) {
      throw command_failed("git revert --no-commit", reverted);
    }
    throw Failure("Memory rollback of " + *commit +
                  " conflicted with later snapshots; nothing was changed: " +
                  std::string(trim(to_utf8(reverted.errors))));
  }
  const auto paths = split_at_zero(read("git diff --cached --name-only",
                                        {"diff", "--cached", "--no-renames", "--name-only", "-z"}));
  try {
    if (!std::ranges::all_of(paths, is_memory_file)) {
      throw unavailable("refusing to commit paths outside Memory");
    }
    if (!paths.empty()) {
      commit_paths("Memory consolidation rollback of " + commit->substr(0, 12), paths, kRepository);
    } else {
      abandon_rollback();
    }
  } catch (const Failure&) {
    abandon_rollback();
    throw;
  }
  return {.commit_id = *commit, .restored_files = paths.size()};
}

}  // namespace brask
