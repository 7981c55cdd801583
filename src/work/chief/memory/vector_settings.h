// VectorSettings: which service tells the Chief what his memories mean.
#pragma once

#include "base/files/saved_document.h"
#include "memory/embeddings/embedding_settings.h"
#include "work/chief/records/awareness.h"

namespace brask {

// For any number of tasks. A file in the Chief's directory; the key lies in the vault of memories.
// Everything throws Failure.
class VectorSettings {
 public:
  // `memories` has to outlive it: where they ask the same service, their key serves as well.
  VectorSettings(const StorageRoots& roots, const EmbeddingSettings& memories);

  VectorModelConfig view() const;
  VectorModelConfig change(const VectorModelConfigWrite& wanted);
  // The user has given the memories a key. It is taken over where they ask the same service, or
  // none has been chosen here; otherwise this gives nothing.
  std::optional<VectorModelConfig> follow_memories(const std::string& key);

  bool enabled() const { return file_.get()->enabled; }
  std::string model() const { return file_.get()->model; }
  EmbeddingClient client() const;

 private:
  struct File {
    bool enabled = false;
    VectorProviderKind provider_kind{};
    std::string endpoint;
    std::string model;
    std::optional<std::uint64_t> dimensions;

    static void fields(auto& f, auto& it) {
      f("enabled", it.enabled);
      f("provider_kind", it.provider_kind);
      f("endpoint", it.endpoint);
      f("model", it.model);
      f("dimensions", it.dimensions, null_when_absent);
    }
  };
  // Empty when there is none.
  std::string key_for(const File& file) const;

  SavedDocument<File> file_;
  const EmbeddingKey key_;
  const EmbeddingSettings& memories_;
};

}  // namespace brask
