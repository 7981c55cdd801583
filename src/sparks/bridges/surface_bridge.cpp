/*
 * Puts questions to the application as events and waits for answers that come back by another
 * call. ask() files an empty slot in waiting_ under a fresh id, emits the event with that id and
 * waits on the slot. report() finds the slot by the id and fills it, while mark_ready(false) fills
 * all that are open with a fault. Without a listener ask() throws at once, but list_agent_tools()
 * falls back on what the store's metadata declares.
 */
#include "sparks/bridges/surface_bridge.h"

#include <unistd.h>

#include <algorithm>
#include <utility>

#include "base/json/elements.h"
#include "base/json/first_member.h"
#include "base/text/fill_in.h"
#include "base/text/trim.h"
#include "base/time/wall_clock.h"

namespace brask {

namespace {

using std::chrono::milliseconds;

// Measured on the JSON text that write_json makes of the parameters: 32768 bytes still pass, 32769
// don't.
constexpr std::size_t kMostParams = 32 * 1024;
constexpr auto kListTime = std::chrono::seconds(30);
// The page has all its time, and the application a little more to say so.
constexpr auto kOnTheWay = std::chrono::seconds(5);
constexpr std::string_view kDetached = "SURFACE_UNAVAILABLE: the Web UI Spark surface detached";

[[noreturn]] void refuse(const std::string& why) { throw Failure("INVALID_PARAMS: " + why); }

}  // namespace

void SurfaceBridge::mark_ready(bool ready) {
  // Has to change before the slots are taken. A question filed after that finds ready_ false at
  // its second look and fails at once, where otherwise it would wait out its whole limit.
  ready_ = ready;
  if (ready) return;
  // The lock ends with this statement, so the slots are filled without it.
  const auto given_up = std::exchange(*waiting_.lock(), {});
  for (const auto& [id, waiting] : given_up) waiting->set(std::string(kDetached));
}

void SurfaceBridge::report(std::string_view request, bool success, const Json& result,
                           const std::optional<std::string>& error) {
  Waiting waiting;
  {
    const auto all = waiting_.lock();
    const auto found = all->find(trim(request));
    if (found == all->end()) return;
    // Taking the slot out under the lock makes the first answer the only one: a second report with
    // the same id finds nothing and returns.
    waiting = std::move(found->second);
    all->erase(found);
  }
  waiting->set(success ? Answer(result) : Answer(error.value_or("Spark surface action failed")));
}

Json SurfaceBridge::ask(std::string_view action, std::string_view description, JsonObject payload,
                        milliseconds limit) {
  if (!ready_) {
    throw Failure("SURFACE_UNAVAILABLE: the Web UI Spark surface listener is not attached");
  }
  // The first question of process 4711 is "spark-web-4711-0", the next ends in 1.
  const std::string id = fill_in("spark-web-{}-{}", ::getpid(), last_request_++);
  const auto waiting = std::make_shared<Watched<Answer>>();
  (*waiting_.lock())[id] = waiting;
  // Takes the slot away on every way out, by a throw too, so that waiting_ doesn't grow with
  // questions nobody answers. When report() has already removed it, the erase does nothing.
  struct Ending {
    SurfaceBridge& bridge;
    const std::string& id;
    ~Ending() { bridge.waiting_.lock()->erase(id); }
  } const ending{*this, id};
  payload.set("requestId", id);
  payload.set("action", action);
  payload.set("expiresAt", unix_milliseconds() + limit.count());
  events_.emit("agentic://spark-web-request", std::move(payload));
  // It may have gone between the look and the question.
  if (!ready_) throw Failure(std::string(kDetached));
  // Index 0 is the monostate of a slot not yet filled, so a JSON null counts as an answer.
  const auto answer = within(limit, [&] {
    return wait_for(waiting->until([](const Answer& it) { return it.index() != 0; }));
  });
  if (!answer) {
    throw Failure(fill_in("TIMEOUT: the Web UI Spark surface did not {} in time", description));
  }
  if (const auto* fault = std::get_if<std::string>(&*answer)) throw Failure(*fault);
  return std::get<Json>(*answer);
}

Json SurfaceBridge::list_agent_tools(const std::optional<std::string>& spark) {
  if (!ready_) return {{"tools", declared_agent_tools(store_, spark)}, {"source", "manifest"}};
  JsonObject payload;
  if (spark) payload.set("appId", *spark);
  return ask("list_agent_tools", "list Spark agent tools", std::move(payload), kListTime);
}

Json SurfaceBridge::invoke_agent_tool(const Invocation& call) {
  const std::string_view spark = trim(call.spark);
  const std::string_view tool = trim(call.tool);
  if (spark.empty() || tool.empty()) {
    refuse("invoke_agent_tool requires non-empty appId and toolName");
  }
  // Null is let through and sent as an empty object.
  if (!call.params.is_null() && !call.params.object()) {
    refuse("invoke_agent_tool params must be a JSON object");
  }
  if (write_json(call.params).size() > kMostParams) {
    refuse("invoke_agent_tool params exceed bridge payload limit");
  }
  // No timeout gives 8000 ms, 50 gives 100 and 90000 gives 60000. The page is told this number,
  // while ask() waits 5 seconds longer: 13000 ms for the default.
  const std::uint64_t timeout =
      std::clamp<std::uint64_t>(call.timeout_ms.value_or(8'000), 100, 60'000);
  return ask("invoke_agent_tool", "invoke the Spark agent tool",
             {{"appId", spark},
              {"toolName", tool},
              {"params", call.params.is_null() ? Json(JsonObject()) : call.params},
              {"autoWake", call.wakes},
              {"timeoutMs", timeout}},
             milliseconds(timeout) + kOnTheWay);
}

JsonArray declared_agent_tools(const SparkStore& store, const std::optional<std::string>& spark) {
  JsonArray tools;
  for (const InstalledSpark& installed : store.installed()) {
    const Json& metadata = installed.metadata;
    // The id in the metadata goes before the store's own, and the filter below compares with the
    // one chosen here.
    const std::string id = trimmed_text(metadata["id"]).value_or(installed.id);
    if (spark && id != *spark) continue;
    const std::string name =
        first_text(metadata, {"display_name", "displayName", "name"}).value_or(id);
    const Json& surfaces = first_member(metadata, {"spark_surfaces", "sparkSurfaces"});
    for (const Json& tool : elements(first_member(surfaces, {"agent_tools", "agentTools"}))) {
      const auto tool_name = trimmed_text(tool["name"]);
      if (!tool_name) continue;
      JsonObject entry = {{"appId", id},
                          {"appName", name},
                          {"toolName", *tool_name},
                          {"description", tool["description"].text().value_or("")},
                          {"live", false}};
      if (const Json* parameters = tool.find("parameters")) entry.set("parameters", *parameters);
      tools.push_back(std::move(entry));
    }
  }
  return tools;
}

}  // namespace brask
