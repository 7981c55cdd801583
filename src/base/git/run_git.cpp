#include "base/git/run_git.h"

#include <sys/stat.h>

#include <algorithm>
#include <array>
#include <cstdlib>
#include <filesystem>
#include <system_error>

#include "base/files/entries_in.h"
#include "base/files/is_within.h"
#include "base/files/read_file.h"
#include "base/files/wait_for_disks.h"
#include "base/git/foreign_repository.h"
#include "base/git/git_error.h"
#include "base/git/git_setting.h"
#include "base/git/index_names.h"
#include "base/git/linked_tree.h"
#include "base/git/own_trees.h"
#include "base/log/log.h"
#include "base/process/cage.h"
#include "base/process/run_until_exit.h"
#include "base/process/tools.h"
#include "base/text/ascii.h"
#include "base/text/lines.h"
#include "base/text/trim.h"
#include "base/text/utf8.h"

namespace brask {

namespace fs = std::filesystem;

namespace {

// What people set for their own eyes would change what we read, or hide files from us.
constexpr std::array kPlainAnswers = {"core.quotepath=false", "color.ui=false",
                                      "color.diff=false",     "color.status=false",
                                      "color.branch=false",   "status.showUntrackedFiles=normal",
                                      "diff.noprefix=false",  "diff.mnemonicPrefix=false",
                                      "diff.relative=false",  "diff.autoRefreshIndex=false"};

bool brings_files(const GitOptions& options) {
  return options.changes && (options.fills_tree || options.runs == ItsPrograms::all);
}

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

void refuse_pipe(const fs::path& file, bool follows_links) {
  struct stat status;
  const int found = follows_links ? ::stat(file.c_str(), &status) : ::lstat(file.c_str(), &status);
  if (found != 0 || !S_ISFIFO(status.st_mode)) return;
  throw Failure(file.string() + " is a named pipe, and git would wait for it");
}

// An unpacked archive may have an index that leads elsewhere, and pipes: git opens these whatever
// it is asked, and waits until somebody writes into one.
void refuse_traps(const fs::path& directory) {
  for (fs::path at = directory;; at = at.parent_path()) {
    // Git doesn't follow a link to such a file.
    for (const char* name : {".gitignore", ".gitattributes"}) refuse_pipe(at / name, false);
    refuse_pipe(at / ".git", true);
    std::error_code error;
    if (fs::exists(at / ".git", error)) {
      const auto git = git_directories(at);
      if (!git) return;
      if (is_foreign(*git)) {
        throw Failure(at.string() + " is no working tree of the repository that it names");
      }
      const fs::path settings = settings_directory(git->own);
      for (const fs::path& place : {git->own, git->shared, settings}) {
        for (const char* name : {"HEAD", "config", "config.worktree", "index", "packed-refs",
                                 "commondir", "info/exclude", "info/attributes"}) {
          refuse_pipe(place / name, true);
        }
      }
      if (names_in_index(git->own / "index", settings / "config").lead_out) {
        throw Failure("The index of " + at.string() +
                      " names files elsewhere, so git isn't safe there");
      }
      return;
    }
    if (!at.has_relative_path()) return;
  }
}

// What the settings of a repository say, and those that a working tree has for itself in its `own`
// directory. Nothing where that can't be told.
std::optional<std::string> settings_of(const fs::path& own) {
  constexpr std::size_t kLargest = 1 << 20;
  std::error_code error;
  const auto shared = readable_file(settings_directory(own) / "config", kLargest);
  const auto more = readable_file(own / "config.worktree", kLargest);
  const bool is_all = shared && (more || !fs::exists(own / "config.worktree", error));
  return is_all ? std::optional(to_lower(*shared + "\n" + more.value_or(""))) : std::nullopt;
}

// Whether git starts only the user's own programs there: the settings have nothing but what is
// known to do no harm, and no submodule has others.
bool is_plain(const std::optional<std::string>& settings) {
  constexpr std::string_view kHarmless =
      " access active auto autocrlf bare compression default description email eol excludesfile "
      "fetch ff filemode fsmonitor gh-resolved github-pr-owner-number gpgsign hookspath ignorecase "
      "locksverify logallrefupdates merge name objectformat packrefs partialclone "
      "partialclonefilter preciousobjects precomposeunicode projectname promisor prune rebase "
      "remote repositoryformatversion review safecrlf sharedrepository signingkey sparsecheckout "
      "sparsecheckoutcone symlinks tagopt untrackedcache vscode-merge-base worktreeconfig ";
  if (!settings) return false;
  for (std::string_view rest = *settings; !rest.empty();) {
    std::string_view value = take_until('\n', rest);
    const bool is_set = value.find('=') != value.npos;
    const std::string name = " " + std::string(trim(take_until('=', value))) + " ";
    value = trim(value);
    // Git that runs as a server in another directory obeys the settings there.
    const bool is_far =
        name == " url " &&
        (value.starts_with("https://") || value.starts_with("ssh://") || value.starts_with("git@"));
    if (is_set && !is_far && kHarmless.find(name) == value.npos) return false;
  }
  return true;
}

// Somebody's git may be a script around one that needs more than a cage has.
bool works_in_cage(Command git) {
  static const bool works = [&] {
    git.arguments = {"--version"};
    git.cage = std::make_shared<const Cage>(Cage::Places());
    const bool has_worked = run(std::move(git), {.time = std::chrono::minutes(1)}).status.success();
    if (!has_worked) log_warning("git", "It runs without a cage");
    return has_worked;
  }();
  return works;
}

GitFence given_fence = nullptr;

// What git works with, as far as it can be told from outside.
struct Repository {
  fs::path place;  // where git starts; all are without links
  std::optional<GitDirectories> around;
  fs::path own;  // has the settings
  std::optional<std::string> settings = {};
  bool is_plain = false;

  Repository(const std::string& directory, const std::vector<std::string>& arguments,
             const GitOptions& options) {
    constexpr std::string_view kNamed = "--git-dir=";
    std::error_code error;
    place = fs::canonical(directory, error);
    if (place.empty()) return;  // the arguments say where git works
    around = git_directories(place);
    // Inside of a repository any directory may be another one.
    own = around && !is_within(place, around->shared) ? around->own : place;
    for (const std::string& it : arguments) {
      if (!it.starts_with('-') && it.find('=') == it.npos) break;
      if (it.starts_with(kNamed)) own = place / it.substr(kNamed.size());
    }
    own = fs::weakly_canonical(own, error);
    settings = settings_of(own);
    const fs::path index =
        options.index_file.empty() ? own / "index" : fs::path(options.index_file);
    const bool is_there = fs::exists(fs::symlink_status(own / "HEAD"));
    // Where a name has a colon git looks for another repository further up.
    is_plain =
        place.native().find(':') == std::string::npos &&
        (!Cage::has_room_to_work() || are_settings_trusted(own)) &&
        (!is_there || (brask::is_plain(settings) &&
                       !names_in_index(index, settings_directory(own) / "config").has_submodules));
  }

  bool says(std::string_view word) const {
    return settings && settings->find(word) != settings->npos;
  }
  // Git looks no further than we have.
  fs::path top() const { return own == place || !around ? place : around->top; }
};

// Whether a folder has nothing but objects of git, and not whatever somebody has named as such.
bool is_store(const fs::path& place) {
  const auto all = entries_in(place);
  return !all.empty() && std::ranges::all_of(all, [](const fs::path& it) {
    const std::string name = it.filename();
    return name == "info" || name == "pack" || name.starts_with("tmp_") ||
           (name.size() == 2 && name.find_first_not_of("0123456789abcdef") == name.npos);
  });
}

// Adds where a store of objects is, and all those whose objects it borrows.
void add_objects(const fs::path& store, std::vector<fs::path>& places) {
  std::error_code error;
  const fs::path place = fs::canonical(store, error);
  if (error || !is_store(place) || std::ranges::count(places, place) > 0) return;
  places.push_back(place);
  const std::string others = readable_file(place / "info/alternates", 1 << 20).value_or("");
  for (std::string_view rest = others; !rest.empty();) {
    const std::string_view line = take_until('\n', rest);
    add_objects(place / (line.starts_with('"') ? without_git_quotes(line) : std::string(line)),
                places);
  }
}

// The directories in which git changes something, and those that it reads as well.
struct Places {
  std::vector<fs::path> changing, reading;

  Places(const Repository& it, const GitOptions& options) : changing(options.changing) {
    if (!options.objects.empty()) changing.emplace_back(options.objects);
    if (!options.index_file.empty()) {
      changing.push_back(fs::path(options.index_file).parent_path());
    }
    const bool changes =
        options.changes || (it.is_plain && options.may_fetch && it.says("promisor"));
    if (it.is_plain && !changes) return;  // its cage lets git read everything
    add_objects(options.objects, reading);
    std::vector<fs::path> all = {it.place};
    std::error_code error;
    const auto add_repository = [&](const fs::path& own, const fs::path& shared) {
      // Whatever a file names there, git works in no other folder.
      const bool is_one = fs::exists(own / "HEAD", error) &&
                          fs::exists(shared / "objects", error) &&
                          fs::exists(shared / "refs", error);
      if (is_one) all.insert(all.end(), {own, shared});
      return is_one;
    };
    add_repository(it.own, settings_directory(it.own));
    if (it.around && !is_foreign(*it.around) && add_repository(it.around->own, it.around->shared)) {
      const auto& [top, own, shared] = *it.around;
      all.push_back(top);
      // They may lie on another disk, but not in another repository. That one can be shared by
      // links where its settings hold alone.
      const fs::path objects = fs::canonical(shared / "objects", error);
      const fs::path other = fs::canonical(shared / "config", error).parent_path();
      if (!fs::exists(objects / "../HEAD", error) && is_store(objects)) {
        all.push_back(objects);
      }
      if (it.is_plain && fs::exists(other / "HEAD", error) &&
          !fs::exists(own / "config.worktree", error)) {
        all.push_back(other);
      }
      add_objects(objects, reading);
    }
    // While somebody only looks, a program of the repository's changes nothing there either.
    auto& places = changes ? changing : reading;
    places.insert(places.end(), all.begin(), all.end());
  }
};

// Has git, and whatever a repository gets to run by it, do no harm elsewhere.
void put_into_cage(Command& command, const Repository& it, const GitOptions& options) try {
  if (!Cage::has_room_to_work() || !works_in_cage(command)) return;
  const Places places(it, options);
  if (!it.is_plain && options.changes) {
    distrust_settings(it.top());
    distrust_settings(fs::canonical(it.around ? it.around->shared : it.own));
  }
  if (it.is_plain || !given_fence) {
    command.cage = std::make_shared<const Cage>(places.changing);
  } else {
    given_fence(command, places.reading, places.changing);
  }
  command.environment["TMPDIR"] = command.cage->scratch();
  // Git LFS writes down what it compares.
  if (!options.changes) {
    add_settings(command.environment, {{"lfs.storage", command.cage->scratch() / "lfs"}});
  }
} catch (const std::system_error&) {
  // There is no git, or the disk is full.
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
  if (options.changes) {
    // What refers to an object never gets to the disk before that does: git takes an empty one for
    // whole ever after. To write in order is enough where run_git() waits for the disk.
    const std::string method = brings_files(options) ? "writeout-only" : "fsync";
    all.insert(all.end(), {"-c", "core.fsync=all", "-c", "core.fsyncMethod=" + method});
  }
  const Repository repository(directory, arguments, options);
  // A working tree may have other repositories in it, with settings that name programs.
  if (repository.own != repository.place || directory.empty()) {
    all.insert(all.end(), {"-c", "safe.bareRepository=explicit"});
  }
  all.insert(all.end(), std::move_iterator(arguments.begin()), std::move_iterator(arguments.end()));
  if (!options.paths.empty()) all.push_back("--");
  for (const auto& path : options.paths) {
    // Git refuses an empty path; a literal one would be the whole tree.
    all.push_back(path.empty() ? "" : kLiteral + path);
  }

  Environment environment = environment_of(options);
  if (!options.may_fetch) environment["GIT_NO_LAZY_FETCH"] = "1";
  // To find renamed files git looks into old ones, which it may lack.
  if (!options.may_fetch && repository.says("promisor")) {
    add_settings(environment, {{"status.renames", "false"}});
  }
  Command command = options.shell_path ? tool("git") : Command{.program = "git"};
  command.environment.merge(environment);
  command.inherit_environment = false;
  command.arguments = std::move(all);
  command.directory = std::move(directory);
  if (options.runs != ItsPrograms::all) {
    fs::path top = repository.top();
    if (!top.empty()) command.environment["GIT_CEILING_DIRECTORIES"] = top.parent_path();
    put_into_cage(command, repository, options);
    const auto run_by = [&](const char* line) {
      if (repository.around) top = first_tree(repository.around->shared).value_or(top);
      command.arguments.insert(command.arguments.begin(), {"-c", line, top, command.program});
      command.program = "sh";
    };
    if (!repository.is_plain && !command.cage) {
      // The user is asked as for somebody else's repository.
      run_by(R"(git config --global --get-all safe.directory | grep -qxF "$0" && exec "$@"
                echo "fatal: detected dubious ownership in '$0', which may name programs" >&2
                exit 128)");
    } else if (!repository.is_plain && repository.says("sharedrepository")) {
      // In there nobody changes the rights of a file, so those for others have to be there at once.
      run_by(R"(umask g=u && exec "$@")");
    }
  }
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
  std::error_code error;
  // Git looks around where it really is, by whatever links somebody has come.
  const auto place = fs::canonical(directory, error);
  if (!error) refuse_traps(place);
  Command command = git_command(std::move(directory), std::move(arguments), options);
  Output output = options.to_its_end ? run_to_its_end(std::move(command), limits, options.locked)
                  : options.runs == ItsPrograms::all ? run(std::move(command), limits)
                                                     : run_until_exit(std::move(command), limits);
  if (brings_files(options)) {
    // Git itself waits for no file of a working tree, and for no name that it gives.
    std::vector<fs::path> places = options.changing;
    places.push_back(place);
    if (const auto git = git_directories(place)) places.push_back(git->shared);
    wait_for_disks(places);
  }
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

void fence_git(GitFence fence) { given_fence = fence; }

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
