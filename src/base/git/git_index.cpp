/*
 * Walks through the bytes of git's index files and hands one entry after the other to a visitor,
 * while the list of submodules comes from git itself. visit_index takes the length of an id from
 * the repository's settings and lets visit_files parse each file. A file that can't be read or
 * parsed, or a visitor that says no, ends the walk with false.
 */
#include "base/git/git_index.h"

#include <fcntl.h>
#include <limits.h>

#include <algorithm>
#include <string_view>
#include <system_error>

#include "base/failure.h"
#include "base/files/entries_in.h"
#include "base/files/json_file.h"
#include "base/files/read_file.h"
#include "base/files/read_once.h"
#include "base/git/git_setting.h"
#include "base/git/linked_tree.h"
#include "base/git/run_git.h"

namespace brask {

namespace {

// For all index files of a repository together: visit_index takes the size of each from what is
// left.
constexpr std::size_t kLargestIndex = 256 << 20;

// The highest byte comes first: 00 00 01 02 gives 258.
std::uint32_t number(std::string_view bytes, std::size_t size = 4) {
  std::uint32_t all = 0;
  for (const char byte : bytes.substr(0, size)) all = all << 8 | static_cast<unsigned char>(byte);
  return all;
}

// An id has so many bytes there.
bool visit_files(std::string_view index, std::size_t id,
                 const std::function<bool(const IndexedFile&)>& visit) {
  constexpr std::size_t kHead = 12, kBeforeId = 40, kFlags = 2;
  constexpr std::uint32_t kUnchanged = 0x8000, kHasMore = 0x4000, kLength = 0xFFF;
  constexpr std::uint32_t kLeftOut = 0x4000;  // stands in what more there is
  if (!index.starts_with("DIRC") || index.size() < kHead) return false;
  const bool is_packed = number(index.substr(4)) == 4;
  IndexedFile file;
  std::string_view rest = index.substr(kHead);
  for (std::uint32_t count = number(index.substr(8)); count > 0; --count) {
    // The name begins at 40 + 20 + 2 = 62 with ids of 20 bytes, at 74 with those of 32.
    std::size_t begin = kBeforeId + id + kFlags;
    if (rest.size() < begin) return false;
    const auto field = [&](std::size_t at) { return number(rest.substr(at)); };
    file.changed = {field(0), field(4)};
    file.written = {field(8), field(12)};
    file.inode = field(20);
    file.mode = field(24);
    file.size = field(36);
    // Points into the bytes of the index, which visit_index frees after each file. A visitor that
    // keeps the id has to copy it.
    file.id = rest.substr(kBeforeId, id);
    const std::uint32_t flags = number(rest.substr(begin - kFlags), kFlags);
    file.is_marked = (flags & kUnchanged) != 0;
    if (flags & kHasMore) {
      file.is_marked |= (number(rest.substr(begin), kFlags) & kLeftOut) != 0;
      begin += kFlags;
    }
    // What is packed has only the end of each name, and how much of the name before goes first.
    std::size_t dropped = file.name.size();
    if (is_packed) {
      dropped = 0;
      // Seven bits a byte, the high bit saying that another follows. Each further byte adds one
      // first, so 80 00 means (0 + 1) << 7 = 128 and not a second way to write 0.
      for (bool is_first = true, goes_on = true; goes_on; is_first = false, ++begin) {
        if (begin >= rest.size()) return false;
        const auto byte = static_cast<unsigned char>(rest[begin]);
        dropped = (is_first ? 0 : dropped + 1) << 7 | (byte & 0x7F);
        goes_on = (byte & 0x80) != 0;
      }
    }
    const std::size_t end = rest.find('\0', begin);
    // Unpacked entries are filled up with one to eight zeros to a multiple of 8: a name that ends
    // at 63 gives 64, one that ends at 64 gives 72. If no zero was found, this number means
    // nothing, and the next line returns before using it.
    const std::size_t next = is_packed ? end + 1 : (end + 8) / 8 * 8;
    if (end == rest.npos || rest.size() < next || dropped > file.name.size()) return false;
    // With "src/a.c" before, 3 dropped and "b.c" here, the name becomes "src/b.c". Unpacked
    // entries drop all of the name before.
    file.name.replace(file.name.size() - dropped, dropped, rest.substr(begin, end - begin));
    // Git goes by the length that is noted, and no file has a longer name.
    const bool is_whole = (flags & kLength) == std::min<std::size_t>(file.name.size(), kLength);
    // A name beyond PATH_MAX is passed over without a visit, but it stays in file.name, since the
    // next packed one may build on it.
    if (!is_whole || (file.name.size() <= PATH_MAX && !visit(file))) return false;
    rest.remove_prefix(next);
  }
  return true;
}

// The index in that directory of a repository, and those from which git takes a part of it.
std::vector<std::filesystem::path> index_files(const std::filesystem::path& own) {
  std::vector<std::filesystem::path> files = entries_in(own);
  std::erase_if(files, [](const std::filesystem::path& it) {
    const std::string name = it.filename();
    return name != "index" && !name.starts_with("sharedindex.");
  });
  return files;
}

}  // namespace

Facts look_at(const std::filesystem::path& place) {
  // Zeroed first because nobody looks at the result of the call: after a failure the zeros are the
  // answer.
  Facts found = {};
  ::statx(AT_FDCWD, place.c_str(), AT_SYMLINK_NOFOLLOW, STATX_BASIC_STATS | STATX_BTIME, &found);
  return found;
}

IndexedFile::Moment moment_of(const statx_timestamp& time) {
  // Cuts the seconds to the 32 bits that the index has, so that both sides compare equal also
  // beyond that range.
  return {static_cast<std::uint32_t>(time.tv_sec), time.tv_nsec};
}

bool visit_index(const std::filesystem::path& own,
                 const std::function<bool(const IndexedFile&)>& visit) {
  const auto format = git_setting(settings_directory(own) / "config", "extensions.objectformat");
  std::size_t room = kLargestIndex;
  for (const std::filesystem::path& file : index_files(own)) {
    const auto text = readable_file(file, room);
    if (text) room -= text->size();
    if (!text || !visit_files(*text, format == "sha256" ? 32 : 20, visit)) return false;
  }
  return true;
}

std::vector<std::string> submodules_in(const std::filesystem::path& own) try {
  static auto& known = *new ReadOnce<std::vector<std::string>>(1000);
  // Git is asked again when the stamp of the index changes.
  return known.get(own, json_file_stamp(own / "index"), [&] {
    const Output all = run_git(own, {"--git-dir=" + own.native(), "ls-files", "--stage", "-z"},
                               {.shell_path = false});
    if (!all.status.success()) throw Failure("Git can't read an index: " + git_complaint(all));
    std::vector<std::string> names;
    for (const std::string_view it : split_records(all.text)) {  // "160000 {id} 0\t{name}"
      // The first tab ends the fixed part, so a tab in the name itself stays. In a conflict git
      // lists a name once for each stage, and it appears here as often.
      if (it.starts_with("160000 ")) names.emplace_back(it.substr(it.find('\t') + 1));
    }
    return names;
  });
} catch (const std::system_error& error) {
  if (error.code() != std::errc::no_such_file_or_directory) throw;
  return {};  // there is no git that could go there
}

}  // namespace brask
