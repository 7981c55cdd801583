/*
 * Lists, shows, makes, changes and deletes Sparks for the router. Making and changing fill a
 * SparkRecord from the call, pass it through begin_next_version and compile_spark_page, save it
 * under the Spark's lock and then tell of the change. Deleting first stops what runs for the
 * Spark, then moves its directory aside and removes it. The handlers refer to the store and the
 * workers, which therefore have to live as long as the router calls them.
 */
#include "sparks/commands/spark_commands.h"

#include "base/crypto/random.h"
#include "base/json/texts_in.h"
#include "base/or_say.h"
#include "base/text/fill_in.h"
#include "base/text/os_error.h"
#include "base/text/trim.h"
#include "sparks/bridges/spark_changes.h"
#include "sparks/host_calls/host_call.h"
#include "sparks/page/compile_page.h"
#include "sparks/records/surfaces.h"
#include "sparks/store/customization.h"

namespace brask {

namespace fs = std::filesystem;

namespace {

SparkSource read_source(const Json& value) {
  return or_say("Invalid spark source", [&] { return from_json<SparkSource>(value); });
}

// The member by its name or its camelCase one, if it is there at all.
const Json* member_of(const Json& params, std::string_view name, std::string_view camel) {
  // The first name wins if both are given. A member that is there but null is still found, unlike
  // an absent one.
  const Json* member = params.find(name);
  return member ? member : params.find(camel);
}

std::optional<Json> read_surfaces(const Json& value) {
  // Null takes the surfaces away, whereas an absent member never gets here and leaves them alone.
  if (value.is_null()) return std::nullopt;
  const auto surfaces =
      or_say("Invalid spark_surfaces", [&] { return from_json<SparkSurfaceManifest>(value); });
  surfaces.validate();
  return to_json(surfaces);
}

void set_text(const Json& params, std::string_view name, std::string& text) {
  // An absent member, or one that is no text, leaves the old text; an empty one replaces it.
  if (const auto given = params[name].text()) text = *given;
}

std::string filled_or(const Json& params, std::string_view name, std::string_view standard) {
  const std::string_view text = params[name].text().value_or("");
  return std::string(is_blank(text) ? standard : text);
}

Json create(const SparkStore& store, const Call& call) {
  const Json& params = call.params();
  SparkRecord spark = {.name = call.deciding_text("name"), .version = 0};
  set_text(params, "description", spark.description);
  spark.icon = filled_or(params, "icon", kSparkIcon);
  spark.category = filled_or(params, "category", kSparkCategory);
  spark.tags = texts_in(params["tags"]);
  if (const Json* source = params.find("source")) spark.source = read_source(*source);
  const Json* permissions = params.find("permissions");
  spark.permissions = permissions ? *permissions : Json(JsonObject());
  if (const Json* chrome = params.find("chrome")) spark.chrome = *chrome;
  if (const Json* surfaces = member_of(params, "spark_surfaces", "sparkSurfaces")) {
    spark.spark_surfaces = read_surfaces(*surfaces);
  }
  if (const Json* context = member_of(params, "ai_context", "aiContext")) {
    spark.ai_context = *context;
  }
  spark.runtime_profile = "compatibility";
  // Without an id in the call this is empty when it goes to lock_new; the directory is asked for
  // after that.
  spark.id = call.optional_deciding_text("id", "sparkId", "spark_id").value_or("");
  const auto turn = store.lock_new(spark.id, spark.name);
  begin_next_version(spark, nullptr, false);
  spark.created_at = spark.updated_at;
  spark.compiled_html = compile_spark_page(spark, store.directory(spark.id));
  store.save(spark);
  tell_spark_changed(call.events(), spark.id, "created", {"spark-created"});
  return to_json(spark);
}

Json update(const SparkStore& store, SparkWorkers& workers, const Call& call) {
  const Json& params = call.params();
  const std::string id = call.deciding_text("sparkId", "spark_id", "id");
  // Being there is enough, even with an unchanged value.
  const bool changes_code = params.find("source") || params.find("permissions");
  // Outside the block, because the workers are given both records after the lock is released.
  SparkRecord before, spark;
  {
    const auto turn = store.lock(id);
    before = spark = store.load(id);
    // Comes before the changes and the save, so a refusal leaves the stored Spark as it was.
    if (changes_code) spark.refuse_if_isolated();
    set_text(params, "name", spark.name);
    set_text(params, "description", spark.description);
    set_text(params, "icon", spark.icon);
    set_text(params, "category", spark.category);
    if (params["tags"].array()) spark.tags = texts_in(params["tags"]);
    if (const Json* source = params.find("source")) spark.source = read_source(*source);
    if (const Json* permissions = params.find("permissions")) {
      spark.permissions = *permissions;
      // Worked out from the old record, as spark already holds the new permissions.
      spark.withdrawn_permissions = withdrawn_after(before.withdrawn_permissions.value_or(Json()),
                                                    before.permissions, spark.permissions);
    }
    if (const Json* chrome = params.find("chrome")) spark.chrome = *chrome;
    if (const Json* surfaces = member_of(params, "spark_surfaces", "sparkSurfaces")) {
      spark.spark_surfaces = read_surfaces(*surfaces);
    }
    begin_next_version(spark, before);
    spark.compiled_html = compile_spark_page(spark, store.directory(id));
    store.save(spark);
  }
  // Reached only if nothing above has thrown, so nobody is told of a version that failed to
  // compile or save.
  workers.follow(before, spark);
  tell_spark_changed(call.events(), id, "updated", {"spark-updated"});
  return to_json(spark);
}

void remove(const SparkStore& store, const std::string& id) {
  const fs::path directory = store.directory(id);
  const fs::path removed = store.root() / (std::string(kDeletedSpark) + new_uuid());
  // Two of them, so that moving the directory back can't overwrite the reason that the message
  // gives.
  std::error_code error, ignored;
  // Older versions kept drafts beside the Sparks.
  fs::remove_all(store.root() / ".drafts" / id, error);
  if (error) throw Failure("Failed to delete Spark drafts: " + os_error(error));
  // Has to be looked up before the directory moves, since the marker lies in it.
  if (fs::exists(directory / kBuiltInMarker)) note_deleted_built_in(store.root(), id);
  // Whoever still writes finds it gone, and half of it is never seen.
  fs::rename(directory, removed, error);
  // A Spark whose directory is already gone counts as deleted.
  if (error == std::errc::no_such_file_or_directory) return;
  if (!error) fs::remove_all(removed, error);
  if (!error) return;
  // Gives what is left its name back, so that deletion can be tried again. If the first rename was
  // what failed, this one finds nothing to move, which is ignored.
  fs::rename(removed, directory, ignored);
  throw Failure(fill_in("Failed to delete spark '{}': {}", id, os_error(error)));
}

}  // namespace

constexpr Taking kSavesSpark = saves("spark", {"sparkId", "spark_id", "id"});

void add_spark_commands(Router& router, const SparkStore& store, SparkWorkers& workers,
                        std::function<void(const std::string& id)> end_all) {
  router.add("brask_spark_list", [&](Call&) {
    JsonArray all;
    for (InstalledSpark& spark : store.installed()) all.push_back(std::move(spark.metadata));
    return all;
  });
  router.add("brask_spark_get", [&](Call& call) {
    const std::string id = call.deciding_text("sparkId", "spark_id", "appId", "id");
    // Keeps an update or a deletion from working on the Spark while it is read.
    const auto turn = store.lock(id);
    return to_json(store.load(id));
  });
  router.add("brask_spark_create", [&](Call& call) { return create(store, call); });
  router.add("brask_spark_update", kSavesSpark,
             [&](Call& call) { return update(store, workers, call); });
  // end_all is moved into the handler, which is called after this function has returned and its
  // parameter is gone.
  router.add("brask_spark_delete", kSavesSpark, [&, end_all = std::move(end_all)](Call& call) {
    const std::string id = call.deciding_text("sparkId", "spark_id", "id");
    // First, since this may take a while, and an open page starts its worker again.
    end_shell_calls(store.directory(id));
    workers.stop_with_drafts(id, "spark-deleted");
    {
      const auto turn = store.lock(id);
      // Before remove, since on Windows open files can keep a directory from being moved.
      end_all(id);
      remove(store, id);
    }
    tell_spark_changed(call.events(), id, "deleted", {"spark-deleted"});
    return Json();
  });
}

}  // namespace brask
