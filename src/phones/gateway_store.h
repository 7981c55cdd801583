// MobileGatewayStore: what the gateway for phones keeps: who this machine is to them, how they may
// reach it, and which of them the user has paired.
#pragma once

#include <cstdint>
#include <filesystem>
#include <map>
#include <memory>
#include <optional>
#include <string>
#include <vector>

#include "base/async/guarded.h"
#include "base/devices/device_identity.h"
#include "base/files/saved_document.h"

namespace brask {

// "config.json".
struct MobileGatewayConfig {
  bool enabled = false;
  std::uint16_t lan_port = 18790;  // 0 is any that is free
  // Both are never blank.
  std::optional<std::string> relay_url;
  std::optional<std::string> host_name;

  static void fields(auto& f, auto& it) {
    f("enabled", it.enabled);
    f("lanPort", it.lan_port, alias("lan_port"));
    f("relayUrl", it.relay_url, alias("relay_url"), null_when_absent);
    f("hostName", it.host_name, alias("host_name"), null_when_absent);
  }
};

// What is to change of the MobileGatewayConfig.
struct ConfigureGatewayRequest {
  std::optional<bool> enabled;
  std::optional<std::uint16_t> lan_port;
  std::optional<Json> relay_url;  // null clears it, as a blank one does
  std::optional<std::string> host_name;

  static void fields(auto& f, auto& it) {
    f("enabled", it.enabled);
    f("lanPort", it.lan_port, alias("lan_port"));
    f("relayUrl", it.relay_url, alias("relay_url"), null_is_value);
    f("hostName", it.host_name, alias("host_name"));
  }
};

// A paired phone.
struct TrustedDeviceRecord {
  std::string client_id;
  std::string client_name;
  std::string client_x25519;
  std::int64_t paired_at = 0;
  std::int64_t last_seen_at = 0;

  bool operator==(const TrustedDeviceRecord&) const = default;

  static void fields(auto& f, auto& it) {
    f("clientId", it.client_id, required);
    f("clientName", it.client_name, required);
    f("clientX25519", it.client_x25519, required);
    f("pairedAt", it.paired_at, required);
    f("lastSeenAt", it.last_seen_at, required);
  }
};

enum class PairTokenCheck { not_found, expired, valid };

// For any number of tasks. Other daemons may have the same files.
class MobileGatewayStore {
 public:
  // Touches nothing yet.
  explicit MobileGatewayStore(const std::filesystem::path& data_dir);

  // Made when there is none. Throws Failure when it can't be read or kept: another identity would
  // be a stranger to every phone.
  std::shared_ptr<const IdentityKeyPair> identity() const;

  // Held by the one daemon that phones reach: to them and their relay all daemons are one host.
  std::filesystem::path role_file() const { return directory_ / "relay.lock"; }

  // The defaults when the file can't be read.
  MobileGatewayConfig config() const;
  // Throws Failure; nothing has changed then.
  MobileGatewayConfig update_config(const ConfigureGatewayRequest& changes);

  // The one that was paired last comes first.
  std::vector<TrustedDeviceRecord> trusted_devices() const;
  bool is_trusted(const std::string& client_id) const;
  // What these change holds in this process at once, and in others after save_devices().
  void trust(const std::string& client_id, const std::string& name, const std::string& x25519,
             std::int64_t now);
  void note_seen(const std::string& client_id, std::int64_t now);
  void revoke(const std::string& client_id);
  // Throws Failure; the next call then saves these changes as well.
  void save_devices();

  // A token of a pairing code is good for one attempt. They live as long as the process.
  void register_pair_token(const std::string& token, std::int64_t expires_at, std::int64_t now);
  PairTokenCheck consume_pair_token(const std::string& token, std::int64_t now);

 private:
  using Devices = std::vector<TrustedDeviceRecord>;
  struct Change {
    std::optional<TrustedDeviceRecord> device;  // nothing when it isn't trusted any more
    bool is_new = false;                        // else it is only changed where it still is
    bool operator==(const Change&) const = default;
  };
  using Changes = std::map<std::string, Change>;
  static void apply(const Changes& changes, Devices& devices);

  const std::filesystem::path directory_;
  mutable Guarded<std::shared_ptr<const IdentityKeyPair>> identity_;
  SavedDocument<MobileGatewayConfig> config_;
  SavedDocument<Devices> devices_;
  Guarded<Changes> unsaved_;
  FairMutex saving_;  // so that the file never gets older changes last
  Guarded<std::map<std::string, std::int64_t>> pair_tokens_;  // with their ends
};

}  // namespace brask
