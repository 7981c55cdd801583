// SshConnections: the machines that the user has saved, and those that are connected now. Connected
// means that one has answered; the commands that follow share what was opened then.
#pragma once

#include <map>

#include "base/files/saved_document.h"
#include "settings/storage_roots.h"
#include "ssh/port_forwards.h"

namespace brask {

// For any number of tasks and daemons.
class SshConnections {
 public:
  explicit SshConnections(const StorageRoots& roots);
  ~SshConnections();

  std::vector<SavedConnection> saved() const;
  // Throws Failure, also when the user wants a password, which isn't kept.
  void save(SshConnectionConfig config);
  void forget(const std::string& id);
  bool has_stored_password(const std::string& id) const;

  struct Active {
    SshConnectionConfig config;
    ServerInfo server;
    CommandTarget target;
  };
  // Tries it out, and saves it when it answers. What goes wrong is in the result.
  SshConnectionResult connect(SshConnectionConfig config);
  ConnectionTestReport test(const SshConnectionConfig& config) const;
  // Of one, or of all without an id. What runs goes on.
  void disconnect(const std::optional<std::string>& id);
  std::optional<Active> find(const std::string& id) const;
  // Throws Failure unless it is connected.
  CommandTarget target(const std::string& id) const;

  CommandTarget target_of(const SshConnectionConfig& config) const {
    return CommandTarget::of(config, shared_);
  }

  PortForwards forwards;

 private:
  // "ssh_connections.json". A record that this version doesn't understand stays as it is.
  struct File {
    std::vector<Json> connections;
    std::vector<std::string> stored_password_ids;
    JsonObject others;
    static void fields(auto& f, auto& it) {
      f("connections", it.connections);
      f("storedPasswordIds", it.stored_password_ids);
      f.others(it.others);
    }
  };
  void put(const SshConnectionConfig& config, std::optional<std::uint64_t> connected);
  ServerInfo probe(const CommandTarget& target, const std::string& name) const;

  SavedDocument<File> file_;
  const std::filesystem::path shared_;  // ours alone, and gone when we are
  Guarded<std::map<std::string, Active>> active_;
};

}  // namespace brask
