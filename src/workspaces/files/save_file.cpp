/*
 * Reads local files whole and replaces them through a temporary file. Both reading for the
 * application and checking for conflicts use read_regular_file, so the same limits hold for both.
 * A checked save compares the hash first, then makes missing directories, and hands the same check
 * on to replace_checked for the replacement itself. Creating without overwriting takes a separate
 * way through create_file.
 */
#include "workspaces/files/save_file.h"

#include <sys/stat.h>

#include <algorithm>
#include <functional>
#include <system_error>

#include "base/crypto/encoding.h"
#include "base/crypto/hash.h"
#include "base/files/read_file.h"
#include "base/files/replace_checked.h"
#include "base/or_say.h"
#include "base/text/fill_in.h"
#include "base/text/or_os_error.h"
#include "base/text/os_error.h"
#include "base/text/utf8.h"
#include "base/text/utf8_fault.h"

namespace brask {

namespace fs = std::filesystem;

// The kind and size are looked at before read_file is called, as opening a pipe can wait for a
// writer and a huge file would fill memory. A failed stat and a directory both fall through, so
// that read_file decides what to answer. Exactly 256 MiB still passes.
std::optional<std::string> read_regular_file(const fs::path& path) {
  constexpr std::uintmax_t kLargest = 256 * 1024 * 1024;
  struct stat status;
  if (::stat(path.c_str(), &status) == 0 && !S_ISDIR(status.st_mode)) {
    if (!S_ISREG(status.st_mode)) throw Failure("it is no regular file");
    if (static_cast<std::uintmax_t>(status.st_size) > kLargest) {
      throw Failure(fill_in("it is larger than {} MiB", kLargest / (1024 * 1024)));
    }
  }
  return or_os_error("", [&] { return read_file(path); });
}

namespace {

// An empty hash says that the writer saw no file, so it passes only while there is none. A file of
// zero bytes still has a hash of its own and isn't mistaken for a missing one. The hashes are
// compared as text, so the expected one must be written as sha256_hex writes it.
void check_unchanged(const fs::path& path, const std::string& expected_hash) {
  const auto current = or_say(fill_in("Failed to inspect '{}' before writing", path.string()),
                              [&] { return read_regular_file(path); });
  using enum FileConflict::Kind;
  if (!current) {
    if (!expected_hash.empty()) throw FileConflict(removed);
  } else if (expected_hash.empty()) {
    throw FileConflict(exists);
  } else if (sha256_hex(*current) != expected_hash) {
    throw FileConflict(changed);
  }
}

// The failure text has two gaps, for the directory and for the system's error. A bare name such as
// "a.txt" has an empty parent, for which nothing is made.
void make_directories(const fs::path& directory, const char* failure) {
  std::error_code error;
  if (!directory.empty()) fs::create_directories(directory, error);
  if (error) throw Failure(fill_in(failure, directory.string(), os_error(error)));
}

void write_file_atomically(const fs::path& path, std::string_view bytes,
                           const std::function<void()>& check) {
  std::error_code ignored;
  const auto status = fs::status(path, ignored);
  if (fs::is_directory(status)) {
    throw Failure(fill_in("Path is a directory, not a file: '{}'", path.string()));
  }
  make_directories(path.parent_path(), "Failed to create directory '{}': {}");
  try {
    // A file that isn't there yet gets kOwnerOnly; for an existing one no mode is passed. Only
    // ReplaceError is caught, so a FileConflict from the check reaches the caller with its own
    // type.
    replace_checked(path, bytes, fs::exists(status) ? std::nullopt : std::optional(kOwnerOnly),
                    check);
  } catch (const ReplaceError& error) {
    throw Failure(fill_in(error.step == ReplaceError::Step::write
                              ? "Failed to write temporary file '{}': {}"
                              : "Failed to atomically replace '{}': {}",
                          path.string(), os_error(error.code())));
  }
}

}  // namespace

// The kind isn't stored: whoever catches this has only the text to tell the cases apart.
FileConflict::FileConflict(Kind kind)
    : Failure(std::string("FILE_CONFLICT: ") +
              (kind == Kind::removed  ? "File was removed after it was read"
               : kind == Kind::exists ? "File already exists; refresh before replacing it"
                                      : "File changed after it was read; refresh before saving")) {}

std::string encode_file_content(std::string bytes, bool as_base64) {
  if (as_base64) return to_base64(bytes);
  if (!is_utf8(bytes)) throw Failure(utf8_fault(bytes));
  // A disk image may be UTF-8 by chance, and the application would get six letters for each zero.
  constexpr std::ptrdiff_t kMostZeros = 1 << 20;
  // Zeros are valid UTF-8, so the test above lets them through. Up to 1,048,576 pass, which is 6
  // MiB at six letters each.
  if (std::ranges::count(bytes, '\0') > kMostZeros) throw Failure("The file is no text");
  return bytes;
}

std::string read_file_content(const fs::path& path, bool as_base64) {
  auto bytes = or_say(fill_in("Failed to read file '{}'", path.string()), [&] {
    auto content = read_regular_file(path);
    // Thrown inside or_say, so that a missing file is reported with its path like other read
    // failures. Encoding is done outside.
    if (!content) throw Failure(os_error(ENOENT));
    return *std::move(content);
  });
  return encode_file_content(std::move(bytes), as_base64);
}

void write_file_checked(const fs::path& path, std::string_view bytes,
                        const std::optional<std::string>& expected_hash) {
  // Without a hash this does nothing, and the save replaces whatever is there.
  const auto check = [&] {
    if (expected_hash) check_unchanged(path, *expected_hash);
  };
  check();  // before any directory is made
  write_file_atomically(path, bytes, check);
}

void create_file_with(const fs::path& path, std::string_view bytes, bool overwrite) {
  std::error_code ignored;
  const auto status = fs::status(path, ignored);
  if (fs::is_directory(status)) {
    throw Failure(fill_in("Path already exists and is a directory: '{}'", path.string()));
  }
  if (overwrite) return write_file_checked(path, bytes, std::nullopt);
  const auto taken = [&] { return Failure(fill_in("File already exists: '{}'", path.string())); };
  if (fs::exists(status)) throw taken();
  ensure_parent_directory(path);
  or_os_error(fill_in("Failed to create file '{}'", path.string()), [&] {
    // The file may have appeared since the look above, so the result of create_file decides, and
    // both cases give the same message.
    if (!create_file(path, bytes)) throw taken();
  });
}

void ensure_parent_directory(const fs::path& path) {
  make_directories(path.parent_path(), "Failed to create parent directory '{}': {}");
}

}  // namespace brask
