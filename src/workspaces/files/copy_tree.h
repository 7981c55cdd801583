// Copying, moving and deleting files and directories.
#pragma once

#include <filesystem>
#include <functional>
#include <string>
#include <utility>
#include <vector>

namespace brask {

// All of these throw Failure. What is done by then stays; but nothing is ever deleted that
// wasn't copied whole.

// Ends when all that was written there is on its disk: whoever hears that a copy is done may delete
// the original, or pull the stick out.
void save_for_good(const std::filesystem::path& directory);

// Copies a file, or a directory into a directory that may be there already. Files and links of the
// same name are replaced, but for a link where a directory would go. Links in a directory are
// copied as links.
void copy_path(const std::filesystem::path& source, const std::filesystem::path& destination);

// For what can't be renamed. Nothing may have the new name.
void move_to_other_disk(const std::filesystem::path& source,
                        const std::filesystem::path& destination);

// A link is deleted itself, never what it names.
void delete_file(const std::filesystem::path& path);
void delete_directory(std::filesystem::path path, bool recursive);

struct PasteResult {
  struct Failed {
    std::string path;
    std::string error;
  };
  std::size_t success_count = 0;
  std::size_t directory_count = 0;                                             // among them
  std::vector<std::pair<std::filesystem::path, std::filesystem::path>> moved;  // from and to
  std::vector<Failed> failed_files;
};

// Copies or moves everything into a directory. Never replaces anything: what has a name that
// is taken gets another. Throws only when there is no such directory.
PasteResult paste_paths(const std::vector<std::filesystem::path>& sources,
                        const std::filesystem::path& directory, bool cut);

// Calls `put` with "notes.txt", "notes (1).txt" and so on, until it gives true. That was the name.
std::filesystem::path put_under_free_name(
    const std::filesystem::path& wanted,
    const std::function<bool(const std::filesystem::path&)>& put);

}  // namespace brask
