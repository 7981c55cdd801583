/*
 * Makes ids for Sparks and judges ids and file paths by their text alone, without asking the file
 * system. Paths are cut into segments at each slash, and the checks then look at the segments. The
 * tables differ in where a name counts: at the top, at any depth, or in the file's own name.
 */
#include "sparks/records/names.h"

#include <algorithm>
#include <array>
#include <vector>

#include "base/crypto/random.h"
#include "base/text/ascii.h"
#include "base/text/letters.h"
#include "base/text/lines.h"
#include "base/text/sanitize_identifier.h"
#include "base/text/trim.h"
#include "base/text/utf8.h"

namespace brask {

namespace {

// These count only as the first segment: "cache/x" holds user data, "src/cache/x" doesn't.
constexpr auto kDataDirectories = std::to_array<std::string_view>(
    {"data", "secrets", "private", "user-data", "userdata", "storage", ".spark-user-data", ".git",
     "node_modules", "snapshots", "snapshot-blobs", "cache", ".cache", "tmp", "logs",
     "rewind-safety"});
constexpr auto kDataAnywhere =
    std::to_array<std::string_view>({".git", ".cache", "node_modules", ".spark-user-data"});
// Beginnings of a segment at any depth, which takes in ".env.local" and "spark.db-wal".
constexpr auto kDataBeginnings =
    std::to_array<std::string_view>({"spark.db", "spark.sqlite", ".env"});
constexpr auto kDataFiles = std::to_array<std::string_view>(
    {"storage.json", "state.json", "session.json", "sessions.json", "secrets.json",
     "credentials.json", "cookies.json", "memory.json", "id_rsa", "id_ed25519"});
// Compared with the file's name up to its first dot, so "secrets.prod.json" is caught.
constexpr auto kSecretStems = std::to_array<std::string_view>(
    {"secret", "secrets", "cookie", "cookies", "credential", "credentials"});
constexpr auto kSecretEndings = std::to_array<std::string_view>({"pem", "key", "p12", "pfx"});

bool is_in(const auto& names, std::string_view name) {
  return std::ranges::find(names, name) != names.end();
}

bool is_reserved_device_name(std::string_view name) {
  if (name.ends_with(' ') || name.ends_with('.')) return true;
  // Windows reserves these names with any extension, so "nul.txt" counts too, but "com10" doesn't.
  const std::string stem = to_lower(name.substr(0, name.find('.')));
  if (stem == "con" || stem == "prn" || stem == "aux" || stem == "nul") return true;
  return stem.size() == 4 && (stem.starts_with("com") || stem.starts_with("lpt")) &&
         stem[3] >= '1' && stem[3] <= '9';
}

// "a//b/" gives "a", "", "b" and "". The views point into the text behind `path`, which has to
// outlive them.
std::vector<std::string_view> segments_of(std::string_view path) {
  std::vector<std::string_view> segments;
  while (path.find('/') != path.npos) segments.push_back(take_until('/', path));
  segments.push_back(path);
  return segments;
}

}  // namespace

bool is_valid_spark_id(std::string_view id) {
  return !id.empty() && id.size() <= 128 && !id.starts_with('.') && !id.ends_with('.') &&
         id.find("..") == id.npos && is_plain_word(id, "-._");
}

std::string new_spark_id(std::string_view name) {
  std::string slug;
  bool was_gap = false;
  for (const char32_t character : characters_of(trim(name))) {
    // All beyond ASCII becomes a gap, and a run of gaps gives one dash: "Été 2" ends up as "t-2"
    // before the suffix.
    const char c = character < 0x80 ? static_cast<char>(character) : ' ';
    if (is_letter_or_digit(c)) {
      slug += to_lower(c);
    } else if (!slug.empty() && !was_gap) {
      slug += '-';
    }
    was_gap = !is_letter_or_digit(c);
    // Stops at 32 characters, so with a dash and eight more the id stays far below the 128
    // allowed.
    if (slug.size() > 31) break;
  }
  while (slug.ends_with('-')) slug.pop_back();
  return (slug.empty() ? "spark" : slug) + "-" + new_hex_id().substr(0, 8);
}

bool is_safe_spark_relative_path(std::string_view path) {
  if (path.empty() || path.size() > 512 || path.starts_with('~') || !is_utf8(path)) return false;
  constexpr std::string_view kNever = "\\:\"*<>?|";
  if (path.find_first_of(kNever) != path.npos || has_control_character(path)) return false;
  // The ban on empty segments rules out "/a", "a//b" and "a/". ".." falls to
  // is_reserved_device_name, since it ends with a dot.
  return std::ranges::all_of(segments_of(path), [](std::string_view segment) {
    return !segment.empty() && segment.size() <= 255 && !is_reserved_device_name(segment);
  });
}

bool is_user_data_path(std::string_view path) {
  const std::string lower = to_lower(path);
  std::vector<std::string_view> segments = segments_of(lower);
  // "/data" and "data//x" are then judged like "data" and "data/x".
  std::erase(segments, "");
  if (segments.empty()) return false;
  if (is_in(kDataDirectories, segments.front())) return true;
  for (const std::string_view segment : segments) {
    if (is_in(kDataAnywhere, segment)) return true;
    for (const std::string_view beginning : kDataBeginnings) {
      if (segment.starts_with(beginning)) return true;
    }
  }
  const std::string_view file = segments.back();
  const std::size_t last_dot = file.rfind('.');
  return is_in(kDataFiles, file) || is_in(kSecretStems, file.substr(0, file.find('.'))) ||
         (last_dot != file.npos && is_in(kSecretEndings, file.substr(last_dot + 1)));
}

std::string sanitize_path_component(std::string_view text) {
  const std::string name = plain_name(trim(text), "-._");
  // "." and ".." would name directories rather than a file.
  return name.empty() || name == "." || name == ".." ? "item" : name;
}

}  // namespace brask
