/*
 * Turns the settings of one model into changes of a request's JSON body. The constructor reads the
 * settings once, and apply then works on each body in turn: first the default preset, then the
 * user's own members, then the chosen preset. Later steps win, so a chosen preset overrides what
 * the user has written, and the user overrides the default. Patches and the user's members pass
 * through the same filter, which keeps them from touching the prompt, the tools or the output
 * limit.
 */
#include "models/reasoning/request_options.h"

#include <algorithm>
#include <limits>
#include <memory>

#include "base/json/json_or_null.h"
#include "models/reasoning/merge_json.h"
#include "models/reasoning/write_reasoning.h"

namespace brask {

namespace {

// These say what is asked and how the answer comes back. Nobody may change them but who
// makes the request.
constexpr std::array kProtected = {"model",
                                   "messages",
                                   "input",
                                   "instructions",
                                   "system",
                                   "contents",
                                   "systemInstruction",
                                   "tools",
                                   "tool_choice",
                                   "toolConfig",
                                   "parallel_tool_calls",
                                   "store",
                                   "include",
                                   "prompt_cache_key",
                                   "stream",
                                   "max_tokens",
                                   "max_completion_tokens",
                                   "max_output_tokens"};
// Inside of it "maxOutputTokens" is protected as well.
constexpr std::string_view kGeneration = "generationConfig";
constexpr std::string_view kGenerationLimit = "maxOutputTokens";

// Compares exact names at the top level only. The limit inside of generationConfig needs its own
// handling wherever this is used.
bool is_protected(std::string_view name) {
  return std::ranges::find(kProtected, name) != kProtected.end();
}

// A patch or the user's own members, without what they mustn't change.
Json harmless(Json members) {
  // The members must be an object, which both callers check beforehand. They are a copy, so the
  // preset's patch stays whole for the next request.
  for (const std::string_view name : kProtected) members.object()->erase(name);
  Json* const generation = members.object()->find(kGeneration);
  // A generationConfig of null gets past this, which is why apply_patch keeps the limit by itself.
  if (generation && generation->object()) generation->object()->erase(kGenerationLimit);
  return members;
}

std::optional<std::uint32_t> output_limit(const Json& body) {
  auto limit = body["max_tokens"].natural();
  if (!limit) limit = body[kGeneration][kGenerationLimit].natural();
  // A limit beyond 32 bits counts as none, as the cast below would cut it to a wrong number.
  if (!limit || *limit > std::numeric_limits<std::uint32_t>::max()) return std::nullopt;
  return static_cast<std::uint32_t>(*limit);
}

// Takes out what an earlier preset has said.
void forget_reasoning(JsonObject& body, ProviderKind format) {
  // Takes out one member and leaves its neighbours: a reasoning object loses its effort but keeps
  // its summary. A parent that is absent or no object is left alone.
  const auto erase_in = [&](std::string_view parent, std::string_view name) {
    Json* const object = body.find(parent);
    if (object && object->object()) object->object()->erase(name);
  };
  switch (format) {
    case ProviderKind::openai_chat:
      for (const char* name :
           {"thinking", "enable_thinking", "reasoning_effort", "thinking_budget"}) {
        body.erase(name);
      }
      return erase_in("chat_template_kwargs", "enable_thinking");
    case ProviderKind::openai_responses:
      return erase_in("reasoning", "effort");
    case ProviderKind::anthropic:
      body.erase("thinking");
      return erase_in("output_config", "effort");
    case ProviderKind::gemini:
      return erase_in(kGeneration, "thinkingConfig");
  }
}

// As messages show it: "Toggle { enabled: false }".
std::string shown(const ReasoningPresetAction& action) {
  if (const auto* effort = action.as<EffortAction>()) {
    return "Effort { value: " + write_json(effort->value) + " }";
  }
  if (const auto* toggle = action.as<ToggleAction>()) {
    return std::string("Toggle { enabled: ") + (toggle->enabled ? "true" : "false") + " }";
  }
  // Only a budget can be left here, since apply_preset deals with patches before it ever asks for
  // this text.
  return "BudgetTokens { value: " + std::to_string(action.as<BudgetTokensAction>()->value) + " }";
}

// Keeps the limit where a patch removes or replaces the object that it stands in.
void apply_patch(Json& body, const Json& patch) {
  if (!patch.object()) {
    throw Failure("Reasoning preset request_patch body must be a JSON object");
  }
  // Copied before the merge, because a patch with a generationConfig of null deletes the object
  // and the limit with it.
  const Json limit = std::as_const(body)[kGeneration][kGenerationLimit];
  apply_merge_patch(body, harmless(patch));
  if (!limit.is_null()) merge_json(body, {{kGeneration, {{kGenerationLimit, limit}}}});
}

}  // namespace

CatalogRequestOptions::CatalogRequestOptions(const AIModelConfig& model,
                                             ReasoningCatalogProjection reasoning)
    : target_(reasoning_target(model)),
      reasoning_(std::move(reasoning)),
      off_strategy_(model.reasoning_off_strategy),
      only_own_members_(model.custom_request_body_mode == "trim") {
  Json own = json_or_null(model.custom_request_body.value_or(""));
  // Own members then stay empty, and add_own_members does nothing, even in "trim" mode.
  if (!own.object()) return;  // the user may still be writing it
  own_members_ = harmless(std::move(own));
  // One that isn't an object, such as a number, is dropped, so it can't take the place of the
  // request's own and its limit.
  if (!std::as_const(own_members_)[kGeneration].object()) {
    own_members_.object()->erase(kGeneration);
  }
}

void CatalogRequestOptions::apply(Json& body, std::optional<std::string_view> preset) const {
  // Read before any change, so the default and the chosen preset reckon with the same number. The
  // body must be an object.
  const auto limit = output_limit(body);
  const auto* const usual = reasoning_.find(reasoning_.default_preset.value_or(""));
  if (usual) apply_preset(body, *usual, limit);
  add_own_members(body);
  if (!preset) return;

  const auto* const chosen = reasoning_.find(*preset);
  // The default and the user's members are in the body by now, so it is no longer as the caller
  // gave it.
  if (!chosen) throw Failure("Unsupported reasoning preset: " + std::string(*preset));
  const ProviderKind format = target_.format();
  // Otherwise a budget from the default could remain beside an effort from the chosen preset.
  forget_reasoning(*body.object(), format);
  // It also holds what has nothing to do with thinking.
  const Json output = std::as_const(body)["output_config"];
  apply_preset(body, *chosen, limit);
  if (format != ProviderKind::anthropic || !output.object()) return;
  Json& now = body.member("output_config");
  if (now.is_null()) now = JsonObject();
  if (!now.object()) return;
  // Puts back what the preset has dropped but not what it has written: from an effort of "low" and
  // a format, "high" yields the new effort and the old format. The copy was taken after the old
  // effort was erased, so that can't return.
  for (const auto& [name, value] : *output.object()) {
    if (!now.find(name)) now.object()->set(name, value);
  }
}

void CatalogRequestOptions::add_own_members(Json& body) const {
  if (!own_members_.object()) return;
  // The default preset has been written already, so its members go as well unless they are
  // protected.
  if (only_own_members_) {
    JsonObject kept;
    for (const auto& [name, value] : *body.object()) {
      if (is_protected(name)) kept.set(name, value);
    }
    if (const Json* generation = std::as_const(body).find(kGeneration)) {
      const Json* const limit = generation->find(kGenerationLimit);
      // Of generationConfig only the limit survives, or an empty object when it had none.
      kept.set(kGeneration, limit ? Json{{kGenerationLimit, *limit}} : Json(JsonObject()));
    }
    body = std::move(kept);
  }
  merge_json(body, own_members_);
}

// Runs the actions in their order, so a later one can build on or undo an earlier one. Patches are
// merged here; the rest goes to write_reasoning, whose false means that the format has no way to
// say it.
void CatalogRequestOptions::apply_preset(Json& body, const ReasoningPresetDescriptor& preset,
                                         std::optional<std::uint32_t> output_limit) const {
  const ReasoningRequest request = {target_, off_strategy_, output_limit};
  for (const ReasoningPresetAction& action : preset.actions) {
    if (const auto* patch = action.as<RequestPatchAction>()) {
      apply_patch(body, patch->body);
    } else if (!write_reasoning(*body.object(), preset, action, request)) {
      throw Failure("Reasoning preset '" + preset.id +
                    "' contains an action unsupported by this provider: " + shown(action));
    }
  }
}

// Presets are worked out once, here, and not for each request. The returned function shares
// ownership of the options, so they live as long as any copy of it, and changed settings need a
// new policy.
CatalogRequestPolicy request_policy(const AIModelConfig& model, const PublicCatalog& catalog) {
  const auto options =
      std::make_shared<const CatalogRequestOptions>(model, project_reasoning(model, catalog));
  return [options](Json& body, std::optional<std::string_view> preset) {
    options->apply(body, preset);
  };
}

}  // namespace brask
