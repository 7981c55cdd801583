/*
 * Brings a configuration into one plain form and derives from it the tokenizer's settings and the
 * fingerprint that ties a base snapshot to the settings it was built with.
 */
#include "search/workspace/build_config.h"

#include <algorithm>
#include <cstdint>
#include <limits>

#include "base/text/fill_in.h"
#include "search/files/repository_paths.h"
#include "search/index/bytes.h"
#include "search/index/crc32.h"

namespace brask::search {

BuildConfig BuildConfig::normalized() const {
  BuildConfig config = *this;
  config.repo_path = normalize_path(repo_path);
  config.storage_root = normalize_path(storage_root);
  // Who looks whether a file is larger asks for one byte more.
  constexpr auto kLargest = std::numeric_limits<std::uint64_t>::max() - 1;
  // With the largest 64-bit number, one byte more would wrap to 0, and CommitTexts would then read
  // files as empty.
  config.max_file_size = std::min(max_file_size, kLargest);
  return config;
}

TokenizerOptions BuildConfig::tokenizer_options() const {
  return {min_sparse_len, max_sparse_len,
          tokenizer == protocol::TokenizerModeConfig::trigram ? TokenizerMode::trigram
                                                              : TokenizerMode::sparse_ngram};
}

std::string BuildConfig::tokenizer_name() const {
  return tokenizer == protocol::TokenizerModeConfig::trigram ? "trigram" : "sparse-ngram";
}

// Any change to the texts or their order here makes existing snapshots unusable. Both paths are
// left out, as they don't decide what is indexed by content settings.
std::string base_snapshot_config_fingerprint(const BuildConfig& config) {
  const bool no_ignore = config.corpus_mode == protocol::CorpusModeConfig::no_ignore;
  std::string settings = "index-engine-postings-v2";
  settings += config.tokenizer_name();
  settings += no_ignore ? "no-ignore" : "ignore";
  settings += config.include_hidden ? '\1' : '\0';
  append_number(settings, config.max_file_size);
  append_number(settings, config.min_sparse_len);
  append_number(settings, config.max_sparse_len);
  // The checksum in base 16, eight characters wide, then the schema, so a new schema changes the
  // fingerprint even with equal settings.
  return padded(crc32(settings), 8, 16).append("-").append(kBaseSnapshotSchema);
}

}  // namespace brask::search
