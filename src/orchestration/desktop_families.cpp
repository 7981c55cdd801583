// The tools of what stands on the user's desktop beside the conversations: browsers and Sparks.
#include <utility>

#include "base/json/first_member.h"
#include "base/text/address_logins.h"
#include "base/text/ascii.h"
#include "desktop/browsers/browser_commands.h"
#include "orchestration/tool_families.h"

namespace brask {

namespace {

// For agents, so without what the user signs in to his proxy with.
Json status_of(FingerprintBrowsers& browsers, const Json& = {}) {
  Json status = browsers.status();
  for (Json& profile : *status.member("profiles").array()) {
    const auto proxy = profile["proxyServer"].text();
    if (proxy) profile.set("proxyServer", without_login(std::string(*proxy)));
  }
  return status;
}

Json profiles(FingerprintBrowsers& browsers, const Json&) {
  const Json status = status_of(browsers);
  return {{"defaultProfileId", status["defaultProfileId"]},
          {"installed", status["installed"]},
          {"profiles", status["profiles"]},
          {"runningInstances", status["runningInstances"]}};
}

Json stop(FingerprintBrowsers& browsers, const Json& arguments) {
  const auto profile = trimmed_text(arguments["profileId"]);
  if (!profile) refuse_arguments("profileId is required");
  return {{"profileId", *profile}, {"stopped", browsers.stop_anywhere(*profile)}};
}

// With a profile the agent gets all that the user has signed in to there.
std::vector<PermissionIntent> launch_intents(const ToolCaller&, const Json& arguments) {
  const auto profile = trimmed_text(arguments["profileId"]), url = trimmed_text(arguments["url"]);
  auto intents = usual_intents("fingerprint_browser_launch", arguments);
  if (url) intents.push_back(NetworkIntent{*url});
  intents.push_back(CustomIntent{
      "open_browser", "with the sign-ins of " +
                          (profile ? "profile " + *profile : std::string("the usual profile")) +
                          (url ? ", at " + *url : "")});
  return intents;
}

std::string needed(const Json& value, const char* name) {
  auto text = trimmed_text(value);
  if (!text) refuse_arguments(std::string("spark_invoke_tool requires ") + name);
  return *std::move(text);
}

// Models in our own sessions know these members by other names as well.
void complete_arguments(const ToolCaller&, Json& arguments) {
  constexpr std::pair<std::string_view, std::string_view> kNames[] = {
      {"spark_id", "sparkId"},   {"appId", "sparkId"},        {"tool_name", "toolName"},
      {"auto_wake", "autoWake"}, {"timeout_ms", "timeoutMs"}, {"profile_id", "profileId"}};
  JsonObject* given = arguments.object();
  for (const auto& [other, name] : kNames) {
    const Json* value = given ? std::as_const(*given).find(other) : nullptr;
    if (!value) continue;
    if (!given->find(name)) given->set(name, Json(*value));
    given->erase(other);
  }
  const Json* const wakes = given ? std::as_const(*given).find("autoWake") : nullptr;
  if (wakes && wakes->text()) given->set("autoWake", !equal_ignoring_case(*wakes->text(), "false"));
}

}  // namespace

ToolFamily browser_family(FingerprintBrowsers& browsers) {
  using namespace schema;
  const auto call = [&](Json (*run)(FingerprintBrowsers&, const Json&)) {
    return [&browsers, run](const ToolCaller&, const Json& arguments) {
      return run(browsers, arguments);
    };
  };
  return {{"fingerprint_browser_status",
           "Inspect Brask's managed fingerprint browser kernel status (Camoufox WebDriver BiDi by "
           "default, or Chromium CDP fallback), Pellwick integration state, and currently running "
           "isolated profiles.",
           members(), call(status_of)},
          {"fingerprint_browser_list_profiles",
           "List isolated fingerprint browser profiles (id, name, seed, platform, brand, proxy, "
           "and running status) so an agent can select an isolated identity.",
           members(), call(profiles)},
          {"fingerprint_browser_launch",
           "Launch an isolated managed fingerprint browser profile (Camoufox WebDriver BiDi by "
           "default, or Chromium CDP when configured). In automation mode (`mode: \"cdp\"` or "
           "`\"automation\"`, the default), Brask automatically binds Pellwick to the launched "
           "profile (`pellwickConnected: true`) so you can call `workflow_run` (`web.open`, "
           "`web.read`, `web.eval`, `web.click`, `web.fetchWithCookies`) directly without calling "
           "`workflow_connect`. Use `mode: \"login\"` only for manual headed sign-in (no debugging "
           "port). For long batch scripts via `job_start`, import the returned `gleedHelperPath` "
           "instead of hand-writing raw BiDi WebSockets or spawning `camoucat.exe` manually.",
           members({{"profileId", kText},
                    {"mode", one_of({"cdp", "automation", "login"})},
                    {"headed", kYesOrNo},
                    {"url", kText},
                    {"engine", one_of({"camoufox", "chromium"})},
                    {"connectPellwick", kYesOrNo}}),
           call([](FingerprintBrowsers& all, const Json& wishes) {
             return launch_browser(all, wishes, true);
           }),
           nullptr, launch_intents},
          {"fingerprint_browser_stop",
           "Stop a running managed fingerprint browser profile instance by profileId.",
           members({{"profileId", kFilledText}}, {"profileId"}), call(stop), complete_arguments}};
}

ToolFamily spark_family(SparkAccess sparks) {
  using namespace schema;
  const auto text = [](const char* description) {
    return Json{{"type", "string"}, {"description", description}};
  };
  return {
      {"spark_list_tools",
       "Discover Spark 3.0 `agent_tools` declared by installed Sparks and live mounted Spark "
       "bridges.",
       members({{"sparkId", text("Optional Spark ID to filter tools.")}}),
       [list = std::move(sparks.list)](const ToolCaller&, const Json& given) {
         return list(trimmed_text(given["sparkId"]));
       },
       complete_arguments},
      {"spark_invoke_tool",
       "Invoke a Spark 3.0 `agent_tool` on an installed Spark (auto-waking idle Sparks "
       "when needed).",
       members(
           {{"sparkId", text("Target Spark ID.")},
            {"toolName", text("Spark tool / action name (e.g. wave.next, focus.start).")},
            {"params", {{"type", "object"}, {"description", "Optional JSON object parameters."}}},
            {"autoWake",
             {{"type", "boolean"},
              {"description", "Auto-wake unmounted Spark in background host (default true)."}}},
            {"timeoutMs",
             {{"type", "integer"}, {"description", "Optional timeout in ms (100..60000)."}}}},
           {"sparkId", "toolName"}),
       [call = std::move(sparks.call)](const ToolCaller&, const Json& given) {
         const Json* params = given.find("params");
         return call({.spark = needed(given["sparkId"], "sparkId"),
                      .tool = needed(given["toolName"], "toolName"),
                      .params = params ? *params : Json(JsonObject()),
                      .wakes = given["autoWake"] != Json(false),
                      .timeout_ms = given["timeoutMs"].natural()});
       },
       complete_arguments,
       // Our sessions have another tool for this, and what the user has said of a Spark holds for
       // both.
       [](const ToolCaller&, const Json& given) {
         auto intents = usual_intents("spark_invoke_tool", given);
         intents.push_back(
             CustomIntent{"invoke_spark_tool", trimmed_text(given["sparkId"]).value_or("") + ":" +
                                                   trimmed_text(given["toolName"]).value_or("")});
         return intents;
       }}};
}

}  // namespace brask
