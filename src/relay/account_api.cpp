#include "relay/account_api.h"

#include <sys/utsname.h>

#include <algorithm>

#include "base/crypto/random.h"
#include "base/json/elements.h"
#include "base/json/record_code.h"
#include "base/net/http_status.h"
#include "base/text/percent_encoded.h"
#include "relay/device_messages.h"
#include "relay/relay_http.h"
#include "relay/relay_url.h"

namespace brask {

template struct RecordCode<RelayDeviceInfo>;
template struct RecordCode<AuthResponse>;

namespace {

struct ErrorBody {
  std::string error;
  std::optional<std::int64_t> retry_after_secs;

  static void fields(auto& f, auto& it) {
    f("error", it.error, required);
    f("retry_after_secs", it.retry_after_secs);
  }
};

struct PeerKey {
  std::string device_id;
  std::string public_key;

  static void fields(auto& f, auto& it) {
    f("device_id", it.device_id, required);
    f("public_key", it.public_key, required);
  }
};

[[noreturn]] void fail(const BufferedRelayResponse& response) {
  const int status = response.status;
  if (status == 413) {
    throw Failure(
        "relay returned HTTP 413 Payload Too Large (encrypted session/settings blob exceeds relay "
        "body limit; raise the relay server's default request-body limit on /api/sync/* and any "
        "reverse proxy's client_max_body_size)");
  }
  if (status == 507) {
    throw Failure(
        "relay returned HTTP 507 Insufficient Storage (the configured account or asset quota is "
        "full)");
  }
  std::string text = "relay returned HTTP " + status_text(status);
  try {
    const auto body = parse_record<ErrorBody>(response.body);
    text = body.error + " (HTTP " + status_text(status) +
           (body.retry_after_secs ? ", retry in " + std::to_string(*body.retry_after_secs) + "s)"
                                  : ")");
  } catch (const JsonError&) {
    // The status says enough.
  }
  if (status == 401) throw RelayUnauthorized(text);
  throw Failure(text);
}

const BufferedRelayResponse& successful(const BufferedRelayResponse& response) {
  if (!response.is_success()) fail(response);
  return response;
}

auto decoded(const BufferedRelayResponse& response, auto decode) {
  try {
    return decode(successful(response).body);
  } catch (const JsonError& error) {
    throw Failure(std::string("decode relay JSON response: ") + error.what());
  }
}

std::string device_path(std::string_view device_id) {
  return "/api/devices/" + percent_encoded(device_id);
}

HttpHeaders with_json(HttpHeaders headers) {
  headers.emplace_back("Content-Type", "application/json");
  return headers;
}

}  // namespace

AuthResponse relay_login(std::string_view relay_url, const RelayLogin& login) {
  const Json body = {{"access_token", login.access_token}, {"clientProtocol", 2},
                     {"clientVersion", "1.2.0"},           {"device_id", login.device_id},
                     {"device_kind", "desktop"},           {"device_name", login.device_name},
                     {"public_key", login.public_key},     {"request_id", new_uuid()}};
  // The id of the request tells the relay that a second one is the same.
  return decoded(send_with_retry({.url = relay_endpoint(relay_url, "/api/auth/login"),
                                  .method = "POST",
                                  .headers = with_json({}),
                                  .body = write_json(body)},
                                 "GitHub relay login", true),
                 parse_record<AuthResponse>);
}

void revoke_bearer(std::string_view relay_url, std::string_view token) {
  const auto response = send_with_retry({.url = relay_endpoint(relay_url, "/api/auth/logout"),
                                         .method = "POST",
                                         .headers = bearer(token)},
                                        "revoke account token", false);
  // It may be gone already, with its device for example.
  if (response.status != 401) successful(response);
}

std::vector<std::string> relay_capabilities(std::string_view relay_url) {
  const auto response =
      send_with_retry({.url = relay_endpoint(relay_url, "/api/info")}, "read capabilities", false);
  if (response.status == 404 || response.status == 405) return {};
  return decoded(response, [](const std::string& body) {
    std::vector<std::string> names;
    const Json info = parse_json(body);
    for (const Json& name : elements(info["capabilities"])) {
      if (const auto text = name.text()) names.emplace_back(*text);
    }
    return names;
  });
}

std::vector<RelayDeviceInfo> list_relay_devices(std::string_view relay_url,
                                                std::string_view token) {
  return decoded(
      send_with_retry({.url = relay_endpoint(relay_url, "/api/devices"), .headers = bearer(token)},
                      "list devices", true),
      [](const std::string& body) {
        std::vector<RelayDeviceInfo> devices;
        const Json list = parse_json(body);
        if (!list.array()) throw JsonError("expected a sequence");
        for (const Json& device : *list.array()) {
          devices.push_back(from_json<RelayDeviceInfo>(device));
          auto& online = devices.back().online;
          online = online.value_or(true);
        }
        return devices;
      });
}

void update_relay_device(std::string_view relay_url, std::string_view token,
                         std::string_view device_id, const Json& changes) {
  const auto response = send_with_retry({.url = relay_endpoint(relay_url, device_path(device_id)),
                                         .method = "PATCH",
                                         .headers = with_json(bearer(token)),
                                         .body = write_json(changes)},
                                        "update device", false);
  if (response.status == 404 || response.status == 405) {
    throw Failure(
        "Device update unavailable: Relay does not support PATCH or device no longer exists "
        "(HTTP " +
        status_text(response.status) + ")");
  }
  successful(response);
}

void delete_relay_device(std::string_view relay_url, std::string_view token,
                         std::string_view device_id) {
  successful(send_with_retry({.url = relay_endpoint(relay_url, device_path(device_id)),
                              .method = "DELETE",
                              .headers = bearer(token)},
                             "delete device", false));
}

std::string fetch_peer_key(std::string_view relay_url, std::string_view token,
                           std::string_view device_id) {
  const auto key =
      decoded(send_with_retry({.url = relay_endpoint(relay_url, device_path(device_id) + "/key"),
                               .headers = bearer(token)},
                              "read device key", true),
              parse_record<PeerKey>);
  if (key.device_id != device_id) throw Failure("relay returned a different device identity");
  return parse_public_key(key.public_key);
}

void report_device_metadata(std::string_view relay_url, std::string_view token,
                            std::string_view device_id) {
  if (!std::ranges::count(relay_capabilities(relay_url), "device_metadata_v1")) return;
  utsname system{};
  ::uname(&system);
  update_relay_device(relay_url, token, device_id,
                      {{"device_os", system.sysname},
                       {"device_model", system.machine},
                       {"device_os_version", system.release}});
}

}  // namespace brask
