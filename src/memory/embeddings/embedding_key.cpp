/*
 * Stores a secret and the host it belongs to as two entries of one vault, and hands the secret out
 * only when the host of the asked endpoint matches. A key with no noted host counts as belonging
 * to the configured service, until stay_with writes that host down.
 */
#include "memory/embeddings/embedding_key.h"

#include "base/failure.h"
#include "base/log/log.h"
#include "base/net/url.h"
#include "base/text/trim.h"

namespace brask {

EmbeddingKey::EmbeddingKey(const StorageRoots& roots, std::string name)
    : vault_(memory_vault(roots) / "memory-credentials.key",
             memory_vault(roots) / "memory-credentials.json"),
      name_(std::move(name)),
      host_(name_ + "-host") {}

std::string EmbeddingKey::read(const std::string& name) const {
  try {
    return vault_.get(name).value_or("");
  } catch (const Failure& failure) {
    log_warning("memory",
                "There is no key for embeddings any more: " + std::string(failure.what()));
    return "";
  }
}

// The host is looked up only when there is a secret, as it means nothing alone.
EmbeddingKey::Stored EmbeddingKey::stored() const {
  Stored key{.secret = read(name_), .host = {}};
  if (!key.secret.empty()) key.host = read(host_);
  return key;
}

std::string EmbeddingKey::of(const std::string& endpoint, const std::string& configured) const {
  const Stored key = stored();
  // A noted host always wins over the settings: a key noted for host A isn't given to B, even once
  // the settings name B.
  const std::string host = key.host.empty() ? url_host(configured).value_or("") : key.host;
  return !host.empty() && url_host(endpoint) == host ? key.secret : "";
}

// Has to run before the settings change. Afterwards a key without a host would follow them to the
// new service.
void EmbeddingKey::stay_with(const std::string& configured) const {
  const auto host = url_host(configured);
  const Stored key = stored();
  if (host && !key.secret.empty() && key.host.empty()) vault_.set(host_, *host);
}

void EmbeddingKey::change(std::string_view secret, const std::string& endpoint) const {
  put({std::string(trim(secret)), url_host(endpoint).value_or("")});
}

void EmbeddingKey::put(const Stored& key) const {
  try {
    vault_.get(name_);
  } catch (const Failure& failure) {
    vault_.set_aside(failure.what());
  }
  // Never is an old key with a new host, should we be killed in between.
  vault_.remove(name_);
  vault_.remove(host_);
  if (key.secret.empty()) return;
  if (!key.host.empty()) vault_.set(host_, key.host);
  vault_.set(name_, key.secret);
}

}  // namespace brask
