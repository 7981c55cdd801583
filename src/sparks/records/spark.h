// SparkRecord: one Spark, with all that "spark.json" holds of it.
#pragma once

#include <cstdint>
#include <map>
#include <optional>
#include <string>
#include <vector>

#include "base/json/record.h"
#include "sparks/records/permissions.h"
#include "sparks/records/source.h"

namespace brask {

// What is to be done since the source of a Spark has changed.
struct SparkRuntimeState {
  std::string source_revision;
  std::string content_hash;
  std::string deps_revision;
  bool deps_dirty = false;  // packages are to be installed before the worker runs
  bool worker_restart_required = false;
  bool ui_recompile_required = false;

  static void fields(auto& f, auto& it) {
    f("source_revision", it.source_revision);
    f("content_hash", it.content_hash);
    f("deps_revision", it.deps_revision);
    f("deps_dirty", it.deps_dirty);
    f("worker_restart_required", it.worker_restart_required);
    f("ui_recompile_required", it.ui_recompile_required);
  }
};

inline constexpr std::string_view kSparkIcon = "sparkles";
inline constexpr std::string_view kSparkCategory = "utility";
inline constexpr std::string_view kMarketStrict = "market_strict";

struct SparkRecord {
  std::string id;
  std::string name;
  std::string description;
  std::string icon = std::string(kSparkIcon);
  std::string category = std::string(kSparkCategory);
  std::vector<std::string> tags;
  std::uint32_t version = 1;
  std::int64_t created_at = 0;  // both in milliseconds since 1970
  std::int64_t updated_at = 0;
  Json permissions;
  std::optional<Json> withdrawn_permissions;  // what the user has taken away
  std::optional<std::string> workspace_dir;   // of the project that it was made for
  std::optional<Json> chrome;
  std::optional<SparkRuntimeState> runtime;
  std::optional<std::string> runtime_profile;
  std::optional<Json> i18n;
  std::optional<std::string> display_name;
  std::optional<Json> spark_surfaces;
  SparkSource source;
  std::string compiled_html;
  std::optional<Json> ai_context;
  JsonObject others;  // of newer versions

  static void fields(auto& f, auto& it) {
    f("id", it.id, required);
    f("name", it.name, required);
    f("description", it.description);
    f("icon", it.icon);
    f("category", it.category);
    f("tags", it.tags);
    f("version", it.version, required);
    f("created_at", it.created_at, required);
    f("updated_at", it.updated_at, required);
    f("permissions", it.permissions);
    f("withdrawn_permissions", it.withdrawn_permissions);
    f("workspace_dir", it.workspace_dir);
    f("chrome", it.chrome);
    f("runtime", it.runtime);
    f("runtime_profile", it.runtime_profile);
    f("i18n", it.i18n);
    f("display_name", it.display_name);
    f("spark_surfaces", it.spark_surfaces);
    f("source", it.source);
    f("compiled_html", it.compiled_html);
    f("ai_context", it.ai_context);
    f.others(it.others);
  }

  // Came from a reviewed package: its code and its rights are what somebody has looked at.
  bool is_isolated() const;
  // Throws Failure when it is isolated.
  void refuse_if_isolated() const;
  // Takes the place of the Spark as it is `now`, of which this is a former version: what is the
  // user's and no version's stays.
  void return_from(const SparkRecord& now);
  // The name that the user sees.
  const std::string& title() const { return display_name ? *display_name : name; }
};

// All but the source and the page: "meta.json", and what lists show.
Json metadata_of(const SparkRecord& spark);

// "manifest.json". Packages have one as well.
struct SparkManifest {
  std::uint32_t format_version = 1;
  std::string kind = "brask-spark";
  std::string id;
  std::string name;
  std::string version;
  std::optional<std::string> description;
  std::optional<std::string> icon;
  std::string entry;
  std::vector<SparkPermission> permissions;
  std::map<std::string, Json> metadata;
  std::optional<std::string> source_revision;

  static void fields(auto& f, auto& it) {
    f("formatVersion", it.format_version);
    f("kind", it.kind);
    f("id", it.id, required);
    f("name", it.name, required);
    f("version", it.version, required);
    f("description", it.description);
    f("icon", it.icon);
    f("entry", it.entry, required);
    f("permissions", it.permissions);
    f("metadata", it.metadata, omit_if(it.metadata.empty()));
    f("sourceRevision", it.source_revision);
  }
};
SparkManifest manifest_of(const SparkRecord& spark);

// Whether a worker that runs what was there `before` is to be replaced.
bool needs_new_worker(const SparkRecord& before, const SparkRecord& now);

// Stamps a change: the next version, now. What a worker runs has changed when `restart` is set;
// `before` is the source that was there, if any.
void begin_next_version(SparkRecord& spark, const SparkSource* before, bool restart);
// The same for a Spark that was `before`, which tells whether its worker is to be replaced.
void begin_next_version(SparkRecord& spark, const SparkRecord& before);

}  // namespace brask
