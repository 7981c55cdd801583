// EmbeddingKey: the key of an embedding service, kept with the host that the user has given it for.
// No other host gets to see it, whatever the settings say by then.
#pragma once

#include <string>

#include "base/files/vault.h"
#include "settings/storage_roots.h"

namespace brask {

// Several lie in the vault of memories, by their names. Everything throws Failure.
class EmbeddingKey {
 public:
  EmbeddingKey(const StorageRoots& roots, std::string name);

  struct Stored {
    std::string secret;  // empty when there is none, or none that can be read
    std::string host;    // empty when it wasn't noted, as by earlier versions
  };
  Stored stored() const;
  // What that service gets; empty when there is no key for it. One without a host is for the
  // service that the settings name, `configured`.
  std::string of(const std::string& endpoint, const std::string& configured) const;

  // The settings are about to name another service.
  void stay_with(const std::string& configured) const;
  // A blank secret removes the key. What can't be read any more is set aside first.
  void change(std::string_view secret, const std::string& endpoint) const;
  void put(const Stored& key) const;

 private:
  std::string read(const std::string& name) const;

  const Vault vault_;
  const std::string name_;
  const std::string host_;  // the name of the entry with the host
};

}  // namespace brask
