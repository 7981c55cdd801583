/*
 * Puts together the catalog of model providers that is built into the program, as one JSON text.
 * Six providers are written out by hand with their models. Eleven more have only a name, a key
 * variable and addresses in a table, and their models come from the recommendations in
 * builtin_providers. The first call to builtin_catalog parses the written part, adds a record of
 * the same shape for each table row and writes the whole out again; later calls give the same
 * string.
 */
#include "models/public_catalog/builtin_catalog.h"

#include <algorithm>

#include "base/json/json.h"
#include "models/public_catalog/builtin_providers.h"

namespace brask {

namespace {

// Each provider and each model is keyed by the same text as its "id", so the two must be changed
// together. Entries differ in how much they tell: gpt-6-astra has only its id and two flags, while
// gpt-5.1 also has limits, modalities and the efforts it takes. "reasoning_options" comes in three
// types: "effort" with its values, "toggle", and "budget_tokens" with a lower or upper bound or
// both. Only nvidia, openrouter and opencode-go have an "api" address here. The compiler sees
// plain text, so a slip in the JSON shows up only when builtin_catalog first parses it.
constexpr std::string_view kDescribed = R"json({
"openai": {"id": "openai", "name": "OpenAI", "env": ["OPENAI_API_KEY"],
  "doc": "https://platform.openai.com/docs/models",
  "models": {
    "gpt-6-astra": {"id": "gpt-6-astra", "reasoning": true, "tool_call": true},
    "gpt-5.4": {"id": "gpt-5.4", "reasoning": true, "tool_call": true},
    "gpt-5.4-mini": {"id": "gpt-5.4-mini", "reasoning": true, "tool_call": true},
    "gpt-5.1": {"id": "gpt-5.1", "name": "GPT-5.1", "family": "gpt-5", "attachment": true,
      "reasoning": true, "tool_call": true, "structured_output": true,
      "reasoning_options": [{"type": "effort", "values": ["none", "low", "medium", "high"]}],
      "modalities": {"input": ["text", "image"], "output": ["text"]},
      "limit": {"context": 400000, "output": 128000}},
    "gpt-5": {"id": "gpt-5", "name": "GPT-5", "family": "gpt-5", "attachment": true,
      "reasoning": true, "tool_call": true, "structured_output": true,
      "reasoning_options": [{"type": "effort", "values": ["minimal", "low", "medium", "high"]}],
      "modalities": {"input": ["text", "image"], "output": ["text"]},
      "limit": {"context": 400000, "output": 128000}},
    "gpt-5-mini": {"id": "gpt-5-mini", "name": "GPT-5 mini", "family": "gpt-5", "attachment": true,
      "reasoning": true, "tool_call": true, "structured_output": true,
      "reasoning_options": [{"type": "effort", "values": ["minimal", "low", "medium", "high"]}],
      "modalities": {"input": ["text", "image"], "output": ["text"]},
      "limit": {"context": 400000, "output": 128000}},
    "o3": {"id": "o3", "name": "o3", "attachment": true, "reasoning": true, "tool_call": true,
      "structured_output": true,
      "reasoning_options": [{"type": "effort", "values": ["low", "medium", "high"]}],
      "modalities": {"input": ["text", "image"], "output": ["text"]},
      "limit": {"context": 200000, "output": 100000}},
    "gpt-4.1": {"id": "gpt-4.1", "name": "GPT-4.1", "attachment": true, "reasoning": false,
      "tool_call": true, "structured_output": true,
      "modalities": {"input": ["text", "image"], "output": ["text"]},
      "limit": {"context": 1047576, "output": 32768}},
    "gpt-4o": {"id": "gpt-4o", "name": "GPT-4o", "attachment": true, "reasoning": false,
      "tool_call": true, "structured_output": true,
      "modalities": {"input": ["text", "image"], "output": ["text"]},
      "limit": {"context": 128000, "output": 16384}}}},
"anthropic": {"id": "anthropic", "name": "Anthropic", "env": ["ANTHROPIC_API_KEY"],
  "doc": "https://docs.anthropic.com/en/docs/about-claude/models",
  "models": {
    "claude-opus-5": {"id": "claude-opus-5", "reasoning": true, "tool_call": true},
    "claude-fable-5": {"id": "claude-fable-5", "reasoning": true, "tool_call": true},
    "claude-sonnet-5": {"id": "claude-sonnet-5", "reasoning": true, "tool_call": true},
    "claude-opus-4-5": {"id": "claude-opus-4-5", "name": "Claude Opus 4.5", "attachment": true,
      "reasoning": true, "tool_call": true,
      "reasoning_options": [{"type": "toggle"}, {"type": "budget_tokens", "min": 1024}],
      "modalities": {"input": ["text", "image", "pdf"], "output": ["text"]},
      "limit": {"context": 200000, "output": 64000}},
    "claude-sonnet-4-5": {"id": "claude-sonnet-4-5", "name": "Claude Sonnet 4.5",
      "attachment": true, "reasoning": true, "tool_call": true,
      "reasoning_options": [{"type": "toggle"}, {"type": "budget_tokens", "min": 1024}],
      "modalities": {"input": ["text", "image", "pdf"], "output": ["text"]},
      "limit": {"context": 200000, "output": 64000}},
    "claude-haiku-4-5": {"id": "claude-haiku-4-5", "name": "Claude Haiku 4.5", "attachment": true,
      "reasoning": true, "tool_call": true,
      "reasoning_options": [{"type": "toggle"}, {"type": "budget_tokens", "min": 1024}],
      "modalities": {"input": ["text", "image", "pdf"], "output": ["text"]},
      "limit": {"context": 200000, "output": 64000}}}},
"google": {"id": "google", "name": "Google", "env": ["GEMINI_API_KEY", "GOOGLE_API_KEY"],
  "doc": "https://ai.google.dev/gemini-api/docs/models",
  "models": {
    "gemini-3.1-pro-preview": {"id": "gemini-3.1-pro-preview", "reasoning": true,
      "tool_call": true},
    "gemini-3.6-flash": {"id": "gemini-3.6-flash", "reasoning": true, "tool_call": true},
    "gemini-3.5-flash-lite": {"id": "gemini-3.5-flash-lite", "reasoning": true, "tool_call": true},
    "gemini-2.5-pro": {"id": "gemini-2.5-pro", "name": "Gemini 2.5 Pro", "attachment": true,
      "reasoning": true, "tool_call": true, "structured_output": true,
      "reasoning_options": [{"type": "budget_tokens", "min": 128, "max": 32768}],
      "modalities": {"input": ["text", "image", "audio", "video", "pdf"], "output": ["text"]},
      "limit": {"context": 1048576, "output": 65536}},
    "gemini-2.5-flash": {"id": "gemini-2.5-flash", "name": "Gemini 2.5 Flash", "attachment": true,
      "reasoning": true, "tool_call": true, "structured_output": true,
      "reasoning_options": [{"type": "toggle"}, {"type": "budget_tokens", "max": 24576}],
      "modalities": {"input": ["text", "image", "audio", "video", "pdf"], "output": ["text"]},
      "limit": {"context": 1048576, "output": 65536}}}},
"nvidia": {"id": "nvidia", "name": "NVIDIA", "env": ["NVIDIA_API_KEY"],
  "api": "https://integrate.api.nvidia.com/v1", "doc": "https://docs.api.nvidia.com/nim",
  "models": {
    "openai/gpt-oss-120b": {"id": "openai/gpt-oss-120b", "name": "gpt-oss-120b", "reasoning": true,
      "tool_call": true, "modalities": {"input": ["text"], "output": ["text"]},
      "limit": {"context": 128000, "output": 8192}},
    "deepseek-ai/deepseek-v3.1": {"id": "deepseek-ai/deepseek-v3.1", "name": "DeepSeek V3.1",
      "reasoning": true, "tool_call": true, "modalities": {"input": ["text"], "output": ["text"]},
      "limit": {"context": 128000, "output": 8192}},
    "meta/llama-3.3-70b-instruct": {"id": "meta/llama-3.3-70b-instruct",
      "name": "Llama 3.3 70B Instruct", "reasoning": false, "tool_call": true,
      "modalities": {"input": ["text"], "output": ["text"]},
      "limit": {"context": 128000, "output": 4096}}}},
"openrouter": {"id": "openrouter", "name": "OpenRouter", "env": ["OPENROUTER_API_KEY"],
  "api": "https://openrouter.ai/api/v1", "doc": "https://openrouter.ai/models",
  "models": {
    "anthropic/claude-sonnet-4.5": {"id": "anthropic/claude-sonnet-4.5",
      "name": "Claude Sonnet 4.5", "attachment": true, "reasoning": true, "tool_call": true,
      "modalities": {"input": ["text", "image", "pdf"], "output": ["text"]},
      "limit": {"context": 1000000, "output": 64000}},
    "openai/gpt-5": {"id": "openai/gpt-5", "name": "GPT-5", "attachment": true, "reasoning": true,
      "tool_call": true, "modalities": {"input": ["text", "image"], "output": ["text"]},
      "limit": {"context": 400000, "output": 128000}},
    "google/gemini-2.5-pro": {"id": "google/gemini-2.5-pro", "name": "Gemini 2.5 Pro",
      "attachment": true, "reasoning": true, "tool_call": true,
      "modalities": {"input": ["text", "image", "audio", "pdf"], "output": ["text"]},
      "limit": {"context": 1048576, "output": 65536}},
    "deepseek/deepseek-chat-v3.1": {"id": "deepseek/deepseek-chat-v3.1", "name": "DeepSeek V3.1",
      "reasoning": true, "tool_call": true, "modalities": {"input": ["text"], "output": ["text"]},
      "limit": {"context": 163840, "output": 163840}}}},
"opencode-go": {"id": "opencode-go", "name": "OpenCode Go", "env": ["OPENCODE_API_KEY"],
  "api": "https://opencode.ai/zen/go/v1", "doc": "https://opencode.ai/docs",
  "models": {
    "glm-5": {"id": "glm-5", "reasoning": true, "tool_call": true},
    "kimi-k2.5": {"id": "kimi-k2.5", "reasoning": true, "tool_call": true},
    "minimax-m2.5": {"id": "minimax-m2.5", "reasoning": true, "tool_call": true}}}})json";

// Of these providers we say only that the models we recommend exist and think.
struct Provider {
  // Serves twice: as the provider's key in the catalog and as the name that recommended_models
  // looks for in catalog_ids. A spelling that differs there leaves the provider without models.
  const char* id;
  const char* name;
  const char* key;  // the variable that holds it
  // Goes into the record as "api", which the written entries for openai, anthropic and google
  // don't have.
  const char* api;
  const char* doc;
};
// No id here is also in kDescribed, and it should stay so, since these records are set into the
// same object under their ids. Rows may share a key variable: the four minimax rows all name
// MINIMAX_API_KEY and differ in address only between the plain and the China ones, and the two
// moonshotai rows share MOONSHOT_API_KEY.
constexpr Provider kOthers[] = {
    {"zhipuai", "Zhipu AI", "ZHIPU_API_KEY", "https://open.bigmodel.cn/api/paas/v4",
     "https://docs.bigmodel.cn"},
    {"alibaba", "Alibaba", "DASHSCOPE_API_KEY",
     "https://dashscope-intl.aliyuncs.com/compatible-mode/v1",
     "https://www.alibabacloud.com/help/en/model-studio/models"},
    {"deepseek", "DeepSeek", "DEEPSEEK_API_KEY", "https://api.deepseek.com",
     "https://api-docs.deepseek.com"},
    {"minimax", "MiniMax", "MINIMAX_API_KEY", "https://api.minimax.io/anthropic/v1",
     "https://platform.minimax.io/docs"},
    {"minimax-cn", "MiniMax (China)", "MINIMAX_API_KEY", "https://api.minimaxi.com/anthropic/v1",
     "https://platform.minimax.io/docs"},
    {"minimax-coding-plan", "MiniMax Coding Plan", "MINIMAX_API_KEY",
     "https://api.minimax.io/anthropic/v1", "https://platform.minimax.io/docs"},
    {"minimax-cn-coding-plan", "MiniMax Coding Plan (China)", "MINIMAX_API_KEY",
     "https://api.minimaxi.com/anthropic/v1", "https://platform.minimax.io/docs"},
    {"moonshotai", "Moonshot AI", "MOONSHOT_API_KEY", "https://api.moonshot.ai/v1",
     "https://platform.moonshot.ai/docs"},
    {"moonshotai-cn", "Moonshot AI (China)", "MOONSHOT_API_KEY", "https://api.moonshot.cn/v1",
     "https://platform.moonshot.ai/docs"},
    {"kimi-for-coding", "Kimi For Coding", "KIMI_API_KEY", "https://api.kimi.com/coding/v1",
     "https://platform.moonshot.ai/docs"},
    {"siliconflow", "SiliconFlow", "SILICONFLOW_API_KEY", "https://api.siliconflow.com/v1",
     "https://docs.siliconflow.com"},
};

// Collects the models of every built-in provider that names this catalog id, as an object keyed by
// model id. When none names it the object is empty, and the catalog still lists the provider, with
// no models.
JsonObject recommended_models(std::string_view catalog_id) {
  JsonObject models;
  for (const BuiltinProvider& provider : builtin_providers()) {
    // One built-in provider can stand for several catalog ids, so its models may turn up under
    // more than one of them. The loop goes on after a match, because another provider may name the
    // same id.
    if (std::ranges::find(provider.catalog_ids, catalog_id) == provider.catalog_ids.end()) continue;
    for (const std::string_view id : provider.models) {
      // The record depends on nothing but the id, so a model that two providers recommend gets the
      // same content from either. It has the same three fields as the short entries in kDescribed;
      // name, limits and modalities are left out.
      models.set(id, {{"id", id}, {"reasoning", true}, {"tool_call", true}});
    }
  }
  return models;
}

}  // namespace

// Gives a reference to a string that lives as long as the program, so callers needn't copy it. The
// work is done once, even when several threads call first at the same time, as the language
// promises for a local static. Should the building throw, nothing is kept and the next call tries
// again.
const std::string& builtin_catalog() {
  static const std::string text = [] {
    // The written part comes first because it is the object that the table's rows are then set
    // into.
    Json catalog = parse_json(kDescribed);
    for (const Provider& provider : kOthers) {
      // Takes the fields that the written providers use, so that a reader of the catalog needn't
      // tell the two sorts apart. "env" is a list even for a single variable, as google has two in
      // its entry.
      catalog.set(provider.id, {{"id", provider.id},
                                {"name", provider.name},
                                {"env", JsonArray{provider.key}},
                                {"api", provider.api},
                                {"doc", provider.doc},
                                {"models", recommended_models(provider.id)}});
    }
    // Written out from the joined object, so the text holds all seventeen providers and not the
    // layout of kDescribed.
    return write_json(catalog);
  }();
  return text;
}

}  // namespace brask
