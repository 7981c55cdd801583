// AccountSession: this device as a member of a relay account, and what it says to the others there.
#pragma once

#include <filesystem>
#include <list>
#include <map>
#include <memory>
#include <optional>
#include <set>
#include <string>

#include "base/async/broadcast.h"
#include "base/async/fair_guarded.h"
#include "base/async/guarded.h"
#include "base/async/task.h"
#include "base/crypto/device_keys.h"
#include "relay/known_device_keys.h"
#include "relay/relay_client.h"

namespace brask {

// Something has come to a stream that another device lets us read.
struct StreamHint {
  std::string source_device_id;
  std::string stream_id;
  std::uint64_t epoch = 0;
  std::uint64_t cursor = 0;
};

// For any number of tasks. What it does for them ends when it's retired, with the Failure "Relay
// account session retired".
class AccountSession {
 public:
  // `known_keys` is the file of the KnownDeviceKeys of this account.
  AccountSession(RelayAccess access, std::string user_id, const Secret& device_secret,
                 std::filesystem::path known_keys);
  ~AccountSession() { retire(); }

  const RelayAccess& access() const { return access_; }
  const std::string& user_id() const { return user_id_; }

  bool is_retired() const { return uses_.lock()->is_retired; }
  // For good. Returns when nobody is at work with it any more.
  void retire();

  // Runs `work` unless the session is retired first: the waits of `work` end then.
  template <class Work>
  auto while_active(Work work) {
    const Use use(*this);
    const CancelToken outer = CancelToken::current();
    try {
      const UseToken mine(use.token());
      return work();
    } catch (const Cancelled&) {
      if (outer.cancelled() || !is_retired()) throw;
      throw Failure(kRetired);
    }
  }

  // Whether another device speaks as the host that we ask, or as a controller that asks us.
  enum class Role { host, controller };
  // What the other device has sealed. Throws Failure.
  std::string open(const std::string& device_id, const Json& params, Role role);

  // Seals the answer to a device, whose request has said whether it can read the encoding.
  Json seal_answer(const std::string& device_id, std::string text, bool accepts_encoding);

  // Asks another device, over a connection of its own. Throws PermanentAuthRejection and
  // RelayUnauthorized as well.
  std::string call(const std::string& device_id, std::string text, std::chrono::milliseconds limit);

  // Seals what a device hasn't asked for.
  Json seal_news(const std::string& device_id, std::string text);

  // Has the keys of other devices fetched anew: the relay may name others by now.
  void forget_peers() { peers_.lock()->clear(); }

  // Whether that is the id of a device which isn't this one, as far as is known here.
  bool is_another_device(const std::string& device_id) const {
    return known_keys_.is_another(device_id, key_.public_key());
  }

  // The user has removed the device: should it come back, it needs another key, or his leave.
  void remove_device(const std::string& device_id);
  // Devices with which nothing is exchanged, each once.
  Broadcast<UntrustedDevice>::Receiver strangers() const { return strangers_.subscribe(); }

  // Whether the event was for this session, and not for the application.
  bool deliver_device_event(const std::string& source, std::string_view name, const Json& payload);
  // What is new in the streams of other devices; nothing when some hints may have been missed.
  Broadcast<std::optional<StreamHint>>::Receiver hints() const { return hints_.subscribe(); }

 private:
  static constexpr const char* kRetired = "Relay account session retired";

  class Use {
   public:
    explicit Use(AccountSession& session);
    ~Use();
    const CancelToken& token() const { return *place_; }

   private:
    AccountSession& session_;
    std::list<CancelToken>::iterator place_;
  };

  // What is known of another device.
  struct Peer {
    Secret key;
    std::atomic<bool> host_accepts = false;  // as it has said last
    std::atomic<bool> has_accepted = false;
    std::atomic<bool> has_declined = false;
  };
  std::shared_ptr<Peer> peer(const std::string& device_id);
  std::string open_with(std::shared_ptr<Peer> peer, const std::string& device_id,
                        const Json& params, Role role);
  std::shared_ptr<RelayClient> controller();
  void hear(RelayClient& client);

  const RelayAccess access_;
  const std::string user_id_;
  const AgreementKey key_;
  struct Uses {
    bool is_retired = false;
    std::list<CancelToken> now;
  };
  Guarded<Uses> uses_;
  Signal use_ended_;
  Guarded<std::map<std::string, std::shared_ptr<Peer>>> peers_;
  KeyedMutex<std::string> fetching_;  // the key of a device
  KnownDeviceKeys known_keys_;
  Guarded<std::set<std::string>> told_;  // the strangers of whom others have heard
  Broadcast<UntrustedDevice> strangers_{16};
  Broadcast<std::optional<StreamHint>> hints_{64};
  // The connection for asking other devices, once somebody has needed it.
  struct Controller {
    std::shared_ptr<RelayClient> client;
    Task<> listener;
  };
  FairGuarded<Controller> controller_;
};

}  // namespace brask
