/*
 * Keeps the Chief's choice of embedding service in a JSON file and its key apart from that, in an
 * EmbeddingKey. view shows both with the key masked, change checks and stores them, and client
 * builds an EmbeddingClient from them. Where no key of its own is found, key_for may borrow that
 * of the memories, and follow_memories copies their service and key over through change.
 */
#include "work/chief/memory/vector_settings.h"

#include "base/json/record_code.h"
#include "base/or_say.h"
#include "base/text/ascii.h"
#include "base/text/trim.h"
#include "memory/records/words.h"

namespace brask {

VectorSettings::VectorSettings(const StorageRoots& roots, const EmbeddingSettings& memories)
    : file_(roots.product_home_dir / "memory" / "chief" / "vector-config.json"),
      key_(roots, "chief-vector-embedding-api-key"),
      memories_(memories) {}

std::string VectorSettings::key_for(const File& file) const {
  // Only the cloud_open_ai kind may fall back on the key of the memories, so a local service isn't
  // handed it.
  const std::string own = key_.of(file.endpoint, file.endpoint);
  if (!own.empty() || file.provider_kind != VectorProviderKind::cloud_open_ai) return own;
  // Who names no service may follow the memories.
  return memories_.key_for(file.endpoint.empty() ? memories_.view().endpoint : file.endpoint);
}

VectorModelConfig VectorSettings::view() const {
  const auto file = file_.get();
  // Without an endpoint, a stored key still shows, although it belongs to no service yet.
  std::string key = file->endpoint.empty() ? key_.stored().secret : "";
  if (key.empty()) key = key_for(*file);
  VectorModelConfig view{.enabled = file->enabled,
                         .provider_kind = file->provider_kind,
                         .endpoint = file->endpoint,
                         .model = file->model,
                         .dimensions = file->dimensions};
  view.has_api_key = !is_blank(key);
  if (view.has_api_key) view.api_key_masked = masked(key);
  return view;
}

VectorModelConfig VectorSettings::change(const VectorModelConfigWrite& wanted) {
  File next{.enabled = wanted.enabled,
            .provider_kind = wanted.provider_kind,
            .endpoint = std::string(trim(wanted.endpoint)),
            .model = std::string(trim(wanted.model))};
  // An absent value also differs from 0 here and is copied as absent, so 0 and absent both end up
  // as none.
  if (wanted.dimensions != 0U) next.dimensions = wanted.dimensions;
  // Checked before anything is stored, so a refusal leaves file and key as they were.
  if (next.enabled && (next.endpoint.empty() || next.model.empty())) {
    throw Failure("Vector search requires both an endpoint and a model when enabled");
  }
  // Read before the file is overwritten, because both key steps need the old endpoint. The file
  // comes last: if a key step throws, it still holds the old settings.
  const std::string before = file_.get()->endpoint;
  key_.stay_with(before);
  if (wanted.api_key) {
    const std::string change = is_blank(*wanted.api_key) ? "remove" : "store";
    or_say(change + " vector embedding secret",
           [&] { key_.change(*wanted.api_key, next.endpoint.empty() ? before : next.endpoint); });
  }
  file_.change([&](File& file) { file = next; });
  return view();
}

std::optional<VectorModelConfig> VectorSettings::follow_memories(const std::string& key) {
  const VectorModelConfig own = view();
  const CloudEmbeddingConfigView theirs = memories_.view();
  const bool is_same = equal_ignoring_case(own.endpoint, theirs.endpoint) &&
                       equal_ignoring_case(own.model, theirs.model);
  // A service the user chose here that differs from that of the memories is left alone.
  if (own.provider_kind != VectorProviderKind::cloud_open_ai ||
      !(own.endpoint.empty() || is_same)) {
    return std::nullopt;
  }
  return change({.enabled = own.enabled,
                 .provider_kind = own.provider_kind,
                 .endpoint = theirs.endpoint,
                 .model = own.model.empty() ? theirs.model : own.model,
                 .dimensions = own.dimensions,
                 .api_key = key});
}

EmbeddingClient VectorSettings::client() const {
  const auto file = file_.get();
  // On whatever the file says; callers ask enabled() for the switch.
  return {{.enabled = true,
           .endpoint = file->endpoint,
           .model = file->model,
           .dimensions = file->dimensions,
           .batch_size = 32,
           .timeout_ms = 15'000},
          key_for(*file)};
}

}  // namespace brask
