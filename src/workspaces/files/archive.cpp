/*
 * Packs a file or directory into a ZIP beside it, and unpacks an archive into a new directory
 * beside it. Both keep their result under an UnfinishedPath until it is complete, and both let
 * put_under_free_name() find a name that isn't taken. Packing works under a temporary name and
 * renames at the end, while unpacking claims its directory first.
 */
#include "workspaces/files/archive.h"

#include <fcntl.h>

#include <cerrno>
#include <optional>
#include <string>

#include "base/async/descriptor.h"
#include "base/crypto/random.h"
#include "base/failure.h"
#include "base/files/archives/pack.h"
#include "base/files/archives/unpack.h"
#include "base/files/rename.h"
#include "base/files/unfinished_path.h"
#include "base/or_say.h"
#include "base/text/ascii.h"
#include "base/text/fill_in.h"
#include "base/text/os_error.h"
#include "base/text/utf8.h"
#include "settings/config/language.h"
#include "workspaces/files/copy_tree.h"

namespace brask {

namespace {

namespace fs = std::filesystem;

// What the name of the archive says about its content; nothing when it is no archive.
std::optional<std::string> stem_of_archive(const std::string& name) {
  // Suffixes match in any case, while the stem keeps its own: "Photos.TAR.GZ" has 13 characters,
  // loses 7 and gives "Photos".
  const std::string folded = to_lower(name);
  for (const std::string_view suffix : {".tar.gz", ".tgz", ".zip", ".tar"}) {
    if (folded.ends_with(suffix)) return name.substr(0, name.size() - suffix.size());
  }
  return std::nullopt;
}

}  // namespace

fs::path compress_path(const fs::path& given) {
  // A trailing slash leaves no filename: "/a/docs/" becomes "/a/docs", so the archive is
  // "docs.zip".
  const fs::path source = given.has_filename() ? given : given.parent_path();
  if (std::error_code error; !fs::exists(source, error)) {
    throw Failure(fill_in("Path does not exist: '{}'", given.string()));
  }
  if (source.parent_path().empty()) {
    throw Failure("Cannot determine parent directory for compression");
  }
  const std::string name = source.filename();
  // "/" is its own parent and so passes the check above; its empty name stops it here.
  if (name.empty() || !is_utf8(name)) throw Failure("Invalid file name for compression");

  // It gets its name when all of it is there.
  UnfinishedPath archive(source.parent_path() / (".brask-zip-" + new_hex_id() + ".tmp"));
  const fs::path& staged = archive.path();
  // O_EXCL refuses a file that is already there. This one lies beside the source, not in it, so a
  // directory can't pack its own archive.
  const Descriptor file(::open(staged.c_str(), O_WRONLY | O_CREAT | O_EXCL | O_CLOEXEC, 0666));
  if (!file) {
    throw Failure(fill_in("Failed to create file '{}': {}", staged.string(), os_error(errno)));
  }
  try {
    pack_zip(source, file.get());
  } catch (const Failure& failure) {
    throw Failure(
        fill_in("Failed to compress '{}': archive utility ('tar'/'zip') unavailable or failed: {}",
                source.string(), failure.what()));
  }
  const auto put = [&](const fs::path& place) {
    try {
      rename_to_new(staged, place);
      return true;
    } catch (const std::system_error& error) {
      // False asks for another name; other errors end the search.
      if (error.code() == std::errc::file_exists) return false;
      throw Failure(
          fill_in("Failed to create file '{}': {}", place.string(), os_error(error.code())));
    }
  };
  const fs::path packed = put_under_free_name(source.parent_path() / (name + ".zip"), put);
  save_for_good(packed.parent_path());
  return packed;
}

fs::path decompress_path(const fs::path& archive) {
  if (std::error_code error; !fs::is_regular_file(archive, error)) {
    throw Failure(fill_in("Archive file does not exist: '{}'", archive.string()));
  }
  if (archive.parent_path().empty()) {
    throw Failure("Cannot determine parent directory for archive");
  }
  const std::string name = archive.filename();
  if (!is_utf8(name)) throw Failure("Invalid archive filename");
  const auto stem = stem_of_archive(name);
  if (!stem) {
    throw Failure(
        fill_in("Unsupported archive format for '{}': expected .zip, .tar.gz, .tgz, or .tar",
                archive.string()));
  }
  // A file called just ".zip" has an empty stem and unpacks into "archive".
  const fs::path wanted = archive.parent_path() / (stem->empty() ? "archive" : *stem);
  const fs::path directory = put_under_free_name(wanted, [](const fs::path& place) {
    std::error_code error;
    const bool made = fs::create_directory(place, error);
    // An existing directory gives false without an error, something else of that name may give
    // file_exists; both count as taken.
    if (!error || error == std::errc::file_exists) return made;
    throw Failure(fill_in("Failed to create extraction directory: {}", os_error(error)));
  });
  // Takes charge only of a directory that was created just now, so clearing up after a failure
  // can't remove an older one. finish() ends this.
  UnfinishedPath unpacked(directory);
  or_say(fill_in("Failed to decompress '{}': extraction utility failed", archive.string()), [&] {
    unpack(archive, directory,
           {.links = ArchiveLinks::any,
            .cut_root = true,
            .has_chinese_names = user_language() != Language::english});
  });
  save_for_good(directory);
  return unpacked.finish();
}

}  // namespace brask
