// The account service of a relay: signing devices in and out, and what it knows of them.
#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "base/failure.h"
#include "base/json/record.h"

namespace brask {

// The relay doesn't take the token any more.
class RelayUnauthorized : public Failure {
  using Failure::Failure;
};

// A device of the account, as the application sees it.
struct RelayDeviceInfo {
  std::string device_id;
  std::string device_name;
  std::optional<std::string> device_kind;
  std::optional<std::string> device_alias;
  std::optional<std::string> device_model;
  std::optional<std::string> device_os;
  std::optional<std::string> device_os_version;
  std::optional<std::string> device_client_version;
  std::optional<std::uint32_t> device_client_protocol;
  std::optional<bool> compatible;
  std::optional<bool> online;
  std::optional<std::int64_t> last_seen_at;

  static void fields(auto& f, auto& it) {
    f("device_id", it.device_id, required);
    f("device_name", it.device_name, required);
    f("device_kind", it.device_kind);
    f("device_alias", it.device_alias, null_when_absent);
    f("device_model", it.device_model, null_when_absent);
    f("device_os", it.device_os, null_when_absent);
    f("device_os_version", it.device_os_version, null_when_absent);
    f("device_client_version", it.device_client_version, alias("client_version"),
      alias("clientVersion"));
    f("device_client_protocol", it.device_client_protocol, alias("client_protocol"),
      alias("clientProtocol"));
    f("compatible", it.compatible);
    f("online", it.online);
    f("last_seen_at", it.last_seen_at, null_when_absent);
  }
};

struct RelayLogin {
  std::string access_token;
  std::string device_id;
  std::string device_name;
  std::string public_key;  // in base64
};
struct AuthResponse {
  std::string token;
  std::string user_id;

  static void fields(auto& f, auto& it) {
    f("token", it.token, required);
    f("user_id", it.user_id, required);
  }
};

// All throw Failure, and RelayUnauthorized where a token is refused. `relay_url` is as the user
// has given it.
AuthResponse relay_login(std::string_view relay_url, const RelayLogin& login);
void revoke_bearer(std::string_view relay_url, std::string_view token);

// Nothing for a relay that doesn't tell.
std::vector<std::string> relay_capabilities(std::string_view relay_url);

std::vector<RelayDeviceInfo> list_relay_devices(std::string_view relay_url, std::string_view token);
void update_relay_device(std::string_view relay_url, std::string_view token,
                         std::string_view device_id, const Json& changes);
void delete_relay_device(std::string_view relay_url, std::string_view token,
                         std::string_view device_id);

// The key with which messages for that device are sealed: 32 bytes.
std::string fetch_peer_key(std::string_view relay_url, std::string_view token,
                           std::string_view device_id);

// Lets the user's other devices show what kind of machine this is.
void report_device_metadata(std::string_view relay_url, std::string_view token,
                            std::string_view device_id);

}  // namespace brask
