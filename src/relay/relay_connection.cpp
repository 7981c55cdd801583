#include "relay/relay_connection.h"

#include <algorithm>

#include "base/text/ascii.h"
#include "base/text/numbers.h"
#include "base/text/trim.h"
#include "relay/relay_url.h"

namespace brask {

namespace {

using namespace std::chrono_literals;

constexpr auto kAuthenticationLimit = 15s;
constexpr auto kAcknowledgementLimit = 10s;

std::optional<std::uint64_t> status_in(const Json& reason) {
  const Json& data = reason["data"];
  for (const Json* place : {data.find("status"), reason.find("status"), data.find("statusCode"),
                            reason.find("statusCode")}) {
    if (!place) continue;
    return place->text() ? parse_number<std::uint64_t>(*place->text()) : place->natural();
  }
  return std::nullopt;
}

std::string code_in(const Json& reason) {
  const Json* code = reason["data"].find("code");
  if (!code) code = reason.find("code");
  const auto text = code ? code->text() : std::nullopt;
  return to_lower(trim(text ? *text : reason["message"].text().value_or("")));
}

// Throws what the relay's refusal means: whether it's worth trying again.
[[noreturn]] void refuse(std::optional<std::uint64_t> status, const std::string& code = "") {
  constexpr std::string_view kBadTokens[] = {"unauthorized",
                                             "invalid_token",
                                             "token_expired",
                                             "token_revoked",
                                             "invalid or expired token",
                                             "invalid token",
                                             "expired token",
                                             "revoked token"};
  if (status == 401) throw PermanentAuthRejection("unauthorized (HTTP 401)");
  if (status == 403) throw PermanentAuthRejection("forbidden (HTTP 403)");
  if (!status) {
    if (std::ranges::count(kBadTokens, code)) {
      throw PermanentAuthRejection("invalid or expired token");
    }
    if (code == "forbidden" || code == "machine identity mismatch") {
      throw PermanentAuthRejection(code);
    }
  }
  throw Failure("Relay authentication rejected");
}

std::string invoke(const std::string& device_id) { return device_id + ":invoke"; }

SocketIo::Event next_event(SocketIo& io) {
  auto event = wait_for(io.incoming());
  if (!event) throw Failure("Relay disconnected before authentication completed");
  return *std::move(event);
}

bool has_ended(const SocketIo::Answer& answer) { return answer.state != SocketIo::Answer::waiting; }

}  // namespace

std::shared_ptr<RelayConnection> RelayConnection::open(const RelayAccess& access, bool serves) {
  auto connection = within(kAuthenticationLimit,
                           [&] { return std::make_shared<RelayConnection>(access, serves); });
  if (!connection) throw Failure("Relay authentication timed out");
  return *std::move(connection);
}

RelayConnection::RelayConnection(const RelayAccess& access, bool serves) try
    : io_(relay_endpoint(access.relay_url, "/v1/updates/"),
          {{"clientProtocol", 2},
           {"clientType", serves ? "machine-scoped" : "user-scoped"},
           {"clientVersion", "1.2.0"},
           {"token", access.token}}),
      payloads_(access.relay_url, access.token) {
  SocketIo::Event event;
  do event = next_event(io_);
  while (event.name != "auth-ok");
  if (!event.payload["userId"].text()) throw Failure("Missing account identity");
  const auto device = event.payload["deviceId"].text();
  if (!device) throw Failure("Missing device identity");
  device_id_ = *device;
  if (!serves) return;
  const auto registered = io_.call("rpc-register", {{"method", invoke(device_id_)}});
  for (;;) {
    auto won = wait_any(io_.incoming(), registered->until(has_ended));
    if (won.index() == 1) {
      if (std::get<1>(won).payload["ok"].boolean() == true) return;
      throw Failure("Relay RPC registration rejected");
    }
    if (!std::get<0>(won)) throw Failure("Relay disconnected before authentication completed");
    early_.push_back(*std::move(std::get<0>(won)));
  }
} catch (const WebSocketRefused& refused) {
  // Any other status is about the relay, not the token.
  if (refused.status == 401 || refused.status == 403) refuse(refused.status);
} catch (const SocketIoRefused& refused) {
  refuse(status_in(refused.reason), code_in(refused.reason));
}

std::optional<std::optional<SocketIo::Event>> RelayConnection::Incoming::try_take() {
  auto& early = connection.early_;
  if (early.empty()) return connection.io_.incoming().try_take();
  auto event = std::make_optional(std::optional(std::move(early.front())));
  early.pop_front();
  return event;
}

Json RelayConnection::acknowledged(std::string_view event, const Json& payload, Duration limit) {
  const auto answer = io_.call(event, payload);
  auto won = wait_any(answer->until(has_ended), at(after(limit)));
  if (won.index() == 1) throw Failure("Relay RPC timed out; delivery outcome is unknown");
  SocketIo::Answer& arrived = std::get<0>(won);
  if (arrived.state == SocketIo::Answer::lost) {
    throw Failure("Relay connection closed before the reply arrived; delivery outcome is unknown");
  }
  return std::move(arrived.payload);
}

Json RelayConnection::call(const std::string& device_id, const Json& params,
                           std::chrono::milliseconds limit) {
  limit = std::max<std::chrono::milliseconds>(limit, 1s);
  Json reply = acknowledged("rpc-call",
                            {{"method", invoke(device_id)},
                             {"params", payloads_.send(params)},
                             {"timeoutMs", limit.count()}},
                            limit + 3s);
  if (reply["ok"].boolean() != true) {
    throw Failure(std::string(reply["error"].text().value_or("Relay RPC failed")));
  }
  const Json* result = reply.find("result");
  if (!result) throw Failure("Relay RPC response missing result");
  return payloads_.receive(*result, RelayPayloads::WhenBusy::wait);
}

void RelayConnection::tell(const std::string& device_id, const Json& params) {
  const Json reply = acknowledged(
      "machine-event", {{"params", params}, {"targetDeviceId", device_id}}, kAcknowledgementLimit);
  if (reply["ok"].boolean() == true) return;
  throw Failure("Relay event rejected: " +
                std::string(reply["error"].text().value_or("no reason provided by relay")));
}

void RelayConnection::answer(std::uint64_t number, const Json& value) {
  io_.acknowledge(number, payloads_.send(value));
}

void RelayConnection::reject(std::uint64_t number, const std::string& reason) {
  io_.acknowledge(number, {{"$relayError", reason + "; request was not executed"}});
}

}  // namespace brask
