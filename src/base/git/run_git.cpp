#include "base/git/run_git.h"

#include <algorithm>
#include <array>
#include <filesystem>
#include <set>
#include <span>
#include <string>
#include <system_error>

#include "base/files/is_within.h"
#include "base/files/read_file.h"
#include "base/files/wait_for_disks.h"
#include "base/git/brought_programs.h"
#include "base/git/git_error.h"
#include "base/git/linked_tree.h"
#include "base/git/trusted.h"
#include "base/process/cage.h"
#include "base/process/tools.h"
#include "base/text/lines.h"
#include "base/text/numbers.h"
#include "base/text/shell_quote.h"
#include "base/text/trim.h"
#include "base/text/utf8.h"

namespace brask {

namespace fs = std::filesystem;

namespace {

// What people set for their own eyes would change what we read, or hide files from us.
constexpr std::array kPlainAnswers = {"core.quotepath=false", "color.ui=false", "color.diff=false",
                                      "color.status=false", "color.branch=false",
                                      "status.showUntrackedFiles=normal", "diff.noprefix=false",
                                      "diff.mnemonicPrefix=false", "diff.relative=false",
                                      // Else it has programs show what can't be committed.
                                      "commit.verbose=false"};

// Whether the user asks for it himself.
bool is_his(const GitOptions& options) {
  return options.changes &&
         (options.runs == ItsPrograms::all || options.runs == ItsPrograms::all_but_hooks);
}

bool brings_files(const GitOptions& options) {
  return is_his(options) || (options.changes && options.fills_tree);
}

// Its place, for which the shell is asked only where we don't find it ourselves.
std::string users_git() { return find_tool("git").value_or("git"); }

Environment environment_of(const GitOptions& options) {
  Environment environment = own_environment();
  for (const char* name : {"GIT_DIR", "GIT_WORK_TREE", "GIT_COMMON_DIR", "GIT_INDEX_FILE",
                           "GIT_PREFIX", "GIT_NAMESPACE", "GIT_OBJECT_DIRECTORY",
                           "GIT_ALTERNATE_OBJECT_DIRECTORIES", "GIT_EDITOR", "GIT_CONFIG"}) {
    environment.erase(name);
  }
  environment["GIT_TERMINAL_PROMPT"] = "0";
  environment["GCM_INTERACTIVE"] = "never";
  if (!options.changes) environment["GIT_OPTIONAL_LOCKS"] = "0";
  if (!options.index_file.empty()) environment["GIT_INDEX_FILE"] = options.index_file;
  if (!options.objects.empty()) environment["GIT_OBJECT_DIRECTORY"] = options.objects;
  if (!options.paths.empty()) environment["GIT_LITERAL_PATHSPECS"] = "1";
  // We read git's messages. Hooks and filters still have to know how text is encoded.
  if (const auto all = environment.extract("LC_ALL"); all && !all.mapped().empty()) {
    environment["LC_CTYPE"] = all.mapped();
  }
  environment["LC_MESSAGES"] = "C";
  return environment;
}

// Whether it may lack files that git fetches when somebody needs them.
bool is_partial(const GitDirectories& git) {
  return readable_file(git.shared / "config", 1 << 20).value_or("").find("promisor") !=
         std::string::npos;
}

// Where git works, without links, and the repository that it finds or is told there.
struct Place {
  fs::path directory;
  std::optional<GitDirectories> repository;
  bool is_named = false;  // whoever does that has judged it

  Place(const std::string& named, const std::vector<std::string>& arguments) {
    constexpr std::string_view kNamed = "--git-dir=";
    if (named.empty()) return;
    std::error_code error;
    directory = fs::canonical(named, error);
    if (error) throw std::system_error(error, named);
    std::span<const std::string> rest = arguments;
    while (rest.size() > 2 && rest[0] == "-c") rest = rest.subspan(2);
    is_named = !rest.empty() && rest[0].starts_with(kNamed);
    const bool needs_none =
        !rest.empty() &&
        (rest[0] == "init" || (rest[0] == "config" && rest.size() > 1 && rest[1] == "--global"));
    if (needs_none) return;
    repository =
        nearest_repository(is_named ? directory / rest[0].substr(kNamed.size()) : directory);
    if (!is_named || !repository) return;
    // It is judged as from its working tree.
    const auto tree =
        repository->is_first() ? first_tree(repository->own) : linked_top(repository->own);
    repository->top = tree.value_or(repository->top);
  }

  fs::path shared() const { return repository ? repository->shared : ""; }
  bool has_cage() const {
    const auto is_hidden = [](const fs::path& it) { return is_within(it, "/dev"); };  // in a cage
    return Cage::exists() && !is_hidden(directory) && !is_hidden(shared());
  }
};

// Whatever the settings of a repository have git start, it changes nothing but what the command is
// to write, and reaches nobody.
void keep_in_cage(Command& command, const GitOptions& options, const Place& place) {
  std::vector<fs::path> written = options.writes;
  if (options.changes) {
    for (const fs::path& it : {place.repository->own, place.repository->shared}) {
      written.push_back(fs::canonical(it));
    }
    if (options.fills_tree) written.push_back(place.repository->top);
    if (place.is_named) written.push_back(place.directory);
  }
  // What a stranger's program reads may stand in what git answers.
  const bool is_strangers = place.repository && is_strange(*place.repository, ItsPrograms::filters);
  written.insert(written.end(), {fs::path(options.index_file).parent_path(), options.objects});
  // Asked of all that lies beside a key, before each git: to compare every path with every key
  // would take as long as git does.
  std::set<std::string> keys, above;
  for (fs::path it : is_strangers ? keys_of_user().places() : std::vector<fs::path>()) {
    keys.insert(it.native());
    while (it.has_relative_path()) {
      it = it.parent_path();
      above.insert(it.native());
    }
  }
  const auto shows = [&](const fs::path& it) {
    return keys.contains(it.native())    ? Cage::Shown::none
           : above.contains(it.native()) ? Cage::Shown::some
                                         : Cage::Shown::all;
  };
  if (is_strangers) command.environment = keys_of_user().without(std::move(command.environment));
  const auto cage = std::make_shared<Cage>(shows, false, written);
  if (!options.changes) return run_in(cage, command);
  command.environment["TMPDIR"] = command.environment["XDG_CACHE_HOME"] = cage->scratch();
  command.cage = cage;
}

// With these git starts none of the programs that it would hand files to, in the repository or one
// of its submodules.
GitSettings without_programs(const fs::path& top) {
  GitSettings settings;
  for (const GitDirectories& git : parts_of(top)) {
    const Output named = run_git(git.own, {"--git-dir=" + git.own.native(), "config", "--name-only",
                                           "-z", "--get-regexp", R"(^(filter|diff|merge)\..*\.)"});
    for (const std::string_view it : split_records(named.text)) {
      const std::string name(it), driver(it.substr(0, it.rfind('.')));
      if (it.starts_with("filter.")) {
        settings.insert(settings.end(),
                        {{driver + ".process", ""}, {driver + ".required", "false"}});
      } else {
        settings.emplace_back(name, it.ends_with(".textconv") ? "cat" : "true");
      }
      if (it.find('=') != it.npos) throw Failure("Git can't be kept from running " + name);
    }
  }
  return settings;
}

// Says it in the words that git has for repositories of other users.
Command refusal_of(const fs::path& repository) {
  constexpr const char* kSay = R"sh(
printf "fatal: detected dubious ownership in repository at '%s'\nTrust it in the Git panel\n" "$0" >&2
exit 128)sh";
  return {.program = "sh", .arguments = {"-c", kSay, repository}};
}

Command command_at(const Place& place, std::vector<std::string> arguments,
                   const GitOptions& options) {
  const auto& git = place.repository;
  const bool may_lack_files = git && is_partial(*git);
  std::optional<fs::path> strange;
  if (git && !place.is_named) {
    if (is_of_another_tree(*git)) return refusal_of(git->top);
    if (is_his(options) || !place.has_cage()) {
      const ItsPrograms runs = is_his(options)   ? options.runs
                               : options.changes ? ItsPrograms::all_but_hooks
                                                 : ItsPrograms::filters;
      strange = strange_part(git->top, runs);
    }
    if (strange && options.changes) return refusal_of(*strange);
  }
  // Since the yes somebody may have unpacked other settings there.
  const bool may_fetch = options.fetches && may_lack_files && has_yes(*git) &&
                         std::ranges::none_of(parts_of(git->top), [](const GitDirectories& it) {
                           return brings_programs(it, ItsPrograms::filters);
                         });
  const bool is_free = is_his(options) || may_fetch || (options.changes && !git);
  const bool is_caged = !is_free && place.has_cage();
  std::vector<std::string> all;
  for (const char* setting : kPlainAnswers) all.insert(all.end(), {"-c", setting});
  // A "diff" that may refresh the index compares all lines only where a file has really changed. It
  // would write the user's index, but for one that can't.
  const bool may_refresh = is_caged && !options.changes;
  all.insert(all.end(), {"-c", std::string("diff.autoRefreshIndex=") + (may_refresh ? "1" : "0")});
  for (const auto& [name, value] : kOnlyLooking) {
    const bool is_hooks = name == "core.hooksPath";  // all other programs are the user's own there
    if (options.runs == ItsPrograms::all) break;
    if (options.runs == ItsPrograms::all_but_hooks && !is_hooks) continue;
    all.insert(all.end(), {"-c", name + "=" + value});
  }
  if (options.changes) {
    // What refers to an object never gets to the disk before that does: git takes an empty one for
    // whole ever after. To write in order is enough where run_git() waits for the disk.
    const std::string method = brings_files(options) ? "writeout-only" : "fsync";
    all.insert(all.end(), {"-c", "core.fsync=all", "-c", "core.fsyncMethod=" + method});
  }
  all.insert(all.end(), std::move_iterator(arguments.begin()), std::move_iterator(arguments.end()));
  if (!options.paths.empty()) all.push_back("--");
  all.insert(all.end(), options.paths.begin(), options.paths.end());

  Environment environment = environment_of(options);
  const fs::path top = git && !place.is_named ? git->top : place.directory;
  // In a cage even a stranger's server only reads.
  if (!is_free) environment["GIT_ALLOW_PROTOCOL"] = options.changes ? "file" : "none";
  // The address of a server may be a command, where the user has allowed that for his own.
  if (is_his(options) && git && !has_yes(*git)) {
    add_settings(environment, {{"protocol.ext.allow", "never"}});
  }
  // To find renamed files git looks into old ones, which it may lack.
  if (!is_free && may_lack_files) add_settings(environment, {{"status.renames", "false"}});
  // Where no cage holds them, a stranger's programs don't run.
  if (git && (options.runs == ItsPrograms::none || (strange && !place.has_cage()))) {
    add_settings(environment, without_programs(git->top));
  }
  // Git LFS would take the one that the repository names.
  if (options.runs != ItsPrograms::all && git && !has_yes(*git)) {
    environment.try_emplace("GIT_SSH_COMMAND", "ssh");
  }
  Command command = options.shell_path ? tool("git") : Command{.program = users_git()};
  command.environment.merge(environment);
  command.inherit_environment = false;
  command.arguments = std::move(all);
  command.directory = options.runs == ItsPrograms::all || is_his(options) ? top : place.directory;
  command.environment["GIT_CEILING_DIRECTORIES"] = top.parent_path();
  if (is_caged) keep_in_cage(command, options, place);
  command.input = options.input;
  return command;
}

// Many commands look at all working trees first, and end where another git is just making one, or
// removing it.
bool has_met_half_a_tree(const Output& output) {
  const auto says = [&](const char* text) { return output.errors.find(text) != std::string::npos; };
  constexpr int kDied = 128;  // a hook's failure has another code
  return output.status.code == kDied && (says("/commondir: ") || says("fatal: Invalid path '"));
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
  const Place place(directory, arguments);
  return command_at(place, std::move(arguments), options);
}

Output run_git(std::string directory, std::vector<std::string> arguments,
               const GitOptions& options) {
  const RunLimits limits{
      .time = options.time,
      .output = options.output,
      // What hooks leave running, or a shared connection, may hold our pipes open.
      .leave_rest_after = std::chrono::milliseconds(100),
      .kill_rest = !is_his(options),
      .grace = std::chrono::seconds(5),
  };
  const Place place(directory, arguments);
  Command command = command_at(place, arguments, options);
  // In a cage nobody sets rights, and git writes the settings anew.
  const fs::path settings = command.cage ? place.shared() / "config" : "";
  std::error_code is_missing;
  const fs::perms rights = fs::status(settings, is_missing).permissions();
  Output output;
  for (int tries = 5; tries > 0; --tries) {
    output =
        options.to_its_end ? run_to_its_end(command, limits, options.locked) : run(command, limits);
    if (!has_met_half_a_tree(output)) break;
  }
  // Some filters write down what they do, and a cage has no place for that. Whoever only looks
  // takes their files for changed.
  if (!output.status.success() && !options.changes && options.runs == ItsPrograms::filters &&
      output.errors.find(": clean filter '") != std::string::npos) {
    GitOptions without = options;
    without.runs = ItsPrograms::none;
    return run_git(std::move(directory), std::move(arguments), without);
  }
  if (!is_missing && fs::status(settings, is_missing).permissions() != rights) {
    fs::permissions(settings, rights, is_missing);
  }
  if (brings_files(options)) {
    // Git itself waits for no file of a working tree, and for no name that it gives.
    wait_for_disks({place.directory, place.shared()});
  }
  if (output.text_cut) {
    throw Failure("git wrote more than " + std::to_string(options.output) + " bytes");
  }
  return output;
}

Output ask_for_settings(std::vector<std::string> arguments) {
  return run({.program = users_git(),
              .arguments = std::move(arguments),
              .directory = "/",
              .environment = environment_of({}),
              .inherit_environment = false},
             {.time = std::chrono::seconds(10)});
}

void add_settings(Environment& environment, const GitSettings& settings) {
  std::string& all = environment["GIT_CONFIG_PARAMETERS"];
  for (const auto& [name, value] : settings) {
    if (!all.empty()) all += ' ';
    all += shell_quote(name + "=" + value);
  }
}

void run_in(const std::shared_ptr<const Cage>& cage, Command& command) {
  command.environment["TMPDIR"] = cage->scratch();
  // Git LFS writes down what it compares.
  add_settings(command.environment, {{"lfs.storage", cage->scratch() / "lfs"}});
  command.cage = cage;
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

std::vector<std::optional<std::string_view>> split_objects(std::string_view output) {
  std::vector<std::optional<std::string_view>> texts;
  while (!output.empty()) {
    // "{id} blob {size}", the bytes and a line feed; or "{id} missing".
    const std::string_view head = take_until('\n', output);
    const auto size = parse_number<std::size_t>(head.substr(head.rfind(' ') + 1));
    const bool is_whole = size && *size < output.size();
    texts.push_back(is_whole ? std::optional(output.substr(0, *size)) : std::nullopt);
    if (size) output.remove_prefix(is_whole ? *size + 1 : output.size());
  }
  return texts;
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
