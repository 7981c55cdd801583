// The tools of what stands on the user's desktop beside the conversations: browsers and Sparks.
#include <utility>

#include "base/json/first_member.h"
#include "base/text/ascii.h"
#include "desktop/browsers/browser_commands.h"
#include "orchestration/tool_families.h"

namespace brask {

namespace {

Json profiles(FingerprintBrowsers& browsers, const Json&) {
  const Json status = browsers.status();
  return {{"defaultProfileId", status["defaultProfileId"]},
          {"installed", status["installed"]},
          {"profiles", status["profiles"]},
          {"runningInstances", status["runningInstances"]}};
}

Json stop(FingerprintBrowsers& browsers, const Json& arguments) {
  const auto profile = trimmed_text(arguments["profileId"]);
  if (!profile) refuse_arguments("profileId is required");
  return {{"profileId", *profile}, {"stopped", browsers.stop(*profile)}};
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
  const auto tool = [&](const char* name, Json (*run)(FingerprintBrowsers&, const Json&)) {
    return catalogued_tool(name, [&browsers, run](const ToolCaller&, const Json& arguments) {
      return run(browsers, arguments);
    });
  };
  ToolFamily family{tool("fingerprint_browser_status",
                         [](FingerprintBrowsers& all, const Json&) { return all.status(); }),
                    tool("fingerprint_browser_list_profiles", profiles),
                    tool("fingerprint_browser_launch", launch_browser),
                    tool("fingerprint_browser_stop", stop)};
  family.back().complete = complete_arguments;
  return family;
}

ToolFamily spark_family(SparkAccess sparks) {
  ToolFamily family{
      catalogued_tool("spark_list_tools",
                      [list = std::move(sparks.list)](const ToolCaller&, const Json& given) {
                        return list(trimmed_text(given["sparkId"]));
                      }),
      catalogued_tool("spark_invoke_tool",
                      [call = std::move(sparks.call)](const ToolCaller&, const Json& given) {
                        const Json* params = given.find("params");
                        return call({.spark = needed(given["sparkId"], "sparkId"),
                                     .tool = needed(given["toolName"], "toolName"),
                                     .params = params ? *params : Json(JsonObject()),
                                     .wakes = given["autoWake"] != Json(false),
                                     .timeout_ms = given["timeoutMs"].natural()});
                      })};
  for (ServerTool& tool : family) tool.complete = complete_arguments;
  return family;
}

}  // namespace brask
