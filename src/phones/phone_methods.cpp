/*
 * Finds the method that a phone's message names in one table, runs it, and writes its result or
 * its failure as a JSON-RPC response. A request passes line_up first, which gives it its place
 * while requests still come in order, and then answer_phone, which waits for that place and checks
 * that the phone is trusted. Methods reach the daemon's commands through PhoneCall: ask throws
 * when a command fails, try_ask gives null.
 */
#include "phones/phone_methods.h"

#include "base/json/record_code.h"

namespace brask {

namespace {

struct RpcId : Untagged<std::string, std::int64_t> {
  using Untagged::Untagged;
};

struct MobileRpcRequest {
  static constexpr std::string_view record_name = "JsonRpcRequest";

  std::string jsonrpc;
  RpcId id;
  std::string method;
  Json params = JsonObject();

  static void fields(auto& f, auto& it) {
    f("jsonrpc", it.jsonrpc, required);
    f("id", it.id, required);
    f("method", it.method, required);
    f("params", it.params);
  }
};

struct MobileRpcError {
  std::int64_t code = 0;
  std::string message;

  static void fields(auto& f, auto& it) {
    f("code", it.code);
    f("message", it.message);
  }
};

struct MobileRpcResponse {
  std::string jsonrpc = "2.0";
  RpcId id;
  std::optional<Json> result;
  std::optional<MobileRpcError> error;

  static void fields(auto& f, auto& it) {
    f("jsonrpc", it.jsonrpc);
    f("id", it.id);
    // A method may answer null, and that has to stay different from having no result, as in an
    // error.
    f("result", it.result, null_is_value);
    f("error", it.error);
  }
};

constexpr struct {
  std::string_view name;
  PhoneMethod run;
  // line_up hands this to the order together with the params of the request. Here only
  // mobile.chat.send sets it.
  Taking taking = {};
  // Who has the answer knows what has happened before it. Others may overtake the events of that.
  bool tells_all = false;
} kMethods[] = {{"mobile.sessions.list", list_phone_sessions},
                {"mobile.session.history", phone_session_history, {}, true},
                {"mobile.session.subscribe", follow_phone_session},
                {"mobile.chat.send", send_phone_message, tells("chat", {"sessionId"})},
                {"mobile.chat.abort", abort_phone_chat},
                {"mobile.cockpit.overview", phone_cockpit},
                {"mobile.job.detail", phone_job_detail},
                {"mobile.job.action", act_on_phone_job},
                {"mobile.alert.dismiss", dismiss_phone_alert},
                {"mobile.approvals.list", list_phone_approvals},
                {"mobile.approvals.resolve", resolve_phone_approval},
                {"mobile.host.status", phone_host_status},
                {"mobile.events.sync", sync_phone_events, {}, true},
                {"mobile.assistants.list", list_phone_assistants}};

Json run(const std::string& name, const PhoneCall& call, std::uint64_t& seq) {
  for (const auto& it : kMethods) {
    if (it.name != name) continue;
    // Taken before the method runs. An event that happens meanwhile has a higher number, so the
    // phone isn't held to know something that the answer may lack.
    if (it.tells_all) seq = call.host.hub.latest_seq();
    return it.run(call);
  }
  throw JsonRpcError(JsonRpcError::kNoSuchMethod, "Unknown mobile/v1 method '" + name + "'");
}

}  // namespace

Json PhoneCall::ask(std::string_view command, const Json& params) const {
  Reply reply = host.router.dispatch(command, params, host.events);
  if (const auto* error = std::get_if<RpcError>(&reply)) {
    throw JsonRpcError(error->code, error->message);
  }
  return std::get<Json>(std::move(reply));
}

Json PhoneCall::try_ask(std::string_view command, const Json& params) const {
  Reply reply = host.router.dispatch(command, params, host.events);
  // A command may also give null when it succeeds, so whoever has to tell the two apart needs ask.
  return reply.index() == 0 ? std::get<Json>(std::move(reply)) : Json();
}

std::unique_ptr<RequestOrder::Turn> line_up(PhoneHost& host, const Json& request) {
  for (const auto& it : kMethods) {
    // Looks at the message before it is checked. One that names no known method gets no turn here
    // and is refused later by run.
    if (request["method"].text() == it.name)
      return host.order.line_up(it.taking, request["params"]);
  }
  return nullptr;
}

std::optional<PhoneAnswer> answer_phone(PhoneHost& host, ActiveClient& client, const Json& message,
                                        std::uint64_t seen,
                                        std::unique_ptr<RequestOrder::Turn> turn) {
  MobileRpcRequest request;
  try {
    request = from_json<MobileRpcRequest>(message);
  } catch (const JsonError& error) {
    log_warning("phones", "Failed to decrypt/parse mobile RPC from client " + client.client_id +
                              ": " + error.what());
    // Without a readable request there is no id to which an answer could belong.
    return std::nullopt;
  }
  MobileRpcResponse response = {.id = request.id};
  std::uint64_t seq = 0;
  try {
    // Waits before trust is checked, so a phone that was revoked while its request stood in line
    // is refused.
    if (turn) turn->begin();
    if (!host.store.is_trusted(client.client_id)) {
      throw JsonRpcError(PhoneCall::kRefused, "Device is not paired or has been revoked");
    }
    response.result = run(request.method, {host, client, request.params, seen}, seq);
  } catch (const JsonRpcError& error) {
    response.error = {error.code, error.what()};
  } catch (const std::exception& error) {
    response.error = {JsonRpcError::kFailed, error.what()};
  }
  return PhoneAnswer{write_record(response), seq};
}

}  // namespace brask
