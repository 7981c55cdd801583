#include <algorithm>

#include "base/containers/bounded_lru_map.h"
#include "base/crypto/random.h"
#include "base/json/first_member.h"
#include "base/or_say.h"
#include "remote/control/account_devices.h"
#include "remote/control/relay_commands.h"
#include "remote/protocol/remote_command.h"

namespace brask {

namespace {

constexpr std::size_t kMostSubscriptions = 256;

struct AccountCommands {
  explicit AccountCommands(RelayBridge& relay)
      : relay(relay), devices(relay.host().workspaces.roots(), relay.host().device) {}

  RelayBridge& relay;
  const AccountDevices devices;
  // Those that were made while nobody was signed in. There is never anything to hear of them.
  Guarded<BoundedLruMap<std::string, bool>> idle{
      BoundedLruMap<std::string, bool>(kMostSubscriptions)};
};

std::string text_of(const Call& call, MemberNames names) {
  return std::string(deciding_text(call.params(), names).value_or(""));
}
Json optional_text(const Call& call, MemberNames names) {
  return deciding_text(call.params(), names);
}

Json sign_in(Call& call, AccountCommands& it) {
  const Json& request = call.params();
  if (deciding_text(request, {"userId", "user_id", "username"})) {
    throw Failure("A local username is not an authenticated Relay account");
  }
  const std::string user = it.relay.sign_in(text_of(call, {"relay_url", "relayUrl"}));
  or_say("Signed in to Relay, but device routing failed", [&] { it.relay.connect(); });
  return {{"user_id", user}};
}

Json online_devices(Call&, AccountCommands& it) {
  const auto link = it.relay.link();
  return link && link->is_connected() ? to_json(link->presence()) : JsonArray();
}

Json list_devices(Call&, AccountCommands& it) {
  const auto account = it.relay.account();
  if (!account) return it.devices.list();
  return it.relay.with_account(account, [](const AccountSession& session) {
    return to_json(list_relay_devices(session.access().relay_url, session.access().token));
  });
}

std::vector<std::string> capabilities(AccountCommands& it,
                                      const std::shared_ptr<AccountSession>& account) {
  return it.relay.with_account(account, [](const AccountSession& session) {
    return relay_capabilities(session.access().relay_url);
  });
}

Json list_capabilities(Call&, AccountCommands& it) {
  const auto account = it.relay.account();
  if (!account) return JsonArray();
  const auto names = capabilities(it, account);
  return JsonArray(names.begin(), names.end());
}

Json rename_device(Call& call, AccountCommands& it) {
  const std::string id = call.deciding_text("device_id", "deviceId");
  const auto alias = filled_deciding_text(call.params(), {"device_alias", "deviceAlias"});
  const auto account = it.relay.account();
  if (account) {
    const auto names = capabilities(it, account);
    if (std::ranges::count(names, "device_alias_v1") == 0) {
      throw Failure("Relay does not support device_alias_v1");
    }
    it.relay.with_account(account, [&](const AccountSession& session) {
      update_relay_device(session.access().relay_url, session.access().token, id,
                          {{"device_alias", alias}});
    });
  }
  if (!it.devices.rename(id, alias) && !account) {
    throw Failure("Account device '" + id + "' not found");
  }
  const DeviceRecord& here = it.relay.host().device;
  if (here.get().device_id == id) here.rename(alias);
  return nullptr;
}

Json delete_device(Call& call, AccountCommands& it) {
  const std::string id =
      call.deciding_text("targetDeviceId", "target_device_id", "device_id", "deviceId");
  const PeerHost& host = it.relay.host();
  host.deeds.take_back(id, host.commands, host.events);
  if (const auto account = it.relay.account()) {
    it.relay.with_account(account, [&](AccountSession& session) {
      // Also when the relay doesn't know it any more, since it was removed on another device.
      if (id != host.device.get().device_id) session.remove_device(id);
      delete_relay_device(session.access().relay_url, session.access().token, id);
    });
    it.relay.forget_device(account, id);
  }
  it.devices.remove(id);
  host.deeds.take_back(id, host.commands, host.events);  // what it has done until now
  return nullptr;
}

Json execute(Call& call, AccountCommands& it) {
  const std::string target = call.deciding_text("targetDeviceId", "target_device_id");
  const std::string content = call.deciding_text("content");
  const Json session = optional_text(call, {"sessionId", "session_id"});
  const Json agent = optional_text(call, {"agentType", "agent_type"});
  const Json workspace = optional_text(call, {"workspacePath", "workspace_path"});
  if (target == it.relay.host().device.get().device_id) {
    call.events().emit("account://execute-on-device", {{"agentType", agent},
                                                       {"content", content},
                                                       {"sessionId", session},
                                                       {"targetDeviceId", target},
                                                       {"workspacePath", workspace}});
    return nullptr;
  }
  const auto account = it.relay.account();
  if (!account) {
    throw Failure("Target device '" + target + "' is not connected to the relay");
  }
  const auto link = it.relay.link();
  if (!link) throw Failure("device routing not connected");
  const std::string command = addressed_command({{"agent_type", agent},
                                                 {"cmd", "execute_on_device"},
                                                 {"content", content},
                                                 {"session_id", session},
                                                 {"workspace_path", workspace}},
                                                target);
  const Json sealed = or_say("encrypt ExecuteOnDevice", [&] {
    return it.relay.with_account(
        account, [&](AccountSession& here) { return here.seal_news(target, command); });
  });
  or_say("send ExecuteOnDevice", [&] {
    it.relay.with_account(account, [&](AccountSession&) { link->send(target, sealed); });
  });
  return nullptr;
}

Json ask_device(Call& call, AccountCommands& it) {
  const std::string target = call.deciding_text("targetDeviceId", "target_device_id");
  const std::string text = call.deciding_text("commandJson", "command_json");
  Json command = or_say("Invalid commandJson payload", [&] { return parse_json(text); });
  const auto answer =
      it.relay.ask(target, std::move(command), call.value("timeoutMs", "timeout_ms").natural());
  if (!answer) throw Failure("Device RPC target '" + target + "' is not connected to relay");
  return *answer;
}

Json subscribe(Call& call, AccountCommands& it) {
  const std::string device = call.deciding_text("target_device_id", "targetDeviceId");
  const std::string session = call.deciding_text("session_id", "sessionId");
  if (const auto id = it.relay.subscribe(device, session)) return *id;
  const std::string id = "sub-" + new_hex_id();
  it.idle.lock()->put(id, true);
  call.events().emit("relay://session-ready", {{"cursor", 0},
                                               {"hasMore", false},
                                               {"historyBatches", false},
                                               {"live", false},
                                               {"oldestSeq", 0},
                                               {"sessionId", session},
                                               {"subscriptionId", id}});
  return id;
}

Json unsubscribe(Call& call, AccountCommands& it) {
  const std::string id = call.deciding_text("subscription_id", "subscriptionId");
  it.relay.unsubscribe(id);
  it.idle.lock()->erase(id);
  return nullptr;
}

Json load_older(Call& call, AccountCommands& it) {
  const std::string id = call.deciding_text("subscription_id", "subscriptionId");
  if (!it.relay.load_older(id) && !it.idle.lock()->find(id)) {
    throw Failure("Unknown session subscription '" + id + "'");
  }
  return nullptr;
}

}  // namespace

void add_account_device_commands(Router& router, RelayBridge& relay) {
  const auto shared = std::make_shared<AccountCommands>(relay);
  const struct {
    const char* name;
    Json (*run)(Call&, AccountCommands&);
    Taking taking = {};
  } commands[] = {
      {"account_login", sign_in},
      {"account_connect_devices",
       [](Call&, AccountCommands& it) { return to_json(it.relay.connect()); }},
      {"account_online_devices", online_devices},
      {"account_execute_on_device", execute},
      {"account_list_devices", list_devices},
      {"account_update_device_alias", rename_device, saves("device", {"device_id", "deviceId"})},
      {"account_relay_capabilities", list_capabilities},
      {"account_delete_device", delete_device},
      {"account_device_rpc", ask_device},
      {"account_subscribe_session", subscribe},
      {"account_unsubscribe_session", unsubscribe},
      {"account_load_older_session", load_older}};
  for (const auto& it : commands) {
    router.add(it.name, it.taking,
               [run = it.run, shared](Call& call) { return run(call, *shared); });
  }
}

}  // namespace brask
