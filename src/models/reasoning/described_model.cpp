/*
 * Builds a model's configuration from a JSON description whose members may be spelled in snake
 * case or camel case. described_model fills the plain fields first and then turns to reasoning,
 * where a clear "no" ends the work early. Otherwise the efforts and the reasoning settings are
 * gathered separately from the same "reasoning" object, and a list of presets goes to one or the
 * other depending on what it holds. Values that can't be read leave their field unset or at its
 * default.
 */
#include <algorithm>
#include <limits>

#include "base/json/elements.h"
#include "base/json/first_member.h"
#include "base/json/record_code.h"
#include "base/json/text_of.h"
#include "models/reasoning/reasoning_projection.h"

namespace brask {

template struct RecordCode<ReasoningConfig>;

namespace {

std::optional<std::uint32_t> count(const Json& value) {
  const auto number = value.natural().value_or(0);
  // Zero stands for a missing number here, so a written 0 and no member at all give the same
  // result.
  if (number == 0 || number > std::numeric_limits<std::uint32_t>::max()) return std::nullopt;
  return static_cast<std::uint32_t>(number);
}

// Texts, or objects that name an effort each.
std::optional<std::vector<std::string>> listed_efforts(const Json& description,
                                                       const Json& reasoning) {
  const Json* listed =
      &first_member(description, {"supported_reasoning_efforts", "supportedReasoningEfforts"});
  // The description's own list goes before those inside "reasoning", which are looked at only when
  // it is missing or null.
  if (listed->is_null()) {
    listed = &first_member(
        reasoning, {"supported_reasoning_efforts", "supportedReasoningEfforts", "supported_efforts",
                    "supportedEfforts", "supported_presets", "supportedPresets"});
  }
  std::vector<std::string> efforts;
  if (const JsonArray* items = listed->array()) {
    for (const Json& item : *items) {
      const Json& named = item.object() ? first_member(item, {"id", "preset", "value"}) : item;
      if (auto effort = text_of(named)) efforts.push_back(*std::move(effort));
    }
    // A list that was written but is empty comes back as an empty list, not as nothing. That
    // matters, because described_model uses the empty list for a model that doesn't reason.
    return efforts;
  }
  const JsonArray* const presets = reasoning["presets"].array();
  if (!presets || presets->empty()) return std::nullopt;
  for (const Json& preset : *presets) {
    // Presets serve as efforts only if all of them are texts. ["low", "high"] gives two efforts,
    // while one object among them gives nothing.
    if (!preset.text()) return std::nullopt;
    efforts.emplace_back(*preset.text());
  }
  return efforts;
}

std::optional<ReasoningConfig> reasoning_config(const Json& description, const Json& reasoning) {
  JsonObject members;
  if (const Json* catalog = reasoning.find("catalog")) members.set("catalog", *catalog);
  const Json& own = first_member(reasoning, {"default_preset", "defaultPreset"});
  // The default in "reasoning" wins over the one in the description.
  const Json& usual =
      own.is_null()
          ? first_member(description, {"default_reasoning_effort", "defaultReasoningEffort"})
          : own;
  if (!usual.is_null()) members.set("default_preset", usual);
  const JsonArray* const presets = reasoning["presets"].array();
  // The counterpart of the rule in listed_efforts: presets are passed on only when all are
  // objects. A list that mixes texts and objects is used in neither place.
  if (presets && std::ranges::all_of(*presets, [](const Json& it) { return it.object(); })) {
    members.set("presets", *presets);
  }
  try {
    return from_json<ReasoningConfig>(std::move(members));
  } catch (const JsonError&) {
    // One member of the wrong shape costs the whole reasoning configuration, but not the model,
    // whose other fields stay.
    return std::nullopt;
  }
}

}  // namespace

AIModelConfig described_model(const Json& description, std::string_view provider,
                              std::string_view model_name, std::string_view base_url) {
  AIModelConfig model;
  model.provider = provider;
  model.model_name = model_name;
  model.base_url = base_url;
  model.request_url = text_of(first_member(description, {"request_url", "requestUrl"}));
  model.context_window = count(first_member(description, {"context_window", "contextWindow"}));
  model.max_tokens = count(first_member(
      description, {"max_tokens", "maxTokens", "max_output_tokens", "maxOutputTokens"}));
  model.reasoning_off_strategy =
      text_of(first_member(description, {"reasoning_off_strategy", "reasoningOffStrategy"}));
  model.custom_request_body =
      text_of(first_member(description, {"custom_request_body", "customRequestBody"}));
  model.custom_request_body_mode =
      text_of(first_member(description, {"custom_request_body_mode", "customRequestBodyMode"}));
  // A missing or unknown category becomes general chat, whereas unknown capabilities below are
  // left out.
  model.category = from_word<ModelCategory>(description["category"].text().value_or(""))
                       .value_or(ModelCategory::general_chat);
  for (const Json& word : elements(description["capabilities"])) {
    const auto capability = from_word<ModelCapability>(word.text().value_or(""));
    if (capability) model.capabilities.push_back(*capability);
  }

  // Static, because the reference below may be bound to it. A "reasoning" that is no object, such
  // as a plain true, is thereby read as null, and the lookups in it find nothing.
  static const Json kNone;
  const Json& reasoning = description["reasoning"].object() ? description["reasoning"] : kNone;
  const Json& supports = first_member(description, {"supports_reasoning", "supportsReasoning"});
  // Only a written false counts. When the member is missing, boolean() holds no value and doesn't
  // equal false, so the work goes on.
  if (supports.boolean() == false ||
      first_member(reasoning, {"enabled", "supported"}).boolean() == false) {
    // An empty list says that there are no efforts, while an unset one says that nothing is known.
    // The reasoning configuration stays unset, even if the description has one.
    model.supported_reasoning_efforts.emplace();
    return model;
  }
  model.supported_reasoning_efforts = listed_efforts(description, reasoning);
  model.reasoning = reasoning_config(description, reasoning);
  return model;
}

}  // namespace brask
