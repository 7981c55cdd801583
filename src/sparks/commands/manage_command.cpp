// "brask_spark_manage": the upkeep of one Spark, by operations.

#include <algorithm>

#include "base/files/read_file.h"
#include "base/json/first_member.h"
#include "base/or_say.h"
#include "base/text/fill_in.h"
#include "base/text/os_error.h"
#include "base/text/trim.h"
#include "base/text/utf8.h"
#include "base/time/wall_clock.h"
#include "sparks/bridges/spark_changes.h"
#include "sparks/commands/spark_commands.h"
#include "sparks/page/compile_page.h"
#include "sparks/store/customization.h"
#include "sparks/store/spark_drafts.h"
#include "sparks/store/spark_files.h"

namespace brask {

namespace fs = std::filesystem;

namespace {

// This is 67108864 bytes, and a file of exactly that size still passes. It holds for each file by
// itself, not for the folder as a whole.
constexpr std::uintmax_t kMostImported = 64 * 1024 * 1024;

// What the operations share: the store, the workers and one way to edit a record. It holds
// references, so both must outlive the handler that keeps a copy of it.
struct Manager {
  const SparkStore& store;
  SparkWorkers& workers;

  // Lets `change` work on the Spark, and saves it.
  SparkRecord change(const std::string& id, auto change, bool customizes = true) const {
    // The lock spans loading, changing and saving, so no other holder of it can save in between
    // and have its edit lost. It is released on return, before callers tell workers or pages.
    const auto turn = store.lock(id);
    SparkRecord spark = store.load(id);
    // If the change throws, nothing is saved, so an operation may refuse from within it. The time
    // is set afterwards, so the change still sees the former one.
    change(spark);
    spark.updated_at = unix_milliseconds();
    store.save(spark, customizes);
    return spark;
  }
};

Json rename(const Manager& on, const Call& call) {
  const std::string id = spark_id_of(call);
  const auto name = filled_deciding_text(call.params(), {"displayName", "display_name"});
  // The name outlives an update of ours, so the Spark stays as we made it.
  const SparkRecord spark = on.change(
      id, [&](SparkRecord& it) { it.display_name = name; }, false);
  tell_spark_changed(call.events(), id, "renamed", {"spark-updated"});
  return metadata_of(spark);
}

Json set_icon(const Manager& on, const Call& call) {
  const std::string id = spark_id_of(call);
  const std::string icon = call.deciding_text("icon");
  // Unlike a new name, a new icon is saved as a customization, since `customizes` keeps its
  // default.
  const SparkRecord spark = on.change(id, [&](SparkRecord& it) { it.icon = icon; });
  tell_spark_changed(call.events(), id, "iconUpdated", {"spark-updated"});
  return metadata_of(spark);
}

// What a review hasn't seen can't be granted later.
void check_reviewed(const Manager& on, const SparkRecord& spark, SparkPermission permission,
                    const std::string& refusal) {
  // Only isolated Sparks are held to their review; for others this does nothing. It is called
  // inside the change, ahead of the grant, so that a refusal leaves the stored record untouched.
  if (spark.is_isolated()) on.store.require(spark.id, permission, refusal);
}

Json grant_workspace(const Manager& on, const Call& call) {
  const auto grant = [&](SparkRecord& spark) {
    check_reviewed(on, spark, SparkPermission::brask_workspace,
                   "Workspace access is outside this Spark's review");
    grant_workspaces(spark.permissions);
  };
  on.change(spark_id_of(call), grant, false);  // an update of ours keeps what was granted
  return {};
}

Json grant_path(const Manager& on, const Call& call) {
  const std::string id = spark_id_of(call);
  const std::string path = call.deciding_text("path");
  const auto grant = [&](SparkRecord& spark) {
    check_reviewed(on, spark, SparkPermission::fs,
                   "Filesystem access is outside this Spark's review");
    grant_reading(spark.permissions, path);
  };
  on.change(id, grant, false);
  return {};
}

// Makes the page anew from the source in the record. Unlike sync_from_files it doesn't call
// read_sources and begins no new version, so edits in the files alone are not picked up.
Json recompile(const Manager& on, const Call& call) {
  const std::string id = spark_id_of(call);
  on.change(
      id,
      [&](SparkRecord& spark) {
        spark.compiled_html = compile_spark_page(spark, on.store.directory(id));
        if (spark.runtime) spark.runtime->ui_recompile_required = false;
      },
      false);
  tell_spark_changed(call.events(), id, "recompiled", {"spark-recompiled", "spark-updated"});
  return {{"success", true}, {"warnings", JsonArray()}};
}

Json sync_from_files(const Manager& on, const Call& call) {
  const std::string id = spark_id_of(call);
  SparkRecord before;
  const SparkRecord spark = on.change(id, [&](SparkRecord& it) {
    it.refuse_if_isolated();
    // Copied before the files are read, since the old texts are needed for the comparison, for the
    // next version and for the workers.
    before = it;
    read_sources(it.source, on.store.directory(id));
    // The version before keeps the only copy of what was there.
    if (it.source != before.source) begin_next_version(it, before);
    // This runs even if the texts are the same; the Spark then keeps its version but still gets a
    // fresh page.
    it.compiled_html = compile_spark_page(it, on.store.directory(id));
  });
  on.workers.follow(before, spark);
  tell_spark_changed(call.events(), id, "synced", {"spark-recompiled", "spark-updated"});
  return to_json(spark);
}

Json install_packages(const Manager& on, const Call& call) {
  const std::string id = spark_id_of(call);
  SparkWorkerSpec spec;
  {
    const auto turn = on.store.lock(id);
    const SparkRecord spark = on.store.load(id);
    spark.refuse_if_isolated();
    spec = worker_spec(on.store, spark, std::nullopt);
  }
  const PackageInstall result = on.workers.install(spec);
  if (result.success) {
    tell_spark_changed(call.events(), id, "deps-installed", {"spark-updated"});
  }
  // A failed installation is an answer too, with its output and errors, so the page can show them;
  // only a successful one is announced.
  return {{"success", result.success}, {"stdout", result.output}, {"stderr", result.errors}};
}

Json versions(const Manager& on, const Call& call) {
  const std::string id = spark_id_of(call);
  const auto turn = on.store.lock(id);
  const auto numbers = on.store.versions(id);
  return JsonArray(numbers.begin(), numbers.end());
}

Json roll_back(const Manager& on, const Call& call) {
  const std::string id = spark_id_of(call);
  const auto number = call.params()["version"].natural();
  if (!number) throw Failure("Missing 'version' parameter");
  // Capped before it is narrowed, because the cast alone would wrap: 4294967297 would become 1 and
  // bring back the wrong version. Capped, it asks for 4294967295 instead.
  const auto version = static_cast<std::uint32_t>(std::min<std::uint64_t>(*number, UINT32_MAX));
  SparkRecord before;
  const SparkRecord spark = on.change(id, [&](SparkRecord& now) {
    // Loading the old version replaces the whole record, so the present one must be copied first;
    // the steps below still need it.
    before = now;
    before.refuse_if_isolated();
    now = on.store.load_version(id, version);
    now.return_from(before);
    // Going back from version 9 to version 4 makes a new version counted from the last one there
    // is, not from 4, so the versions in between are kept.
    now.version = on.store.last_version(before);
    begin_next_version(now, before);
    now.compiled_html = compile_spark_page(now, on.store.directory(id));
  });
  on.workers.follow(before, spark);
  // The number told is that of the new version, not the one that was asked for.
  tell_spark_changed(call.events(), id, "rolledBack", {"spark-updated"},
                     {{"version", spark.version}});
  return to_json(spark);
}

Json customization(const Manager& on, const Call& call) {
  return to_json(load_customization(on.store.directory(spark_id_of(call))));
}

Json decline_update(const Manager& on, const Call& call) {
  const std::string id = spark_id_of(call);
  const std::int64_t now = unix_milliseconds();
  // An absent number counts as 1, and one that is too large is capped rather than wrapped, as in
  // roll_back.
  const auto version = static_cast<std::uint32_t>(std::min<std::uint64_t>(
      first_natural(call.params(), {"builtinVersion", "builtin_version"}).value_or(1), UINT32_MAX));
  const std::string hash(deciding_text(call.params(), {"sourceHash", "source_hash"}).value_or(""));
  const auto turn = on.store.lock(id);
  const fs::path directory = on.store.existing_directory(id);
  auto state = take_customization(directory);
  // A Spark without customization data starts with that of a built-in one, so that there is a
  // place to note the refusal.
  if (!state) state = customized_built_in(id, version);
  // It stays declined as long as the Spark is what it is now.
  const SparkRecord spark = on.store.load(id);
  // The entry is added to the end without a look at earlier ones, so declining the same update
  // twice leaves two entries, each with the state of the Spark at its time.
  state->declined_builtin_updates.push_back(
      {version, hash, now, spark.version, spark.updated_at, state->last_applied_draft_id});
  state->updated_at = now;
  save_customization(directory, *state);
  return to_json(*state);
}

// Never by a link: the page would get to see what lies at its end.
std::optional<std::string> read_imported(const fs::path& folder, std::string_view name) {
  // A missing file and anything that isn't a plain file look the same to the caller: no text.
  if (inspect_spark_entry(folder, name) != SparkEntry::file) return std::nullopt;
  const fs::path file = folder / name;
  std::error_code error;
  // If the size can't be found, file_size gives the largest number there is, so such a file is
  // refused here instead of being read without a limit.
  if (fs::file_size(file, error) > kMostImported) {
    throw Failure(fill_in("Spark file is too large: '{}'", to_utf8(file.string())));
  }
  return read_file(file);
}

// Makes a record from a folder with or without "spark.json". Both ways then lose their permissions
// and have their empty texts filled from files. Nothing is stored here, so a throw leaves no trace
// in the store.
SparkRecord read_folder(const std::string& path) {
  SparkRecord spark;
  const fs::path folder(path);
  std::optional<std::string> stored;
  try {
    stored = read_imported(folder, "spark.json");
  } catch (const std::system_error& error) {
    throw Failure("Failed to read spark.json: " + os_error(error.code()));
  }
  if (stored) {
    spark = or_say("Invalid spark.json", [&] { return parse_record<SparkRecord>(*stored); });
  } else {
    // The added empty part evens out a slash at the end: "apps/clock" and "apps/clock/" both give
    // "clock". For the root of the file system the name is empty, and the fallback below is used.
    const std::string name = (folder / "").parent_path().filename();
    // The version starts at 0 because there is no earlier record, and begin_next_version makes the
    // first one from it.
    spark = {.name = is_utf8(name) && !name.empty() ? name : "imported-spark", .version = 0};
    begin_next_version(spark, nullptr, false);
    spark.created_at = spark.updated_at;
    spark.runtime_profile = "compatibility";
    spark.runtime.reset();
  }
  // Who has made the folder has no say in what the Spark may do here.
  spark.permissions = JsonObject();
  spark.withdrawn_permissions.reset();
  spark.workspace_dir.reset();
  for (const SourceText& text : kSourceTexts) {
    // A text inside "spark.json" wins over a file of the same kind; files fill only the gaps.
    if (!(spark.source.*text.text).empty()) continue;
    std::string name = fill_in("source/{}", text.file);
    auto found = read_imported(folder, name);
    // The folder itself is searched only if "source" has no such file; an empty file there ends
    // the search. The name is set anew so that the message below names the file that was read.
    if (!found) found = read_imported(folder, name = text.file);
    if (!found) continue;
    // A zero byte is valid UTF-8, so it needs a check of its own.
    if (!is_utf8(*found) || found->find('\0') != found->npos) {
      throw Failure(fill_in("Spark file is not UTF-8: '{}'", name));
    }
    spark.source.*text.text = *std::move(found);
  }
  // A script may make the whole page.
  if (is_blank(spark.source.html) && is_blank(spark.source.ui_js)) {
    throw Failure(fill_in("No page in '{}': a Spark needs an \"index.html\"", path));
  }
  return spark;
}

Json import_folder(const Manager& on, const Call& call) {
  const std::string path = call.deciding_text("path");
  std::error_code error;
  if (!fs::is_directory(path, error)) {
    throw Failure(fill_in("Spark import directory not found: '{}'", path));
  }
  // The folder is read and checked before the lock is taken, so a bad one fails before the store
  // is involved.
  SparkRecord spark = read_folder(path);
  // The lock comes before the first use of the Spark's directory, and covers the customization as
  // well as the record.
  const auto turn = on.store.lock_new(spark.id, spark.name);
  // A page knows its Spark's id and place, so an imported one is of no use.
  const fs::path directory = on.store.directory(spark.id);
  spark.compiled_html = compile_spark_page(spark, directory);
  // First: where a Spark came from decides whether its worker may run.
  save_customization(directory, {.origin = {.kind = SparkOriginKind::imported},
                                 .local_override = true,
                                 .updated_at = unix_milliseconds()});
  on.store.save(spark);
  tell_spark_changed(call.events(), spark.id, "imported", {"spark-created"});
  return to_json(spark);
}

using Operation = Json (*)(const Manager& on, const Call& call);

// The names are compared exactly, and the first match is called. Operations that need the Spark's
// lock take it themselves, so the handler must not hold it; "runtimeStatus" needs neither a lock
// nor an id.
constexpr std::pair<std::string_view, Operation> kOperations[] = {
    {"rename", rename},
    {"setIcon", set_icon},
    {"grantWorkspace", grant_workspace},
    {"grantPath", grant_path},
    {"runtimeStatus", [](const Manager& on, const Call&) { return on.workers.runtime_status(); }},
    {"recompile", recompile},
    {"syncFromFs", sync_from_files},
    {"installDeps", install_packages},
    {"versions", versions},
    {"rollback", roll_back},
    {"customizationMetadata", customization},
    {"declineBuiltinUpdate", decline_update},
    {"importFromPath", import_folder},
};

}  // namespace

// An installation may take minutes, and changes nothing that others save.
constexpr Taking kSaves = for_spark({"installDeps"}, saves("spark", {"sparkId", "spark_id"}));

void add_spark_manage_command(Router& router, const SparkStore& store, SparkWorkers& workers) {
  router.add("brask_spark_manage", kSaves, [on = Manager{store, workers}](Call& call) {
    const std::string name = call.deciding_text("op");
    for (const auto& [known, operation] : kOperations) {
      if (known == name) return operation(on, call);
    }
    throw Failure(fill_in("Unsupported brask_spark_manage op: '{}'", name));
  });
}

}  // namespace brask
