#include "base/git/run_git.h"

#include <sys/stat.h>

#include <algorithm>
#include <array>
#include <cstdlib>
#include <cstring>
#include <filesystem>
#include <set>
#include <system_error>

#include "base/files/directory_tree.h"
#include "base/files/read_file.h"
#include "base/git/foreign_repository.h"
#include "base/git/git_error.h"
#include "base/git/git_setting.h"
#include "base/git/linked_tree.h"
#include "base/git/worktree_list.h"
#include "base/log/log.h"
#include "base/process/cage.h"
#include "base/process/tools.h"
#include "base/text/ascii.h"
#include "base/text/contains_any.h"
#include "base/text/lines.h"
#include "base/text/trim.h"
#include "base/text/utf8.h"

namespace brask {

namespace {

// What people set for their own eyes would change what we read, or hide files from us.
constexpr std::array kPlainAnswers = {"core.quotepath=false", "color.ui=false",
                                      "color.diff=false",     "color.status=false",
                                      "color.branch=false",   "status.showUntrackedFiles=normal",
                                      "diff.noprefix=false",  "diff.mnemonicPrefix=false",
                                      "diff.relative=false",  "diff.autoRefreshIndex=false"};

// Before a path that is no pattern.
const std::string kLiteral = ":(literal)";

Environment environment_of(const GitOptions& options) {
  Environment environment = own_environment();
  for (const char* name : {"GIT_DIR", "GIT_WORK_TREE", "GIT_COMMON_DIR", "GIT_INDEX_FILE",
                           "GIT_PREFIX", "GIT_NAMESPACE", "GIT_OBJECT_DIRECTORY",
                           "GIT_ALTERNATE_OBJECT_DIRECTORIES", "GIT_EDITOR"}) {
    environment.erase(name);
  }
  environment["GIT_TERMINAL_PROMPT"] = "0";
  environment["GCM_INTERACTIVE"] = "never";
  if (!options.changes) environment["GIT_OPTIONAL_LOCKS"] = "0";
  if (!options.index_file.empty()) environment["GIT_INDEX_FILE"] = options.index_file;
  if (!options.objects.empty()) environment["GIT_OBJECT_DIRECTORY"] = options.objects;
  // We read git's messages. Hooks and filters still have to know how text is encoded.
  if (const auto all = environment.extract("LC_ALL"); all && !all.mapped().empty()) {
    environment["LC_CTYPE"] = all.mapped();
  }
  environment["LC_MESSAGES"] = "C";
  return environment;
}

// Whether the user himself keeps a repository without a working tree there. Inside of a working
// tree anybody may have put the files that make one, with settings that name programs.
bool may_be_bare(const std::filesystem::path& directory) {
  if (directory.empty()) return false;  // the arguments say where git works
  std::error_code error;
  const std::string place = std::filesystem::absolute(directory, error).lexically_normal();
  const auto around = git_directories(place);
  return !around || place == around->shared || is_below(around->shared.native(), place);
}

void refuse_pipe(const std::filesystem::path& file, bool follows_links) {
  struct stat status;
  const int found = follows_links ? ::stat(file.c_str(), &status) : ::lstat(file.c_str(), &status);
  if (found != 0 || !S_ISFIFO(status.st_mode)) return;
  throw Failure(file.string() + " is a named pipe, and git would wait for it");
}

// Git opens these whatever it is asked, and waits until somebody writes into a pipe. An unpacked
// archive may have some.
void refuse_pipes(const std::filesystem::path& directory) {
  for (std::filesystem::path at = directory;; at = at.parent_path()) {
    // Git doesn't follow a link to such a file.
    for (const char* name : {".gitignore", ".gitattributes"}) refuse_pipe(at / name, false);
    refuse_pipe(at / ".git", true);
    std::error_code error;
    if (std::filesystem::exists(at / ".git", error)) {
      const auto git = git_directories(at);
      if (!git) return;
      if (is_foreign(*git)) {
        throw Failure(at.string() + " is no working tree of the repository that it names");
      }
      // Only a linked working tree has more than one directory.
      for (const auto& place :
           std::set<std::filesystem::path>{git->own, git->shared, settings_directory(git->own)}) {
        for (const char* name : {"HEAD", "config", "config.worktree", "index", "packed-refs",
                                 "commondir", "info/exclude", "info/attributes"}) {
          refuse_pipe(place / name, true);
        }
      }
      return;
    }
    if (!at.has_relative_path()) return;
  }
}

// Whether a file may have what `says` looks for. One that is too large to be read may.
bool may_say(const std::filesystem::path& file, std::size_t largest, const auto& says) {
  try {
    const auto text = read_file(file, largest);
    return text && says(*text);
  } catch (const std::system_error&) {
    return true;
  }
}

// Whether the settings of a repository, or those that a working tree has for itself in its `own`
// directory, may have one of these words, in small letters.
bool settings_say(const std::filesystem::path& own, std::initializer_list<std::string_view> words) {
  constexpr std::size_t kLargest = 1 << 20;
  const auto says = [&](std::string_view text) {
    const std::string lower = to_lower(text);
    return contains_any(lower, words) || lower.find("[include") != lower.npos;
  };
  return may_say(settings_directory(own) / "config", kLargest, says) ||
         may_say(own / "config.worktree", kLargest, says);
}

// Whether git, or Git LFS behind it, may get from a server what is missing here. Not where it would
// start what the settings of the repository say: to reach the server or to sign in there, or as the
// server itself.
bool may_fetch(const std::optional<GitDirectories>& git, const GitOptions& options) {
  if (options.runs == ItsPrograms::all) return options.may_fetch;
  if (!options.may_fetch || !git) return false;
  if (settings_say(git->own, {"sshcommand", "gitproxy", "askpass", "[credential", "uploadpack",
                              "[protocol", "customtransfer", "transferagent"})) {
    return false;
  }
  return options.runs == ItsPrograms::none ? settings_say(git->own, {"promisor", "partialclone"})
                                           : !settings_say(git->own, {"[filter", "[lfs \"ext"});
}

// Somebody's git may be a script around one that needs more than a cage has.
bool works_in_cage(const Command& git) {
  static const bool works = [&] {
    Command look = git;
    look.arguments = {"--version"};
    look.cage = std::make_shared<const Cage>(std::vector<std::filesystem::path>(), false);
    const bool has_worked =
        run(std::move(look), {.time = std::chrono::minutes(1)}).status.success();
    if (!has_worked) log_warning("git", "It runs without a cage");
    return has_worked;
  }();
  return works;
}

bool is_option(const std::string& argument) {
  return argument.starts_with('-') || argument.find('=') != argument.npos;
}

// Git itself, and whatever a repository gets to run by it, can't do harm elsewhere. Nothing where
// that can't be.
std::shared_ptr<const Cage> cage_around(const Command& command, const std::filesystem::path& place,
                                        const std::optional<GitDirectories>& git,
                                        const std::vector<std::string>& arguments,
                                        const GitOptions& options, bool fetches) {
  constexpr std::string_view kNamed = "--git-dir=";
  if (options.runs == ItsPrograms::all || !Cage::has_room_to_work()) return nullptr;
  std::vector<std::filesystem::path> changing = options.changing;
  if (!place.empty()) changing.push_back(place);
  for (const std::string& it : arguments) {
    if (!is_option(it)) break;
    if (it.starts_with(kNamed)) changing.push_back(place / it.substr(kNamed.size()));
  }
  if (!options.objects.empty()) changing.emplace_back(options.objects);
  if (!options.index_file.empty()) {
    changing.push_back(std::filesystem::path(options.index_file).parent_path());
  }
  if (git && !is_foreign(*git)) {
    changing.insert(changing.end(), {git->top, git->own, git->shared});
    std::error_code error;
    const auto has = [&](const std::filesystem::path& place, const char* name) {
      return std::filesystem::exists(place / name, error);
    };
    // They may lie on another disk, but not in another repository. That one can be shared by links
    // where its settings hold alone.
    const auto objects = std::filesystem::canonical(git->shared / "objects", error);
    if (has(objects, "pack") && !has(objects.parent_path(), "HEAD")) changing.push_back(objects);
    const auto other = std::filesystem::canonical(git->shared / "config", error).parent_path();
    if (has(other, "HEAD") && !has(git->own, "config.worktree") && !settings_say(git->own, {})) {
      changing.push_back(other);
    }
  }
  try {
    if (works_in_cage(command)) return std::make_shared<const Cage>(changing, fetches);
  } catch (const std::system_error&) {
    // There is no git, or the disk is full.
  }
  return nullptr;
}

// The index has the mode of each file. In a large one the same bytes stand for sizes and the like
// as well, but elsewhere: what it has of a file begins at a multiple of 8 behind its first 12
// bytes, unless its version is 4.
bool may_list_submodules(std::string_view index) {
  constexpr std::string_view kMode("\0\0\xE0\0", 4), kPacked("DIRC\0\0\0\4", 8);
  constexpr std::size_t kPlace = (12 + 24) % 8;
  // A split one says by "link", and a size behind it, that most of it lies in another file.
  if (::memmem(index.data(), index.size(), "link", 5)) return true;
  const bool is_packed = index.starts_with(kPacked);
  std::size_t at = index.find(kMode);
  while (at != index.npos && !is_packed && at % 8 != kPlace) at = index.find(kMode, at + 1);
  return at != index.npos;
}

// What Git LFS sets up for itself.
constexpr std::string_view kOfLfs[] = {"git-lfs clean -- %f", "git-lfs smudge -- %f",
                                       "git-lfs smudge --skip -- %f", "git-lfs filter-process",
                                       "git-lfs filter-process --skip"};

// Adds settings that take from a repository and its submodules the filters that their own settings
// name, but for those of Git LFS. `seen` are the working trees where it has been, without links.
void take_filters(const std::filesystem::path& directory, GitSettings& settings,
                  std::set<std::filesystem::path>& seen) {
  constexpr std::size_t kLargestIndex = 256 << 20;
  const auto git = git_directories(directory);
  std::error_code error;
  if (!git || !seen.insert(std::filesystem::canonical(git->top, error)).second) return;
  const auto ask = [&](std::vector<std::string> arguments) {
    return run(git_command(git->top, std::move(arguments), {.shell_path = false})).text;
  };
  // To find renamed files git looks into old ones, which it may lack.
  if (seen.size() == 1 && settings_say(git->own, {"promisor", "partialclone"})) {
    settings.emplace_back("status.renames", "false");
  }
  if (settings_say(git->own, {"[filter", "[lfs"})) {
    const std::string named =
        ask({"config", "-z", "--show-scope", "--get-regexp",
             R"(^(filter\..*\.(clean|smudge|process)|lfs\..*\.(clean|smudge))$)"});
    const auto records = split_records(named);
    const auto is_own = [&](std::size_t i) {
      return records[i] == "local" || records[i] == "worktree";
    };
    // Git LFS runs the programs that a repository names as extensions, whoever has set it up.
    bool is_extended = false;
    for (std::size_t i = 0; i + 1 < records.size(); i += 2) {
      is_extended |= is_own(i) && records[i + 1].starts_with("lfs.");
    }
    for (std::size_t i = 0; i + 1 < records.size(); i += 2) {
      const std::string_view value = records[i + 1];
      const std::string name(value.substr(0, value.find('\n')));
      const bool is_lfs =
          std::ranges::find(kOfLfs, value.substr(std::min(name.size() + 1, value.size()))) !=
          std::end(kOfLfs);
      if (!name.starts_with("filter.") || !(is_lfs ? is_extended : is_own(i))) continue;
      settings.emplace_back(name, "");
      settings.emplace_back(name.substr(0, name.rfind('.')) + ".required", "false");
    }
  }
  constexpr std::string_view kListed = "160000 ";
  if (!may_say(git->own / "index", kLargestIndex, may_list_submodules)) return;
  // The working tree needn't be beside ".git".
  const std::string files = ask({"ls-files", "--stage", "--full-name", "-z", ":/"});
  const std::string top = ask({"rev-parse", "--show-toplevel"});
  for (const std::string_view file : split_records(files)) {
    if (!file.starts_with(kListed)) continue;
    const auto submodule =
        std::filesystem::path(top.substr(0, top.rfind('\n'))) / file.substr(file.find('\t') + 1);
    if (std::filesystem::exists(submodule / ".git", error)) take_filters(submodule, settings, seen);
  }
}

// Whether git looks at no file of a working tree. Most questions are of that kind, and get their
// answers sooner.
bool passes_over_files(const std::vector<std::string>& arguments) {
  constexpr std::array kKnown = {"branch",      "cat-file",     "config",     "diff-tree",
                                 "fast-import", "for-each-ref", "log",        "ls-tree",
                                 "merge-base",  "remote",       "rev-list",   "rev-parse",
                                 "show-ref",    "symbolic-ref", "update-ref", "var"};
  const auto command = std::ranges::find_if_not(arguments, is_option);
  return arguments == kListWorktrees ||
         (command != arguments.end() && std::ranges::find(kKnown, *command) != kKnown.end() &&
          std::ranges::find(arguments, "--filters") == arguments.end());
}

// The same settings for every place that git may take for the repository around a directory.
GitSettings without_filters(const std::filesystem::path& directory) {
  GitSettings settings;
  for (std::filesystem::path at = directory;; at = at.parent_path()) {
    // Any directory can look like a repository itself, with settings of its own.
    if (settings_say(at, {"[filter", "[lfs"})) {
      settings.emplace_back("safe.bareRepository", "explicit");
    }
    std::error_code error;
    if (std::filesystem::exists(at / ".git", error)) {
      std::set<std::filesystem::path> seen;
      take_filters(at, settings, seen);
      // Git passes over a directory of that name that is no repository.
      if (!std::filesystem::is_directory(at / ".git", error)) return settings;
    }
    if (!at.has_relative_path()) return settings;
  }
}

Output run_or_fail(const std::string& directory, std::vector<std::string> arguments,
                   const GitOptions& options) {
  try {
    return run_git(directory, std::move(arguments), options);
  } catch (const std::exception& error) {
    throw GitError(GitError::command_failed,
                   std::string("Failed to execute git command: ") + error.what());
  }
}

}  // namespace

Command git_command(std::string directory, std::vector<std::string> arguments,
                    const GitOptions& options) {
  std::vector<std::string> all;
  for (const char* setting : kPlainAnswers) all.insert(all.end(), {"-c", setting});
  if (options.runs != ItsPrograms::all) {
    for (const auto& [name, value] : kOnlyLooking) {
      all.insert(all.end(), {"-c", name + "=" + value});
    }
  }
  if (options.lasts) all.insert(all.end(), {"-c", "core.fsync=all"});
  if (!may_be_bare(directory)) all.insert(all.end(), {"-c", "safe.bareRepository=explicit"});
  all.insert(all.end(), std::move_iterator(arguments.begin()), std::move_iterator(arguments.end()));
  if (!options.paths.empty()) all.push_back("--");
  for (const auto& path : options.paths) {
    // Git refuses an empty path; a literal one would be the whole tree.
    all.push_back(path.empty() ? "" : kLiteral + path);
  }

  std::error_code error;
  const auto place = std::filesystem::canonical(directory, error);
  const auto git = place.empty() ? std::nullopt : git_directories(place);
  Environment environment = environment_of(options);
  const bool fetches = may_fetch(git, options);
  if (!fetches) environment["GIT_NO_LAZY_FETCH"] = "1";
  Command command = options.shell_path ? tool("git") : Command{.program = "git"};
  command.environment.merge(environment);
  command.inherit_environment = false;
  command.cage = cage_around(command, place, git, all, options, fetches);
  if (command.cage) {
    command.environment["TMPDIR"] = command.cage->scratch();
    // Who only looks needs no other place for what Git LFS notes meanwhile.
    if (options.runs == ItsPrograms::none && !options.changes) {
      add_settings(command.environment, {{"lfs.storage", command.cage->scratch() / "lfs"}});
    }
    // In there nobody changes the rights of a file, so those for others have to be there at once.
    if (git && git_setting(git->shared / "config", "core", "sharedrepository")) {
      all.insert(all.begin(), {"-c", R"(umask g=u && exec "$0" "$@")", command.program});
      command.program = "sh";
    }
  }
  command.arguments = std::move(all);
  command.directory = std::move(directory);
  command.input = options.input;
  return command;
}

Output run_git(std::string directory, std::vector<std::string> arguments,
               const GitOptions& options) {
  const RunLimits limits{
      .time = options.time,
      .output = options.output,
      // What hooks leave running, or a shared connection, may hold our pipes open.
      .leave_rest_after = std::chrono::seconds(1),
      .grace = std::chrono::seconds(5),
  };
  GitSettings settings;
  std::error_code error;
  // Git looks around where it really is, by whatever links somebody has come.
  const auto place = std::filesystem::canonical(directory, error);
  if (!error) {
    refuse_pipes(place);
    if (options.runs == ItsPrograms::none && !passes_over_files(arguments)) {
      settings = without_filters(place);
    }
  }
  Command command = git_command(std::move(directory), std::move(arguments), options);
  add_settings(command.environment, settings);
  Output output = options.to_its_end ? run_to_its_end(std::move(command), limits, options.locked)
                                     : run(std::move(command), limits);
  // Who reads git's complaints doesn't know how we name files to it.
  if (!options.paths.empty()) {
    for (std::size_t at; (at = output.errors.find(kLiteral)) != std::string::npos;) {
      output.errors.erase(at, kLiteral.size());
    }
  }
  if (output.text_cut) {
    throw Failure("git wrote more than " + std::to_string(options.output) + " bytes");
  }
  return output;
}

void add_settings(Environment& environment, const GitSettings& settings) {
  if (settings.empty()) return;
  std::size_t count = 0;
  if (const auto before = environment.find("GIT_CONFIG_COUNT"); before != environment.end()) {
    count = static_cast<std::size_t>(std::strtoul(before->second.c_str(), nullptr, 10));
  }
  for (const auto& [name, value] : settings) {
    const std::string number = std::to_string(count++);
    environment["GIT_CONFIG_KEY_" + number] = name;
    environment["GIT_CONFIG_VALUE_" + number] = value;
  }
  environment["GIT_CONFIG_COUNT"] = std::to_string(count);
}

std::string git_complaint(const Output& output) {
  const std::string errors = to_utf8(output.errors), text = to_utf8(output.text);
  if (is_blank(errors)) return std::string(trim(text));
  // Before a push only a hook of the user's says anything there, such as why it refuses.
  if (errors.find("failed to push some refs") != errors.npos) {
    return std::string(trim(text + "\n" + errors));
  }
  // Git tells of conflicts where it tells of success.
  std::string complaint;
  for (const std::string_view line : split_lines(text)) {
    if (line.starts_with("CONFLICT (") || line.starts_with("Automatic merge failed")) {
      complaint.append(line) += '\n';
    }
  }
  return complaint.append(trim(errors));
}

std::string git_text(const std::string& directory, std::vector<std::string> arguments,
                     const GitOptions& options) {
  const Output output = run_or_fail(directory, std::move(arguments), options);
  if (output.status.success()) return to_utf8(output.text);
  throw classify_command_failure(directory,
                                 to_utf8(output.errors.empty() ? output.text : output.errors));
}

std::string git_bytes(const std::string& directory, std::vector<std::string> arguments,
                      const GitOptions& options) {
  Output output = run_or_fail(directory, std::move(arguments), options);
  if (output.status.success()) return std::move(output.text);
  throw GitError(GitError::command_failed, git_complaint(output));
}

std::vector<std::string_view> split_records(std::string_view output) {
  std::vector<std::string_view> records;
  while (!output.empty()) records.push_back(take_until('\0', output));
  return records;
}

std::vector<std::string_view> split_changed(std::string_view output) {
  auto records = split_records(output);  // "{lines added}\t{lines removed}\t{path}"
  for (std::string_view& it : records) {
    take_until('\t', it);
    take_until('\t', it);
  }
  return records;
}

}  // namespace brask
