// EmbeddingClient: asks a service what texts mean, as vectors that are near each other when the
// texts say similar things.
#pragma once

#include <cstdint>
#include <string>
#include <vector>

#include "base/json/record.h"
#include "base/net/http_client.h"

namespace brask {

struct CloudEmbeddingSettings {
  bool enabled = false;
  std::string endpoint;
  std::string base_url = {};  // the same, by another name; for who has no endpoint
  std::string model;
  std::optional<std::uint64_t> dimensions;
  std::uint64_t batch_size = 32;  // texts in one request
  std::uint64_t timeout_ms = 30'000;

  static void fields(auto& f, auto& it) {
    f("enabled", it.enabled);
    f("endpoint", it.endpoint);
    f("base_url", it.base_url, omit_if(it.base_url.empty()));
    f("model", it.model);
    f("dimensions", it.dimensions, null_when_absent);
    f("batch_size", it.batch_size);
    f("timeout_ms", it.timeout_ms);
  }
  bool operator==(const CloudEmbeddingSettings&) const = default;

  // Trimmed, and with usual values in place of those that make no sense.
  CloudEmbeddingSettings normalized() const;
};

// The service has answered, but not with vectors.
struct EmbeddingRejected : Failure {
  EmbeddingRejected(int status, const std::string& body)
      : Failure("Memory embedding provider rejected the request (HTTP " + std::to_string(status) +
                "): " + body),
        status(status) {}
  const int status;
};

class EmbeddingClient {
 public:
  // A service on this machine needs no key. Throws Failure when something is missing.
  EmbeddingClient(const CloudEmbeddingSettings& settings, std::string key);

  const std::string& model() const { return settings_.model; }
  const std::string& address() const { return url_; }
  // Vectors can be compared only when they were made under the same fingerprint.
  const std::string& fingerprint() const { return fingerprint_; }

  // One for each text, in order. Throws Failure.
  std::vector<std::vector<float>> embed(const std::vector<std::string>& texts) const;

 private:
  std::vector<std::vector<float>> embed_batch(const std::vector<std::string>& texts,
                                              std::optional<std::uint64_t> dimensions) const;

  const CloudEmbeddingSettings settings_;
  const std::string url_;
  const std::string key_;
  const std::string fingerprint_;
  const HttpClient http_;
};

}  // namespace brask
