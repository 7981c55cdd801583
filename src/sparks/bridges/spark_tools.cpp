/*
 * Gives agents tools to list, create, change and use Sparks. At the start of a turn the extension
 * hands out one SparkTool for each fitting row of kTools, and that row decides the name, the
 * schema, what the user is asked and which function runs. permission_intents describes a call from
 * its arguments and the stored Spark; execute then does the work. Creating and changing both end
 * in compile_and_save under the lock of the Spark, and send their events once it is released.
 * Failures of that work become ToolErrors that say which step failed.
 */
#include "sparks/bridges/spark_tools.h"

#include <algorithm>

#include "base/crypto/random.h"
#include "base/json/first_member.h"
#include "base/json/texts_in.h"
#include "base/text/fill_in.h"
#include "base/text/trim.h"
#include "base/text/utf8.h"
#include "models/engine_settings.h"
#include "sparks/bridges/spark_changes.h"
#include "sparks/bridges/spark_tool_schemas.json.h"
#include "sparks/page/compile_page.h"
#include "sparks/records/surfaces.h"
#include "sparks/store/spark_drafts.h"

namespace brask {

namespace {

using Kind = ToolError::Kind;

struct Sparks {
  const SparkStore& store;
  SurfaceBridge& surfaces;
  const EventBus& events;
};

[[noreturn]] void refuse(const std::string& why) { throw ToolError(Kind::invalid_arguments, why); }

// Does the work, and tells the agent what it was when that fails.
auto or_fail(std::string_view what, auto work, Kind kind = Kind::failed) {
  try {
    return work();
  } catch (const Failure& failure) {
    throw ToolError(kind, fill_in("{}: {}", what, failure.what()));
  }
}

// The members are initialized in the order written, so the text is made before `value` is moved
// away. Swapped, it would show an emptied value.
ToolOutput shown(Json value) {
  return {.text = write_json_pretty(value), .structured = std::move(value)};
}

// None means that the agent said nothing of permissions, which is different from an empty set.
// Going through SparkPermissions and back checks what was given and brings it into the stored
// form.
std::optional<Json> permissions_in(const Json& arguments) {
  const Json& given = arguments["permissions"];
  if (given.is_null()) return std::nullopt;
  return or_fail(
      "Invalid `permissions`", [&] { return to_json(from_json<SparkPermissions>(given)); },
      Kind::invalid_arguments);
}

std::optional<Json> surfaces_in(const Json& arguments) {
  const Json& given = first_member(arguments, {"spark_surfaces", "sparkSurfaces"});
  if (given.is_null()) return std::nullopt;
  const auto read = [&] {
    const auto surfaces = from_json<SparkSurfaceManifest>(given);
    surfaces.validate();
    return to_json(surfaces);
  };
  return or_fail("Invalid `spark_surfaces`", read, Kind::invalid_arguments);
}

// Which texts of the source the agent names.
bool read_texts(const Json& arguments, SparkSource& source) {
  bool found = false;
  for (const SourceText& text : kSourceTexts) {
    const auto given = arguments[text.name].text();
    // An empty text counts as given and replaces the old one; only what is missing or isn't text
    // leaves the source alone.
    if (!given) continue;
    source.*text.text = *given;
    found = true;
  }
  return found;
}

// The caller must hold the lock of the Spark. The page is compiled before anything is saved, so a
// source that fails to compile leaves the stored record as it was. A workspace, once set, isn't
// replaced.
void compile_and_save(const SparkStore& store, SparkRecord& spark, const ToolCtx& context) {
  if (const auto workspace = context.config.workdir.here(); workspace && !spark.workspace_dir) {
    spark.workspace_dir = to_utf8(workspace->string());
  }
  spark.compiled_html = compile_spark_page(spark, store.directory(spark.id));
  store.save(spark);
}

ToolOutput told(const SparkStore& store, const ToolCtx& context, const SparkRecord& spark,
                std::string_view done, JsonObject update) {
  update.set("sparkId", spark.id);
  if (context.update) context.update(Json(std::move(update)));
  const std::string directory = to_utf8(store.directory(spark.id).string());
  return {
      .text = fill_in("{} Spark `{}` (id: {}, version: {}) in {}, its code in \"source\" there.",
                      done, spark.name, spark.id, spark.version, directory),
      .structured = Json({{"spark_id", spark.id},
                          {"name", spark.name},
                          {"directory", directory},
                          {"version", spark.version},
                          {"spark_surfaces", spark.spark_surfaces}})};
}

ToolOutput create(const Sparks& on, const Json& arguments, const ToolCtx& context) {
  auto name = trimmed_text(arguments["name"]);
  if (!name) refuse("InitSpark requires non-empty `name`");
  SparkRecord spark = {.id = new_uuid(), .name = *std::move(name), .version = 0};
  spark.description = arguments["description"].text().value_or("");
  spark.icon = arguments["icon"].text().value_or(kSparkIcon);
  spark.category = arguments["category"].text().value_or(kSparkCategory);
  spark.tags = texts_in(arguments["tags"]);
  spark.permissions = permissions_in(arguments).value_or(JsonObject());
  spark.spark_surfaces = surfaces_in(arguments);
  spark.runtime_profile = "compatibility";
  read_texts(arguments, spark.source);
  begin_next_version(spark, nullptr, true);
  spark.created_at = spark.updated_at;
  or_fail("InitSpark failed", [&] {
    const auto turn = on.store.lock(spark.id);
    compile_and_save(on.store, spark, context);
  });
  tell_spark_changed(on.events, spark.id, "created", {"spark-created"});
  return told(on.store, context, spark, "Created",
              {{"kind", "spark_created"}, {"name", spark.name}});
}

// Looks for the directory first, so that an unknown id gets a plain message. Failures come out as
// ToolError, which add_code relies on.
SparkRecord load(const SparkStore& store, const std::string& id) {
  return or_fail("FinalizeSpark load failed", [&] {
    if (!std::filesystem::exists(store.directory(id))) {
      throw Failure("NotFound: Spark not found: " + id);
    }
    return store.load(id);
  });
}

ToolOutput change(const Sparks& on, const Json& arguments, const ToolCtx& context) {
  const auto id = trimmed_text(arguments["spark_id"]);
  if (!id) refuse("FinalizeSpark requires `spark_id`");
  SparkRecord spark;
  {
    // Held from loading to saving, so that no other holder of the lock can change the record in
    // between and have its work overwritten.
    const auto turn = on.store.lock(*id);
    spark = load(on.store, *id);
    const SparkRecord before = spark;
    // Agents may edit the files as well.
    if (!spark.is_isolated()) read_sources(spark.source, on.store.directory(*id));
    // read_texts must stand first, as it also puts the given texts into the source: on the right
    // of || it would be skipped whenever the files had been edited. `before` was copied ahead of
    // reading the files, so such edits count as code even if the agent names no text.
    const bool has_code = read_texts(arguments, spark.source) || spark.source != before.source;
    const auto permissions = permissions_in(arguments);
    if (permissions) {
      // The user was asked about what is named. That doesn't let a worker run that he hasn't
      // allowed.
      const Json node = spark.permissions["node"];
      // The given set replaces the stored one as a whole. Only `node` is carried over, and only if
      // the agent leaves it out and the Spark had one: a worker that was switched off stays so
      // when other rights are given.
      spark.permissions = *permissions;
      if (!permissions->find("node") && !node.is_null()) spark.permissions.set("node", node);
    }
    if (auto surfaces = surfaces_in(arguments)) spark.spark_surfaces = std::move(surfaces);
    if (const auto name = arguments["name"].text()) spark.name = *name;
    if (const auto text = arguments["description"].text()) spark.description = *text;
    or_fail("FinalizeSpark update failed", [&] {
      // An isolated Spark can still get a new name, description or surfaces; only code and
      // permissions are refused, before a new version is begun.
      if (has_code || permissions) spark.refuse_if_isolated();
      begin_next_version(spark, before);
      compile_and_save(on.store, spark, context);
    });
  }
  tell_spark_changed(on.events, *id, "updated", {"spark-updated"});
  return told(on.store, context, spark, "Finalized",
              {{"kind", "spark_finalized"}, {"version", spark.version}});
}

ToolOutput list(const Sparks& on, const Json&, const ToolCtx&) {
  std::vector<InstalledSpark> all = on.store.installed();
  // Newest first. A Spark without a time counts as 0 and comes last, and those with equal times
  // keep the order of the store.
  std::ranges::stable_sort(all, std::greater(), [](const InstalledSpark& spark) {
    return spark.metadata["updated_at"].integer().value_or(0);
  });
  JsonArray metadata;
  for (InstalledSpark& spark : all) {
    if (spark.metadata.object()) {
      spark.metadata.set("directory", to_utf8(spark.directory.string()));
    }
    metadata.push_back(std::move(spark.metadata));
  }
  return shown(std::move(metadata));
}

// Whose tool is called, and which: also what the user is asked about.
std::optional<std::string> called_spark(const Json& arguments) {
  return trimmed_text(first_member(arguments, {"spark_id", "appId"}));
}
std::optional<std::string> called_tool(const Json& arguments) {
  return trimmed_text(first_member(arguments, {"tool_name", "toolName"}));
}

// The application's answer comes first. On a Failure the tools that the Sparks declare take its
// place, marked with the source "manifest" so that the agent can tell the two apart.
ToolOutput list_tools(const Sparks& on, const Json& arguments, const ToolCtx&) {
  const auto spark = called_spark(arguments);
  try {
    return shown(on.surfaces.list_agent_tools(spark));
  } catch (const Failure&) {
    // The application doesn't answer, but the Sparks are there.
    return shown({{"tools", declared_agent_tools(on.store, spark)}, {"source", "manifest"}});
  }
}

ToolOutput use_tool(const Sparks& on, const Json& arguments, const ToolCtx& context) {
  const auto spark = called_spark(arguments);
  if (!spark) refuse("InvokeSparkTool requires `spark_id`");
  const auto tool = called_tool(arguments);
  if (!tool) refuse("InvokeSparkTool requires `tool_name`");
  const Json* params = arguments.find("params");
  if (params && !params->object()) refuse("InvokeSparkTool `params` must be a JSON object");
  return or_fail("InvokeSparkTool failed", [&] {
    // A missing `auto_wake` is an empty optional, which differs from false, so the Spark is woken
    // unless the agent says false outright. A missing timeout is passed on as none.
    Json answer = on.surfaces.invoke_agent_tool(
        {.spark = *spark,
         .tool = *tool,
         .params = params ? *params : Json(JsonObject()),
         .wakes = first_member(arguments, {"auto_wake", "autoWake"}).boolean() != false,
         .timeout_ms = first_member(arguments, {"timeout_ms", "timeoutMs"}).natural()});
    if (context.update) {
      context.update(
          Json({{"kind", "spark_tool_invoked"}, {"sparkId", *spark}, {"toolName", *tool}}));
    }
    return shown(std::move(answer));
  });
}

// `intent` decides three things at once: whether the user is asked, whether calls may run side by
// side, and whether the tool is offered in turns that only read. A tool that changes something
// therefore needs one.
struct Definition {
  const char* name;
  const char* description;
  const char* intent;                           // null when it only reads
  std::pair<const char*, const char*> subject;  // an argument, and what stands in for it
  ToolOutput (*run)(const Sparks& on, const Json& arguments, const ToolCtx& context);
};

// Each name must also be a member of the schema document, since schema_of finds the schema by it.
constexpr Definition kTools[] = {
    {"ListSparks",
     "List installed Sparks (metadata, IDs, versions, categories, and declared spark_surfaces) in "
     "Brask Spark runtime. Their code is in \"source\" below their `directory`.",
     nullptr,
     {},
     list},
    {"InitSpark",
     "Create a new Brask Spark micro-app from HTML/CSS/JS sources with optional Spark 3.0 "
     "`spark_surfaces` (six surfaces, commands, agent_tools, background_audio, media_webview, "
     "media_domains) and `permissions` (including Brask Bus `brask.items`, `brask.workspace`, "
     "`schedule`).",
     "init_spark",
     {"name", "spark"},
     create},
    {"FinalizeSpark",
     "Update and compile an existing Brask Spark with finalized HTML/CSS/JS sources, optional "
     "`spark_surfaces` manifest, and optional `permissions`.",
     "finalize_spark",
     {"spark_id", "spark"},
     change},
    {"ListSparkTools",
     "Discover bidirectional `agent_tools` exposed by installed Sparks (merging declared "
     "`spark_surfaces.agent_tools` with live mounted Spark bridge actions). Call this before "
     "`InvokeSparkTool`.",
     nullptr,
     {},
     list_tools},
    {"InvokeSparkTool",
     "Invoke a Spark 3.0 `agent_tool` on an installed Spark (e.g. `wave.next`, `focus.start`, "
     "`notes.append`). Automatically wakes an idle Spark in the background keep-alive slot when "
     "`auto_wake` is true (default) and returns structured JSON.",
     "invoke_spark_tool",
     {"spark_id", "spark"},
     use_tool},
};

// What they take: a document with a schema for each, and some that several have in common.
Json schema_of(std::string_view tool) {
  // Parsed once, on first use, and shared from then on. Each call works on a copy of its tool's
  // part, in which a property named like a shared schema is replaced by that schema. Tools without
  // such a property don't gain it.
  static const Json all = parse_json(spark_tool_schemas_json);
  Json schema = all[tool];
  for (const std::string_view shared : {"permissions", "spark_surfaces", "ui_js", "worker_js"}) {
    if (schema["properties"].find(shared)) schema.member("properties").set(shared, all[shared]);
  }
  return schema;
}

class SparkTool final : public KernelTool {
 public:
  SparkTool(const Sparks& on, const Definition& definition) : on_(on), it_(definition) {}

  std::string name() const override { return it_.name; }
  std::string description() const override { return it_.description; }
  Json input_schema() const override { return schema_of(it_.name); }
  bool is_deferred() const override { return true; }
  bool concurrency_safe(const Json&, const EngineSettings&) const override { return !it_.intent; }

  Intents permission_intents(const Json& arguments, const EngineSettings&) const override {
    if (!it_.intent) return {};
    const auto& [member, standard] = it_.subject;
    // The other tools have one subject, but this one needs the Spark and its tool, in either
    // spelling, so that an answer for one tool isn't one for another.
    const bool calls = it_.run == use_tool;
    // InitSpark with the name "Timer" gives "Timer", and with a blank one "spark". InvokeSparkTool
    // on "abc" with "notes.append" gives "abc:notes.append", and without a tool "abc:action".
    std::string detail = (calls ? called_spark(arguments) : trimmed_text(arguments[member]))
                             .value_or(std::string(standard));
    if (calls) detail.append(":").append(called_tool(arguments).value_or("action"));
    std::vector<PermissionIntent> intents{CustomIntent{it_.intent, std::move(detail)}};
    // An earlier answer about the Spark was none about what it may do from now on.
    if (const Json& rights = arguments["permissions"]; !rights.is_null()) {
      intents.push_back(CustomIntent{"spark_permissions", write_json(rights)});
    }
    if (!calls) add_code(arguments, intents);
    return intents;
  }

  ToolOutput execute(const Json& arguments, const ToolCtx& context) const override {
    return it_.run(on_, arguments, context);
  }

 private:
  // A worker may do whatever the user may, commands included, and the page all that the Spark may.
  // So he reads what is new in them, and of which Spark, whose id tells him nothing.
  void add_code(const Json& arguments, std::vector<PermissionIntent>& intents) const {
    // Stays empty for a new Spark, or if loading fails. The comparison below is then with an empty
    // source, so every text given that isn't blank counts as new.
    SparkRecord spark;
    if (const auto id = trimmed_text(arguments["spark_id"]); id && it_.run == change) {
      try {
        spark = load(on_.store, *id);
        intents.push_back(CustomIntent{"change_spark", spark.name});
      } catch (const ToolError&) {
        // The call will say so.
      }
    }
    // Built up in the same order as in `change`: stored source, then the files, then the
    // arguments. The two must stay in step, or the user would be shown other code than what gets
    // compiled.
    SparkSource source = spark.source;
    if (!spark.id.empty() && !spark.is_isolated()) {
      read_sources(source, on_.store.directory(spark.id));
    }
    read_texts(arguments, source);
    std::string page;
    for (const auto& [name, file, old_file, text] : kSourceTexts) {
      // What equals the stored text isn't shown again, and a text that was blanked has nothing to
      // show. The worker gets an intent of its own; the rest is joined, with an empty line
      // between, into one for the page.
      if (source.*text == spark.source.*text || is_blank(source.*text)) continue;
      if (text == &SparkSource::worker_js) {
        intents.push_back(CustomIntent{"spark_worker", source.*text});
      } else {
        page.append(page.empty() ? "" : "\n\n").append(source.*text);
      }
    }
    if (!page.empty()) intents.push_back(CustomIntent{"spark_page", page});
  }

  const Sparks on_;
  const Definition& it_;
};

class SparkExtension final : public KernelExtension {
 public:
  explicit SparkExtension(const Sparks& on) : on_(on) {}

  std::string_view id() const override { return "brask-spark"; }

  void before_turn(BeforeTurnCtx& turn) override {
    // only_reads_ is empty at first, so the first turn of a session sets the tools in any case.
    // Later turns leave turn.tools alone until the mode changes, and then the list is built anew
    // as a whole.
    if (only_reads_ == turn.only_reads) return;
    only_reads_ = turn.only_reads;
    turn.tools.emplace();
    for (const Definition& each : kTools) {
      if (!each.intent || !turn.only_reads) {
        turn.tools->push_back(std::make_shared<SparkTool>(on_, each));
      }
    }
  }

 private:
  const Sparks on_;
  std::optional<bool> only_reads_;  // of the tools that the session has
};

}  // namespace

// The extension and its tools keep references to all three arguments, which must therefore outlive
// them.
std::shared_ptr<KernelExtension> spark_tools(const SparkStore& store, SurfaceBridge& surfaces,
                                             const EventBus& events) {
  return std::make_shared<SparkExtension>(Sparks{store, surfaces, events});
}

}  // namespace brask
