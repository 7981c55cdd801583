// SshConnections: the machines that the user has saved, and those that are connected now. Connected
// means that one has answered; the commands that follow share what was opened then.
#pragma once

#include <map>
#include <memory>
#include <set>

#include "base/async/deadline.h"
#include "base/async/fair_mutex.h"
#include "base/process/child.h"
#include "ssh/client_directory.h"
#include "ssh/port_forwards.h"
#include "ssh/saved_connections.h"

namespace brask {

struct NotConnected : Failure {
  NotConnected(const std::string& id, std::string why)
      : Failure("SSH connection '" + id + "' is not connected" + (why.empty() ? "" : ": " + why)),
        why(std::move(why)) {}
  std::string why;  // as far as anybody knows
};

// For any number of tasks and daemons.
class SshConnections {
 public:
  explicit SshConnections(const StorageRoots& roots) : saved_(roots) {}
  ~SshConnections();

  using Secrets = SavedConnections::Secrets;

  std::vector<SavedConnection> saved() const { return saved_.list(); }
  // Throws Failure.
  void save(SshConnectionConfig config, const Secrets& secrets = {});
  void forget(const std::string& id);
  std::vector<std::string> ways_to_machine_of(const std::string& id) const {
    return saved_.ways_to_machine_of(id);
  }
  bool has_stored_password(const std::string& id) const { return saved_.has_password(id); }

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
  // Only tries it out, and tells the application how far that goes.
  Json test(const SshConnectionConfig& config, const Secrets& secrets = {}) const;
  // Gives up one connection, or all without an id, with all that runs there for this program.
  void disconnect(const std::optional<std::string>& id);
  // Nothing as well when its machine doesn't let the user in any more.
  std::optional<Active> find(const std::string& id) const;
  // The connection, for whoever is about to use it. One that was lost is made again, and so is one
  // that the user had when the daemon ended, as far as that takes no secret but a password that was
  // kept. Throws NotConnected.
  Active connected(const std::string& id) const;
  CommandTarget target(const std::string& id) const { return connected(id).target; }
  // `tell` is called with the id of each connection that answers. It must not wait.
  using TellAnswered = std::function<void(const std::string& id)>;
  void when_answered(TellAnswered tell) { *answered_.lock() = std::move(tell); }
  // Whether its machine has refused the user, the last time. Then somebody has to sign in: machines
  // lock out who tries too often. connected() leaves such a one alone for some minutes, or until
  // somebody has connected or corrected it, in whatever window.
  bool is_refused(const std::string& id) const;
  // Somebody has found one broken: whoever uses it next has to look.
  void doubt(const std::string& id) const;

  // A way there that nobody else shares, such as to try a configuration out. Throws Failure.
  CommandTarget target_alone(const SshConnectionConfig& config, const Secrets& secrets) const {
    return client_.target(config, secrets);
  }

  PortForwards forwards;

 private:
  std::optional<Active> entered(const std::string& id) const;
  std::optional<SshConnectionConfig> known(const std::string& id) const;
  // All that decides which machine a saved connection reaches, and how.
  Json saved_way(const std::string& id) const;
  // Gives up a connection whose machine the user has corrected since. What runs there goes on.
  void drop_outdated(const std::string& id) const;
  // One that was found again, where there was `lost` before. False when the user has given it up
  // meanwhile; he may also have connected it in another way, and then gets that.
  bool enter(const std::string& id, const std::optional<Active>& lost, Active& found) const;
  void tell_answered(const std::string& id) const;
  Json saved(const std::string& id) const;  // the connection as it's saved
  // Why it has refused the user just now, if it has.
  std::optional<std::string> just_refused(const std::string& id, const Json& saved) const;
  // Takes note of what a command has heard since.
  void note_refusal(const std::string& id, const Json& saved, const Active& lost) const;

  mutable SavedConnections saved_;
  // Each connection gets a way of its own: what another one has opened says nothing about its keys.
  const SshClientDirectory client_;
  struct Miss {
    Clock::time_point when;
    std::string why;
  };
  struct Refusal : Miss {
    Json saved;  // the connection as it was saved then
  };
  struct State {
    std::map<std::string, Active> active;
    std::set<std::string> left;  // which the user has disconnected since we began to connect
    std::map<std::string, Refusal> refused;
    std::map<std::string, Miss> silent;  // the last time that one didn't answer
  };
  mutable Guarded<State> state_;
  Guarded<TellAnswered> answered_;
  mutable KeyedMutex<std::string> looking_;  // whether one still answers
  mutable FairMutex keeping_;                // what is saved and what is connected stay the same
};

}  // namespace brask
