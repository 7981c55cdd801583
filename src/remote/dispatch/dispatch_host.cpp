#include "remote/dispatch/dispatch_host.h"

#include <algorithm>

#include "base/or_say.h"
#include "base/text/fill_in.h"
#include "base/text/trim.h"
#include "base/text/utf8.h"
#include "remote/agent_identity_wire.h"
#include "remote/dispatch/machine_facts.h"

namespace brask {

namespace {

constexpr std::size_t kMostWords = 600;  // of what a machine says about its troubles

std::string said(std::string_view text) {
  return std::string(first_characters(trim(text), kMostWords));
}

Json call_ssh(const SshConnections& connections, const std::string& id, const std::string& client,
              const std::string& method, const Json& params, Duration time) {
  const std::string request =
      write_json(translate_agent_command(method, params, AgentNaming::former));
  const Output output = or_say(
      fill_in("Cannot deliver dispatch {} on SSH '{}'; reconnect and retry", method, id), [&] {
        return ask_dispatch_client(connections.connected(id).target, client, method, request, time);
      });
  const std::string text = to_utf8(output.text);
  if (output.status.success()) {
    try {
      return translate_agent_answer(method, parse_json(text), params, AgentNaming::current);
    } catch (const JsonError& error) {
      throw Failure(std::string("Target did not return a JSON receipt; check the installed CLI: ") +
                    error.what());
    }
  }
  std::string reason = to_utf8(output.errors);
  try {
    const Json refusal = parse_json(text);
    if (const auto error = refusal["error"].text()) reason = *error;
  } catch (const JsonError&) {
    // What it complains of is the reason.
  }
  throw Failure(fill_in("SSH target '{}' rejected dispatch {} (exit {}): {}", id, method,
                        output.status.code, said(reason)));
}

Json call_device(RelayBridge& relay, const std::string& id, const std::string& method,
                 const Json& params, Duration time) {
  const std::string reply = or_say(
      fill_in("Cannot deliver {} to '{}'; check the device and relay connection", method, id), [&] {
        const auto limit = std::chrono::duration_cast<std::chrono::milliseconds>(time);
        auto said = relay.ask(id, device_request(method, params),
                              static_cast<std::uint64_t>(limit.count()));
        if (!said) throw Failure("Account relay is not connected; sign in and retry");
        return *std::move(said);
      });
  return read_device_reply(method, params, reply);
}

std::string name_on_devices(std::string_view method) {
  method.remove_prefix(std::min(method.find_first_not_of('_'), method.size()));
  return "dispatch_target_" + std::string(method);
}

RelayDeviceInfo find_device(RelayBridge& relay, const std::shared_ptr<AccountSession>& account,
                            const std::string& id) {
  const auto devices =
      or_say("Cannot confirm target presence; check the account relay and refresh devices", [&] {
        return relay.with_account(account, [](const AccountSession& session) {
          return list_relay_devices(session.access().relay_url, session.access().token);
        });
      });
  const auto found = std::ranges::find(devices, id, &RelayDeviceInfo::device_id);
  if (found == devices.end()) {
    throw Failure("Device '" + id + "' is not registered on this account; refresh targets");
  }
  if (!found->online.value_or(false)) {
    throw Failure("Device '" + id + "' is offline; bring it online and retry");
  }
  if (!found->compatible.value_or(true)) {
    throw Failure("Update the dispatch runner on device '" + id + "'");
  }
  return *found;
}

}  // namespace

DispatchTarget DispatchHost::with_workspace(const std::string& path) const {
  DispatchTarget other = target;
  std::visit(
      [&](auto& machine) {
        if constexpr (requires { machine.workspace_path; }) machine.workspace_path = path;
      },
      other);
  return other;
}

DispatchHost find_ssh_host(const SshConnections& connections, const std::string& id) {
  SshConnections::Active machine;
  try {
    machine = connections.connected(id);
  } catch (const Failure&) {
    throw Failure("SSH connection '" + id + "' is not connected; connect it before dispatching");
  }
  if (machine.target.container || machine.target.is_this_machine()) {
    throw Failure(
        "Dispatch requires a plain SSH target with a detached CLI runner; select a non-container "
        "remote connection");
  }
  const Output output = or_say(fill_in("Check the SSH client and reconnect '{}'", id),
                               [&] { return look_at_machine(machine.target); });
  if (!output.status.success()) {
    throw Failure(fill_in("Cannot reach SSH target '{}'; reconnect and retry: {}", id,
                          said(to_utf8(output.errors))));
  }
  const std::string client = read_facts(output.text)["cli"];
  if (client.empty()) {
    throw Failure("Install the Brask dispatch CLI on SSH target '" + id + "' and retry");
  }
  return {SshDispatch{.connection_id = id, .display_name = machine.config.name},
          [&connections, id, client](const std::string& method, const Json& params, Duration time) {
            return call_ssh(connections, id, client, method, params, time);
          }};
}

DispatchHost find_device_host(RelayBridge& relay, const std::string& id, bool verify) {
  const auto account = relay.account();
  if (!account) {
    throw Failure("Sign in to the account relay before dispatching to '" + id + "'");
  }
  if (relay.host().device.get().device_id == id) {
    throw Failure("Select another online account device, not this controller");
  }
  std::string name = id;
  if (verify) {
    const RelayDeviceInfo device = find_device(relay, account, id);
    name = device.device_alias.value_or(device.device_name);
  }
  return {DeviceDispatch{.device_id = id, .display_name = name},
          [&relay, id](const std::string& method, const Json& params, Duration time) {
            return call_device(relay, id, method, params, time);
          }};
}

Json device_request(const std::string& method, const Json& params) {
  const std::string name = name_on_devices(method);
  return {{"cmd", "host_invoke"},
          {"command", name},
          {"args", translate_agent_command(name, params, AgentNaming::former)}};
}

Json read_device_reply(const std::string& method, const Json& params, const std::string& text) {
  Json reply = or_say("decode device RPC", [&] { return parse_json(text); });
  if (reply["resp"] == "error") {
    throw Failure(std::string(reply["message"].text().value_or("Device dispatch RPC failed")));
  }
  if (reply["resp"] != "host_invoke_result") {
    throw Failure("Device dispatch target returned an unexpected RPC envelope");
  }
  if (reply["ok"] != true) {
    throw Failure(
        std::string(reply["error"].text().value_or("Device dispatch target rejected the command")));
  }
  return translate_agent_answer(name_on_devices(method), reply.take("value"), params,
                                AgentNaming::current);
}

}  // namespace brask
