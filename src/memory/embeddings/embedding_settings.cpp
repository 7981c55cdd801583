#include "memory/embeddings/embedding_settings.h"

#include "base/json/record_code.h"
#include "base/log/log.h"
#include "base/net/url.h"
#include "base/text/trim.h"
#include "memory/records/memory_failure.h"
#include "memory/records/words.h"

template struct brask::RecordCode<brask::CloudEmbeddingConfigView>;
template struct brask::RecordCode<brask::CloudEmbeddingConfigWrite>;
template struct brask::RecordCode<brask::CloudEmbeddingTestRequest>;
template struct brask::RecordCode<brask::CloudEmbeddingTestResult>;

namespace brask {

namespace {

constexpr std::string_view kKey = "cloud-embedding-api-key";

}  // namespace

EmbeddingSettings::EmbeddingSettings(const StorageRoots& roots)
    : file_(roots.product_home_dir / "memory" / "config.json"),
      vault_(memory_vault(roots) / "memory-credentials.key",
             memory_vault(roots) / "memory-credentials.json") {}

CloudEmbeddingSettings EmbeddingSettings::settings() const {
  return file_.get()->cloud_embedding.value_or(CloudEmbeddingSettings()).normalized();
}

// The key was entered for one host, and no other gets to see it.
bool EmbeddingSettings::is_stored_for(const std::string& endpoint) const {
  return url_host(endpoint) == url_host(settings().endpoint);
}

std::string EmbeddingSettings::key() const { return vault_.get(kKey).value_or(""); }

std::optional<EmbeddingClient> EmbeddingSettings::client() const {
  const auto now = settings();
  if (!now.enabled) return std::nullopt;
  return EmbeddingClient(now, key());
}

CloudEmbeddingConfigView EmbeddingSettings::view() const {
  const auto now = settings();
  const std::string secret = key();
  CloudEmbeddingConfigView view{
      .enabled = now.enabled, .endpoint = now.endpoint, .model = now.model};
  view.has_api_key = !is_blank(secret);
  if (view.has_api_key) view.api_key_masked = masked(secret);
  return view;
}

CloudEmbeddingConfigView EmbeddingSettings::change(const CloudEmbeddingConfigWrite& wanted) {
  const bool complete = !is_blank(wanted.endpoint) && !is_blank(wanted.model);
  if (wanted.enabled && !complete) {
    throw invalid_memory("cloud embeddings need both an endpoint and a model");
  }
  const auto keep = [&](std::string_view secret) {
    is_blank(secret) ? vault_.remove(kKey) : vault_.set(kKey, trim(secret));
  };
  const std::string before = key();
  if (wanted.api_key) {
    keep(*wanted.api_key);
  } else if (!is_stored_for(wanted.endpoint)) {
    keep("");
  }
  try {
    file_.change([&](File& file) {
      auto settings = file.cloud_embedding.value_or(CloudEmbeddingSettings());
      settings.enabled = wanted.enabled;
      settings.endpoint = wanted.endpoint;
      settings.model = wanted.model;
      file.cloud_embedding = settings.normalized();
    });
  } catch (const Failure&) {
    keep(before);
    throw;
  }
  return view();
}

CloudEmbeddingTestResult EmbeddingSettings::test(const CloudEmbeddingTestRequest& request) const {
  constexpr std::uint64_t kPatience = 8000;
  const bool given = !is_blank(request.api_key.value_or(""));
  const EmbeddingClient client({.enabled = true,
                                .endpoint = request.endpoint,
                                .model = request.model,
                                .batch_size = 1,
                                .timeout_ms = kPatience},
                               given                             ? *request.api_key
                               : is_stored_for(request.endpoint) ? key()
                                                                 : "");
  CloudEmbeddingTestResult result{.model = client.model()};
  const auto start = Clock::now();
  const auto passed = [&] {
    return std::chrono::duration_cast<std::chrono::milliseconds>(Clock::now() - start).count();
  };
  try {
    const auto vectors = client.embed({"brask memory embedding probe"});
    result.ok = true;
    result.dimensions = vectors.front().size();
  } catch (const EmbeddingRejected& rejected) {
    log_warning("memory", rejected.what());
  }
  result.latency_ms = static_cast<std::uint64_t>(passed());
  return result;
}

}  // namespace brask
