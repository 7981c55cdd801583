/*
 * Finds programs of the installed runtimes below root_ and builds a PATH that includes them. Two
 * fixed tables drive it: one gives the directories of each runtime for the PATH, the other the
 * candidate files for each command. The order of preference differs between the entry points:
 * search_path() puts the managed directories first, whereas resolve() asks find_tool() first and
 * turns to find() when that has nothing.
 */
#include "settings/managed_runtimes.h"

#include <algorithm>
#include <array>
#include <system_error>

#include "base/process/tools.h"
#include "base/text/ascii.h"
#include "base/text/trim.h"

namespace brask {

namespace {

namespace fs = std::filesystem;

// The name is also that of the directory below the root. An empty entry among the directories
// stands for "current" itself.
struct Runtime {
  std::string_view name;
  std::vector<std::string_view> directories;  // inside "current", for the PATH
};

const std::array kRuntimes = {
    Runtime{"node", {"", "bin"}},
    Runtime{"python", {"", "bin", "Scripts"}},
    Runtime{"pandoc", {"", "bin"}},
    Runtime{"office", {"", "program", "bin"}},
    Runtime{"poppler", {"", "bin", "Library/bin"}},
};

struct Provided {
  std::string_view command;
  std::string_view runtime;
  std::vector<std::string_view> files;  // inside "current", the first that is there
};

// The lists cover several layouts and systems, and their order is the preference. "python" and
// "python3" each end in the other's file names, so an installation with just one of them answers
// to both.
const std::array kProvided = {
    Provided{"npm", "node", {"npm", "npm.cmd", "bin/npm", "bin/npm.cmd"}},
    Provided{"npx", "node", {"npx", "npx.cmd", "bin/npx", "bin/npx.cmd"}},
    Provided{"node", "node", {"node", "node.exe", "bin/node", "bin/node.exe"}},
    Provided{
        "python",
        "python",
        {"python", "python.exe", "bin/python", "bin/python.exe", "bin/python3", "bin/python3.exe"}},
    Provided{"python3",
             "python",
             {"python3", "python3.exe", "bin/python3", "bin/python3.exe", "python", "python.exe",
              "bin/python", "bin/python.exe"}},
    Provided{"pandoc", "pandoc", {"pandoc", "pandoc.exe", "bin/pandoc", "bin/pandoc.exe"}},
    Provided{"soffice",
             "office",
             {"soffice", "soffice.exe", "bin/soffice", "bin/soffice.exe", "program/soffice",
              "program/soffice.exe"}},
    Provided{"pdftoppm",
             "poppler",
             {"pdftoppm", "pdftoppm.exe", "bin/pdftoppm", "bin/pdftoppm.exe",
              "Library/bin/pdftoppm.exe"}},
};

// The name under which a command is listed: "NPM.CMD" is "npm".
std::string listed_name(std::string_view command) {
  std::string name = to_lower(command);
  for (const std::string_view with_ending :
       {"npm.cmd", "npm.exe", "npx.cmd", "npx.exe", "node.exe", "python.exe", "python3.exe",
        "soffice.exe", "pdftoppm.exe"}) {
    // All endings listed have four characters, so "npx.cmd" with its seven leaves "npx".
    if (name == with_ending) return name.substr(0, name.size() - 4);
  }
  return name;
}

bool is_file(const fs::path& path) {
  std::error_code ignored;
  // An error counts as no file. Links are followed, so a link to a regular file will do.
  return fs::is_regular_file(path, ignored);
}

}  // namespace

std::optional<fs::path> ManagedRuntimes::find(std::string_view command) const {
  // The table decides what is provided: a program that lies in a runtime but has no row here isn't
  // found.
  const auto provided = std::ranges::find(kProvided, listed_name(command), &Provided::command);
  if (provided == kProvided.end()) return std::nullopt;
  for (const auto file : provided->files) {
    // With "npx" this tries node/current/npx first and gets to node/current/bin/npx third.
    const fs::path path = root_ / provided->runtime / "current" / file;
    if (is_file(path)) return path;
  }
  return std::nullopt;
}

Directories ManagedRuntimes::directories() const {
  Directories directories;
  for (const auto& runtime : kRuntimes) {
    const fs::path current = root_ / runtime.name / "current";
    for (const auto directory : runtime.directories) {
      // Appending an empty path would leave a slash at the end, so "current" is taken as it is.
      directories.push_back(directory.empty() ? current : current / directory);
    }
  }
  return existing_once(directories);
}

std::optional<std::string> ManagedRuntimes::search_path(std::string_view base) const {
  // A search of the PATH takes the first match, so the order of these three steps decides which
  // program wins.
  Directories all = directories();
  add_new(all, split_search_path(trim(base)));
  add_new(all, tool_directories());
  if (all.empty()) return std::nullopt;
  return join_search_path(all);
}

std::optional<ManagedRuntimes::Resolved> ManagedRuntimes::resolve(std::string_view command) const {
  // What looks like a path is not looked up by name: "./npx" without such a file gives nothing,
  // even if a managed npx is installed. The backslash counts on every system.
  if (command.starts_with('.') || command.find_first_of("/\\") != std::string_view::npos) {
    if (!is_file(command)) return std::nullopt;
    return Resolved{command};
  }
  if (const auto found = find_tool(command)) return Resolved{*found};
  // Only here is `managed` set, so callers can tell the application's own runtime from a path or a
  // tool found before it.
  if (const auto found = find(command)) return Resolved{*found, true};
  return std::nullopt;
}

}  // namespace brask
