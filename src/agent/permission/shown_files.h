// Which files a command line would show or change, wherever they stand in it.
#pragma once

#include <filesystem>
#include <functional>
#include <optional>
#include <string>
#include <string_view>

#include "agent/permission/shell_line.h"
#include "agent/permission/surroundings.h"

namespace brask {

// Whether a line does no more than show files and tell of them, when it runs as prepare_command()
// has it: it writes nothing, and starts no program but those that are well known for reading.
bool only_reads(const ShellLine& line);
// PowerShell takes quotes and backslashes for something else, so say when it's the one that runs
// it.
bool only_reads(std::string_view line, bool powershell = false);

// Tells which files are kept back and, if there is a quicker way than to ask about each file below
// a directory, whether any of them may be there.
struct KeptFiles {
  std::function<bool(const std::filesystem::path& file)> hold;
  std::function<bool(const std::filesystem::path& directory)> may_lie_below = nullptr;
  // Hears where files are at the end of all links, before it's asked about them.
  std::function<void(const std::filesystem::path& file, const std::filesystem::path& real)>
      note_real = nullptr;
  // Whether a file isn't kept any more when a folder takes it along to another place. That is blank
  // where nobody knows it, or others find the file as before.
  std::function<bool(const std::filesystem::path& file, const std::filesystem::path& place)>
      are_freed = nullptr;
  // Hears of what nobody can tell. When files are shown: one that a variable with any value may
  // lead to. When they are changed: a file that goes to a program of which nobody knows what it
  // does, and a folder in which a command may write or remove any. A blank one means all folders.
  std::function<void(const std::filesystem::path& place)> note_unsure = nullptr;
  // Tells which are kept only from lines that remove them by name, and no folder around them.
  std::function<bool(const std::filesystem::path& file)> hold_named = nullptr;
};

// Such a file, or a blank path when the line may show one and nobody can tell. It's about programs
// that are there for showing what is in files, and for copying them. Whatever else reads, such as a
// script, is the risk of whoever allows it.
std::optional<std::filesystem::path> kept_file_shown(
    const ShellLine& line, const std::filesystem::path& directory, const KeptFiles& kept,
    const Surroundings& around = *surroundings_here());

// The files on this machine that a text may mean to a program of which nobody knows what it does:
// those that it would show as a line, and those that it names, also within words.
void for_each_file_meant(std::string_view text, const std::filesystem::path& directory,
                         const std::function<void(const std::filesystem::path& file)>& visit);

// A file that the line would write, remove or give another name, though that is forbidden. A blank
// path when it removes files, or has git take them away, and nobody can tell which. What else
// nobody can tell counts for nothing, or no build could run.
std::optional<std::filesystem::path> kept_file_changed(
    const ShellLine& line, const std::filesystem::path& directory, const KeptFiles& from_writing,
    const KeptFiles& from_removing, const KeptFiles& from_moving, const Surroundings& around);

// Whether a line runs a program that may change files which it doesn't name.
bool may_change_any(const ShellLine& line);

// Whether the line tells what is in variables that hold keys, in the environment of this program.
// Elsewhere nobody knows which those are, so any may.
bool tells_keys(const ShellLine& line, bool is_here = true);

}  // namespace brask
