/*
 * Finds commands in runtimes that are installed below root_, each in a directory "current" of its
 * own, and builds a PATH that has them first. Two tables drive this: kRuntimes gives the
 * directories for the PATH, kProvided says which files may stand for a command. resolve() tries a
 * path, then a tool, then such a runtime.
 */
#include "base/process/managed_runtimes.h"

#include <algorithm>
#include <array>
#include <system_error>

#include "base/process/tools.h"
#include "base/text/ascii.h"
#include "base/text/trim.h"

namespace brask {

namespace {

namespace fs = std::filesystem;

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
  // Of the file inside "current". The first that is there counts.
  std::vector<std::string_view> names, directories;
  std::string_view ending;
};

const std::array kProvided = {
    Provided{"npm", "node", {"npm"}, {"", "bin"}, ".cmd"},
    Provided{"npx", "node", {"npx"}, {"", "bin"}, ".cmd"},
    Provided{"node", "node", {"node"}, {"", "bin"}, ".exe"},
    Provided{"python", "python", {"python", "python3"}, {"", "bin"}, ".exe"},
    Provided{"python3", "python", {"python3", "python"}, {"", "bin"}, ".exe"},
    Provided{"pandoc", "pandoc", {"pandoc"}, {"", "bin"}, ".exe"},
    Provided{"soffice", "office", {"soffice"}, {"", "bin", "program"}, ".exe"},
    Provided{"pdftoppm", "poppler", {"pdftoppm"}, {"", "bin", "Library/bin"}, ".exe"},
};

// The name under which a command is listed: "NPM.CMD" is "npm".
std::string listed_name(std::string_view command) {
  std::string name = to_lower(command);
  for (const std::string_view with_ending :
       {"npm.cmd", "npm.exe", "npx.cmd", "npx.exe", "node.exe", "python.exe", "python3.exe",
        "soffice.exe", "pdftoppm.exe"}) {
    // The endings listed here have four characters each, so "python3.exe" leaves "python3".
    // Another name stays whole, in small letters.
    if (name == with_ending) return name.substr(0, name.size() - 4);
  }
  return name;
}

bool is_file(const fs::path& path) {
  std::error_code ignored;
  return fs::is_regular_file(path, ignored);
}

}  // namespace

std::optional<fs::path> ManagedRuntimes::find(std::string_view command) const {
  const auto provided = std::ranges::find(kProvided, listed_name(command), &Provided::command);
  if (provided == kProvided.end()) return std::nullopt;
  for (const auto name : provided->names) {
    for (const auto directory : provided->directories) {
      const fs::path file = root_ / provided->runtime / "current" / directory / name;
      // The bare name goes first: for "npm" that is node/current/npm, then npm.cmd beside it, then
      // the same two in node/current/bin.
      for (const fs::path& path : {file, fs::path(file) += provided->ending}) {
        if (is_file(path)) return path;
      }
    }
  }
  return std::nullopt;
}

Directories ManagedRuntimes::directories() const {
  Directories directories;
  for (const auto& runtime : kRuntimes) {
    const fs::path current = root_ / runtime.name / "current";
    for (const auto directory : runtime.directories) {
      // Appending an empty name would add a slash at the end, and "current/" isn't equal to
      // "current" when add_new() compares.
      directories.push_back(directory.empty() ? current : current / directory);
    }
  }
  return existing_once(directories);
}

std::optional<std::string> ManagedRuntimes::search_path(std::string_view base) const {
  Directories all = directories();
  // add_new() keeps what is there, so a directory in several lists holds its earliest place:
  // runtimes, then the base, then the tools.
  add_new(all, split_search_path(trim(base)));
  add_new(all, tool_directories());
  if (all.empty()) return std::nullopt;
  return join_search_path(all);
}

std::optional<ManagedRuntimes::Resolved> ManagedRuntimes::resolve(std::string_view command) const {
  // What looks like a path is taken as it is and not searched for; if no file is there the answer
  // is nothing, even if a runtime has one of that name.
  if (command.starts_with('.') || command.find_first_of("/\\") != std::string_view::npos) {
    if (!is_file(command)) return std::nullopt;
    return Resolved{command};
  }
  if (const auto found = find_tool(command)) return Resolved{*found};
  if (const auto found = find(command)) return Resolved{*found, true};
  return std::nullopt;
}

}  // namespace brask
