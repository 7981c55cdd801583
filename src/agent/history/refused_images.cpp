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
  bool is_model = true;  // earlier versions don't say which one has begun
  for (const SessionEntry* entry : branch) {
    if (const auto* model = entry->kind.as<ModelSwitch>()) {
      is_model = model->provider == config.provider && model->model_id == config.model;
    } else if (const auto* item = entry->kind.as<WireItem>()) {
      if (count_images(item->wire) > 0) images.not_taken.push_back(entry->id);
      if (is_model && is_of_model(item->wire)) images.not_taken.clear();
    } else if (const auto* state = entry->kind.as<ExtensionState>();
               state && state->extension_id == kRefusedImages &&
               state->payload == refusal.payload) {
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
