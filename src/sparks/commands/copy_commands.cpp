// Snapshots and bundles of Sparks.

#include "base/json/text_of.h"
#include "base/text/fill_in.h"
#include "sparks/bridges/spark_changes.h"
#include "sparks/commands/spark_commands.h"
#include "sparks/page/compile_page.h"
#include "sparks/store/spark_drafts.h"
#include "sparks/store/spark_snapshots.h"

namespace brask {

namespace {

// Lists name only the number of files in a snapshot, not the files themselves.
Json summary_of(const SparkSnapshot& snapshot) {
  return {{"versionId", snapshot.version_id},     {"sparkId", snapshot.spark_id},
          {"revision", snapshot.revision},        {"reason", snapshot.reason},
          {"contentHash", snapshot.content_hash}, {"createdAtMs", snapshot.created_at_ms},
          {"fileCount", snapshot.files.size()},   {"totalBytes", snapshot.total_bytes}};
}

// Builds the new record from the snapshot's copy before it touches the files of the Spark. Loading
// and compiling come ahead of restore_snapshot, so if either throws, the files have not been
// replaced yet.
Json roll_back(const SparkStore& store, SparkWorkers& workers, const Call& call) {
  const std::string id = spark_id_of(call);
  const std::string version = call.deciding_text("versionId", "version_id");
  Json result;
  // Both records are declared outside the locked block because the workers are told of them after
  // the lock is released.
  SparkRecord before, spark;
  {
    const auto turn = store.lock(id);
    const std::filesystem::path directory = store.existing_directory(id);
    before = store.load(id);
    const std::filesystem::path copy = files_of_snapshot(directory, version);
    spark = store.load_from(copy, id);
    // Edits that nobody had read yet are in the files only.
    if (!before.is_isolated()) read_sources(spark.source, copy);
    spark.return_from(before);
    // It is a new version, so that no later one writes over a copy that there is.
    spark.version = std::max(spark.version, store.last_version(before));
    begin_next_version(spark, before);
    spark.compiled_html = compile_spark_page(spark, directory);
    result = restore_snapshot(directory, version);
    // A review of before may have let it do more.
    if (before.is_isolated()) store.restore_manifest(id, copy);
    // The record is saved after the files are put back, so that what is saved here has the last
    // word over anything the snapshot brought.
    store.save(spark);
  }
  // The lock is free again here, so following the change and telling of it don't hold up others
  // who work on this Spark.
  workers.follow(before, spark);
  tell_spark_changed(call.events(), id, "snapshotRolledBack", {"spark-updated"},
                     {{"versionId", version}});
  return result;
}

// Turns a JSON list of names into permissions. The complaint is a template with one gap for the
// reason, so each caller's message says which parameter was wrong. One unknown name refuses the
// whole list, an entry that isn't text is looked up as an empty name, and repeated names stay in
// the result.
std::vector<SparkPermission> kinds_in(const Json& list, std::string_view complaint) {
  std::vector<SparkPermission> kinds;
  if (!list.array()) throw Failure(fill_in(complaint, "invalid type, expected a sequence"));
  for (const Json& entry : *list.array()) {
    const std::string_view name = entry.text().value_or("");
    const auto kind = from_word<SparkPermission>(name);
    if (!kind) throw Failure(fill_in(complaint, fill_in("unknown variant `{}`", name)));
    kinds.push_back(*kind);
  }
  return kinds;
}

// The manifest is made of the call's parameters, not of the stored record, so name, version and
// permissions in the bundle are those the caller gave. They are all read before the lock is taken:
// a bad request fails without waiting for others.
Json export_spark(const SparkStore& store, const Call& call) {
  const Json& params = call.params();
  SparkManifest manifest = {.kind = "spark", .id = spark_id_of(call)};
  const std::string archive = call.deciding_text("archivePath", "archive_path");
  manifest.name = call.deciding_text("name");
  manifest.version = call.deciding_text("version");
  manifest.entry = call.deciding_text("entry");
  manifest.description = text_of(params, {"description"});
  manifest.icon = text_of(params, {"icon"});
  manifest.source_revision = text_of(params, {"sourceRevision", "source_revision"});
  if (const Json* permissions = params.find("permissions")) {
    manifest.permissions = kinds_in(*permissions, "Invalid permissions: {}");
  }
  if (const Json* metadata = params.find("metadata")) {
    // Only the outer shape is checked; the values under each name go into the manifest as they
    // are.
    if (!metadata->object()) throw Failure("Invalid metadata: invalid type, expected a map");
    for (const auto& [name, value] : *metadata->object()) {
      manifest.metadata[std::string(std::string_view(name))] = value;
    }
  }
  const auto turn = store.lock(manifest.id);
  return export_bundle(store, manifest, archive);
}

}  // namespace

void add_spark_copy_commands(Router& router, const SparkStore& store, SparkWorkers& workers,
                             SparkBundles& bundles) {
  router.add("brask_spark_snapshot_list", [&](Call& call) {
    const std::string id = spark_id_of(call);
    // The lock is held while the list is made, so a rollback, which takes the same lock, can't
    // change the directory in between.
    const auto turn = store.lock(id);
    JsonArray all;
    for (const SparkSnapshot& snapshot : list_snapshots(store.existing_directory(id))) {
      all.push_back(summary_of(snapshot));
    }
    return all;
  });
  router.add("brask_spark_snapshot_capture", [&](Call& call) {
    const std::string id = spark_id_of(call);
    // A reason that is absent or isn't text becomes "manual"; it isn't an error.
    const std::string reason(call.params()["reason"].text().value_or("manual"));
    const auto turn = store.lock(id);
    return to_json(take_snapshot(store.existing_directory(id), reason));
  });
  router.add("brask_spark_snapshot_rollback", saves("spark", {"sparkId", "spark_id"}),
             [&](Call& call) { return roll_back(store, workers, call); });
  router.add("brask_spark_bundle_export", [&](Call& call) { return export_spark(store, call); });
  router.add("brask_spark_bundle_inspect", [&](Call& call) {
    return bundles.inspect(call.deciding_text("archivePath", "archive_path"));
  });
  router.add("brask_spark_bundle_import", [&](Call& call) {
    const std::string review = call.deciding_text("reviewId", "review_id");
    const Json* approved = call.params().find("approved");
    // An empty list is a valid answer and approves nothing, while an absent one is refused, so
    // that approval is never assumed.
    if (!approved) throw Failure("Missing approved Spark permissions");
    const Json result =
        bundles.install(review, kinds_in(*approved, "Invalid approved permissions: {}"));
    // This relies on install answering with a text "sparkId": the value is taken without a check.
    const std::string id(*result["sparkId"].text());
    // The record is read after the installation. Version 1 counts as a Spark that wasn't there
    // before; any other version is announced as an update.
    const bool is_new = store.load(id).version == 1;
    tell_spark_changed(call.events(), id, "bundleImported",
                       {is_new ? "spark-created" : "spark-updated"});
    return result;
  });
}

}  // namespace brask
