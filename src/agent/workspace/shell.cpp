#include "agent/workspace/shell.h"

#include <re2/re2.h>
#include <sys/stat.h>

#include <algorithm>
#include <cstdint>
#include <system_error>
#include <utility>

#include "agent/workspace/running_commands.h"
#include "base/async/fair_mutex.h"
#include "base/containers/bounded_lru_map.h"
#include "base/crypto/random.h"
#include "base/files/change_time.h"
#include "base/log/log.h"
#include "base/process/find_program.h"
#include "base/process/run.h"
#include "base/text/ascii.h"
#include "base/text/lines.h"
#include "base/text/shell_quote.h"
#include "base/text/trim.h"
#include "base/text/wildcard.h"

namespace brask {

namespace {

constexpr std::string_view kCoreNames[] = {"HOME",
                                           "USERPROFILE",
                                           "LANG",
                                           "LC_ALL",
                                           "LC_CTYPE",
                                           "LOGNAME",
                                           "PATH",
                                           "PATHEXT",
                                           "SHELL",
                                           "SYSTEMROOT",
                                           "COMSPEC",
                                           "TERM",
                                           "TEMP",
                                           "TMP",
                                           "TMPDIR",
                                           "USER",
                                           "USERNAME",
                                           "TZ",
                                           "CORVALE_HOME",
                                           "CORVALE_SESSION",
                                           "BRASK_CORVALE_MCP_CONFIG"};

bool is_core(std::string_view name) {
  return std::ranges::any_of(kCoreNames,
                             [&](auto core) { return equal_ignoring_case(core, name); });
}

// Nothing when the profile doesn't come to its end.
std::optional<Environment> read_profile(const std::string& shell, const Environment& environment) {
  // The profile may print something itself, before and when the shell ends.
  const std::string mark = new_hex_id();
  const std::string print = "printf '%s\\0' " + mark;
  Output output;
  try {
    // What the profile leaves running, such as an agent for keys, may hold the output open.
    output = run({.program = shell,
                  .arguments = {"-lc", print + "; env -0 && " + print},
                  .environment = environment,
                  .inherit_environment = false,
                  .pipe_errors = true},
                 {.time = std::chrono::seconds(10),
                  .leave_rest_after = std::chrono::milliseconds(100),
                  .grace = std::chrono::seconds(5)});
  } catch (const TimedOut&) {
    log_warning("shell", "The login profile takes too long; commands run without it");
    return std::nullopt;
  } catch (const std::system_error&) {
    return std::nullopt;  // whoever runs the command learns that there is no such shell
  }
  const std::string end = mark + '\0';
  const std::size_t first = output.text.find(end), last = output.text.rfind(end);
  if (first == last) return std::nullopt;
  std::string_view rest(output.text);
  rest = rest.substr(first + end.size(), last - first - end.size());
  Environment found;
  while (!rest.empty()) {
    const std::string_view variable = take_until('\0', rest);
    const std::size_t equals = variable.find('=');
    if (equals != variable.npos) {
      found.emplace(variable.substr(0, equals), variable.substr(equals + 1));
    }
  }
  // These are about the shell that has read the profile.
  for (const char* name : {"PWD", "OLDPWD", "SHLVL", "_"}) found.erase(name);
  return found;
}

// The user's own shell has his profile, whichever runs the commands.
std::string reader_of_profile(const std::string& program, const Environment& environment) {
  constexpr std::string_view kReadTheSame[] = {"", "sh", "dash", "bash"};
  const auto name_of = [](const std::string& it) {
    return std::filesystem::path(it).filename().string();
  };
  const auto own = environment.find("SHELL");
  const bool is_other =
      own != environment.end() && name_of(program) == "bash" &&
      std::ranges::find(kReadTheSame, name_of(own->second)) == std::end(kReadTheSame);
  return is_other ? own->second : program;
}

// Many profiles, such as Debian's, begin PATH anew. That would leave out what a container was made
// with, and an environment that the user has activated.
void keep_places(const Environment& before, Environment& after) {
  const auto had = before.find("PATH");
  const auto has = after.find("PATH");
  if (had == before.end() || has == after.end()) return;
  Directories lost = split_search_path(had->second);
  const Directories kept = split_search_path(has->second);
  std::erase_if(lost, [&](const std::filesystem::path& place) {
    return std::ranges::find(kept, place) != kept.end();
  });
  if (!lost.empty()) has->second = join_search_path(lost) + ":" + has->second;
}

// Tell when the usual files of a profile have changed.
using ProfileStamps = std::vector<std::pair<std::uint64_t, off_t>>;

ProfileStamps stamps_of_profile(const Environment& environment) {
  constexpr const char* kFiles[] = {"/etc/profile", "/etc/zsh/zprofile",
                                    ".profile",     ".bash_profile",
                                    ".bash_login",  ".bashrc",
                                    ".zshenv",      ".zprofile",
                                    ".zlogin",      ".config/fish/config.fish"};
  const auto home = environment.find("HOME");
  const std::filesystem::path directory(home == environment.end() ? "/" : home->second);
  ProfileStamps stamps;
  for (const char* file : kFiles) {
    struct stat status = {};
    const bool is_there = ::stat((directory / file).c_str(), &status) == 0;
    stamps.emplace_back(is_there ? change_time(status) : 0, status.st_size);
  }
  return stamps;
}

// What a profile has made of an environment, as long as that counts.
struct KnownProfile {
  Environment environment;
  ProfileStamps stamps;
  Deadline end;
};

// The shell, and the environment before.
using ProfileKey = std::pair<std::string, Environment>;
using KnownProfiles = BoundedLruMap<ProfileKey, KnownProfile>;

}  // namespace

std::vector<std::string> DetectedShell::arguments(std::string command,
                                                  const std::filesystem::path& directory,
                                                  bool is_unasked) const {
  if (powershell) return {"-NoProfile", "-NonInteractive", "-Command", std::move(command)};
  // Without links, as the shell names the directory where it starts.
  std::error_code error;
  const auto resolved = std::filesystem::canonical(directory.empty() ? "." : directory, error);
  return {"-c", (is_unasked ? "ulimit -d 1048576 2>/dev/null; " : "") +
                    line_in((error ? directory : resolved).native(), command)};
}

Environment DetectedShell::after_profile(Environment environment) const {
  if (powershell) return environment;
  // All commands share what the profile makes, so it isn't told which one this is.
  Environment of_command;
  for (const char* name : {"CORVALE_SESSION", "BRASK_CORVALE_MCP_CONFIG", kCommandMark}) {
    of_command.insert(environment.extract(name));
  }
  static auto& profiles = *new Guarded<KnownProfiles>(KnownProfiles(16));
  static auto& reading = *new KeyedMutex<ProfileKey>;
  const ProfileKey key(program, environment);
  const ProfileStamps stamps = stamps_of_profile(environment);
  const auto known = [&]() -> std::optional<Environment> {
    const auto all = profiles.lock();
    const KnownProfile* const it = all->find(key);
    if (!it || it->end < Clock::now() || it->stamps != stamps) return std::nullopt;
    return it->environment;
  };
  auto after = known();
  // Whoever comes while the same profile is being read waits for it.
  const auto alone = after ? std::nullopt : std::optional(reading.lock(key));
  if (!after) after = known();
  if (!after) {
    const Deadline start = Clock::now();
    const std::string reader = reader_of_profile(program, environment);
    auto made = read_profile(reader, environment);
    if (!made && reader != program) made = read_profile(program, environment);
    if (made) keep_places(environment, *made);
    // It may also depend on other files, and on anything else. A slow one is read less often, so
    // that commands never lose much time with it. One that didn't come to its end may have been
    // held up by something else, and gets another chance soon.
    const Deadline end = Clock::now() + (made ? 300 : 30) * (Clock::now() - start);
    after = std::move(made).value_or(environment);
    profiles.lock()->put(key, {*after, stamps, end});
  }
  after->merge(of_command);
  return *std::move(after);
}

bool is_powershell(const std::optional<std::string>& configured) {
  const std::string name = to_lower(configured.value_or(""));
  return name.find("pwsh") != name.npos || name.find("powershell") != name.npos;
}

DetectedShell detect_shell(const std::optional<std::string>& configured) {
  if (configured && !is_blank(*configured)) {
    const std::string program(trim(*configured));
    if (is_powershell(configured)) return {program, "PowerShell", true};
    return {program, "bash -lc"};
  }
  const Directories path = split_search_path(own_search_path());
  if (const auto bash = find_program("bash", path)) return {*bash, "bash -lc"};
  return {find_program("sh", path).value_or("/bin/sh"), "sh -lc"};
}

std::string exec_shell_hint(bool remote, const std::optional<std::string>& configured) {
  if (remote) {
    return "ExecCommand: remote SSH login shell; use POSIX quoting and paths, not local Windows "
           "syntax.";
  }
  const DetectedShell shell = detect_shell(configured);
  return "ExecCommand: " + shell.label + ". " +
         (shell.powershell
              ? "Use PowerShell syntax, single-quote literal paths and redirect to $null."
              : "Use POSIX paths, single-quote literals and redirect to /dev/null.");
}

// Each variable stands in one line while they are looked through, unless "env" is too old for that.
std::string_view forget_keys() {
  return R"sh(unset $({ env -0 || env | tr '\n' '\0'; } | tr '\n\0' ' \n' |
  sed 's/^GIT_CONFIG_KEY_/GIT_CONFIG_NAME_/' | grep -iE \
  -e '^[a-z0-9_]*(secret|token|pass|credential|authorization|bearer|cookie|webhook|key|_pwd)[a-z0-9_]*=' \
  -e '^([a-z0-9_]*_)?(auth|pat|pw|creds?|jwt)(_[a-z0-9_]*)?=' \
  -e '^[a-z0-9_]+=(.*://[^/?# ]+@|[^/@ ]+:[^/@ ]+@|.*(password|passwd|pwd|key|secret|token)=[^ ]|authorization: )' \
  -e '^[a-z0-9_]+=.*-----begin [a-z ]*private key' |
  sed 's/=.*//; s/^GIT_CONFIG_NAME_/GIT_CONFIG_KEY_/') 2>/dev/null
setting=0
while [ "$setting" -lt "${GIT_CONFIG_COUNT:-0}" ] 2>/dev/null; do
  eval "export GIT_CONFIG_KEY_$setting=\"\${GIT_CONFIG_KEY_$setting-kept.back}\" \
    GIT_CONFIG_VALUE_$setting=\"\${GIT_CONFIG_VALUE_$setting-}\""
  setting=$((setting + 1))
done
unset setting
)sh";
}

Environment filter_env(const Environment& environment,
                       const std::optional<ShellEnvPolicy>& policy) {
  if (!policy) return environment;
  const std::string inherit = to_lower(policy->inherit);
  std::vector<std::string> exclude = policy->exclude;
  if (!policy->ignore_default_excludes)
    exclude.insert(exclude.end(), {"*KEY*", "*SECRET*", "*TOKEN*"});

  Environment filtered = policy->set;
  for (const auto& [name, value] : environment) {
    const auto matches = [&](const std::string& pattern) {
      return matches_wildcard(pattern, name, true);
    };
    if (inherit == "none" || (inherit == "core" && !is_core(name))) continue;
    if (std::ranges::any_of(exclude, matches)) continue;
    if (!policy->include_only.empty() && std::ranges::none_of(policy->include_only, matches))
      continue;
    filtered.emplace(name, value);
  }
  return filtered;
}

}  // namespace brask
