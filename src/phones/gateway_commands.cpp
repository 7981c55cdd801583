/*
 * Puts six commands on the router, each a lambda that reads its parameters, calls the gateway and
 * gives back JSON. The lambdas hold the gateway by reference, so it has to live as long as the
 * router may call them. Parameters that can't be read end a command with a message that names it,
 * before the gateway is touched.
 */
#include "phones/gateway_commands.h"

#include "base/json/record_code.h"

namespace brask {

namespace {

struct CreatePairingQrRequest {
  std::optional<std::uint64_t> ttl_secs;
  std::optional<bool> include_relay;

  static void fields(auto& f, auto& it) {
    f("ttlSecs", it.ttl_secs, alias("ttl_secs"));
    f("includeRelay", it.include_relay, alias("include_relay"));
  }
};

struct RevokeDeviceRequest {
  std::string client_id;

  static void fields(auto& f, auto& it) {
    f("clientId", it.client_id, required, alias("client_id"));
  }
};

// The relay URL is kept as raw JSON so that null differs from a missing member, which is why its
// type has to be checked by hand: {"relayUrl": 5} throws, {"relayUrl": null} passes.
ConfigureGatewayRequest read_changes(const Call& call) {
  const std::string complaint = "Invalid mobile_gateway_configure params";
  auto changes = call.read_or_default<ConfigureGatewayRequest>(complaint);
  if (changes.relay_url && !changes.relay_url->is_null() && !changes.relay_url->text()) {
    throw Failure(complaint + ": relayUrl is neither text nor null");
  }
  return changes;
}

}  // namespace

void add_mobile_gateway_commands(Router& router, MobileGatewayManager& gateway) {
  router.add("mobile_gateway_status", [&](Call&) { return gateway.status(); });
  router.add("mobile_gateway_configure", saves("phones"),
             [&](Call& call) { return gateway.configure(read_changes(call)); });
  router.add("mobile_gateway_create_pairing_qr", [&](Call& call) {
    const auto request = call.read_or_default<CreatePairingQrRequest>(
        "Invalid mobile_gateway_create_pairing_qr params");
    // The relay is included unless the caller says false, while a missing lifetime goes on as
    // nothing, for the gateway to decide.
    return gateway.create_pairing_qr(request.ttl_secs, request.include_relay.value_or(true));
  });
  router.add("mobile_gateway_list_devices", [&](Call&) -> Json {
    // Relies on the member "trustedDevices" of what status() returns, so renaming it there breaks
    // this command.
    return {{"devices", gateway.status()["trustedDevices"]}};
  });
  router.add("mobile_gateway_revoke_device", [&](Call& call) -> Json {
    const auto request =
        call.read<RevokeDeviceRequest>("Invalid mobile_gateway_revoke_device params");
    return {{"ok", true}, {"revoked", gateway.revoke_device(request.client_id)}};
  });
  router.add("mobile_gateway_disconnect_all", [&](Call&) -> Json {
    return {{"disconnected", gateway.disconnect_all_clients()}, {"ok", true}};
  });
}

}  // namespace brask
