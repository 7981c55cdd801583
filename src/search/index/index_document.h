// What the index knows of a document, and how a segment of documents describes itself.
#pragma once

#include <array>
#include <compare>
#include <cstdint>
#include <memory>
#include <string>
#include <string_view>

#include "base/json/record.h"

namespace brask::search {

// Sorts by the repository, then by the path, byte by byte.
struct DocKey {
  std::string repo_id;
  std::string logical_path;  // within the repository

  auto operator<=>(const DocKey&) const = default;
};
struct DocKeyView {
  std::string_view repo_id;
  std::string_view logical_path;

  DocKeyView() = default;
  DocKeyView(std::string_view repo_id, std::string_view logical_path)
      : repo_id(repo_id), logical_path(logical_path) {}
  DocKeyView(const DocKey& key) : repo_id(key.repo_id), logical_path(key.logical_path) {}
  explicit operator DocKey() const { return {std::string(repo_id), std::string(logical_path)}; }

  auto operator<=>(const DocKeyView&) const = default;
};

// Carried along; the index itself makes nothing of it.
struct DocMetadata {
  std::uint64_t size = 0;         // in bytes
  std::uint64_t modified_ns = 0;  // since 1970; 0 when it isn't known
  std::uint64_t crc32 = 0;        // of the content
  std::array<std::uint64_t, 3> unused{};

  bool operator==(const DocMetadata&) const = default;
};

struct IndexDocument {
  DocKey key;
  std::shared_ptr<const std::string> content;  // never null
  DocMetadata metadata;
};

// Where the text of a document is.
enum class DocSourceKind : std::uint8_t { inline_source, working_tree, git_blob };

// "SEGMENT_META.json"
struct SegmentMeta {
  std::string segment_id;
  std::uint64_t min_seq_no = 0;
  std::uint64_t max_seq_no = 0;
  std::uint32_t doc_count = 0;
  std::uint32_t live_doc_count = 0;
  bool created_by_merge = false;

  bool operator==(const SegmentMeta&) const = default;

  static void fields(auto& f, auto& meta) {
    f("segment_id", meta.segment_id, required);
    f("min_seq_no", meta.min_seq_no, required);
    f("max_seq_no", meta.max_seq_no, required);
    f("doc_count", meta.doc_count, required);
    f("live_doc_count", meta.live_doc_count, required);
    f("created_by_merge", meta.created_by_merge, required);
  }
};

}  // namespace brask::search
