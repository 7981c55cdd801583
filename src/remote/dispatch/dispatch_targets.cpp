#include "remote/dispatch/dispatch_targets.h"

#include <filesystem>

#include "base/json/first_member.h"
#include "base/text/ascii.h"
#include "base/text/fill_in.h"
#include "base/text/filled.h"
#include "base/text/utf8.h"
#include "remote/control/account_devices.h"
#include "remote/dispatch/dispatch_host.h"
#include "remote/dispatch/dispatch_rules.h"
#include "remote/dispatch/machine_facts.h"

namespace brask {

namespace {

constexpr auto kProbeTime = std::chrono::seconds(30);

Json device_entry(const std::string& id, const std::string& name, bool online,
                  std::optional<bool> compatible) {
  Json entry = {{"kind", "device"}, {"deviceId", id}, {"displayName", name}, {"online", online}};
  if (compatible == false) entry.set("incompatible", true);
  return entry;
}

// Those that the relay knows now, or else those that it knew the last time.
JsonArray devices_of(RelayBridge& relay) {
  JsonArray devices;
  if (const auto account = relay.account()) {
    try {
      const auto known = relay.with_account(account, [](const AccountSession& session) {
        return list_relay_devices(session.access().relay_url, session.access().token);
      });
      for (const RelayDeviceInfo& it : known) {
        devices.push_back(device_entry(it.device_id,
                                       filled(it.device_alias).value_or(it.device_name),
                                       it.online.value_or(false), it.compatible));
      }
      return devices;
    } catch (const std::exception&) {
      // The relay can't be asked.
    }
  }
  const PeerHost& host = relay.host();
  for (const Json& it : AccountDevices(host.workspaces.roots(), host.device).list()) {
    const auto id = trimmed_text(it["device_id"]);
    if (!id) continue;
    const auto name = first_text(it, {"device_alias", "device_name"});
    devices.push_back(device_entry(*id, name.value_or(*id), false, it["compatible"].boolean()));
  }
  return devices;
}

// The models that the user has set up here.
void add_models(Json& report, const Json& settings) {
  const Json& ai = settings["ai"];
  JsonArray ids, models;
  const JsonArray* const stored = ai["models"].array();
  for (const Json& model : stored ? *stored : JsonArray()) {
    const auto id = trimmed_text(first_member(model, {"id", "model_name", "modelName"}));
    if (!id || model["enabled"] == false) continue;
    const Json& name = first_member(model, {"model_name", "modelName"});
    ids.push_back(*id);
    models.push_back({{"id", *id},
                      {"name", model["name"].text().value_or(*id)},
                      {"modelName", name.text().value_or(*id)},
                      {"provider", model["provider"].text().value_or("custom")},
                      {"enabled", true}});
  }
  Json usual = trimmed_text(first_member(ai, {"default_models", "defaultModels"})["primary"]);
  if (usual.is_null() && !ids.empty()) usual = ids.front();
  report.set("modelConfigured", !ids.empty());
  report.set("availableModels", std::move(ids));
  report.set("defaultModel", usual);
  report.set("modelCatalog", {{"models", std::move(models)}, {"defaultModel", usual}});
}

Json workspace_of(const std::string& path, const MachineFacts& facts) {
  Json found = {{"path", trim(path)},
                {"exists", facts["ws_exists"] == "1"},
                {"isDirectory", facts["ws_is_dir"] == "1"},
                {"isGitRepository", facts["ws_is_git"] == "1"}};
  if (facts["ws_trust_required"] == "1") found.set("trustRequired", true);
  if (!facts["ws_branch"].empty()) found.set("branch", facts["ws_branch"]);
  if (!facts["ws_dirty"].empty()) found.set("dirty", facts["ws_dirty"] == "1");
  return found;
}

// This machine as a target. `workspace` is null when nobody has asked about it.
Json probe_here(const std::optional<std::string>& workspace, const PeerHost& host) {
  const MachineFacts facts = read_facts(look_at_machine({}, workspace.value_or("")).text);
  const std::string os = facts["os"] == "Darwin" ? "macos" : to_lower(facts["os"]);
  Json report = {
      {"productId", "brask"},
      {"dataNamespace", "brask"},
      {"protocolVersion", 4},
      {"cliVersion", host.device.get().client_version},
      {"os", os},
      {"arch", facts["arch"]},
      {"capabilities", JsonArray{"dispatch_v4", "usageReport", "readFile", "readFileChunk"}}};
  add_models(report, *host.config.document());
  if (workspace) report.set("workspace", workspace_of(*workspace, facts));
  std::error_code ignored;
  return {{"cliInstalled", true},
          {"cliPath", to_utf8(std::filesystem::read_symlink("/proc/self/exe", ignored).native())},
          {"os", os},
          {"arch", facts["arch"]},
          {"installSupported", false},
          {"protocol", std::move(report)}};
}

Json out_of_reach(const std::string& why) {
  return {{"cliInstalled", false},
          {"os", "unknown"},
          {"arch", "unknown"},
          {"installSupported", false},
          {"protocolError", why}};
}

// Why it can't run our jobs; null when it can.
Json fault_of(const Json& protocol) {
  try {
    validate_dispatch_protocol(protocol, std::nullopt);
    return nullptr;
  } catch (const Failure& fault) {
    return fault.what();
  }
}

Json wish(const std::string& workspace) {
  JsonObject wish;
  if (!is_blank(workspace)) wish.set("workspacePath", trim(workspace));
  return wish;
}

// What the program there says of itself.
void ask_client(Json& answer, const CommandTarget& target, const std::string& client,
                const std::string& workspace, const MachineFacts& facts) {
  constexpr std::size_t kMostComplaint = 400, kMostText = 240;
  answer.set("protocol", nullptr);
  Output output;
  try {
    output = ask_dispatch_client(target, client, "probe", write_json(wish(workspace)), kProbeTime);
  } catch (const Failure& failure) {
    answer.set("protocolError", failure.what());
    return;
  }
  const std::string text(trim(to_utf8(output.text)));
  if (!output.status.success()) {
    const std::string errors = to_utf8(output.errors);
    answer.set("protocolError",
               fill_in("dispatch probe failed (exit {}): {}", output.status.code,
                       first_characters(is_blank(errors) ? text : trim(errors), kMostComplaint)));
    return;
  }
  try {
    Json protocol = parse_json(text);
    if (!is_blank(workspace) && protocol.object() && !protocol.find("workspace")) {
      protocol.set("workspace", workspace_of(workspace, facts));
    }
    answer.set("protocolError", fault_of(protocol));
    answer.set("protocol", std::move(protocol));
  } catch (const JsonError& error) {
    answer.set("protocolError", fill_in("dispatch probe returned invalid JSON: {} ({})",
                                        error.what(), first_characters(text, kMostText)));
  }
}

Json probe(const SshDispatch& wanted, const SshConnections& ssh, const PeerHost& host) {
  constexpr std::size_t kMostComplaint = 500;
  SshConnections::Active machine;
  try {
    machine = ssh.connected(wanted.connection_id);
  } catch (const Failure&) {
    return out_of_reach("SSH connection '" + wanted.connection_id + "' is not connected");
  }
  if (machine.target.container) {
    throw Failure("SSH dispatch does not support Docker-container connection targets");
  }
  const std::string& workspace = wanted.workspace_path;
  const bool has_workspace = !is_blank(workspace);
  if (machine.target.is_this_machine()) {
    return probe_here(has_workspace ? std::optional(workspace) : std::nullopt, host);
  }
  const Output output = look_at_machine(machine.target, workspace);
  if (!output.status.success()) {
    const std::string said = to_utf8(is_blank(output.errors) ? output.text : output.errors);
    throw Failure(fill_in("probe SSH dispatch target failed (exit {}): {}", output.status.code,
                          first_characters(trim(said), kMostComplaint)));
  }
  const MachineFacts facts = read_facts(output.text);
  const std::string& client = facts["cli"];
  Json answer = {{"cliInstalled", !client.empty()},
                 {"cliPath", client.empty() ? Json() : Json(client)},
                 {"os", facts["os"].empty() ? machine.server.os_type : facts["os"]},
                 {"arch", facts["arch"].empty() ? "unknown" : facts["arch"]},
                 {"installSupported", false}};
  if (!client.empty()) {
    ask_client(answer, machine.target, client, workspace, facts);
  } else if (has_workspace) {
    answer.set("protocolError", "Marivex/Brask CLI is not installed on the SSH target");
    answer.set("workspace", workspace_of(workspace, facts));
  } else {
    for (const char* none : {"protocol", "protocolError"}) answer.set(none, nullptr);
  }
  return answer;
}

Json probe(const DeviceDispatch& wanted, RelayBridge& relay) {
  if (is_blank(wanted.device_id)) throw Failure("Device dispatch requires a deviceId");
  if (wanted.device_id == relay.host().device.get().device_id) {
    return probe_here(wanted.workspace_path, relay.host());
  }
  const Json params = wish(wanted.workspace_path);
  const auto reply =
      relay.ask(wanted.device_id, device_request("probe", params),
                std::chrono::duration_cast<std::chrono::milliseconds>(kProbeTime).count());
  if (!reply) {
    return out_of_reach("Device '" + wanted.device_id +
                        "' is unreachable: account relay session is not authenticated");
  }
  Json protocol = read_device_reply("probe", params, *reply);
  return {{"cliInstalled", true},
          {"cliPath", nullptr},
          {"os", protocol["os"].text().value_or("unknown")},
          {"arch", protocol["arch"].text().value_or("unknown")},
          {"installSupported", false},
          {"protocolError", fault_of(protocol)},
          {"protocol", std::move(protocol)}};
}

}  // namespace

JsonArray list_dispatch_targets(const SshConnections& ssh, RelayBridge& relay, bool ssh_only) {
  JsonArray targets = {{{"kind", "local"}, {"displayName", "Local"}}};
  for (const SavedConnection& it : ssh.saved()) {
    if (is_blank(it.id)) continue;
    const std::string place = fill_in("{}:{}", it.host, it.port);
    targets.push_back({{"kind", "ssh"},
                       {"connectionId", it.id},
                       {"displayName", !is_blank(it.name)   ? it.name
                                       : !is_blank(it.host) ? it.host
                                                            : it.id},
                       {"description", it.username.empty() ? place : it.username + "@" + place}});
  }
  if (ssh_only) return targets;
  const std::string here = relay.host().device.get().device_id;
  for (Json& device : devices_of(relay)) {
    if (device["deviceId"] != here) targets.push_back(std::move(device));
  }
  return targets;
}

Json probe_dispatch_target(const DispatchTarget& target, const SshConnections& ssh,
                           RelayBridge& relay) {
  if (const auto* machine = target.as<SshDispatch>()) return probe(*machine, ssh, relay.host());
  if (const auto* device = target.as<DeviceDispatch>()) return probe(*device, relay);
  Json here = probe_here(std::nullopt, relay.host());
  here.set("installSupported", true);
  return here;
}

}  // namespace brask
