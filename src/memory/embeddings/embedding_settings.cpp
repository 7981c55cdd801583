/*
 * Joins two stores, the settings in config.json and the key in a vault, into clients, a view for
 * the user and a trial request. Each call asks the document anew and normalizes what it finds. A
 * change touches both stores, so the key is written first and put back if the document can't be
 * saved.
 */
#include "memory/embeddings/embedding_settings.h"

#include "base/json/record_code.h"
#include "base/log/log.h"
#include "base/text/trim.h"
#include "memory/records/memory_failure.h"
#include "memory/records/words.h"

template struct brask::RecordCode<brask::CloudEmbeddingConfigView>;
template struct brask::RecordCode<brask::CloudEmbeddingConfigWrite>;
template struct brask::RecordCode<brask::CloudEmbeddingTestRequest>;

namespace brask {

EmbeddingSettings::EmbeddingSettings(const StorageRoots& roots)
    : file_(roots.product_home_dir / "memory" / "config.json"),
      key_(roots, "cloud-embedding-api-key") {}

CloudEmbeddingSettings EmbeddingSettings::settings() const {
  // Without a section in the document the defaults hold, and those are switched off.
  return file_.get()->cloud_embedding.value_or(CloudEmbeddingSettings()).normalized();
}

std::string EmbeddingSettings::key_for(const std::string& endpoint) const {
  return key_.of(endpoint, settings().endpoint);
}

std::optional<EmbeddingClient> EmbeddingSettings::client(Hearers text) const {
  const auto now = settings();
  if (!now.enabled || !text.include(now.endpoint)) return std::nullopt;
  return EmbeddingClient(now, key_for(now.endpoint));
}

CloudEmbeddingConfigView EmbeddingSettings::view() const {
  const auto now = settings();
  // With no endpoint there is no host to match, so the stored secret is looked at directly; the
  // view can then still show that a key exists.
  const std::string secret = now.endpoint.empty() ? key_.stored().secret : key_for(now.endpoint);
  CloudEmbeddingConfigView view{
      .enabled = now.enabled, .endpoint = now.endpoint, .model = now.model};
  view.has_api_key = !is_blank(secret);
  if (view.has_api_key) view.api_key_masked = masked(secret);
  return view;
}

CloudEmbeddingConfigView EmbeddingSettings::change(const CloudEmbeddingConfigWrite& wanted) {
  // Incomplete settings may be saved as long as they are switched off.
  const bool complete = !is_blank(wanted.endpoint) && !is_blank(wanted.model);
  if (wanted.enabled && !complete) {
    throw invalid_memory("cloud embeddings need both an endpoint and a model");
  }
  const std::string endpoint = settings().endpoint;
  key_.stay_with(endpoint);
  // Read after stay_with, so that putting it back also keeps the host that was just noted.
  const EmbeddingKey::Stored before = key_.stored();
  if (wanted.api_key) {
    // With a blank endpoint the new key is noted for the host of the previous one.
    key_.change(*wanted.api_key, is_blank(wanted.endpoint) ? endpoint : wanted.endpoint);
  }
  try {
    file_.change([&](File& file) {
      // Starts from what the document holds, so the dimensions, batch size and timeout, which a
      // write doesn't carry, survive.
      auto settings = file.cloud_embedding.value_or(CloudEmbeddingSettings());
      settings.enabled = wanted.enabled;
      settings.endpoint = wanted.endpoint;
      // Otherwise normalized() would fill a blank endpoint from the old base_url.
      settings.base_url.clear();
      settings.model = wanted.model;
      file.cloud_embedding = settings.normalized();
    });
  } catch (const Failure&) {
    if (wanted.api_key) key_.put(before);
    throw;
  }
  return view();
}

Json EmbeddingSettings::test(const CloudEmbeddingTestRequest& request) const {
  constexpr std::uint64_t kPatience = 8000;
  // A blank key counts as none given; the stored one is then tried, but only if it belongs to the
  // host of the request.
  const bool given = !is_blank(request.api_key.value_or(""));
  // Stands outside the try, so a missing endpoint, model or key throws instead of giving "ok":
  // false. No dimensions are sent, so the result tells the model's own size.
  const EmbeddingClient client({.enabled = true,
                                .endpoint = request.endpoint,
                                .model = request.model,
                                .batch_size = 1,
                                .timeout_ms = kPatience},
                               given ? *request.api_key : key_for(request.endpoint));
  JsonObject result = {{"ok", false}, {"model", client.model()}};
  const auto start = Clock::now();
  const auto passed = [&] {
    return std::chrono::duration_cast<std::chrono::milliseconds>(Clock::now() - start).count();
  };
  try {
    const auto vectors = client.embed({"brask memory embedding probe"});
    result.set("ok", true);
    // front() exists here: embed throws unless one text has brought exactly one vector that isn't
    // empty.
    result.set("dimensions", vectors.front().size());
  } catch (const EmbeddingRejected& rejected) {
    // Only a refusal ends up here. A timeout or an unreachable service goes on to the caller as
    // Failure.
    log_warning("memory", rejected.what());
  }
  result.set("latencyMs", passed());
  return result;
}

}  // namespace brask
