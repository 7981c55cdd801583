#include "work/chief/memory/vector_settings.h"

#include "base/json/record_code.h"
#include "base/net/url.h"
#include "base/text/ascii.h"
#include "base/text/trim.h"
#include "memory/records/words.h"

namespace brask {

namespace {

constexpr std::string_view kKey = "chief-vector-embedding-api-key";
constexpr std::string_view kKeyOfMemories = "cloud-embedding-api-key";

}  // namespace

VectorSettings::VectorSettings(const StorageRoots& roots, const EmbeddingSettings& memories)
    : file_(roots.product_home_dir / "memory" / "chief" / "vector-config.json"),
      vault_(memory_vault(roots) / "memory-credentials.key",
             memory_vault(roots) / "memory-credentials.json"),
      memories_(memories) {}

std::string VectorSettings::key_for(const File& file) const {
  if (const auto own = vault_.get(kKey); own && !is_blank(*own)) return *own;
  // The user gave that key to one host, and no other gets it.
  const auto host = url_host(file.endpoint);
  if (file.provider_kind != VectorProviderKind::cloud_open_ai ||
      (host && host != url_host(memories_.view().endpoint))) {
    return "";
  }
  return vault_.get(kKeyOfMemories).value_or("");
}

VectorModelConfig VectorSettings::view() const {
  const auto file = file_.get();
  const std::string key = key_for(*file);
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
  if (wanted.dimensions != 0U) next.dimensions = wanted.dimensions;
  if (next.enabled && (next.endpoint.empty() || next.model.empty())) {
    throw Failure("Vector search requires both an endpoint and a model when enabled");
  }
  if (wanted.api_key) {
    const bool removes = is_blank(*wanted.api_key);
    try {
      removes ? vault_.remove(kKey) : vault_.set(kKey, trim(*wanted.api_key));
    } catch (const Failure& failure) {
      throw Failure(std::string(removes ? "remove" : "store") +
                    " vector embedding secret: " + failure.what());
    }
  }
  file_.change([&](File& file) { file = next; });
  return view();
}

std::optional<VectorModelConfig> VectorSettings::follow_memories(const std::string& key) {
  const VectorModelConfig own = view();
  const CloudEmbeddingConfigView theirs = memories_.view();
  const bool is_same = equal_ignoring_case(own.endpoint, theirs.endpoint) &&
                       equal_ignoring_case(own.model, theirs.model);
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
  return {{.enabled = true,
           .endpoint = file->endpoint,
           .model = file->model,
           .dimensions = file->dimensions,
           .batch_size = 32,
           .timeout_ms = 15'000},
          key_for(*file)};
}

}  // namespace brask
