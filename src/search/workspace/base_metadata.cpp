/*
 * Keeps a snapshot's description in two files of its directory: the whole record as JSON, and the
 * key alone as a line of text. Writing replaces the record first and the key second. The readers
 * give nothing for a file that isn't there, and a record that can't be decoded ends in an error
 * that names the repository. A revision missing from the record is filled in from its key, so what
 * is read can hold more than what was written.
 */
#include "search/workspace/base_metadata.h"

#include "base/files/read_file.h"
#include "base/files/replace_file.h"
#include "base/json/record_code.h"
#include "base/text/filled.h"
#include "search/index/app_error.h"

// Makes the record's code here, in this one source file.
template struct brask::RecordCode<brask::search::WorkspaceBaseSnapshotMetadata>;

namespace brask::search {

namespace {

constexpr std::string_view kMetadataFile = "BASE_SNAPSHOT_META.json";
constexpr std::string_view kKeyFile = "BASE_SNAPSHOT_KEY";

}  // namespace

void write_base_metadata(const std::filesystem::path& snapshot,
                         const WorkspaceBaseSnapshotMetadata& metadata) {
  with_io_errors([&] {
    replace_file(snapshot / kMetadataFile, write_record_pretty(metadata));
    replace_file(snapshot / kKeyFile, metadata.snapshot_key + "\n");
  });
}

std::optional<WorkspaceBaseSnapshotMetadata> read_base_metadata(
    const std::filesystem::path& snapshot, const std::filesystem::path& repo_path) {
  const auto text = with_io_errors([&] { return read_file(snapshot / kMetadataFile); });
  if (!text) return std::nullopt;
  // The repository's path is used for the message only; the file is found by `snapshot`.
  auto metadata = decoded<WorkspaceBaseSnapshotMetadata>(
      *text, "base snapshot metadata for " + repo_path.string());
  if (!metadata.revision) metadata.revision = parse_snapshot_revision(metadata.snapshot_key);
  return metadata;
}

std::optional<std::string> read_base_key(const std::filesystem::path& snapshot) {
  return filled(with_io_errors([&] { return read_file(snapshot / kKeyFile); }));
}

std::optional<std::string> parse_snapshot_revision(std::string_view snapshot_key) {
  constexpr std::string_view kOfGit = "base-git-";
  if (!snapshot_key.starts_with(kOfGit)) return std::nullopt;
  snapshot_key.remove_prefix(kOfGit.size());
  const std::size_t end = snapshot_key.rfind('-');
  if (end == snapshot_key.npos || end == 0) return std::nullopt;
  return std::string(snapshot_key.substr(0, end));
}

}  // namespace brask::search
