#include "base/crypto/encoding.h"
#include "base/files/json_file.h"
#include "base/image/qr_code.h"
#include "base/net/sockets/own_address.h"
#include "remote/control/relay_commands.h"

namespace brask {

namespace {

constexpr std::string_view kMethod = "marivex_server";
constexpr std::size_t kSquare = 8;

std::string lan_address() {
  const std::uint32_t address = own_address().value_or(0);
  const bool leads_out = address != 0 && address >> 24 != 127;
  return leads_out ? address_text(address) : "127.0.0.1";
}

Json status_of(const RelayBridge& relay) {
  const bool allowed = relay.host().device.remote_control_allowed();
  const auto link = relay.link();
  Json url;
  if (allowed && link && link->serves() && link->is_connected()) {
    url = link->account()->access().relay_url;
  }
  const bool is_connected = !url.is_null();
  const auto preferences = relay.host().workspaces.roots().user_root / "remote_connect_state.json";
  const bool is_verbose = [&] {
    try {
      const auto stored = read_json_file(preferences);
      return stored && (*stored)["bot_verbose_mode"].boolean() == true;
    } catch (const Failure&) {
      return false;
    }
  }();
  return {{"active_method", is_connected ? Json(kMethod) : Json()},
          {"bot_connected", nullptr},
          {"bot_verbose_mode", is_verbose},
          {"clients", JsonArray()},
          {"connections", JsonArray{{{"clients", JsonArray()},
                                     {"method", kMethod},
                                     {"relay_connected", is_connected},
                                     {"relay_url", url}}}},
          {"relay_connected", is_connected},
          {"relay_url", url},
          {"remote_control_allowed", allowed}};
}

void tell_status(const RelayBridge& relay) {
  relay.host().events.emit("remote-connect://status-changed", status_of(relay));
}

Json start(Call& call, RelayBridge& relay) {
  const std::string method = call.deciding_text("method");
  if (method == "lan") {
    throw Failure("Embedded LAN relay is disabled in this Brask desktop build");
  }
  if (method != kMethod) throw Failure("Unsupported remote connection method: '" + method + "'");
  const std::string url = relay.invite();
  const QrCode code(url);
  tell_status(relay);
  return {{"bot_link", nullptr},
          {"bot_pairing_code", nullptr},
          {"method", kMethod},
          {"pairing_state", "waiting_for_scan"},
          {"qr_data", to_base64(to_png(code, kSquare))},
          {"qr_svg", to_svg(code, kSquare)},
          {"qr_url", url}};
}

Json stop(Call& call, RelayBridge& relay) {
  const auto method = call.params()["method"].text();
  if (!method || method == kMethod) {
    relay.disconnect();
  } else if (method != "lan") {
    throw Failure("Unsupported remote connection method: '" + std::string(*method) + "'");
  }
  tell_status(relay);
  return nullptr;
}

Json set_allowed(Call& call, RelayBridge& relay) {
  const auto allowed = call.params()["allowed"].boolean();
  if (!allowed) throw Failure("Missing 'allowed' boolean parameter");
  relay.set_remote_control_allowed(*allowed);
  tell_status(relay);
  return nullptr;
}

Json methods(const RelayBridge& relay) {
  const bool is_available = relay.host().device.remote_control_allowed() && relay.account();
  return JsonArray{
      {{"available", is_available},
       {"description", "Connect securely across networks via the Brask account relay."},
       {"id", kMethod},
       {"name", "Cloud Relay"}}};
}

Json network() {
  const std::string address = lan_address();
  return {{"available_ips",
           JsonArray{{{"gateway_ip", nullptr}, {"interface_name", "default"}, {"ip", address}}}},
          {"gateway_ip", nullptr},
          {"local_ip", address}};
}

}  // namespace

constexpr Taking kSavesControl = saves("remote control");

void add_remote_connect_commands(Router& router, RelayBridge& relay) {
  router.add("remote_connect_get_device_info",
             [&](Call&) { return to_json(relay.host().device.get()); });
  router.add("remote_connect_get_lan_ip", [](Call&) { return Json(lan_address()); });
  router.add("remote_connect_get_lan_network_info", [](Call&) { return network(); });
  router.add("remote_connect_get_methods", [&](Call&) { return methods(relay); });
  router.add("remote_connect_start", [&](Call& call) { return start(call, relay); });
  router.add("remote_connect_stop", [&](Call& call) { return stop(call, relay); });
  router.add("remote_connect_status", [&](Call&) { return status_of(relay); });
  router.add("remote_connect_set_allowed", kSavesControl,
             [&](Call& call) { return set_allowed(call, relay); });
}

}  // namespace brask
