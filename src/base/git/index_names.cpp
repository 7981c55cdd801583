#include "base/git/index_names.h"

#include <limits.h>

#include <algorithm>
#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <utility>

#include "base/files/entries_in.h"
#include "base/files/read_file.h"
#include "base/files/read_once.h"
#include "base/text/ascii.h"
#include "base/text/lines.h"

namespace brask {

namespace fs = std::filesystem;

namespace {

constexpr std::size_t kLargest = 256 << 20;

std::uint32_t number(std::string_view bytes, std::size_t size) {
  std::uint32_t all = 0;
  for (const char byte : bytes.substr(0, size)) all = all << 8 | static_cast<unsigned char>(byte);
  return all;
}

// A folder of a sparse index ends with a slash, and what a split one replaces has no name.
bool leads_out(std::string_view name) {
  while (!name.empty()) {
    const std::string_view part = take_until('/', name);
    if (part.empty() || part == "." || part == ".." || to_lower(part) == ".git") return true;
  }
  return false;
}

// As git reads it, where an id has so many bytes. Nothing if that can't be.
std::optional<IndexNames> read_names(std::string_view index, std::size_t id) {
  constexpr std::size_t kHead = 12, kBeforeId = 40, kFlags = 2;
  constexpr std::uint32_t kHasMore = 0x4000, kLength = 0xFFF, kKind = 0xF000, kSubmodule = 0xE000;
  if (!index.starts_with("DIRC") || index.size() < kHead) return std::nullopt;
  const bool is_packed = number(index.substr(4), 4) == 4;
  IndexNames found;
  std::string name;
  std::string_view rest = index.substr(kHead);
  for (std::uint32_t count = number(index.substr(8), 4); count > 0; --count) {
    std::size_t begin = kBeforeId + id + kFlags;
    if (rest.size() < begin) return std::nullopt;
    found.has_submodules |= (number(rest.substr(24), 4) & kKind) == kSubmodule;
    const std::uint32_t flags = number(rest.substr(begin - kFlags), kFlags);
    if (flags & kHasMore) begin += kFlags;
    // What is packed has only the end of each name, and how much of the name before goes first.
    std::size_t kept = 0;
    if (is_packed) {
      std::size_t dropped = 0;
      for (bool is_first = true, goes_on = true; goes_on; is_first = false, ++begin) {
        if (begin >= rest.size()) return std::nullopt;
        const auto byte = static_cast<unsigned char>(rest[begin]);
        dropped = (is_first ? 0 : dropped + 1) << 7 | (byte & 0x7F);
        goes_on = (byte & 0x80) != 0;
      }
      if (dropped > name.size()) return std::nullopt;
      kept = name.size() - dropped;
    }
    if (begin >= rest.size()) return std::nullopt;
    std::size_t length = flags & kLength;
    if (length == kLength) length = kept + std::min(rest.find('\0', begin), rest.size()) - begin;
    if (length < kept) return std::nullopt;
    const std::size_t end = begin + length - kept, next = is_packed ? end + 1 : (end + 8) / 8 * 8;
    if (rest.size() < next) return std::nullopt;
    name.replace(kept, name.npos, rest.substr(begin, end - begin));
    if (name.size() > PATH_MAX)
      return IndexNames{.has_submodules = true, .lead_out = true};  // no file has it
    found.lead_out |= leads_out(std::string_view(name).substr(0, name.find('\0')));
    rest.remove_prefix(next);
  }
  // Most of it may lie in another file.
  found.has_submodules |= rest.starts_with("link");
  return found;
}

// `has_long_ids` says that ids may have 32 bytes in place of 20: which it is, settings say in more
// ways than we read.
IndexNames names_in(const fs::path& file, bool has_long_ids) {
  static auto& known =
      *new ReadOnce<IndexNames, std::pair<std::optional<JsonFileStamp>, bool>>(1000);
  return known.get(file, {json_file_stamp(file), has_long_ids}, [&]() -> IndexNames {
    std::error_code error;
    const auto text = readable_file(file, kLargest);
    if (!text) return {.has_submodules = fs::exists(file, error)};
    const auto usual = read_names(*text, 20);
    const auto other = has_long_ids ? read_names(*text, 32) : std::nullopt;
    if (!usual && !other) return {.has_submodules = true};
    const IndexNames one = usual.value_or(IndexNames()), two = other.value_or(IndexNames());
    return {one.has_submodules || two.has_submodules, one.lead_out || two.lead_out};
  });
}

}  // namespace

IndexNames names_in_index(const fs::path& index, const fs::path& settings) {
  const bool has_long_ids =
      to_lower(readable_file(settings, 1 << 20).value_or("")).find("objectformat") !=
      std::string::npos;
  IndexNames all = names_in(index, has_long_ids);
  if (!all.has_submodules) return all;
  for (const fs::path& other : entries_in(index.parent_path())) {
    if (!other.filename().native().starts_with("sharedindex.")) continue;
    all.lead_out |= names_in(other, has_long_ids).lead_out;
  }
  return all;
}

}  // namespace brask
