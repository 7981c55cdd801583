// EmbeddingSettings: whether the meaning of memories is compared, and which service tells it. The
// key lies in a vault.
#pragma once

#include "base/files/saved_document.h"
#include "memory/embeddings/embedding_client.h"
#include "memory/embeddings/embedding_key.h"
#include "models/hearers.h"
#include "settings/storage_roots.h"

namespace brask {

struct CloudEmbeddingConfigView {
  bool enabled = false;
  std::string endpoint;
  std::string model;
  bool has_api_key = false;
  std::optional<std::string> api_key_masked;

  static void fields(auto& f, auto& it) {
    f("enabled", it.enabled);
    f("endpoint", it.endpoint);
    f("model", it.model);
    f("hasApiKey", it.has_api_key);
    f("apiKeyMasked", it.api_key_masked);
  }
};

struct CloudEmbeddingConfigWrite {
  bool enabled = false;
  std::string endpoint;
  std::string model;
  std::optional<std::string> api_key;  // a blank one removes what there is

  static void fields(auto& f, auto& it) {
    f("enabled", it.enabled);
    f("endpoint", it.endpoint);
    f("model", it.model);
    f("apiKey", it.api_key);
  }
};

struct CloudEmbeddingTestRequest {
  std::string endpoint;
  std::string model;
  std::optional<std::string> api_key;  // without one the stored key is tried

  static void fields(auto& f, auto& it) {
    f("endpoint", it.endpoint);
    f("model", it.model);
    f("apiKey", it.api_key);
  }
};

// For any number of tasks and daemons. Everything throws Failure.
class EmbeddingSettings {
 public:
  explicit EmbeddingSettings(const StorageRoots& roots);

  bool enabled() const { return settings().enabled; }
  // The service to ask about a text; nothing unless the user has switched it on, and it may hear
  // that.
  std::optional<EmbeddingClient> client(Hearers text) const;

  // The key for that service; empty when the user has given none for its host.
  std::string key_for(const std::string& endpoint) const;

  CloudEmbeddingConfigView view() const;
  // When the settings can't be saved the key is what it was.
  CloudEmbeddingConfigView change(const CloudEmbeddingConfigWrite& wanted);
  // What the application is told of a try. A refusal of the service is an answer too.
  Json test(const CloudEmbeddingTestRequest& request) const;

 private:
  // "config.json" beside the global memory.
  struct File {
    std::optional<CloudEmbeddingSettings> cloud_embedding;
    JsonObject others;
    static void fields(auto& f, auto& it) {
      f("cloud_embedding", it.cloud_embedding);
      f.others(it.others);
    }
  };
  CloudEmbeddingSettings settings() const;

  SavedDocument<File> file_;
  const EmbeddingKey key_;
};

}  // namespace brask
