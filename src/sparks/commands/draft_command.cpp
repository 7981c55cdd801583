// "brask_spark_draft": private copies of a Spark, from the first edit to taking its place.

#include "base/text/fill_in.h"
#include "base/time/wall_clock.h"
#include "sparks/bridges/spark_changes.h"
#include "sparks/commands/spark_commands.h"
#include "sparks/page/compile_page.h"
#include "sparks/store/customization.h"
#include "sparks/store/spark_drafts.h"

namespace brask {

namespace fs = std::filesystem;

namespace {

// Handed to each operation, since the operations are plain functions and can't capture anything.
// It holds references only, so a copy of it still needs the store and the workers to stay alive.
struct Drafts {
  const SparkStore& store;
  SparkWorkers& workers;
};

std::string draft_id_of(const Call& call) { return call.deciding_text("draftId", "draft_id"); }

// What the draft may do that the Spark may not, by the groups of their permissions.
Json difference(const Json& before, const Json& after) {
  // A group counts as risky only when it was added or changed; taking "shell" away doesn't set the
  // flag.
  constexpr std::string_view kHighRisk[] = {"fs", "shell", "net", "node"};
  // Permissions that aren't an object are read as none, so every group on the other side then
  // counts as added or removed.
  const JsonObject none;
  const JsonObject& had = before.object() ? *before.object() : none;
  const JsonObject& has = after.object() ? *after.object() : none;
  JsonArray added, expanded, removed;
  bool is_risky = false;
  // From {net: 1, ui: 1} to {net: 2, fs: 1}, "net" is expanded, "fs" is added and "ui" is removed,
  // and the result is risky because of "net" and "fs". Only equality is checked, so a group with a
  // narrower value is listed as expanded too.
  for (const auto& [name, value] : has) {
    const Json* former = had.find(name);
    if (former && *former == value) continue;
    (former ? expanded : added).push_back(std::string_view(name));
    for (const std::string_view risk : kHighRisk)
      is_risky = is_risky || risk == std::string_view(name);
  }
  for (const auto& [name, value] : had) {
    if (!has.find(name)) removed.push_back(std::string_view(name));
  }
  return {{"high_risk", is_risky},
          {"added", std::move(added)},
          {"expanded", std::move(expanded)},
          {"removed", std::move(removed)}};
}

void note_applied(const fs::path& directory, const std::string& draft) {
  auto state = take_customization(directory);
  // A Spark without customization data gets none here, so for such a Spark the applied draft isn't
  // noted.
  if (!state) return;
  state->last_applied_draft_id = draft;
  state->updated_at = unix_milliseconds();
  save_customization(directory, *state);
}

// Takes what the draft has changed since it was made, and leaves what the Spark has got since.
void take_changes(SparkSource& source, const SparkSource& draft, const SparkSource& common) {
  // The comparison is made text by text, never line by line. If the draft changed the page and the
  // Spark has since got new styles, the result has the draft's page and the Spark's styles. If
  // both changed the same text, the draft's replaces the Spark's as a whole.
  for (const SourceText& text : kSourceTexts) {
    if (draft.*text.text != common.*text.text) source.*text.text = draft.*text.text;
  }
}

// What the draft was made of.
SparkSource source_of_draft(const SparkStore& store, const SparkDraftRecord& draft) {
  // With an empty source as the common ground, each filled text of the draft differs from it and
  // is taken, while one that is empty in the draft leaves the Spark's in place.
  try {
    return store.load_version(draft.app_id, draft.source_version).source;
  } catch (const Failure&) {
    return {};  // its copy is lost, so all of the draft counts as new
  }
}

// Carries both records out of the locked part, since the workers need to compare them after the
// lock is released.
struct Applied {
  SparkRecord before, now;
};

// The Spark is saved before the draft is removed, so a failure while reading, compiling or saving
// leaves the draft there to be applied again. The whole sequence runs under one lock, so the Spark
// can't change between its loading and its saving by others who take it.
Applied apply(const SparkStore& store, const std::string& id, const std::string& draft_id) {
  const auto turn = store.lock(id);
  const fs::path directory = store.directory(id);
  SparkDraftRecord draft = load_draft(directory, draft_id);
  const SparkRecord before = store.load(id);
  before.refuse_if_isolated();
  // The draft's record names its Spark itself, and a record that names another one must not
  // overwrite this Spark.
  if (draft.app.id != id) throw Failure("Spark draft has inconsistent record identity");
  SparkRecord spark = before;
  // What was edited since it was last read would go with the draft.
  read_sources(draft.app.source, draft_directory(directory, draft_id));
  take_changes(spark.source, draft.app.source, source_of_draft(store, draft));
  // These are worked out against the Spark as it is now, with the same call that "permissionDiff"
  // uses. What that operation showed is therefore what is applied, as long as neither the Spark
  // nor the draft has changed since.
  spark.permissions = draft.permissions(before);
  begin_next_version(spark, before);
  spark.compiled_html = compile_spark_page(spark, directory);
  store.save(spark);
  note_applied(directory, draft_id);
  remove_draft(directory, draft_id);
  return {before, spark};
}

using Operation = Json (*)(const Drafts& on, const std::string& id, const Call& call);

// Each operation takes the Spark's lock itself, so the caller must not hold it. Where workers have
// to be stopped or told, that happens after the lock is released.
constexpr std::pair<std::string_view, Operation> kOperations[] = {
    {"get",
     [](const Drafts& on, const std::string& id, const Call& call) {
       const auto turn = on.store.lock(id);
       return to_json(load_draft(on.store.directory(id), draft_id_of(call)));
     }},
    {"create",
     [](const Drafts& on, const std::string& id, const Call&) {
       const auto turn = on.store.lock(id);
       const SparkRecord spark = on.store.load(id);
       spark.refuse_if_isolated();
       return to_json(create_draft(on.store.directory(id), spark));
     }},
    {"apply",
     [](const Drafts& on, const std::string& id, const Call& call) {
       const std::string draft = draft_id_of(call);
       const Applied applied = apply(on.store, id, draft);
       // The draft is gone by now, so its own worker is stopped before the Spark's worker follows
       // the new version.
       on.workers.stop_draft(id, draft);
       on.workers.follow(applied.before, applied.now);
       tell_spark_changed(call.events(), id, "draftApplied", {"spark-recompiled", "spark-updated"});
       return to_json(applied.now);
     }},
    {"discard",
     [](const Drafts& on, const std::string& id, const Call& call) {
       const std::string draft = draft_id_of(call);
       {
         const auto turn = on.store.lock(id);
         remove_draft(on.store.directory(id), draft);
       }
       // The draft's worker is stopped only once the removal has succeeded; if that throws, the
       // worker is left as it was.
       on.workers.stop_draft(id, draft);
       return Json();
     }},
    {"syncFromFs",
     [](const Drafts& on, const std::string& id, const Call& call) {
       const auto turn = on.store.lock(id);
       const fs::path directory = on.store.directory(id);
       SparkDraftRecord draft = load_draft(directory, draft_id_of(call));
       const fs::path place = draft_directory(directory, draft.draft_id);
       // The old texts are kept for the comparison below, because read_sources overwrites them in
       // the record.
       const SparkSource before = draft.app.source;
       read_sources(draft.app.source, place);
       // Its worker is to run what was read.
       if (draft.app.source != before && draft.app.runtime) {
         draft.app.runtime->source_revision = "draft-" + std::to_string(unix_milliseconds());
       }
       // The page is compiled and saved even when no text has changed; only the worker's revision
       // depends on a change.
       draft.app.compiled_html = compile_spark_page(draft.app, place);
       save_draft(directory, draft);
       return to_json(draft);
     }},
    {"setPermissions",
     [](const Drafts& on, const std::string& id, const Call& call) {
       const std::string draft_id = draft_id_of(call);
       const Json* permissions = call.params().find("permissions");
       if (!permissions) throw Failure("Missing 'permissions' parameter");
       SparkDraftRecord draft;
       {
         const auto turn = on.store.lock(id);
         draft = load_draft(on.store.directory(id), draft_id);
         draft.app.permissions = *permissions;
         // The Spark's permissions of this moment are stored beside the draft's own, as the state
         // against which they were chosen. Both are read and saved under one lock, so they belong
         // together.
         draft.spark_permissions = on.store.load(id).permissions;
         save_draft(on.store.directory(id), draft);
       }
       // A running worker was started under the former permissions, so it must not go on with
       // them.
       on.workers.stop_draft(id, draft_id);
       return to_json(draft);
     }},
    {"permissionDiff",
     [](const Drafts& on, const std::string& id, const Call& call) {
       const auto turn = on.store.lock(id);
       const SparkRecord spark = on.store.load(id);
       const auto draft = load_draft(on.store.directory(id), draft_id_of(call));
       return difference(spark.permissions, draft.permissions(spark));
     }},
};

}  // namespace

constexpr Taking kSavesDraft = saves("spark", {"sparkId", "spark_id"});

void add_spark_draft_command(Router& router, const SparkStore& store, SparkWorkers& workers) {
  // The handler holds a copy of Drafts, not of the store or the workers behind it.
  router.add("brask_spark_draft", kSavesDraft, [on = Drafts{store, workers}](Call& call) {
    const std::string name = call.deciding_text("op");
    const std::string id = spark_id_of(call);
    on.store.directory(id);
    for (const auto& [known, operation] : kOperations) {
      if (known == name) return operation(on, id, call);
    }
    throw Failure(fill_in("Unsupported brask_spark_draft op: '{}'", name));
  });
}

}  // namespace brask
