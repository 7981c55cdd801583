// Vault: small secrets on the local disk, encrypted with a key that never leaves
// the machine.
#pragma once

#include <filesystem>
#include <functional>
#include <map>
#include <optional>
#include <string>
#include <string_view>

#include "base/files/file_lock.h"

namespace brask {

// Three files: the vault, a key beside it that is made with the first secret, and a
// lock file. All are the owner's alone, and none is opened through a symbolic link.
// Several vaults may share a key. Nothing is kept in memory, so any number of
// processes may use one vault at once.
//
// Every operation waits for the lock. What can't be read is a Failure and is never
// written over.
class Vault {
 public:
  Vault(std::filesystem::path key, std::filesystem::path vault);

  std::optional<std::string> get(std::string_view name) const;
  void set(std::string_view name, std::string_view secret) const;
  // The vault's file goes with the last secret.
  void remove(std::string_view name) const;
  // For a vault that can't be read any more, and has a key of its own: puts both aside, since they
  // are of no use without each other. The next secret begins them anew.
  void set_aside(const std::string& why) const;

 private:
  using Entries = std::map<std::string, std::string, std::less<>>;

  FileLock lock() const;
  std::optional<Entries> read() const;
  void write(const Entries& entries) const;
  std::optional<std::string> read_key() const;
  std::string make_key() const;

  const std::filesystem::path key_path_;
  const std::filesystem::path vault_path_;
  const std::filesystem::path lock_path_;
};

}  // namespace brask
