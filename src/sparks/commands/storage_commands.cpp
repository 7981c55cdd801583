// What Sparks keep for themselves: values by keys, and tables.

#include "base/or_say.h"
#include "base/text/fill_in.h"
#include "sparks/bridges/spark_changes.h"
#include "sparks/commands/spark_commands.h"
#include "sparks/store/app_storage.h"
#include "sparks/store/spark_drafts.h"
#include "sparks/store/sql_values.h"

namespace brask {

namespace {

namespace fs = std::filesystem;

Json use_storage(const SparkStore& store, const Call& call) {
  const std::string operation = call.deciding_text("op");
  const std::string id = spark_id_of(call);
  const std::string key = call.deciding_text("key");
  // Covers "draftGet" and "draftSet". Other operations that begin so are refused below, before a
  // path is made.
  const bool is_draft = operation.starts_with("draft");
  const bool reads = operation == "get" || operation == "draftGet";
  if (!reads && operation != "set" && operation != "draftSet") {
    throw Failure(fill_in("Unsupported brask_spark_storage op: '{}'", operation));
  }
  fs::path directory = store.directory(id);
  if (is_draft) directory = draft_directory(directory, call.deciding_text("draftId", "draft_id"));
  // The Spark's own lock also serves its drafts, so calls for one Spark take turns even when they
  // use different directories.
  const auto turn = store.lock(id);
  if (reads) return load_app_storage(directory)[key];
  // Reached by writes alone, so a read does not make the directory here.
  fs::create_directories(directory);
  const Json& value = call.value("value");
  // A null is handed on as no value, not as a value to keep.
  save_app_storage(directory, key, value.is_null() ? std::nullopt : std::optional(value));
  return {};
}

struct Statement {
  std::string id;
  std::string sql;
  JsonArray values;
};

// Reads all of the call before a database is opened, so malformed values are refused without
// touching one.
Statement statement_of(const Call& call) {
  Statement statement = {spark_id_of(call), call.deciding_text("sql"), {}};
  const Json* params = call.params().find("params");
  if (!params) return statement;
  or_say("Invalid SQL params", [&] {
    if (!params->array()) throw JsonError("invalid type, expected a sequence");
    statement.values = *params->array();
    for (Json& value : statement.values) {
      // ["integer", 7] says the same.
      const JsonArray* pair = value.array();
      // The new object is built from copies before it replaces the array that pair points into.
      // For the example it is {"type": "integer", "value": 7}; arrays of other lengths go to the
      // check as they are.
      if (pair && pair->size() == 2) value = {{"type", pair->front()}, {"value", pair->back()}};
      check_sql_value(value);
    }
  });
  return statement;
}

// The permission is required anew for each statement. The lock ends with this function, so the
// statement itself runs without it, and a long query does not hold up other commands that need the
// lock.
SparkDatabases::Opened open_database(const SparkStore& store, SparkDatabases& databases,
                                     const std::string& id) {
  const auto turn = store.lock(id);
  store.require(id, SparkPermission::db,
                fill_in("spark {} does not declare required permission `db`", id));
  return databases.open(store.existing_directory(id));
}

}  // namespace

constexpr Taking kStores = quick_for_spark(saves("spark storage", {"sparkId", "spark_id", "key"}));
constexpr Taking kTellsDatabase = quick_for_spark(tells("spark database", {"sparkId", "spark_id"}));

void add_spark_storage_commands(Router& router, const SparkStore& store,
                                SparkDatabases& databases) {
  router.add("brask_spark_storage", kStores, [&](Call& call) { return use_storage(store, call); });
  router.add("brask_spark_db_execute", kTellsDatabase, [&](Call& call) {
    const Statement it = statement_of(call);
    // The opened database is a temporary that lives until the statement is done.
    return Json(open_database(store, databases, it.id)->execute(it.sql, it.values));
  });
  router.add("brask_spark_db_query", quick_for_spark(), [&](Call& call) {
    const Statement it = statement_of(call);
    return open_database(store, databases, it.id)->query(it.sql, it.values);
  });
}

}  // namespace brask
