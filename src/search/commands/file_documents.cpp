/*
 * Finds the key of a file in an index, and reads the file into a document with its text, size,
 * time and checksum. Both start from paths whose links are resolved.
 */
#include "search/commands/file_documents.h"

#include <sys/stat.h>

#include <algorithm>
#include <cerrno>
#include <memory>

#include "base/files/link_target.h"
#include "base/files/read_file.h"
#include "base/text/utf8.h"
#include "search/files/repository_files.h"
#include "search/index/app_error.h"
#include "search/index/crc32.h"

namespace brask::search {

std::filesystem::path default_index(const std::filesystem::path& repo) {
  return link_target(repo) / kIndexDirectory;
}

DocKey key_of(const std::filesystem::path& repo, const std::filesystem::path& file) {
  const std::filesystem::path root = link_target(repo), path = link_target(file);
  // Compares whole parts of the paths, so `/a/repo2` isn't taken to be under `/a/repo`.
  const auto [root_end, rest] = std::ranges::mismatch(root, path);
  if (root_end != root.end()) {
    throw AppError(AppError::Kind::protocol,
                   "path " + path.string() + " is not under repo root " + root.string());
  }
  std::filesystem::path logical;
  std::for_each(rest, path.end(), [&](const auto& part) { logical /= part; });
  return {to_utf8(root.native()), to_utf8(logical.native())};
}

IndexDocument read_document(const std::filesystem::path& repo, const std::filesystem::path& file) {
  // Comes first, so that a file outside the repository fails before it is read.
  DocKey key = key_of(repo, file);
  auto text = with_io_errors([&] { return read_file(file); });
  struct stat status;
  if (!text || ::stat(file.c_str(), &status) != 0) throw io_error(file, text ? errno : ENOENT);
  // Times before 1970 become 0, since they would wrap as unsigned numbers. Fractions are dropped:
  // 12.7 seconds give 12'000'000'000.
  const auto seconds = static_cast<std::uint64_t>(std::max<std::int64_t>(status.st_mtim.tv_sec, 0));
  const DocMetadata metadata{
      .size = text->size(), .modified_ns = seconds * 1'000'000'000, .crc32 = crc32(*text)};
  return {std::move(key), std::make_shared<const std::string>(*std::move(text)), metadata};
}

}  // namespace brask::search
