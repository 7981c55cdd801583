#include "terminals/shells.h"

#include <algorithm>
#include <array>
#include <cstdlib>
#include <set>
#include <utility>

#include "base/crypto/hash.h"
#include "base/failure.h"
#include "base/files/canonical_text.h"
#include "base/json/path_text.h"
#include "base/process/find_program.h"
#include "base/text/ascii.h"
#include "base/text/trim.h"
#include "base/text/utf8.h"

namespace brask {

namespace fs = std::filesystem;

// How a shell takes its arguments.
enum class Dialect { posix, power_shell, cmd };

struct ShellType::Known {
  std::string_view display_name;
  std::string_view wire_name;
  std::string_view slug;
  std::array<std::string_view, 4> names;
  std::array<std::string_view, 3> programs;
  Dialect dialect = Dialect::posix;
};

namespace {

const ShellType::Known kKnown[] = {
    {"Bash", "Bash", "bash", {"bash", "gitbash", "git-bash"}, {"bash"}},
    {"Zsh", "Zsh", "zsh", {"zsh"}, {"zsh"}},
    {"Fish", "Fish", "fish", {"fish"}, {"fish"}},
    {"Windows PowerShell",
     "PowerShell",
     "powershell",
     {"powershell", "windows-powershell"},
     {"powershell"},
     Dialect::power_shell},
    {"PowerShell 7",
     "PowerShellCore",
     "pwsh",
     {"pwsh", "powershell7", "powershellcore", "powershell-core"},
     {"pwsh"},
     Dialect::power_shell},
    {"Command Prompt", "Cmd", "cmd", {"cmd", "cmd.exe", "command-prompt"}, {"cmd"}, Dialect::cmd},
    {"sh", "Sh", "sh", {"sh"}, {"sh", "ash", "dash"}},
    {"Ksh", "Ksh", "ksh", {"ksh"}, {"ksh"}},
    {"Csh", "Csh", "csh", {"csh", "tcsh"}, {"csh", "tcsh"}},
};

const char* environment(const char* name) {
  const char* value = std::getenv(name);
  return value && *value ? value : nullptr;
}

std::string trimmed(const std::optional<std::string>& text) {
  return std::string(trim(text.value_or("")));
}

bool directory_exists(const fs::path& path) {
  std::error_code error;
  return fs::is_directory(path, error);
}

// Collects shells, each once, under the path that came first.
class Detected {
 public:
  void add(const ShellType& type, const fs::path& path, const char* source) {
    if (!is_program(path)) return;
    const std::string canonical = canonical_text(path);
    if (!seen_.insert(canonical).second) return;
    shells.push_back(
        {{type, to_utf8(path.native())}, type.slug() + "-" + fnv1a_hex(canonical), source});
  }

  std::vector<FoundShell> shells;

 private:
  std::set<std::string> seen_;
};

}  // namespace

std::optional<ShellType> ShellType::parse(std::string_view name) {
  const std::string lower = to_lower(trim(name));
  for (const Known& known : kKnown) {
    if (!lower.empty() && std::ranges::count(known.names, lower) > 0) return ShellType(&known);
  }
  return std::nullopt;
}

ShellType ShellType::from_executable(const std::string& path) {
  const std::string stem = fs::path(path).stem();
  const std::string lower = to_lower(stem.empty() || !is_utf8(stem) ? to_utf8(path) : stem);
  for (const Known& known : kKnown) {
    if (!lower.empty() && std::ranges::count(known.programs, lower) > 0) return ShellType(&known);
  }
  return ShellType(nullptr, lower);
}

std::string ShellType::display_name() const {
  return known_ ? std::string(known_->display_name) : name_;
}
std::string ShellType::wire_name() const { return known_ ? std::string(known_->wire_name) : name_; }
std::string ShellType::slug() const { return known_ ? std::string(known_->slug) : name_; }

std::vector<std::string> ShellType::interactive_arguments() const {
  if (!known_) return {};
  switch (known_->dialect) {
    case Dialect::power_shell:
      return {"-NoLogo", "-NoProfile"};
    case Dialect::cmd:
      return {"/K"};
    default:
      return {"-i"};
  }
}

std::vector<std::string> ShellType::command_arguments(std::string command) const {
  switch (known_ ? known_->dialect : Dialect::posix) {
    case Dialect::power_shell:
      return {"-NoLogo", "-NoProfile", "-NonInteractive", "-Command", std::move(command)};
    case Dialect::cmd:
      return {"/C", std::move(command)};
    default:
      return {"-c", std::move(command)};
  }
}

std::vector<FoundShell> detect_available_shells() {
  Detected found;
  if (const char* own = environment("SHELL")) {
    found.add(ShellType::from_executable(own), own, "env");
  }
  const Directories path = split_search_path(own_search_path());
  for (const char* name : {"zsh", "bash", "fish", "sh", "pwsh", "ksh", "csh"}) {
    const ShellType type = ShellType::from_executable(name);
    for (const fs::path& directory : path) found.add(type, directory / name, "path");
    for (const char* directory : {"/bin", "/usr/bin", "/usr/local/bin", "/opt/homebrew/bin"}) {
      found.add(type, fs::path(directory) / name, "systemInstall");
    }
  }
  return std::move(found.shells);
}

Shell resolve_shell(const std::optional<std::string>& id, const std::optional<std::string>& name) {
  const std::vector<FoundShell> shells = detect_available_shells();
  if (const std::string wanted = trimmed(id); !wanted.empty()) {
    const auto found = std::ranges::find(shells, wanted, &FoundShell::id);
    if (found == shells.end()) throw Failure("Unknown terminal shell ID '" + wanted + "'");
    return *found;
  }
  if (const std::string wanted = trimmed(name); !wanted.empty()) {
    if (wanted.find_first_of("/\\") != wanted.npos && is_program(wanted)) {
      return {ShellType::from_executable(wanted), wanted};
    }
    const auto type = ShellType::parse(wanted);
    if (!type) throw Failure("Unsupported shell type '" + wanted + "'");
    const auto found = std::ranges::find_if(shells, [&](const Shell& shell) {
      return equal_ignoring_case(shell.type.wire_name(), type->wire_name());
    });
    if (found == shells.end()) {
      throw Failure("Requested shell '" + type->display_name() +
                    "' is not available on this system");
    }
    return {*type, found->path};
  }
  if (!shells.empty()) return shells.front();
  return {ShellType::from_executable("sh"), "/bin/sh"};
}

fs::path resolve_working_directory(const std::optional<std::string>& asked) {
  if (const auto wanted = path_text(asked)) {
    if (!directory_exists(*wanted))
      throw Failure("Working directory does not exist: '" + *wanted + "'");
    return *wanted;
  }
  std::error_code error;
  if (const fs::path ours = fs::current_path(error); !error && directory_exists(ours)) return ours;
  const char* home = std::getenv("USERPROFILE");
  if (!home) home = std::getenv("HOME");
  return home && directory_exists(home) ? fs::path(home) : fs::path(".");
}

std::optional<std::string> maybe_resolve_simple_cd(const fs::path& from, std::string_view command) {
  command = trim(command);
  if (!command.starts_with("cd ") && !command.starts_with("cd\t")) return std::nullopt;
  std::string_view target = trim(command.substr(3));
  if (target.empty() || target.find_first_of(";|><$`") != target.npos ||
      target.find("&&") != target.npos) {
    return std::nullopt;
  }
  for (const char quote : {'"', '\''}) {
    if (target.size() > 1 && target.front() == quote && target.back() == quote) {
      target = target.substr(1, target.size() - 2);
      break;
    }
  }
  fs::path directory = from;
  if (target == "~") {
    const char* home = std::getenv("USERPROFILE");
    if (!home) home = std::getenv("HOME");
    if (!home) return std::nullopt;
    directory = home;
  } else if (!target.empty()) {
    directory /= target;
  }
  if (!directory_exists(directory)) return std::nullopt;
  return canonical_text(directory);
}

}  // namespace brask
