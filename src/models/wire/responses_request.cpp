#include "models/wire/responses_request.h"

#include "base/text/trim.h"
#include "models/engine_settings.h"
#include "models/wire/own_call_ids.h"

namespace brask {

namespace {

JsonArray input_of(const WireItems& conversation) {
  JsonArray input;
  OwnCallIds ids(OwnCallIds::Form::brief);
  for (const Json& item : conversation) {
    const Json& type = item["type"];
    // Without the seal the service can't read what it thought.
    if (type == "reasoning" && item["encrypted_content"].text().value_or("").empty()) continue;
    Json& sent = input.emplace_back(item);
    if (type == "reasoning" || type == "function_call" || type == "message") {
      sent.object()->erase("id");  // nothing is stored there that it could name
    }
    if (!item["call_id"].text()) continue;
    if (type == "function_call") ids.made(sent.member("call_id"));
    if (type == "function_call_output") ids.answered(sent.member("call_id"));
  }
  return input;
}

JsonArray format_tools(const std::vector<Json>& tools) {
  JsonArray formatted;
  for (const Json& tool : tools) {
    Json& function = formatted.emplace_back(tool);
    if (tool.find("type")) continue;
    function.set("type", "function");
    function.set("strict", false);  // otherwise no parameter could be left out
  }
  return formatted;
}

}  // namespace

Json responses_request(const ModelRequest& request) {
  const EngineSettings& config = request.config;
  JsonObject body = {{"model", config.deployment_model()},
                     {"instructions", request.instructions},
                     {"input", input_of(request.input)},
                     {"tools", format_tools(request.tools)},
                     {"parallel_tool_calls", config.parallel_tool_calls},
                     {"store", false},
                     {"include", JsonArray{"reasoning.encrypted_content"}},
                     {"stream", config.stream}};
  const std::string wanted(trim(config.reasoning_effort.value_or("")));
  const std::string effort = wanted.empty() ? "medium" : wanted;
  if (!config.catalog_request_policy && effort != "none" && effort != "off") {
    Json reasoning = {{"effort", effort}};
    const std::string summary = config.reasoning_summary.value_or("");
    if (!is_blank(summary)) reasoning.set("summary", summary);
    body.set("reasoning", std::move(reasoning));
  }
  if (const auto& tier = config.service_tier; tier && !tier->empty()) {
    body.set("service_tier", *tier);
  }
  if (config.prompt_cache_key) body.set("prompt_cache_key", request.session_id);
  if (config.max_output_tokens) body.set("max_output_tokens", *config.max_output_tokens);
  if (config.request_extra) {
    for (const auto& [name, value] : *config.request_extra) body.set(name, value);
  }
  return body;
}

}  // namespace brask
