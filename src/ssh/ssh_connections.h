// SshConnections: the machines that the user has saved, and those that are connected now. Connected
// means that one has answered; the commands that follow share what was opened then.
#pragma once

#include <atomic>
#include <map>
#include <memory>
#include <set>

#include "base/async/deadline.h"
#include "base/async/fair_mutex.h"
#include "base/files/file_lock.h"
#include "base/files/saved_document.h"
#include "base/files/vault.h"
#include "base/process/child.h"
#include "settings/storage_roots.h"
#include "ssh/port_forwards.h"

namespace brask {

// For any number of tasks and daemons.
class SshConnections {
 public:
  explicit SshConnections(const StorageRoots& roots);
  ~SshConnections();

  // What the user knows: a password, the passphrase of a key, the answers to a server.
  using Secrets = std::vector<std::string>;

  std::vector<SavedConnection> saved() const;
  // Throws Failure.
  void save(SshConnectionConfig config, const Secrets& secrets = {});
  void forget(const std::string& id);
  bool has_stored_password(const std::string& id) const;

  struct Active {
    SshConnectionConfig config;
    ServerInfo server;
    CommandTarget target;
    Clock::time_point answered = Clock::now();  // the last time
    // Keeps a connection open that takes a secret to make again.
    std::shared_ptr<Child> holder = nullptr;
    // Where the saved connection led when this one was made; see saved_way().
    Json way = {};

    // Where "~" and "~/…" lead there. All else stays.
    std::string in_home(const std::string& path) const;
  };
  // Tries it out, and saves it when it answers, with its password. Without secrets the password
  // that was kept for that very machine is tried. What goes wrong is in the result.
  SshConnectionResult connect(SshConnectionConfig config, const Secrets& secrets = {});
  ConnectionTestReport test(const SshConnectionConfig& config, const Secrets& secrets = {}) const;
  // Of one, or of all without an id. What runs goes on.
  void disconnect(const std::optional<std::string>& id);
  std::optional<Active> find(const std::string& id) const;
  // For who is about to use it. A connection that was lost is made again, and so is one that the
  // user had when the daemon ended, as far as that takes no secret but a password that was kept.
  // Throws Failure.
  Active connected(const std::string& id) const;
  CommandTarget target(const std::string& id) const { return connected(id).target; }
  // `tell` is called with the id of each connection that answers. It must not wait.
  using TellAnswered = std::function<void(const std::string& id)>;
  void when_answered(TellAnswered tell) { *answered_.lock() = std::move(tell); }
  // Somebody has found one broken: whoever uses it next has to look.
  void doubt(const std::string& id) const;

  // A way there that nobody else shares, such as to try a configuration out. Throws Failure.
  CommandTarget target_alone(const SshConnectionConfig& config, const Secrets& secrets) const;

  PortForwards forwards;

 private:
  // "ssh_connections.json". A record that this version doesn't understand stays as it is.
  struct Stored {
    std::vector<Json> connections;
    std::vector<std::string> stored_password_ids;
    JsonObject others;
    static void fields(auto& f, auto& it) {
      f("connections", it.connections);
      f("storedPasswordIds", it.stored_password_ids);
      f.others(it.others);
    }
  };
  struct File : Stored {
    // The connections may also stand there alone, as a list.
    using ReadAs = Untagged<std::vector<Json>, Stored>;
    static File from(ReadAs stored);
  };
  void put(const SshConnectionConfig& config, std::optional<std::uint64_t> connected);
  void note_disconnected(const std::optional<std::string>& id);
  // What the user has entered, or the password that was kept for that machine.
  Secrets complete(const SshConnectionConfig& config, const Secrets& entered) const;
  void keep_password(const SshConnectionConfig& config, const Secrets& entered);
  void drop_password(const std::string& id) const;
  std::optional<SshConnectionConfig> known(const std::string& id) const;
  // All that decides which machine a saved connection reaches, and how.
  Json saved_way(const std::string& id) const;
  // Gives up a connection whose machine the user has corrected since. What runs there goes on.
  void drop_outdated(const std::string& id) const;
  // One that was found again, where there was `lost` before. False when the user has given it up
  // meanwhile; he may also have connected it in another way, and then gets that.
  bool enter(const std::string& id, const std::optional<Active>& lost, Active& found) const;
  // A connection of its own: what another one has opened says nothing about its keys.
  CommandTarget new_target(const SshConnectionConfig& config) const;
  CommandTarget target_in(const SshConnectionConfig& config,
                          const std::filesystem::path& shared) const;

  mutable SavedDocument<File> file_;
  const std::filesystem::path vault_;
  const Vault passwords_;  // by connection
  mutable std::atomic<int> opened_ = 0;
  // A directory that is ours alone, and gone when we are. Made when it's first needed.
  std::filesystem::path shared() const;
  mutable FairMutex making_;
  mutable std::optional<FileLock> lock_;  // tells other daemons that it's in use
  mutable Guarded<std::filesystem::path> shared_;
  struct State {
    std::map<std::string, Active> active;
    std::set<std::string> left;  // which the user has disconnected since we began
  };
  mutable Guarded<State> state_;
  void tell_answered(const std::string& id) const;
  Guarded<TellAnswered> answered_;
  mutable KeyedMutex<std::string> looking_;  // whether one still answers
};

}  // namespace brask
