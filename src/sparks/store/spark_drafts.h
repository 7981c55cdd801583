// Drafts: private copies of a Spark that somebody edits and tries before they take its place.
#pragma once

#include <cstdint>
#include <filesystem>
#include <optional>
#include <string>

#include "sparks/records/spark.h"

namespace brask {

// "draft.json". The sources lie beside it as files.
struct SparkDraftRecord {
  std::string app_id;
  std::string draft_id;
  std::uint32_t source_version = 0;  // of the Spark, when the draft was made
  std::string status;
  std::int64_t created_at = 0;
  std::int64_t updated_at = 0;
  std::string draft_root;
  SparkRecord app;
  // What the Spark could do when the user chose what the draft may. Until then it may the same.
  std::optional<Json> spark_permissions;

  static void fields(auto& f, auto& it) {
    f("appId", it.app_id, required);
    f("draftId", it.draft_id, required);
    f("sourceVersion", it.source_version, required);
    f("status", it.status, required);
    f("createdAt", it.created_at, required);
    f("updatedAt", it.updated_at, required);
    f("draftRoot", it.draft_root, required);
    f("app", it.app, required);
    f("sparkPermissions", it.spark_permissions);
  }

  // What the draft may do. What the user has taken from the Spark since the draft got it is gone
  // for both.
  Json permissions(const SparkRecord& spark) const;
};

// All take the directory of the Spark, whose lock the caller holds, and throw Failure.
std::filesystem::path draft_directory(const std::filesystem::path& spark, std::string_view draft);
SparkDraftRecord create_draft(const std::filesystem::path& directory, const SparkRecord& spark);
SparkDraftRecord load_draft(const std::filesystem::path& spark, const std::string& draft);
void save_draft(const std::filesystem::path& spark, SparkDraftRecord& draft);
void remove_draft(const std::filesystem::path& spark, std::string_view draft);

// Takes in what has been edited in the directory "source". Files that can't be read change nothing.
void read_sources(SparkSource& source, const std::filesystem::path& directory);

}  // namespace brask
