/*
 * Keeps a history of memory files as commits in a git repository apart from them, and takes single
 * commits back. Control goes through git(), which runs a command and hands back whatever exit code
 * it had, or through read(), which turns a failing one into a Failure. The files in the
 * repository's work tree are copies: commit() remakes them from the memories, and roll_back()
 * reverts there first and carries the outcome to the memories afterwards. prepare() has to have
 * run before either, since it makes the repository and the first commit that HEAD needs.
 */
#include "memory/history/snapshots.h"

#include <algorithm>

#include "base/async/cancel.h"
#include "base/async/wait.h"
#include "base/files/read_file.h"
#include "base/files/replace_file.h"
#include "base/git/log_entry.h"
#include "base/git/run_git.h"
#include "base/json/record_code.h"
#include "base/text/ascii.h"
#include "base/text/in_quotes.h"
#include "base/text/lines.h"
#include "base/text/trim.h"
#include "base/text/utf8.h"
#include "memory/files/joint_change.h"
#include "memory/files/scope_files.h"
#include "memory/records/memory_failure.h"
#include "memory/records/words.h"

template struct brask::RecordCode<brask::MemoryConsolidationDiff>;
template struct brask::RecordCode<brask::MemoryRollbackResult>;

namespace brask {

namespace {

// These texts are read back from the commits: move_earlier() looks for the first,
// last_consolidation() and roll_back() for the second. With other words here, histories already
// written are no longer recognised. The subject of a rollback lacks the colon after
// "consolidation", so a rollback can't itself be rolled back.
const std::string kBaseline = "Memory workspace baseline",
                  kConsolidation = "Memory consolidation: ";

// With -z git ends each field with a zero byte and doesn't quote names. "M\0topics/a.md\0" becomes
// "M" and "topics/a.md"; empty fields are left out.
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

}  // namespace

Output MemorySnapshots::git(std::vector<std::string> arguments) const {
  // No setting of anybody has a say in it.
  std::vector<std::string> all{"--git-dir=.", "--work-tree=files", "--no-replace-objects"};
  // These stand before the command, where git takes -c. Line endings stay as they are, no signing
  // key is asked for, no signature lines get into the log output that diff() parses, and commits
  // work where no identity is set up.
  for (const char* setting :
       {"core.autocrlf=false", "core.attributesFile=/dev/null", "commit.gpgsign=false",
        "log.showSignature=false", "user.name=Brask", "user.email=memory@brask.invalid"}) {
    all.insert(all.end(), {"-c", setting});
  }
  std::ranges::move(arguments, std::back_inserter(all));
  Command command = git_command("", std::move(all), {.changes = true, .shell_path = false});
  command.directory = repository_;
  // A GIT_DIR or GIT_INDEX_FILE inherited from a caller would lead git to another repository. This
  // has to come before the assignments below, which it would erase as well.
  std::erase_if(command.environment,
                [](const auto& variable) { return to_lower(variable.first).starts_with("git_"); });
  command.environment["GIT_CONFIG_NOSYSTEM"] = "1";
  command.environment["GIT_CONFIG_GLOBAL"] = "/dev/null";
  command.environment["GIT_ATTR_NOSYSTEM"] = "1";
  command.environment["GIT_TERMINAL_PROMPT"] = "0";
  command.environment["GIT_OPTIONAL_LOCKS"] = "0";
  try {
    return run(std::move(command), {.time = std::chrono::minutes(5)});
  } catch (const std::system_error&) {
    throw Failure("Memory snapshot repository is unavailable at " + in_quotes(root_.string()) +
                  ": Git is unavailable for Memory snapshots");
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
  return std::filesystem::exists(repository_ / "HEAD", error);
}

// Earlier versions had it in ".git", where it kept the files from being committed anywhere else.
// One in which somebody has committed anything is his. Anybody may have brought it along, so git
// isn't asked.
void MemorySnapshots::move_earlier() const {
  constexpr std::size_t kLargest = 1 << 20;
  const auto log = readable_file(root_ / ".git/logs/HEAD", kLargest).value_or("");
  // "commit (initial): Memory workspace baseline" leaves " Memory workspace baseline" and is ours;
  // "commit: fix typo" leaves " fix typo" and makes the whole history somebody else's.
  const auto is_ours = [](std::string_view line) {
    std::string_view what = LogEntry(line).what;  // "commit: {subject}"
    take_until(':', what);
    return what.starts_with(" Memory ");
  };
  // The search for the baseline is needed too: all_of() is true for an empty log, which is also
  // what an unreadable one counts as.
  if (log.find(": " + kBaseline) == log.npos || !std::ranges::all_of(split_lines(log), is_ours)) {
    return;
  }
  std::error_code error;
  std::filesystem::rename(root_ / ".git", earlier(), error);
}

// A git that was killed leaves its locks, and they would keep out every later one. Nobody but the
// holder of the memories' lock changes this repository; at most a dead daemon's git is still busy.
void MemorySnapshots::remove_old_locks() const {
  constexpr std::chrono::seconds kPatience(3);
  // One deadline for all locks together: several leftovers cost three seconds in all, not three
  // each.
  const auto patience = after(kPatience);
  for (const auto& directory : {repository_, repository_ / "refs/heads"}) {
    std::error_code error;
    for (const auto& file : std::filesystem::directory_iterator(directory, error)) {
      if (file.path().extension() != ".lock") continue;
      while (std::filesystem::exists(file.path(), error) && Clock::now() < patience) {
        sleep_for(std::chrono::milliseconds(50));
      }
      std::filesystem::remove(file.path(), error);
    }
  }
}

void MemorySnapshots::prepare() const {
  // First of all: once the next step has made the files directory, a rename to the same place
  // would fail on a directory that isn't empty.
  move_earlier();
  std::error_code error;
  std::filesystem::create_directories(copies(), error);
  if (error) throw memory_file_failed("create directory", copies(), error);
  remove_old_locks();
  read("git init", {"init", "--quiet", "--template="});
  if (git({"rev-parse", "--verify", "--quiet", "HEAD"}).status.success()) return;
  read("commit Memory paths", {"commit", "--quiet", "--allow-empty", "-m", kBaseline});
}

// Whatever a rollback that was cut short has left there is gone then.
std::optional<std::string> MemorySnapshots::commit(const MemoryScopeLock& files,
                                                   const std::string& message) const {
  std::size_t room = 64 * 1024 * 1024;  // of a project's files most may be holes
  std::error_code error;
  // Emptying the work tree first is what makes deletions show: a memory that is gone isn't copied
  // again, and add --all stages its removal.
  std::filesystem::remove_all(copies(), error);
  std::filesystem::create_directories(copies() / "topics", error);
  for (const std::string& name : memory_files_in(root_)) {
    const auto text = files.read(name);
    if (!text) continue;
    // The limit is for all files together: after one of 40 MB there is room for 24, and a second
    // of 30 MB throws.
    if (text->size() > room)
      throw memory_file_failed("copy", root_ / name, "the memories there have more than 64 MB");
    room -= text->size();
    replace_file(copies() / name, *text, {.may_be_lost = true});
  }
  read("stage new Memory paths", {"add", "--all", "--force"});
  if (git({"diff", "--cached", "--quiet"}).status.success()) return std::nullopt;
  read("commit Memory paths", {"commit", "--quiet", "-m", message});
  return head();
}

std::optional<std::string> MemorySnapshots::find(const std::string& given) const {
  constexpr std::size_t kShortest = 7, kLongest = 40;
  const std::string id(trim(given));
  // Only hexadecimal digits get as far as git, so no option, branch name or expression such as
  // "HEAD~1" is taken for an id.
  const bool is_id = id.size() >= kShortest && id.size() <= kLongest &&
                     id.find_first_not_of("0123456789abcdefABCDEF") == id.npos;
  if (!is_id || !exists()) return std::nullopt;
  const Output full = git({"rev-parse", "--verify", "--quiet", id + "^{commit}"});
  if (full.status.code != 0) return std::nullopt;
  std::string commit(trim(full.text));
  // An object may exist without belonging to the history. Only HEAD and the commits it descends
  // from count.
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
  // --no-renames keeps the fields in pairs of status and path; a rename would come with two paths
  // and shift all that follow.
  const auto fields =
      split_at_zero(read("git show --name-status",
                         {"show", "--no-renames", "--name-status", "-z", "--format=", *commit}));
  for (std::size_t at = 0; at + 1 < fields.size(); at += 2) {
    const std::string& path = fields[at + 1];
    // One patch per file, so that a failure or an overlong text touches that file alone. The
    // literal pathspec keeps a name such as "a*.md" from matching others.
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
  std::error_code error;
  if (earlier() != repository_) std::filesystem::remove_all(earlier(), error);
  if (!exists()) return;
  // What can't be read may have the word as well.
  const Output found = git({"log", "-1", "--format=%H", "-S" + word});
  // -S finds commits in which the number of the word's occurrences changes, so one hit is enough.
  // After the removal below, prepare() has to run again before the next commit().
  if (found.status.success() && is_blank(found.text)) return;
  std::filesystem::remove_all(repository_, error);
  if (error) throw memory_file_failed("remove", repository_, error);
}

std::optional<std::string> MemorySnapshots::last_consolidation() const {
  if (!exists()) return std::nullopt;
  const std::string subject = git({"log", "-1", "--format=%s"}).text;
  return subject.starts_with(kConsolidation) ? std::optional(head()) : std::nullopt;
}

std::string MemorySnapshots::head() const {
  return std::string(trim(read("git rev-parse HEAD", {"rev-parse", "HEAD"})));
}

MemoryRollbackResult MemorySnapshots::roll_back(const MemoryScopeLock& files,
                                                const std::string& id) const {
  const auto commit = find(id);
  if (!commit) throw no_such_commit(id);
  if (!read("git log", {"log", "-1", "--format=%s", *commit}).starts_with(kConsolidation)) {
    throw invalid_memory("only consolidation commits can be rolled back");
  }
  remove_old_locks();
  // What was remembered since stays, unless it is about the very same lines.
  this->commit(files, "Memory changes before a rollback");

  // Half a rollback is worse than one that comes although nobody waits for it any more.
  const CancelShield whole;
  // The revert happens in the copies and the index alone; the memories are written further down,
  // so a conflict leaves them as they were.
  const Output reverted = git({"revert", "--no-commit", "-Xno-renames", *commit});
  if (reverted.status.code != 0) {
    const std::string said = to_lower(reverted.text + "\n" + reverted.errors);
    if (said.find("conflict") == said.npos && said.find("could not apply") == said.npos) {
      throw command_failed("git revert --no-commit", reverted);
    }
    std::string why;  // without git's advice about files that nobody else gets to see
    for (const std::string_view line : split_lines(reverted.errors)) {
      if (!line.starts_with("hint:")) why.append(line).append("\n");
    }
    throw Failure("Memory rollback of " + *commit +
                  " conflicted with later snapshots; nothing was changed: " +
                  std::string(trim(to_utf8(why))));
  }
  const auto paths = split_at_zero(read("git diff --cached --name-only",
                                        {"diff", "--cached", "--no-renames", "--name-only", "-z"}));
  // What a file says now, and what it is to say. One that the revert has removed gets an empty
  // text here and is deleted at the end.
  std::map<std::string, JointChange::Texts> texts;
  for (const std::string& path : paths) {
    texts[path] = {files.read(path), read_memory_file(copies() / path).value_or("")};
  }
  JointChange change(files.scope(), root_);
  change.write(texts);
  // Git refuses a commit without changes, as when this consolidation has already been taken back.
  if (!paths.empty()) {
    read("commit Memory paths",
         {"commit", "--quiet", "-m", "Memory consolidation rollback of " + commit->substr(0, 12)});
  }
  // Only after the commit: if that throws, the function ends without keep().
  change.keep();
  for (const std::string& path : paths) {
    std::error_code error;
    const bool has_gone = !std::filesystem::exists(copies() / path, error);
    // Only a file that is still empty goes: what somebody has written into it meanwhile stays.
    if (has_gone && read_memory_file(root_ / path) == "") {
      std::filesystem::remove(root_ / path, error);
    }
  }
  return {.commit_id = *commit, .restored_files = paths.size()};
}

}  // namespace brask
