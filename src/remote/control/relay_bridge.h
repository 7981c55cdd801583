// RelayBridge: this machine among the user's devices, over a relay: who is signed in, whether we
// are connected, and which sessions of other devices we follow.
#pragma once

#include <map>
#include <memory>
#include <optional>
#include <string>
#include <vector>

#include "base/async/background_tasks.h"
#include "base/async/fair_mutex.h"
#include "base/async/watched.h"
#include "base/files/role.h"
#include "relay/account_api.h"
#include "relay/relay_session_files.h"
#include "relay/relay_sign_in.h"
#include "remote/host/relay_link.h"
#include "remote/peers/stream_subscriber.h"

namespace brask {

// To the relay all daemons are one device, so one of them is connected. Commands are for that one.
//
// For any number of tasks. What isn't said to do otherwise throws Failure.
class RelayBridge {
 public:
  explicit RelayBridge(const PeerHost& host);
  ~RelayBridge() { close(); }

  // When no other daemon has the relay, and if it `restores`, this brings back the session of an
  // earlier process, behind the caller's back. As long as the relay can't be reached it's tried
  // again.
  void start(bool restores);
  bool is_in_charge() const { return role_.is_mine(); }
  // To be called when nobody uses it any more.
  void close();

  // With the user's GitHub account; without an address at the official relay. Gives the id of the
  // user there. Whoever disconnects, signs out or signs in meanwhile ends that, and this throws.
  std::string sign_in(const std::optional<std::string>& relay_url);
  // False when the relay hasn't confirmed it yet.
  bool sign_out();
  // Whether the relay has refused the session, so that the user has to sign in again.
  bool is_rejected() const { return state_.lock()->is_rejected; }
  // Gives the devices that are there. When that fails it's tried again later.
  std::vector<DevicePresenceEntry> connect();
  void disconnect();
  // A connection that other devices could use otherwise than they may now is made anew, as by
  // connect().
  void set_remote_control_allowed(bool allowed);
  // What another device has to open, to control this one.
  std::string invite();

  // Nothing while nobody is signed in.
  std::shared_ptr<AccountSession> account() const { return state_.lock()->account; }
  // Nothing while we are to be disconnected.
  std::shared_ptr<RelayLink> link() const { return state_.lock()->link; }

  // Does something that needs the account, and notices when the relay doesn't take its token any
  // more.
  template <class Work>
  auto with_account(const std::shared_ptr<AccountSession>& account, Work work) {
    try {
      return account->while_active([&] { return work(*account); });
    } catch (const RelayUnauthorized& error) {
      reject(account, error.what());
      throw;
    } catch (const PermanentAuthRejection& error) {
      reject(account, error.what());
      throw;
    }
  }

  // What another device answers to a command. Nothing when nobody is signed in.
  std::optional<std::string> ask(const std::string& device_id, Json command,
                                 std::optional<std::uint64_t> timeout_ms = std::nullopt);

  // The user has removed a device from the account, which may have been this one.
  void forget_device(const std::shared_ptr<AccountSession>& account, const std::string& device_id);
  // He wants one back that he had removed. In any window.
  void let_in(const std::string& device_id) const;

  // Lets the application hear what happens in a session of another device, under the id that this
  // gives. Nothing when nobody is signed in.
  std::optional<std::string> subscribe(const std::string& device_id, const std::string& session_id);
  void unsubscribe(const std::string& id);
  // False when there is no such subscription.
  bool load_older(const std::string& id);

  const PeerHost& host() const { return host_; }

 private:
  struct State {
    std::shared_ptr<AccountSession> account;
    std::shared_ptr<RelayLink> link;
    bool is_rejected = false;
    std::map<std::string, std::shared_ptr<HostStreamSubscriber>> subscriptions;
  };

  // Whoever connects, disconnects or changes the account has the turn. That may end the tasks of
  // the link, so these never take a turn themselves; see reject_soon().
  using Turn = FairMutex::Held;
  std::vector<DevicePresenceEntry> connect(const Turn& turn);
  std::vector<DevicePresenceEntry> connect_now_or_later(const Turn& turn);
  void disconnect(const Turn&);
  void reject(const Turn& turn, const std::shared_ptr<AccountSession>& account,
              const std::string& message);
  bool leave(const Turn& turn);

  std::uint64_t end_sign_in();
  void refuse(Task<NewRelaySession> asking, std::optional<NewRelaySession> given);
  void restore();
  void end();
  void reject(const std::shared_ptr<AccountSession>& account, const std::string& message);
  void reject_soon(std::shared_ptr<AccountSession> account, std::string message);
  std::shared_ptr<AccountSession> restore_account();
  void connect_patiently(const std::shared_ptr<AccountSession>& account);
  void deliver_revocations_soon();
  void tell_nobody_is_there() const;

  const PeerHost host_;
  const RelaySessionFiles files_;
  FairMutex connecting_;
  Guarded<State> state_;
  Guarded<Task<>> restoring_;  // the account or its connection
  Guarded<Task<>> delivering_;
  Guarded<Task<>> rejecting_;
  Role role_;
  Watched<std::uint64_t> sign_ins_;  // changes when the one that goes on is to end
  BackgroundTasks refusing_;
};

}  // namespace brask
