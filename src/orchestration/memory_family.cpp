#include <algorithm>

#include "base/json/elements.h"
#include "base/json/texts_in.h"
#include "memory/memory_tools.h"
#include "orchestration/tool_families.h"
#include "orchestration/workspace_scope.h"

namespace brask {

namespace {

Json record(const Json& entry, const Json& score) {
  return {{"id", entry["id"]},
          {"text", entry["text"]},
          {"tags", to_json(texts_in(entry["tags"]))},
          {"updatedAt", entry["updatedAt"]},  // of two that differ, the newer one holds
          {"score", score.number() ? score : Json(0)}};
}

// What other agents get to read of an answer.
Json shown(std::string_view tool, const Json& answer) {
  if (tool == "memory_forget") return {{"forgotten", answer["forgotten"] == Json(true)}};
  if (tool == "memory_remember") return record(answer["entry"], 1.0);
  JsonArray records;
  for (const Json& hit : elements(answer["hits"])) {
    records.push_back(record(hit["entry"], hit["score"]));
  }
  return {{"records", std::move(records)}};
}

// Where the memories of callers are.
struct Memories {
  const WorkspaceStore& workspaces;
  MemoryEngine& engine;

  MemoryView of(const ToolCaller& caller) const;
};

MemoryView Memories::of(const ToolCaller& caller) const {
  const WorkspaceScope scope = workspace_scope(workspaces, caller);
  MemoryEngine::Place place;
  (scope.is_assistant ? place.assistant : place.workspace) = scope.project;
  return engine.view(engine.roots_for(place), caller.hearers());
}

// Nobody is asked before these agents remember something of their project. So it isn't for others
// who have the project.
Json kept_here(std::string_view tool, Json arguments) {
  if (tool == "memory_remember") arguments.set("topic", kNotShared);
  return arguments;
}

Json call(const MemoryView& memory, const std::string& tool, Json arguments) {
  constexpr std::uint64_t kMost = 50;
  for (const char* name : {"query", "text", "id"}) {
    const auto text = std::as_const(arguments)[name].text();
    if (text && is_blank(*text)) refuse_arguments(std::string(name) + " must not be empty");
  }
  if (const auto limit = std::as_const(arguments)["limit"].natural()) {
    arguments.set("limit", std::min(*limit, kMost));
  }
  try {
    return shown(tool, call_memory_tool(memory, tool, kept_here(tool, std::move(arguments))));
  } catch (const Failure& failure) {
    if (tool == "memory_search") throw;
    refuse_arguments(failure.what());
  }
}

}  // namespace

ToolFamily memory_family(const WorkspaceStore& workspaces, MemoryEngine& engine) {
  using namespace schema;
  const auto memories = std::make_shared<const Memories>(Memories{workspaces, engine});
  ToolFamily family{
      {"memory_search", "Search Memory 2.0 records relevant to the task.",
       members({{"query", kFilledText}, {"limit", kCount}, {"scope", kText}}, {"query"})},
      {"memory_remember", "Persist a durable fact for later sessions.",
       members({{"text", kFilledText}, {"tags", kTexts}, {"scope", kText}}, {"text"})},
      {"memory_forget", "Forget one Memory 2.0 record by id.",
       members({{"id", kFilledText}}, {"id"})}};
  for (ServerTool& tool : family) {
    tool.run = [memories, name = tool.name](const ToolCaller& caller, const Json& arguments) {
      return call(memories->of(caller), name, arguments);
    };
    tool.complete = [name = tool.name](const ToolCaller&, Json& arguments) {
      complete_memory_arguments(name, arguments);
    };
    tool.intents = [memories, name = tool.name](const ToolCaller& caller, const Json& arguments) {
      return memory_intents(memories->of(caller), name, kept_here(name, arguments));
    };
    // What is remembered globally reaches the chats of all projects.
    tool.is_own_work = [memories](const ToolCaller& caller, const Json& arguments) {
      const auto scope = parse_memory_scope(arguments["scope"].text().value_or(""));
      const auto id = arguments["id"].text();
      if (!id) return scope != MemoryScope::global;
      const auto global = memories->of(caller).list(MemoryScope::global, true).entries;
      return std::ranges::find(global, *id, &MemoryEntry::id) == global.end();
    };
  }
  return family;
}

}  // namespace brask
