/*
 * Derives from a SparkRecord what others need of it, and moves it from version to version. A
 * change goes through begin_next_version, which raises the number and replaces the whole runtime
 * state; a return to a former version goes through return_from, which settles the permissions
 * against the present ones.
 */
#include "sparks/records/spark.h"

#include <limits>

#include "base/json/record_code.h"
#include "base/text/ascii.h"
#include "base/time/wall_clock.h"

template struct brask::RecordCode<brask::SparkRuntimeState>;
template struct brask::RecordCode<brask::SparkRecord>;
template struct brask::RecordCode<brask::SparkManifest>;

namespace brask {

// Without a profile a Spark is not isolated; the case of the word doesn't matter.
bool SparkRecord::is_isolated() const {
  return runtime_profile && equal_ignoring_case(*runtime_profile, kMarketStrict);
}

void SparkRecord::refuse_if_isolated() const {
  if (is_isolated()) {
    throw Failure(
        "This reviewed Spark is isolated. Import a newly reviewed package to change its code or "
        "permissions.");
  }
}

void SparkRecord::return_from(const SparkRecord& now) {
  // This has to come before the permissions, which are worked out from it.
  withdrawn_permissions = now.withdrawn_permissions;
  workspace_dir = now.workspace_dir;
  permissions = permissions_after_return(now.permissions, withdrawn_permissions.value_or(Json()),
                                         permissions);
}

Json metadata_of(const SparkRecord& spark) {
  Json all = to_json(spark);
  for (const auto name : {"source", "compiled_html", "ai_context"}) all.object()->erase(name);
  return all;
}

SparkManifest manifest_of(const SparkRecord& spark) {
  // Version 7 becomes "7.0.0", since a record counts in whole numbers only.
  return {
      .format_version = 1,
      .kind = "spark",
      .id = spark.id,
      .name = spark.name,
      .version = std::to_string(spark.version) + ".0.0",
      .description = spark.description.empty() ? std::nullopt : std::optional(spark.description),
      .icon = spark.icon,
      .entry = "source/index.html",
      .permissions = permission_kinds(spark.permissions),
      .metadata = {},
      .source_revision =
          spark.runtime ? std::optional(spark.runtime->source_revision) : std::nullopt};
}

bool needs_new_worker(const SparkRecord& before, const SparkRecord& now) {
  // Page, style and interface code don't matter to a worker. Packages are compared as read, so an
  // entry that npm_packages skips changes nothing here.
  return before.source.worker_js != now.source.worker_js ||
         npm_packages(before.source) != npm_packages(now.source) ||
         before.permissions != now.permissions;
}

void begin_next_version(SparkRecord& spark, const SparkSource* before, bool restart) {
  // At the largest number the version stays, as one more would wrap to 0.
  if (spark.version < std::numeric_limits<std::uint32_t>::max()) ++spark.version;
  spark.updated_at = unix_milliseconds();
  const std::string version = std::to_string(spark.version);
  // Must be read before `runtime` is replaced below, or packages still waiting would be forgotten
  // by the next change.
  const bool had_to_install = spark.runtime && spark.runtime->deps_dirty;
  const std::vector<NpmDep> packages = npm_packages(spark.source);
  const bool changed = !before || npm_packages(*before) != packages;
  spark.runtime = SparkRuntimeState{
      .source_revision = "rev-" + version,
      .content_hash = source_hash(spark.source),
      .deps_revision = "deps-" + version,
      .deps_dirty = !packages.empty() && (changed || had_to_install),
      .worker_restart_required = restart,
      .ui_recompile_required = false,
  };
}

void begin_next_version(SparkRecord& spark, const SparkRecord& before) {
  begin_next_version(spark, &before.source, needs_new_worker(before, spark));
}

}  // namespace brask
