// RelayLink: this device at the relay. Answers what the user's other devices ask, and tells them
// what is new here.
#pragma once

#include <functional>
#include <memory>
#include <optional>
#include <string>
#include <vector>

#include "base/async/channel.h"
#include "base/async/permits.h"
#include "base/async/task.h"
#include "base/containers/bounded_lru_map.h"
#include "base/files/file_lock.h"
#include "relay/account_session.h"
#include "remote/host/host_commands.h"

namespace brask {

class RelayLink {
 public:
  // Connects. `rejected` is called when the relay doesn't take the token any more; it must not wait
  // for the end of the link. Throws PermanentAuthRejection, or another Failure when it may work
  // later.
  using Rejected = std::function<void(const std::string& message)>;
  RelayLink(std::shared_ptr<AccountSession> account, const PeerHost& host, Rejected rejected);
  // Answers, and tells what it hears, from now on. To be called once, when those who are told can
  // find the link.
  void start();

  const std::shared_ptr<AccountSession>& account() const { return account_; }
  // Whether other devices can control this one through the link.
  bool serves() const { return serves_; }
  const std::string& device_id() const { return client_.device_id(); }
  bool is_connected() const { return client_.is_connected(); }
  std::vector<DevicePresenceEntry> presence() const { return *presence_.lock(); }

  // Tells another device something. Throws Failure unless the relay has taken it.
  void tell(const std::string& device_id, const Json& command) {
    send(device_id, account_->seal_news(device_id, write_json(command)));
  }
  // The same with what the account has sealed for that device.
  void send(const std::string& device_id, const Json& sealed) {
    account_->while_active([&] { client_.connection()->tell(device_id, sealed); });
  }

 private:
  void run();
  void hear(const RelayEvent& event);
  void hear(const DeviceMessage& message);
  void hear_events();
  std::string open(const std::string& source, const Json& params, AccountSession::Role role);
  void answer(const DeviceMessage& message);
  void refuse_replayed(const RemoteCommand& command, const Json& params) const;
  void hear_telling(const std::string& source, const RemoteCommand& command);
  void set_presence(std::vector<DevicePresenceEntry> devices);
  void report_metadata();
  bool accepts_control() const { return serves_ && host_.device.remote_control_allowed(); }

  const std::shared_ptr<AccountSession> account_;
  const PeerHost host_;
  const Rejected rejected_;
  const bool serves_;
  const std::optional<FileLock> place_;  // of this device at that relay
  RelayClient client_;
  HostCatalogStream stream_;
  Guarded<std::vector<DevicePresenceEntry>> presence_;
  Guarded<BoundedLruMap<std::string, bool>> heard_;  // the nonces of this connection
  Permits places_{128};
  Channel<std::pair<DeviceMessage, Permit>> said_;  // what wants no answer
  TaskGroup<> work_;
  TaskGroup<> tasks_;
};

}  // namespace brask
