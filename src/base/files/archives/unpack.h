// unpack: archives from elsewhere, written into one directory and nowhere else.
//
//   unpack(downloaded, folder, {.most_entries = 1000, .largest_total = 50 << 20});
#pragma once

#include <sys/types.h>

#include <cstdint>
#include <filesystem>
#include <functional>
#include <limits>
#include <string>
#include <string_view>

#include "base/failure.h"

namespace brask {

enum class ArchiveLinks {
  refused,  // symbolic links and hard links alike
  inside,   // those that lead to something in the directory
  any,      // a symbolic link may lead anywhere. Nothing is ever written through one.
};

// What an archive may hold. What is neither a file, a directory nor a link is passed over.
struct UnpackRules {
  static constexpr std::uint64_t kNoLimit = std::numeric_limits<std::uint64_t>::max();

  std::uint64_t most_entries = kNoLimit;
  // In bytes, as unpacked.
  std::uint64_t largest_file = kNoLimit;
  std::uint64_t largest_total = kNoLimit;
  ArchiveLinks links = ArchiveLinks::refused;
  // "/etc/hosts" becomes "etc/hosts" instead of being refused.
  bool cut_root = false;
  // Whether a ZIP may come from a Chinese Windows, which doesn't say what its names are in.
  bool has_chinese_names = false;
  // How many leading directories to leave out. What lies above them isn't unpacked.
  std::size_t dropped_directories = 0;
  // What becomes of a file's permission bits. Without it the umask is taken from them.
  std::function<mode_t(mode_t)> permissions = {};
  // Sees each name as the archive has it, before anything is written for it. It refuses one by
  // throwing.
  std::function<void(const std::string& name, bool is_directory)> judge = {};
};

struct UnpackError : Failure {
  enum class Kind {
    no_archive,       // of no format that we read
    damaged_entry,    // the list of what is in it
    damaged_content,  // one of its files
    outside,          // a name that leads out of the directory, or none at all
    link,
    too_many,
    too_large,  // one file
    too_large_total,
    not_written,  // the disk refused it
  };
  UnpackError(Kind kind, const std::string& text) : Failure(text), kind(kind) {}
  const Kind kind;
};

// Reads ZIP, and tar, also compressed with gzip, xz, bzip2 or zstd; the name of the file doesn't
// matter. The directory has to be there, and should be empty. Of a name that comes twice the last
// content counts. Throws UnpackError; what was written by then stays, also after a cancel.
void unpack(const std::filesystem::path& archive, const std::filesystem::path& directory,
            const UnpackRules& rules = {});
// The same for an archive in memory.
void unpack_bytes(std::string_view archive, const std::filesystem::path& directory,
                  const UnpackRules& rules = {});

}  // namespace brask
