/*
 * Tells for the configured provider and model which images were refused and which still wait for
 * an answer. One pass over the branch, oldest entry first, gathers entries with images in
 * not_taken; an answer of that model empties the list, and a refusal moves it to refused. Refusals
 * are known by the payload that refusal_of_images makes, so both must keep to one form.
 */
#include "agent/history/refused_images.h"

#include "models/engine_settings.h"
#include "models/wire/wire_items.h"

namespace brask {

namespace {

constexpr std::string_view kRefusedImages = "brask.refused_images";

}  // namespace

ImagesInDoubt images_in_doubt(std::span<const SessionEntry* const> branch,
                              const EngineSettings& config) {
  const ExtensionState refusal = refusal_of_images(config);
  ImagesInDoubt images;
  const ModelSwitch* model = nullptr;  // earlier versions don't say which one has begun
  const auto is_it = [&] {
    return model && model->provider == config.provider && model->model_id == config.model;
  };
  for (const SessionEntry* entry : branch) {
    if (const auto* next = entry->kind.as<ModelSwitch>()) {
      model = next;
    } else if (const auto* item = entry->kind.as<WireItem>()) {
      if (count_images(item->wire) > 0) images.not_taken.push_back(entry->id);
      // A reply shows that the request with these images went through.
      if (is_of_model(item->wire) && is_it()) images.not_taken.clear();
    } else if (const auto* state = entry->kind.as<ExtensionState>();
               state && state->extension_id == kRefusedImages) {
      // Nor do they say who has refused.
      const bool is_unnamed = state->payload["model"].is_null() && (!model || is_it());
      // The whole payload is compared, so a refusal by another provider or model leaves the list
      // as it was.
      if (!is_unnamed && state->payload != refusal.payload) continue;
      images.refused.insert(images.not_taken.begin(), images.not_taken.end());
      images.not_taken.clear();
    }
  }
  return images;
}

ExtensionState refusal_of_images(const EngineSettings& config) {
  return {std::string(kRefusedImages),
          {{"provider", to_word(config.provider)}, {"model", config.model}}};
}

}  // namespace brask
