// What a phone can ask of this machine. Every method is made of commands of the daemon itself.
#pragma once

#include <cstdint>
#include <string>
#include <string_view>

#include "base/rpc/json_rpc.h"
#include "phones/phone_host.h"

namespace brask {

// The place of a request among all that phones have asked; null when it needs none.
std::unique_ptr<RequestOrder::Turn> line_up(PhoneHost& host, const Json& request);

struct PhoneAnswer {
  std::string text;
  std::uint64_t seq = 0;  // of the last event of which it tells
};
// Answers a request of a phone, which is a JSON-RPC message, with another, when its turn has come.
// `seen` is the last event that the phone had when it asked. Nothing when it can't be read. Only
// Cancelled passes.
std::optional<PhoneAnswer> answer_phone(PhoneHost& host, ActiveClient& client, const Json& request,
                                        std::uint64_t seen = 0,
                                        std::unique_ptr<RequestOrder::Turn> turn = nullptr);

// One request on its way through its method.
struct PhoneCall {
  PhoneHost& host;
  ActiveClient& client;
  const Json& params;
  const std::uint64_t seen = 0;  // as answer_phone has it

  // Throws JsonRpcError.
  template <class Params>
  Params read() const {
    try {
      return from_json<Params>(params.is_null() ? Json(JsonObject()) : params);
    } catch (const JsonError& error) {
      throw JsonRpcError(kRefused, "Invalid mobile/v1 params: " + std::string(error.what()));
    }
  }

  // Runs a command of the daemon. Throws its failure as JsonRpcError.
  Json ask(std::string_view command, const Json& params = JsonObject()) const;
  // The same for a command that takes arguments.
  Json ask_with(std::string_view command, Json request) const {
    return ask(command, {{"request", std::move(request)}});
  }
  // These give null instead of a failure.
  Json try_ask(std::string_view command, const Json& params = JsonObject()) const;
  Json try_ask_with(std::string_view command, Json request) const {
    return try_ask(command, {{"request", std::move(request)}});
  }

  static constexpr std::int64_t kRefused = -32600;
};

using PhoneMethod = Json (*)(const PhoneCall& call);

// Sessions and chats.
Json list_phone_sessions(const PhoneCall& call);
Json phone_session_history(const PhoneCall& call);
Json follow_phone_session(const PhoneCall& call);
Json send_phone_message(const PhoneCall& call);
Json abort_phone_chat(const PhoneCall& call);

// What waits for the user, and how this machine is.
Json list_phone_approvals(const PhoneCall& call);
Json resolve_phone_approval(const PhoneCall& call);
Json phone_host_status(const PhoneCall& call);
Json sync_phone_events(const PhoneCall& call);
Json list_phone_assistants(const PhoneCall& call);

// What goes on without the user.
Json phone_cockpit(const PhoneCall& call);
Json phone_job_detail(const PhoneCall& call);
Json act_on_phone_job(const PhoneCall& call);
Json dismiss_phone_alert(const PhoneCall& call);

JsonArray assistants_for_phones(const PhoneCall& call);
bool is_running_status(std::string_view status);

}  // namespace brask
