// SavedConnections: the machines that the user has saved, with the passwords that he has entered.
#pragma once

#include <optional>
#include <string>
#include <vector>

#include "base/files/saved_document.h"
#include "base/files/vault.h"
#include "settings/storage_roots.h"
#include "ssh/connection_records.h"

namespace brask {

// For any number of tasks and daemons.
class SavedConnections {
 public:
  explicit SavedConnections(const StorageRoots& roots);

  // What the user knows: a password, the passphrase of a key, the answers to a server.
  using Secrets = std::vector<std::string>;

  std::vector<SavedConnection> list() const;
  std::optional<SavedConnection> find(const std::string& id) const;
  // `connected` is the present time for one that is connected now.
  void put(const SshConnectionConfig& config, std::optional<std::uint64_t> connected);
  void forget(const std::string& id);
  // For a connection that has none. One that leads where a forgotten one has led gets the id of
  // that: chats, schedules and projects there go by it.
  std::string new_id(const SshConnectionConfig& config) const;
  // Takes note of the machine that has answered there. False when the user has pointed the
  // connection at another one than before: chats, schedules and projects that go by its id are
  // there. The same machine may have a new address.
  bool note_machine(const SshConnectionConfig& config, const std::string& machine);
  // Whether two connections are known to have led to different machines, forgotten ones included.
  bool are_apart(const std::string& id, const std::string& other) const;
  // That one, and those that are known to have led to the same machine, forgotten ones included.
  std::vector<std::string> ways_to_machine_of(const std::string& id) const;
  // The user has disconnected that one, or all without an id, and wants it to stay so.
  void note_disconnected(const std::optional<std::string>& id);

  bool has_password(const std::string& id) const;
  // What the user has entered, or else the password that was kept for that very machine.
  Secrets complete(const SshConnectionConfig& config, const Secrets& entered) const;
  void keep_password(const SshConnectionConfig& config, const Secrets& entered);
  void drop_password(const std::string& id);

 private:
  // "ssh_connections.json". A record that this version doesn't understand stays as it is.
  struct Stored {
    std::vector<Json> connections;
    std::vector<std::string> stored_password_ids;
    std::vector<Json> forgotten;  // the latest last
    JsonObject others;
    static void fields(auto& f, auto& it) {
      f("connections", it.connections);
      f("storedPasswordIds", it.stored_password_ids);
      f("forgotten", it.forgotten, omit_if(it.forgotten.empty()));
      f.others(it.others);
    }
  };
  struct File : Stored {
    // The connections may also stand there alone, as a list.
    using ReadAs = Untagged<std::vector<Json>, Stored>;
    static File from(ReadAs stored);

    // As SavedConnection has it, also for a forgotten one; null unless the machine is known.
    Json reached(const std::string& id) const;
  };

  SavedDocument<File> file_;
  const std::filesystem::path vault_;
  const Vault passwords_;  // by connection
};

}  // namespace brask
