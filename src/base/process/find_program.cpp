/*
 * Turns search paths into lists of directories and back, finds programs in them, and reads the
 * first bytes of files to tell scripts from binaries. split_search_path() drops what doesn't start
 * with a slash, so what passes through it, as in only_whole_places() and own_search_path(), has
 * absolute entries alone. Whether they exist is checked later, by existing_once() or
 * find_program().
 */
#include "base/process/find_program.h"

#include <sys/stat.h>

#include <algorithm>
#include <cstdlib>
#include <fstream>
#include <system_error>

namespace brask {

namespace fs = std::filesystem;

namespace {

std::string beginning_of(const fs::path& file) {
  std::string text(512, '\0');
  std::ifstream stream(file, std::ios::binary);
  // A short or unreadable file makes this fail, but gcount() still says how much came, down to 0.
  stream.read(text.data(), static_cast<std::streamsize>(text.size()));
  text.resize(static_cast<std::size_t>(stream.gcount()));
  return text;
}

bool is_text(const std::string& beginning) { return beginning.find('\0') == beginning.npos; }

// What programs of one system and processor have in common: the format with its word size and byte
// order, and the number of the processor.
std::string kind_of(const std::string& program) {
  constexpr std::size_t kProcessor = 18;
  // Bytes 18 and 19 must be there; without them the kind is empty and differs from ours.
  if (program.size() < kProcessor + 2) return "";
  return program.substr(0, 6) + program.substr(kProcessor, 2);
}

}  // namespace

std::string own_search_path() {
  const char* path = std::getenv("PATH");
  return path ? only_whole_places(path) : "";
}

Directories split_search_path(std::string_view path) {
  Directories directories;
  while (!path.empty()) {
    const std::string_view entry = path.substr(0, path.find(':'));
    if (entry.starts_with('/')) directories.emplace_back(entry);
    // The last entry has no colon behind it, hence min(). "/bin::lib:/opt" gives "/bin" and
    // "/opt".
    path.remove_prefix(std::min(path.size(), entry.size() + 1));
  }
  return directories;
}

std::string join_search_path(const Directories& directories) {
  std::string path;
  for (const auto& directory : directories) path += (path.empty() ? "" : ":") + directory.string();
  return path;
}

std::string only_whole_places(std::string_view path) {
  return join_search_path(split_search_path(path));
}

void add_new(Directories& directories, const Directories& more) {
  for (const auto& directory : more) {
    if (std::ranges::find(directories, directory) == directories.end()) {
      directories.push_back(directory);
    }
  }
}

Directories existing_once(const Directories& directories) {
  Directories kept;
  add_new(kept, directories);
  std::erase_if(kept, [](const fs::path& directory) {
    std::error_code ignored;
    return !fs::is_directory(directory, ignored);
  });
  return kept;
}

bool is_program(const fs::path& file) {
  struct stat status;
  // One of the three execute bits is enough. stat() follows links, so a link to a program counts
  // as one.
  return ::stat(file.c_str(), &status) == 0 && S_ISREG(status.st_mode) && (status.st_mode & 0111);
}

bool is_text_file(const fs::path& file) { return is_text(beginning_of(file)); }

bool is_program_for_us(const fs::path& file) {
  // Read once, from the file that we run ourselves.
  static const std::string ours = kind_of(beginning_of("/proc/self/exe"));
  const std::string beginning = beginning_of(file);
  return is_text(beginning) || kind_of(beginning) == ours;
}

std::optional<fs::path> find_program(std::string_view name, const Directories& directories) {
  if (name.empty()) return std::nullopt;
  if (name.find('/') != std::string_view::npos) {
    return is_program(name) ? std::optional<fs::path>(name) : std::nullopt;
  }
  for (const auto& directory : directories) {
    if (is_program(directory / name)) return directory / name;
  }
  return std::nullopt;
}

}  // namespace brask
