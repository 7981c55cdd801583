#include "models/wire/gemini_request.h"

#include <algorithm>

#include "base/text/ascii.h"
#include "base/text/contains_any.h"
#include "base/text/trim.h"
#include "models/engine_settings.h"
#include "models/wire/pricing.h"

namespace brask {

namespace {

// How much the model may think, in tokens.
std::optional<Json> thinking_budget(const std::string& model, const std::string& effort, bool off,
                                    const std::optional<std::uint32_t>& output_limit) {
  const bool is_pro = model.starts_with("gemini-2.5-pro");
  const bool is_lite = !is_pro && model.find("flash-lite") != model.npos;
  const std::uint32_t least = is_pro ? 128 : is_lite && !off ? 512 : 0;
  const std::uint32_t most = std::min(is_pro ? 32'768u : 24'576u, output_limit.value_or(32'768));
  const std::pair<std::string_view, std::uint32_t> kBudgets[] = {
      {"none", least}, {"off", least},   {"minimal", std::max(least, 128u)},
      {"low", 2048},   {"medium", 8192}, {"high", 16'384},
      {"max", most},   {"xhigh", most}};
  const auto* budget =
      std::ranges::find(kBudgets, effort, &std::pair<std::string_view, std::uint32_t>::first);
  if (budget == std::end(kBudgets) || most < least) return std::nullopt;
  return Json{{"includeThoughts", !off}, {"thinkingBudget", std::min(budget->second, most)}};
}

std::optional<Json> thinking_level(const std::string& model, const std::string& effort, bool off) {
  struct Family {
    std::string_view name;
    std::string_view least, low, medium, high;
  };
  constexpr Family kFamilies[] = {{"gemini-3-flash", "MINIMAL", "LOW", "MEDIUM", "HIGH"},
                                  {"gemini-3.1-flash", "MINIMAL", "LOW", "MEDIUM", "HIGH"},
                                  {"gemini-3.1-pro", "LOW", "LOW", "MEDIUM", "HIGH"},
                                  {"gemini-3-pro", "LOW", "LOW", "LOW", "HIGH"}};
  const auto* family = std::ranges::find_if(
      kFamilies, [&](const Family& each) { return model.starts_with(each.name); });
  if (family == std::end(kFamilies)) return std::nullopt;
  std::string_view level;
  if (off || effort == "minimal") level = family->least;
  if (effort == "low") level = family->low;
  if (effort == "medium") level = family->medium;
  if (effort == "high" || effort == "max" || effort == "xhigh") level = family->high;
  if (level.empty()) return std::nullopt;
  return Json{{"includeThoughts", !off}, {"thinkingLevel", level}};
}

std::optional<Json> thinking_of(const EngineSettings& config) {
  if (!config.reasoning_effort || config.catalog_request_policy) return std::nullopt;
  const std::string effort = to_lower(trim(*config.reasoning_effort));
  const bool off = effort == "none" || effort == "off";
  const std::string model = base_model(config.model);
  if (contains_any(model, {"image", "tts", "audio", "live"})) return std::nullopt;
  if (model.starts_with("gemini-2.5-pro") || model.starts_with("gemini-2.5-flash")) {
    return thinking_budget(model, effort, off, config.max_output_tokens);
  }
  return thinking_level(model, effort, off);
}

// The service wants the results of all calls of a reply in one content.
JsonArray contents_of(const WireItems& conversation) {
  JsonArray contents;
  for (const Json& content : conversation) {
    const JsonArray* parts = content["parts"].array();
    Json* last = contents.empty() ? nullptr : &contents.back();
    const bool goes_on = parts && last && std::as_const(*last)["role"] == content["role"];
    JsonArray* before = goes_on ? last->array("parts") : nullptr;
    if (before) {
      before->insert(before->end(), parts->begin(), parts->end());
    } else {
      contents.push_back(content);
    }
  }
  return contents;
}

// The newer models want a signature at the first call of each reply. One that another account or
// model has written has none, and the service takes this word for it.
void sign_calls(JsonArray& contents) {
  for (Json& content : contents) {
    JsonArray* const parts = content.array("parts");
    if (!parts) continue;
    const auto call = std::ranges::find_if(
        *parts, [](const Json& part) { return part.find("functionCall") != nullptr; });
    if (call != parts->end() && !std::as_const(*call).find("thoughtSignature")) {
      call->set("thoughtSignature", "skip_thought_signature_validator");
    }
  }
}

// Without what the service refuses to read.
Json sendable_schema(const Json& schema) {
  if (const JsonArray* items = schema.array()) {
    JsonArray sendable;
    for (const Json& item : *items) sendable.push_back(sendable_schema(item));
    return sendable;
  }
  if (!schema.object()) return schema;
  std::vector<JsonMember> members;
  for (const auto& [name, value] : *schema.object()) {
    const std::string_view key = name;
    if (key == "$id" || key == "$schema" || key == "additionalProperties") continue;
    members.push_back({name, sendable_schema(value)});
  }
  return JsonObject::of(std::move(members));
}

JsonArray format_tools(const std::vector<Json>& tools) {
  JsonArray formatted;
  for (const Json& tool : tools) {
    if (tool["name"].text().value_or("").empty()) continue;
    Json& declared = formatted.emplace_back(Json{{"name", tool["name"]}});
    if (tool["description"].text()) declared.set("description", tool["description"]);
    if (const Json* schema = tool.find("parameters")) {
      declared.set("parameters", sendable_schema(*schema));
    }
  }
  return formatted;
}

}  // namespace

Json gemini_request(const ModelRequest& request) {
  const EngineSettings& config = request.config;
  JsonArray contents = contents_of(request.input);
  if (base_model(config.model).starts_with("gemini-3")) sign_calls(contents);
  JsonObject body = {{"contents", std::move(contents)}};
  if (!is_blank(request.instructions)) {
    const Json part = {{"text", request.instructions}};
    body.set("systemInstruction", {{"parts", JsonArray{part}}});
  }
  if (JsonArray tools = format_tools(request.tools); !tools.empty()) {
    const Json declared = {{"functionDeclarations", std::move(tools)}};
    body.set("tools", JsonArray{declared});
  }
  JsonObject generation;
  if (config.max_output_tokens) generation.set("maxOutputTokens", *config.max_output_tokens);
  if (auto thinking = thinking_of(config)) generation.set("thinkingConfig", *std::move(thinking));
  if (!generation.empty()) body.set("generationConfig", std::move(generation));
  if (config.request_extra) {
    for (const auto& [name, value] : *config.request_extra) body.set(name, value);
  }
  return body;
}

}  // namespace brask
