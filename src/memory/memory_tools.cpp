/*
 * Offers memory to a model as three tools: search, remember and forget. A call's arguments are
 * first completed, which maps other names to the expected ones, then checked against the names in
 * the tool's schema, and then read into a typed request for the memory view. Permission intents go
 * through the same completion, so that what the user is asked about matches what is carried out.
 * Wrong input is reported by throwing, and `MemoryTool` turns such failures into tool errors that
 * the model can read.
 */
#include "memory/memory_tools.h"

#include <array>

#include "base/text/ascii.h"
#include "base/text/trim.h"
#include "memory/records/memory_failure.h"
#include "models/engine_settings.h"

namespace brask {

namespace {

constexpr std::string_view kSearch = "memory_search", kRemember = "memory_remember",
                           kForget = "memory_forget";

// Holds views only, so the texts must outlive it, as the literals below do.
struct Spec {
  std::string_view name;
  std::string_view description;
  std::string_view schema;
};
// Search must stay first, since `read_memory_search` takes its spec from the front. The schemas
// are both shown to the model and used to refuse unknown names, so a new property needs an entry
// here as well as code that reads it. Types, ranges and words are checked by that code, not by the
// schema.
constexpr std::array<Spec, 3> kSpecs{{
    {kSearch,
     "Search persistent memory across the global, project, assistant, and session scopes. Use this "
     "before assuming a user preference or a project rule. Results are keyword-ranked, with "
     "semantic ranking when the user enabled cloud embeddings.",
     R"({"type": "object", "additionalProperties": false, "required": ["query"], "properties": {
  "query": {"type": "string",
    "description": "What to look for. Include concrete nouns; CJK and Latin text are both supported."},
  "scope": {"type": "string", "enum": ["global", "project", "assistant", "session", "room"],
    "description": "Restrict the search to one memory scope. Omit to search every configured scope."},
  "limit": {"type": "integer", "minimum": 1, "maximum": 50,
    "description": "Maximum number of memories to return. Defaults to 8."},
  "include_superseded": {"type": "boolean",
    "description": "Include replaced memories for history. Defaults to false."},
  "durability": {"type": "string", "enum": ["evergreen", "episodic"],
    "description": "Only return memories with this durability tier."}}})"},
    {kRemember,
     "Persist a durable user preference, project rule, or decision to memory. Use this only when "
     "the fact will matter in a future session. Never store secrets, tokens, or transient task "
     "state. What is remembered for a project lies in its \".brask/memory\" and goes to all who "
     "get "
     "its files, as with the next push: what is about people, or only for the user, belongs to the "
     "global scope.",
     R"({"type": "object", "additionalProperties": false, "required": ["text"], "properties": {
  "text": {"type": "string",
    "description": "The fact to remember, written as a complete statement."},
  "title": {"type": "string", "description": "Short label. Derived from text when omitted."},
  "scope": {"type": "string", "enum": ["global", "project", "assistant", "session", "room"],
    "description": "Where to store the fact. Defaults to the project scope when a workspace is attached, otherwise global (or room when room-isolated)."},
  "durability": {"type": "string", "enum": ["evergreen", "episodic"],
    "description": "evergreen for stable rules and preferences; episodic for observations tied to one task. Defaults to evergreen."},
  "tags": {"type": "array", "items": {"type": "string"},
    "description": "Optional lowercase tags."},
  "pinned": {"type": "boolean",
    "description": "Pin the memory above unrelated entries in summaries."},
  "topic": {"type": "string",
    "description": "Optional topic file name, for example 'build' or 'testing'."},
  "supersedes": {"type": "string",
    "description": "Id of an existing memory this fact replaces. The old entry is kept as history."}}})"},
    {kForget,
     "Delete a memory by id. Use when the user asks to forget something or when a remembered fact "
     "is wrong. The deletion is idempotent.",
     R"({"type": "object", "additionalProperties": false, "required": ["id"], "properties": {
  "id": {"type": "string", "description": "Id of the memory entry to delete."}}})"},
}};

constexpr std::string_view kGoesAlong =
    " (This goes along with the project: whoever gets its files can read it.)";

// Whether that holds for what is remembered in the scope.
bool goes_along(const MemoryView& memory, std::optional<MemoryScope> scope,
                std::string_view topic) {
  // No scope gives false, so a caller has to settle the default before asking.
  return scope == MemoryScope::project && topic != kNotShared && !memory.is_for_here();
}

// Models say "workspace" for the project: " Workspace " becomes "project". Any other word is
// returned as it came, blanks included, and is judged later by `scope_of`.
std::string project_for_workspace(std::string_view scope) {
  return equal_ignoring_case(trim(scope), "workspace") ? "project" : std::string(scope);
}

// Throws when a member isn't one of the tool's.
void check_names(const Json& arguments, const Spec& spec) {
  // Has to run after `complete_memory_arguments`, or the other names accepted there would be
  // refused here.
  const JsonObject* given = arguments.object();
  if (!given) throw invalid_memory("memory tool arguments must be a JSON object");
  const Json schema = parse_json(spec.schema);
  for (const auto& [name, value] : *given) {
    if (schema["properties"].find(name)) continue;
    const std::string text{std::string_view(name)};
    // Hints for mistakes that completion doesn't repair. `scopes`, for instance, still arrives
    // here when it lists two scopes.
    std::string hint;
    if (text == "entry") hint = " (pass fields at the top level instead of nesting under `entry`)";
    if (text == "scopes") hint = " (use singular `scope`: global, assistant, or project)";
    if (text == "queries") hint = " (use singular `query` string)";
    if (text == "importance") hint = " (use `durability`: evergreen or episodic)";
    throw invalid_memory("unknown memory tool argument: " + text + hint);
  }
}

// A null counts as not given, while a value of another type is refused and not converted.
std::optional<std::string> optional_text(const Json& arguments, std::string_view name) {
  const Json& value = arguments[name];
  if (value.is_null()) return std::nullopt;
  if (!value.text()) throw invalid_memory("argument " + std::string(name) + " must be a string");
  return std::string(*value.text());
}

// A text of blanks counts as missing, but one that passes is returned untrimmed.
std::string required_text(const Json& arguments, std::string_view name) {
  const auto text = arguments[name].text();
  if (!text || is_blank(*text)) {
    throw invalid_memory("missing required string argument: " + std::string(name));
  }
  return std::string(*text);
}

std::optional<bool> optional_flag(const Json& arguments, std::string_view name) {
  const Json& value = arguments[name];
  if (!value.is_null() && !value.boolean()) {
    throw invalid_memory("argument " + std::string(name) + " must be a boolean");
  }
  return value.boolean();
}

// An unknown word throws instead of falling back to a default, so a misspelt scope can't put a
// memory where others would read it.
std::optional<MemoryScope> scope_of(const Json& arguments) {
  const auto word = optional_text(arguments, "scope");
  if (!word) return std::nullopt;
  const auto scope = parse_memory_scope(*word);
  if (!scope) throw invalid_memory("unknown memory scope: " + *word);
  return scope;
}

std::optional<MemoryDurability> durability_of(const Json& arguments) {
  const auto word = optional_text(arguments, "durability");
  if (!word) return std::nullopt;
  const auto durability = parse_memory_durability(*word);
  if (!durability) throw invalid_memory("unknown durability tier: " + *word);
  return durability;
}

MemoryRememberRequest remember_request(const Json& arguments) {
  MemoryRememberRequest request{.text = required_text(arguments, "text")};
  request.scope = scope_of(arguments);
  request.durability = durability_of(arguments);
  if (const Json& tags = arguments["tags"]; !tags.is_null()) {
    // Throws each time it is called, so the dereferences that follow a `refuse()` are reached only
    // with a value.
    const auto refuse = [] { throw invalid_memory("argument tags must be an array of strings"); };
    if (!tags.array()) refuse();
    for (const Json& tag : *tags.array()) {
      if (!tag.text()) refuse();
      request.tags.emplace_back(*tag.text());
    }
  }
  request.title = optional_text(arguments, "title");
  // A missing flag becomes false here, while a missing scope or durability stays unset and is left
  // to the memory view to decide.
  request.pinned = optional_flag(arguments, "pinned").value_or(false);
  request.topic = optional_text(arguments, "topic");
  request.supersedes = optional_text(arguments, "supersedes");
  return request;
}

// Adapter for one spec. It keeps no view but asks for one with the settings of each call, so a
// tool follows the workspace of whoever calls it.
class MemoryTool final : public KernelTool {
 public:
  MemoryTool(const Spec& spec, std::function<MemoryView(const EngineSettings&)> memory)
      : spec_(spec), memory_(std::move(memory)) {}

  std::string name() const override { return std::string(spec_.name); }
  std::string description() const override { return std::string(spec_.description); }
  Json input_schema() const override { return parse_json(spec_.schema); }
  bool is_deferred() const override { return true; }
  // Only search may run beside other calls; the other two change what is stored.
  bool concurrency_safe(const Json&, const EngineSettings&) const override {
    return spec_.name == kSearch;
  }
  Intents permission_intents(const Json& arguments, const EngineSettings& config) const override {
    return call([&] { return memory_intents(memory_(config), spec_.name, arguments); });
  }
  ToolOutput execute(const Json& arguments, const ToolCtx& context) const override {
    return call([&]() -> ToolOutput {
      Json answer = call_memory_tool(memory_(context.config), spec_.name, arguments);
      // The order counts: members are initialized from left to right, so the text is written
      // before the answer is moved away.
      return {.text = write_json_pretty(answer), .structured = std::move(answer)};
    });
  }

 private:
  // Runs the work and rethrows a `Failure` as a ToolError that names the tool. Exceptions of other
  // types pass through unchanged.
  template <class Work>
  std::invoke_result_t<Work> call(const Work& work) const {
    try {
      return work();
    } catch (const Failure& failure) {
      throw ToolError(ToolError::Kind::failed, "memory2 " + name() + " failed: " + failure.what());
    }
  }

  // A reference, so the spec must live as long as the tool. Those in `kSpecs` live as long as the
  // program.
  const Spec& spec_;
  const std::function<MemoryView(const EngineSettings&)> memory_;
};

}  // namespace

// Other names that models give to an argument, and a whole call written as a text.
void complete_memory_arguments(std::string_view tool, Json& arguments) {
  // Turns a text such as "{\"query\": \"tabs\"}" into the object it describes. Text that doesn't
  // parse stays as it is.
  if (const auto text = arguments.text(); text && trim(*text).starts_with('{')) {
    try {
      arguments = parse_json(trim(*text));
    } catch (const JsonError&) {
      return;  // refused below, like any text
    }
  }
  JsonObject* given = arguments.object();
  // Forgetting takes just an id, for which no other names are accepted. A call written as text has
  // been unpacked above for this tool too.
  if (!given || tool == kForget) return;
  const bool search = tool == kSearch;
  constexpr std::array<std::string_view, 4> kText{"content", "body", "fact", "memory"};
  constexpr std::array<std::string_view, 2> kLimit{"top_k", "topK"};
  // {"content": "x"} becomes {"text": "x"}. If the proper name is given as well, its value wins
  // and the other is dropped; among several others the first in the list wins. The value is copied
  // before `set`, because the pointer leads into the object that is being changed.
  const auto rename = [&](const auto& others, std::string_view name) {
    for (const std::string_view other : others) {
      const Json* value = given->find(other);
      if (!value) continue;
      if (!given->find(name)) given->set(name, Json(*value));
      given->erase(other);
    }
  };
  search ? rename(kLimit, "limit") : rename(kText, "text");

  if (const auto scope = std::as_const(arguments)["scope"].text()) {
    given->set("scope", project_for_workspace(*scope));
  }
  // Search takes one scope, so ["workspace"] can become "project". With two scopes, or with
  // `scope` given too, the list stays and `check_names` refuses it with a hint.
  const JsonArray* scopes = search ? std::as_const(arguments)["scopes"].array() : nullptr;
  if (scopes && scopes->size() == 1 && scopes->front().text() && !given->find("scope")) {
    // Made into a string of its own before the erase, which destroys the array that the text lies
    // in.
    const std::string only = project_for_workspace(trim(*scopes->front().text()));
    given->erase("scopes");
    given->set("scope", only);
  }
}

std::vector<PermissionIntent> memory_intents(const MemoryView& memory, std::string_view tool,
                                             Json arguments) {
  complete_memory_arguments(tool, arguments);
  const auto named = [&](std::string_view member, std::string_view otherwise) {
    return std::string(std::as_const(arguments)[member].text().value_or(otherwise));
  };
  if (tool == kForget) {
    std::vector<PermissionIntent> intents{
        DeletePathIntent{"memory2:entry:" + named("id", "unknown")}};
    const MemorySnapshot all = memory.snapshot();
    // An id alone tells the user little, so the text of the entry is shown as well. When no entry
    // has that id, the path intent stands alone.
    if (const auto* located = find_entry(all, named("id", ""))) {
      intents.push_back(CustomIntent{"forget", located->entry.text});
    }
    return intents;
  }
  // Search asks for no permission.
  if (tool != kRemember) return {};
  // Without a scope, a view that has a project is taken to store there, so the user is told that
  // the text goes along with it. The path intent below still says "default", as the model named
  // none.
  const auto scope = parse_memory_scope(named("scope", memory.roots().project ? "project" : ""));
  std::string text = named("text", "");
  if (goes_along(memory, scope, named("topic", ""))) text += kGoesAlong;
  return {WritePathIntent{"memory2:" + named("scope", "default")},
          CustomIntent{"remember", std::move(text)}};
}

MemorySearchRequest read_memory_search(Json arguments) {
  // The schema and the message below name the same bound, so all three must change together.
  constexpr std::uint64_t kMost = 50;
  complete_memory_arguments(kSearch, arguments);
  check_names(arguments, kSpecs.front());
  MemorySearchRequest request{.query = required_text(arguments, "query"),
                              .scope = scope_of(arguments)};
  if (const Json& limit = std::as_const(arguments)["limit"]; !limit.is_null()) {
    // The kind is checked before the number is read. A limit of 0 is a natural number and is
    // refused by the range instead.
    if (limit.kind() != Json::Kind::natural) {
      throw invalid_memory("argument limit must be an integer");
    }
    request.limit = limit.natural();
    if (*request.limit < 1 || *request.limit > kMost) {
      throw invalid_memory("argument limit must be between 1 and 50");
    }
  }
  request.include_superseded = optional_flag(arguments, "include_superseded");
  request.durability = durability_of(arguments);
  // Set for every search that is read here. The model has no argument for it, so it can't turn it
  // off.
  request.track_access = true;
  return request;
}

Json call_memory_tool(const MemoryView& memory, std::string_view tool, Json arguments) {
  // Search comes first because `read_memory_search` completes and checks the arguments itself. The
  // other two tools do so below.
  if (tool == kSearch) return to_json(memory.search(read_memory_search(std::move(arguments))));
  const auto spec = std::ranges::find(kSpecs, tool, &Spec::name);
  if (spec == kSpecs.end()) throw invalid_memory("unknown memory tool: " + std::string(tool));
  complete_memory_arguments(tool, arguments);
  check_names(arguments, *spec);
  if (tool == kForget) {
    return {{"ok", true}, {"forgotten", memory.forget(required_text(arguments, "id"))}};
  }
  const MemoryRememberRequest request = remember_request(arguments);
  std::optional<NearDuplicateHint> hint;
  // Asked before storing, since afterwards the new entry would be found as its own duplicate. An
  // entry that replaces another is expected to resemble it, so no hint is sought then; a blank id
  // counts as none.
  if (is_blank(request.supersedes.value_or(""))) {
    hint = memory.near_duplicate(request.text, request.scope);
  }
  const MemoryEntry entry = memory.remember(request);
  Json answer{{"ok", true}, {"entry", to_json(entry)}};
  // Goes by the scope in which the entry was stored, as the request may have named none.
  if (goes_along(memory, entry.scope, request.topic.value_or(""))) {
    answer.set("note",
               "It lies in the project's \".brask/memory\", and with the next push everybody who "
               "gets the project can read it. If it is about people, or only for the user, forget "
               "it and remember it in the global scope.");
  }
  // Only a warning: the entry has been stored all the same, and the model may forget one of the
  // two.
  if (hint) answer.set("near_duplicate_warning", to_json(*hint));
  return answer;
}

// Each tool gets its own copy of the function, so whatever that refers to must outlive the tools.
std::vector<ToolSet::Tool> memory_tools(std::function<MemoryView(const EngineSettings&)> memory) {
  std::vector<ToolSet::Tool> tools;
  for (const Spec& spec : kSpecs) tools.push_back(std::make_shared<MemoryTool>(spec, memory));
  return tools;
}

}  // namespace brask
