#include "agent/workspace/shell.h"

#include <algorithm>
#include <utility>

#include "base/process/find_program.h"
#include "base/text/ascii.h"
#include "base/text/trim.h"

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

}  // namespace

std::vector<std::string> DetectedShell::arguments(std::string command) const {
  if (powershell) return {"-NoProfile", "-NonInteractive", "-Command", std::move(command)};
  return {"-lc", std::move(command)};
}

DetectedShell detect_shell(const std::optional<std::string>& configured) {
  if (configured && !is_blank(*configured)) {
    const std::string program(trim(*configured));
    const std::string name = to_lower(program);
    if (name.find("pwsh") != name.npos || name.find("powershell") != name.npos) {
      return {program, "PowerShell", true};
    }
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
      return env_name_matches(pattern, name);
    };
    if (inherit == "none" || (inherit == "core" && !is_core(name))) continue;
    if (std::ranges::any_of(exclude, matches)) continue;
    if (!policy->include_only.empty() && std::ranges::none_of(policy->include_only, matches))
      continue;
    filtered.emplace(name, value);
  }
  return filtered;
}

bool env_name_matches(std::string_view pattern, std::string_view name) {
  std::size_t at = 0;
  // Behind the last star, and how much of the name it has taken.
  std::size_t star = pattern.npos, taken = 0;
  for (std::size_t i = 0; i < name.size();) {
    const char wanted = at < pattern.size() ? pattern[at] : '\0';
    if (wanted == '*') {
      star = ++at;
      taken = i;
    } else if (wanted == '?') {
      ++at;
      do ++i;
      while (i < name.size() && (name[i] & 0xC0) == 0x80);  // the rest of the character
    } else if (to_lower(wanted) == to_lower(name[i])) {
      ++at;
      ++i;
    } else if (star == pattern.npos) {
      return false;
    } else {
      at = star;
      i = ++taken;
    }
  }
  return pattern.find_first_not_of('*', at) == pattern.npos;
}

}  // namespace brask
