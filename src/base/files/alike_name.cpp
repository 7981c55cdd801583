/*
 * Finds the name that a directory really has for one that is written a little differently.
 * named_on_disk() and picked_on_disk() share on_disk(), which compares names in a common form and
 * differs only in that form; spelled_on_disk() deals with upper and lower case instead. Both ways
 * go down the path name by name, looking up each in the directory found so far, and keep a name as
 * it is when nothing fits.
 */
#include "base/files/alike_name.h"

#include <sys/stat.h>

#include <algorithm>
#include <string>
#include <string_view>
#include <system_error>

#include "base/files/is_within.h"
#include "base/text/ascii.h"
#include "base/text/composed.h"

namespace brask {

namespace {

namespace fs = std::filesystem;

bool is_ascii(const std::string& text) {
  return std::ranges::all_of(text, [](char c) { return c >= 0; });
}

bool is_there(const fs::path& path) {
  // The status of the link itself, so a link that leads nowhere is there too. An error counts as
  // not there.
  std::error_code error;
  return fs::exists(fs::symlink_status(path, error));
}

// What makes names equal that are alike.
using Form = std::string (*)(std::string_view name);

// The name itself, unless one other is alike.
fs::path alike_in(const fs::path& directory, const fs::path& name, Form form) {
  const std::string wanted = form(name.native());
  fs::path found;
  std::error_code error;
  for (fs::directory_iterator at(directory.empty() ? "." : directory, error), end;
       !error && at != end; at.increment(error)) {
    const fs::path other = at->path().filename();
    if (is_ascii(other.native()) || form(other.native()) != wanted) continue;
    // Two names are alike, so it is unclear which is meant, and the given one stays.
    if (!found.empty()) return name;
    found = other;
  }
  return found.empty() ? name : found;
}

fs::path on_disk(const fs::path& path, Form form) {
  // The common case ends here without any directory being read.
  if (is_ascii(path.native()) || is_there(path)) return path;
  fs::path found;
  for (const fs::path& name : path) {
    const bool is_meant = is_ascii(name.native()) || is_there(found / name);
    found /= is_meant ? name : alike_in(found, name, form);
  }
  return found;
}

// Whether both names lead to one file, or to one folder.
bool are_one(const fs::path& a, const fs::path& b) {
  struct stat one, other;
  return ::lstat(a.c_str(), &one) == 0 && ::lstat(b.c_str(), &other) == 0 &&
         one.st_dev == other.st_dev && one.st_ino == other.st_ino;
}

fs::path spelled_in(const fs::path& directory, const fs::path& name) {
  std::string other = name;
  // Swaps the case of each letter, so "Sub" becomes "sUB".
  for (char& c : other) c = to_lower(c) == c ? to_upper(c) : to_lower(c);
  // Either there is no letter to swap, as in "123", or the disk tells the two names apart, or
  // nothing is there.
  if (other == name || !are_one(directory / name, directory / other)) return name;
  fs::path found = name;
  std::error_code error;
  for (fs::directory_iterator at(directory, error), end; !error && at != end; at.increment(error)) {
    const fs::path there = at->path().filename();
    if (there == name) return name;  // the other one is a link to it
    // Asked for "sub" where the disk has "Sub", "SUB" leads to the same file and the listing gives
    // the real spelling.
    if (equal_ignoring_case(there.native(), name.native())) found = there;
  }
  return found;
}

}  // namespace

fs::path spelled_on_disk(const fs::path& root, const fs::path& path) {
  if (!is_within(path, root) || path == root) return path;
  fs::path found = root;
  // `found` already has the disk's spelling for the directories above each name.
  for (const fs::path& name : path.lexically_relative(root)) found /= spelled_in(found, name);
  return found;
}

fs::path named_on_disk(const fs::path& path) { return on_disk(path, composed); }

fs::path picked_on_disk(const fs::path& path) { return on_disk(path, shown_name); }

}  // namespace brask
