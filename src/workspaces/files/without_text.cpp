/*
 * Both questions are answered by comparing the whole name with a fixed list, case included:
 * "build" matches, "Build" and "build2" don't.
 */
#include "workspaces/files/without_text.h"

#include <algorithm>
#include <array>

namespace brask {

bool is_filled_by_tools(std::string_view directory) {
  // The last two have whole working trees, in which everything is once more.
  static constexpr std::array<std::string_view, 11> kNames = {
      ".git",  ".svn", ".hg",   "node_modules", "target",          ".turbo",
      ".vite", "dist", "build", ".worktrees",   ".brask-worktrees"};
  return std::ranges::count(kNames, directory) > 0;
}

bool is_binary_extension(std::string_view extension) {
  // The size must equal the number of entries. With fewer, the rest would be empty texts, and
  // files without an extension would count as binary.
  static constexpr std::array<std::string_view, 53> kExtensions = {
      "png",   "jpg",  "jpeg",   "gif",     "bmp", "ico", "webp", "avif",  "tiff", "pdf", "zip",
      "tar",   "gz",   "tgz",    "bz2",     "xz",  "7z",  "rar",  "exe",   "dll",  "so",  "dylib",
      "bin",   "wasm", "o",      "obj",     "a",   "lib", "rlib", "class", "jar",  "pyc", "pyo",
      "mp3",   "mp4",  "mov",    "avi",     "mkv", "wav", "flac", "ogg",   "ttf",  "otf", "woff",
      "woff2", "eot",  "sqlite", "sqlite3", "db",  "dmg", "pkg",  "deb",   "rpm"};
  return std::ranges::count(kExtensions, extension) > 0;
}

}  // namespace brask
