/*
 * Adds a line for a folder to a file of ignore rules, unless one there names it or a folder around
 * it. The outer function picks the repository's "info/exclude" and hands over to add_ignore_line,
 * which compares, then appends.
 */
#include "base/git/ignore_line.h"

#include <fcntl.h>

#include <algorithm>
#include <cerrno>
#include <string>
#include <system_error>

#include "base/async/descriptor.h"
#include "base/files/own_place.h"
#include "base/files/read_file.h"
#include "base/git/linked_tree.h"
#include "base/log/log.h"
#include "base/text/trim.h"

namespace brask {

namespace {

// Only for comparing: "/build/" and "build" are the same here, while the file gets the line as
// given.
std::string_view folder_of(std::string_view line) {
  line = trim(line);
  if (line.starts_with('/')) line.remove_prefix(1);
  if (line.ends_with('/')) line.remove_suffix(1);
  return line;
}

}  // namespace

void add_ignore_line(const std::filesystem::path& directory, const std::filesystem::path& relative,
                     std::string_view line) {
  const std::filesystem::path file = directory / relative;
  const std::string text = read_file(file).value_or("");
  const std::string_view wanted = folder_of(line);
  for (std::string_view rest = text; !rest.empty();) {
    const std::string_view present = rest.substr(0, rest.find('\n'));
    const std::string_view folder = folder_of(present);
    // A line "out" covers "out/cache", but not "output", as the next character must be a slash.
    if (!folder.empty() && wanted.starts_with(folder) &&
        (wanted.size() == folder.size() || wanted[folder.size()] == '/')) {
      return;
    }
    // The last line may have no line break, so the step is cut to what is left.
    rest.remove_prefix(std::min(present.size() + 1, rest.size()));
  }
  try {
    // Called only for the Failure it may throw; then nothing is written.
    own_place(directory, relative);
  } catch (const Failure& link) {
    log_warning("git", "Git may show " + std::string(line) + ": " + link.what());
    return;
  }
  // Appended, never written anew: others may write to the file at the same time.
  const Descriptor out(
      ::open(file.c_str(), O_WRONLY | O_APPEND | O_CREAT | O_CLOEXEC | O_NONBLOCK, 0666));
  // O_NONBLOCK lets a pipe without a reader fail here instead of waiting for one.
  if (!out) {
    throw std::system_error(errno, std::generic_category(), "Can't write " + file.string());
  }
  const std::string end = text.find("\r\n") == text.npos ? "\n" : "\r\n";
  // An unfinished last line is ended first, or the new one would become part of it.
  const bool is_open_line = !text.empty() && !text.ends_with('\n');
  write_all(out.get(), std::string(is_open_line ? end : "").append(line).append(end));
}

void ignore_folder(const std::filesystem::path& root, std::string_view line) {
  const auto git = git_directories(root);
  std::error_code error;
  if (!git || git->top != root || !std::filesystem::exists(git->shared / "HEAD", error) ||
      line.find('\n') != line.npos) {
    return;
  }
  std::filesystem::create_directories(git->shared / "info");
  add_ignore_line(git->shared, "info/exclude", line);
}

}  // namespace brask
