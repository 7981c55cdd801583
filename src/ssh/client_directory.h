// SshClientDirectory: the files that the system's SSH client needs of us: settings, the public
// parts of keys, and the sockets of connections that several commands share.
#pragma once

#include <atomic>
#include <filesystem>
#include <optional>
#include <string>
#include <vector>

#include "base/async/fair_guarded.h"
#include "base/crypto/random.h"
#include "base/files/file_lock.h"
#include "ssh/command_target.h"

namespace brask {

// For any number of tasks.
class SshClientDirectory {
 public:
  SshClientDirectory() = default;
  ~SshClientDirectory();  // removes it

  // A way to the machine on which each command has a connection of its own. The secrets are those
  // that the machine wants to know; see SignIn. Throws Failure.
  CommandTarget target(const SshConnectionConfig& config,
                       const std::vector<std::string>& secrets) const {
    return target_in({}, config, secrets);
  }
  // One whose commands share a new connection. Throws Failure.
  CommandTarget shared_target(const SshConnectionConfig& config,
                              const std::vector<std::string>& secrets) const;
  // Whether all files are there that the client needs for it. Some systems remove what is old in
  // "/tmp" while we run.
  static bool has_files_of(const CommandTarget& target);
  // Whether somebody carries the connection that its commands share. Otherwise each command that
  // begins now would sign in by itself.
  static bool is_carried(const CommandTarget& target);
  // The same way over another connection that commands share, and with other shells. Throws
  // Failure.
  CommandTarget anew(CommandTarget target, const SshConnectionConfig& config) const;

 private:
  // The directory is ours alone, and made when it's first needed. Empty when it can't be made.
  std::filesystem::path path() const;
  // For one shared connection. Empty when there can't be any.
  std::filesystem::path new_shared() const;
  CommandTarget target_in(const std::filesystem::path& shared, const SshConnectionConfig& config,
                          const std::vector<std::string>& secrets) const;

  struct Own {
    std::filesystem::path path;
    std::optional<FileLock> lock;  // tells other daemons that it's in use
  };
  const std::string mark_ = new_hex_id();  // for all clients of our connections
  mutable FairGuarded<Own> own_;
  mutable std::atomic<int> shared_ = 0;  // connections so far
};

}  // namespace brask
