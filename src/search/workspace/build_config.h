// BuildConfig: which repository is indexed, how, and where its index lies.
#pragma once

#include <filesystem>
#include <string>

#include "search/index/terms.h"
#include "search/protocol/requests.h"

namespace brask::search {

struct BuildConfig : protocol::RepoConfig {
  std::filesystem::path repo_path;     // the top folder of the working tree
  std::filesystem::path storage_root;  // for all that is kept about it

  bool operator==(const BuildConfig&) const = default;

  // With both paths absolute and plain, and without links where they exist.
  BuildConfig normalized() const;

  TokenizerOptions tokenizer_options() const;
  std::string tokenizer_name() const;  // "trigram" or "sparse-ngram"
};

// Names everything in a configuration that decides what stands in a base snapshot. One with
// another fingerprint can't be used.
std::string base_snapshot_config_fingerprint(const BuildConfig& config);

// The form of base snapshots that this version writes.
inline constexpr std::string_view kBaseSnapshotSchema = "segment-publish-v3";

}  // namespace brask::search
