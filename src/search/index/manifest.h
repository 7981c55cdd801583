// Manifest: one published state of an index. Readers open exactly the segments that it
// names.
#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <vector>

#include "base/json/record.h"

namespace brask::search {

// All three are names of files or directories, too.
using ManifestId = std::string;
using SegmentId = std::string;
using DeleteSegmentId = std::string;

// Every change of a document has a sequence number; a segment knows the lowest and the
// highest of its own.
struct SegmentRef {
  SegmentId id;
  std::uint64_t min_seq_no = 0;
  std::uint64_t max_seq_no = 0;
  std::uint32_t doc_count = 0;
  std::uint64_t size_bytes = 0;  // of the documents

  bool operator==(const SegmentRef&) const = default;

  static void fields(auto& f, auto& it) {
    f("id", it.id, required);
    f("min_seq_no", it.min_seq_no, required);
    f("max_seq_no", it.max_seq_no, required);
    f("doc_count", it.doc_count, required);
    f("size_bytes", it.size_bytes, required);
  }
};

struct DeleteSegmentRef {
  DeleteSegmentId id;
  std::uint64_t min_seq_no = 0;
  std::uint64_t max_seq_no = 0;
  std::uint32_t delete_count = 0;
  std::uint64_t size_bytes = 0;

  bool operator==(const DeleteSegmentRef&) const = default;

  static void fields(auto& f, auto& it) {
    f("id", it.id, required);
    f("min_seq_no", it.min_seq_no, required);
    f("max_seq_no", it.max_seq_no, required);
    f("delete_count", it.delete_count, required);
    f("size_bytes", it.size_bytes, required);
  }
};

// Of segments or delete segments.
std::vector<std::string> ids_of(const auto& refs) {
  std::vector<std::string> ids;
  for (const auto& ref : refs) ids.push_back(ref.id);
  return ids;
}
std::uint64_t bytes_of(const auto& refs) {
  std::uint64_t bytes = 0;
  for (const auto& ref : refs) bytes += ref.size_bytes;
  return bytes;
}

// The files of a git commit.
struct GitBase {
  static constexpr std::string_view tag = "git_base";

  std::string head_commit;
  std::string config_fingerprint;
  std::string repo_root;
  std::uint64_t document_count = 0;
  std::optional<ManifestId> parent_manifest_id;   // of what it was advanced from
  std::vector<SegmentId> foundation_segment_ids;  // of the last full build
  std::uint32_t delta_depth = 0;                  // advances since then
  std::uint64_t delta_bytes = 0;

  bool operator==(const GitBase&) const = default;

  static void fields(auto& f, auto& it) {
    f("head_commit", it.head_commit, required);
    f("config_fingerprint", it.config_fingerprint, required);
    f("repo_root", it.repo_root, required);
    f("document_count", it.document_count, required);
    f("parent_manifest_id", it.parent_manifest_id, null_when_absent);
    f("foundation_segment_ids", it.foundation_segment_ids, required);
    f("delta_depth", it.delta_depth, required);
    f("delta_bytes", it.delta_bytes, required);
  }
};

// What differs from a base in the working tree.
struct WorkspaceOverlay {
  static constexpr std::string_view tag = "workspace_overlay";

  ManifestId base_manifest_id;
  std::string observed_head;
  std::uint64_t probe_epoch = 0;

  bool operator==(const WorkspaceOverlay&) const = default;

  static void fields(auto& f, auto& it) {
    f("base_manifest_id", it.base_manifest_id, required);
    f("observed_head", it.observed_head, required);
    f("probe_epoch", it.probe_epoch, required);
  }
};

struct ManifestSource : Tagged<"kind", GitBase, WorkspaceOverlay> {
  using Tagged::Tagged;
};

// A new one is the state of an index that has never published any.
struct Manifest {
  ManifestId manifest_id = "manifest-0000000000000000";
  std::uint64_t generation = 0;
  std::uint64_t created_at_unix_ms = 0;
  std::uint64_t committed_seq_no = 0;
  std::uint64_t refreshed_seq_no = 0;
  std::uint64_t writer_epoch = 0;
  std::string schema_fingerprint = "uninitialized";
  std::vector<SegmentRef> active_segments;
  std::vector<DeleteSegmentRef> active_delete_segments;
  std::optional<ManifestSource> source;

  bool operator==(const Manifest&) const = default;

  static void fields(auto& f, auto& it) {
    f("manifest_id", it.manifest_id, required);
    f("generation", it.generation, required);
    f("created_at_unix_ms", it.created_at_unix_ms, required);
    f("committed_seq_no", it.committed_seq_no, required);
    f("refreshed_seq_no", it.refreshed_seq_no, required);
    f("writer_epoch", it.writer_epoch, required);
    f("schema_fingerprint", it.schema_fingerprint, required);
    f("active_segments", it.active_segments, required);
    f("active_delete_segments", it.active_delete_segments, required);
    f("source", it.source);
  }
};

// "manifest-" and the generation in 16 digits at least.
ManifestId manifest_id_of(std::uint64_t generation);

}  // namespace brask::search
