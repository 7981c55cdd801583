/*
 * Runs one program for a Spark and gives back what it wrote. call_shell turns the parameters into
 * words, finds the program by the first word, settles the directory to start in, and passes the
 * other words on as arguments with no shell in between. These checks come before the start, and a
 * refusal is a Failure. The mark that call_shell puts into the environment is what end_shell_calls
 * looks for later.
 */
#include <algorithm>

#include "agent/workspace/shell.h"
#include "base/files/is_within.h"
#include "base/json/elements.h"
#include "base/process/find_program.h"
#include "base/process/process_group.h"
#include "base/process/run.h"
#include "base/text/fill_in.h"
#include "base/text/letters.h"
#include "base/text/os_error.h"
#include "base/text/trim.h"
#include "base/text/utf8.h"
#include "settings/secret_places.h"
#include "sparks/host_calls/host_call.h"
#include "sparks/host_calls/shell_words.h"

namespace brask {

namespace fs = std::filesystem;

namespace {

// In the environment of programs: the directory of their Spark.
constexpr const char* kMark = "BRASK_SPARK";
constexpr std::size_t kMostOutput = 4 * 1024 * 1024;
constexpr std::uint64_t kUsualTimeout = 30'000;  // milliseconds
// What a program leaves running, such as a player, may go on.
constexpr auto kLastWords = std::chrono::milliseconds(200);

// Where the system and its package managers put programs.
const Directories& program_directories() {
  static const Directories all = {"/usr/bin", "/bin", "/usr/local/bin", "/opt/homebrew/bin"};
  return all;
}

std::optional<fs::path> real_path(const fs::path& path) {
  std::error_code error;
  fs::path real = fs::canonical(path, error);
  return error ? std::nullopt : std::optional(std::move(real));
}

// The directories are resolved too, since path is expected to be a real one: where "/bin" is a
// link to "/usr/bin", comparing the names as written would miss. A directory that doesn't exist
// matches nothing.
bool is_within_one(const fs::path& path, const auto& directories) {
  return std::ranges::any_of(directories, [&](const fs::path& directory) {
    const auto real = real_path(directory);
    return real && is_within(path, *real);
  });
}

// "args" goes before "command", which is then not looked at. An element that isn't text enters as
// an empty word at first, but the check after the loop refuses the whole list.
std::vector<std::string> words_of(const Json& params) {
  std::vector<std::string> words;
  if (const Json* arguments = params.find("args")) {
    for (const Json& argument : elements(*arguments)) {
      words.emplace_back(argument.text().value_or(""));
    }
    const bool all_texts =
        arguments->array() && std::ranges::all_of(elements(*arguments), [](const Json& it) {
          return it.text().has_value();
        });
    if (!all_texts) throw Failure("expected string arguments");
  } else {
    auto split = split_shell_words(trim(params["command"].text().value_or("")));
    if (!split) throw Failure("invalid command quoting");
    words = *std::move(split);
  }
  if (words.empty()) throw Failure("empty command");
  return words;
}

// The allowlist is searched for the bare name, so "/usr/bin/git" is looked up as "git".
fs::path find_allowed(const std::vector<std::string>& allowed, const std::string& asked) {
  const std::string name = fs::path(asked).filename();
  if (name.empty() || name == "." || name == "..") throw Failure("Invalid program");
  if (!is_plain_word(name, "+-._") || std::ranges::find(allowed, name) == allowed.end()) {
    throw Failure("Command not in allowlist");
  }
  const auto found = find_program(name, program_directories());
  const auto program = found ? real_path(*found) : std::nullopt;
  if (!program) throw Failure("Allowlisted program not found in host installation");
  if (!is_within_one(*program, program_directories())) {
    throw Failure("Program resolved outside trusted host directories");
  }
  // A path is accepted only when it is absolute and leads to the same file that the search found;
  // "./git" is refused even where "git" is allowed.
  if (asked != name && (!asked.starts_with('/') || real_path(asked) != program)) {
    throw Failure("Program path does not match host installation");
  }
  // Many go by the name that starts them: "xzcat" is a link to "xz".
  return *found;
}

fs::path working_directory(const HostCaller& caller, const HostPolicy& policy, const Json& params) {
  const fs::path home = caller.workspace.value_or(caller.directory);
  // An absolute cwd replaces home here, as the / of std::filesystem does, and a missing one leaves
  // home itself.
  const fs::path asked = home / params["cwd"].text().value_or("");
  if (std::ranges::find(asked, "..") != asked.end()) {
    throw Failure("shell.exec cwd must not contain parent traversal");
  }
  // Links are resolved before the comparison below, so that a link is judged by where it leads and
  // not by where it lies.
  const auto directory = real_path(asked);
  if (!directory) throw Failure("shell.exec cwd does not exist");
  if (!fs::is_directory(*directory)) throw Failure("shell.exec cwd must be a directory");
  std::vector<std::string> permitted = {caller.directory};
  if (caller.workspace) permitted.push_back(*caller.workspace);
  permitted.insert(permitted.end(), policy.read.begin(), policy.read.end());
  permitted.insert(permitted.end(), policy.write.begin(), policy.write.end());
  if (!is_within_one(*directory, permitted)) {
    throw Failure("shell.exec cwd is outside permitted directories");
  }
  return *directory;
}

}  // namespace

void end_shell_calls(const fs::path& spark) {
  // is_within also takes in marks that name a directory below this one. A process whose session is
  // no longer alive is left alone.
  end_marked(kMark, [&](const MarkedProcess& it) {
    return is_within(it.value, spark) && is_alive(it.session);
  });
}

std::string program_text(const std::string& output, bool is_cut) {
  return to_utf8(output) + (is_cut ? "\n[output truncated]\n" : "");
}

Json call_shell(const HostCaller& caller, const HostPolicy& policy, std::string_view operation,
                const Json& params) {
  if (operation != "exec") throw Failure(fill_in("unknown shell method: {}", operation));
  const std::vector<std::string> words = words_of(params);
  // The entries set below replace those from our own environment. PATH names the same directories
  // that find_allowed searches, so programs that this one starts by name are looked for there too.
  // LC_ALL "C" keeps messages untranslated, and git fails instead of asking for a password at a
  // terminal.
  Environment environment = without_keys(own_environment());
  environment["PATH"] = join_search_path(program_directories());
  environment["GIT_TERMINAL_PROMPT"] = "0";
  environment["LC_ALL"] = "C";
  environment[kMark] = caller.directory;
  // The members are evaluated in this order, so a refused program is reported before a bad cwd.
  const Command command = {
      .program = find_allowed(policy.programs, words[0]),
      .arguments = {words.begin() + 1, words.end()},
      .directory = working_directory(caller, policy, params),
      .environment = std::move(environment),
      .inherit_environment = false,
      .never_outlives_us = true,
  };
  const std::uint64_t timeout = params["timeout"].natural().value_or(kUsualTimeout);
  // Longer than a month is as good as no limit, and fits into a Duration.
  const auto limit = std::chrono::milliseconds(std::min<std::uint64_t>(timeout, 1u << 31));
  Output output;
  try {
    output = run(command, {.time = limit, .output = kMostOutput, .leave_rest_after = kLastWords});
  } catch (const TimedOut&) {
    throw Failure(fill_in("shell.exec timed out after {}ms", timeout));
  } catch (const std::system_error& error) {
    throw Failure("shell.exec spawn failed: " + os_error(error.code()));
  }
  const std::string errors = program_text(output.errors, output.errors_cut);
  // Failure is told by exception, so an answer has exit_code 0 and stdout is not passed on here.
  // The message is what stderr holds or, when that is blank, the status, as in "shell.exec exit
  // 2".
  if (!output.status.success()) {
    const std::string_view reason = trim(errors);
    throw Failure(reason.empty() ? fill_in("shell.exec exit {}", output.status.code)
                                 : std::string(reason));
  }
  return {
      {"stdout", program_text(output.text, output.text_cut)}, {"stderr", errors}, {"exit_code", 0}};
}

}  // namespace brask
