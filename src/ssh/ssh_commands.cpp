/*
 * Registers the commands for connections, the SSH client's config, containers, port forwards and
 * listening ports. Most handlers read the request, hand it to the shared SshConnections and turn
 * the result into JSON; the helpers above them check configs, gather secrets and parse what remote
 * tools print. Secrets are read apart from the config and passed beside it. Saving, deleting and
 * connecting announce the changed list only after they have succeeded, since an exception skips
 * the event.
 */
#include <algorithm>

#include "base/json/elements.h"
#include "base/json/text_of.h"
#include "base/or_say.h"
#include "base/text/lines.h"
#include "base/text/numbers.h"
#include "base/text/shell_quote.h"
#include "base/text/trim.h"
#include "base/text/utf8.h"
#include "ssh/client_config.h"
#include "ssh/commands.h"
#include "ssh/ssh_connections.h"

namespace brask {

namespace {

// Either the parameters, or their member "config".
const Json& config_in(const Call& call) {
  const Json* wrapped = call.params().find("config");
  return wrapped ? *wrapped : call.params();
}

SshConnectionConfig read_config(const Call& call) {
  auto config = or_say("Invalid SSH connection config",
                       [&] { return from_json<SshConnectionConfig>(config_in(call)); });
  const auto& container = config.container;
  // WSL and a local container that isn't entered through sshd need no host, so only the others
  // must have a valid endpoint.
  const bool is_here = config.wsl || (container && container->local && container->access != "sshd");
  if (!is_here && !has_valid_endpoint(config)) throw Failure("Invalid SSH endpoint");
  return config;
}

// What stands beside the rest of `auth`. It goes to the client that signs in, and nowhere else.
SshConnections::Secrets read_secrets(const Call& call) {
  // The order matters, because the client's questions are answered in turn: password, passphrase,
  // then the responses. An empty password or passphrase is left out, while each response keeps its
  // place, even an empty one.
  const Json& auth = config_in(call)["auth"];
  SshConnections::Secrets secrets;
  for (const char* name : {"password", "passphrase"}) {
    if (const auto secret = auth[name].text(); secret && !secret->empty()) {
      secrets.emplace_back(*secret);
    }
  }
  for (const Json& answer : elements(auth["responses"])) secrets.push_back(text_or(answer));
  return secrets;
}

// Fields between tabs.
JsonArray containers_in(std::string_view text) {
  JsonArray all;
  for (std::string_view line : split_lines(text)) {
    std::vector<std::string> fields;
    while (!line.empty()) fields.emplace_back(trim(take_until('\t', line)));
    // Messages and other lines without all five fields are dropped, which also keeps the indexes
    // below in range.
    if (fields.size() < 5) continue;
    all.push_back({{"id", fields[0]},
                   {"name", fields[1]},
                   {"image", fields[2]},
                   {"status", fields[3]},
                   {"state", fields[4]}});
  }
  return all;
}

// What "ss" or "netstat" tells: the address is the fourth word of a line.
JsonArray ports_in(std::string_view text) {
  // In "LISTEN 0 128 [::]:22 [::]:*" the fourth word is "[::]:22". The last colon splits it into
  // port 22 and, without the brackets, address "::".
  JsonArray all;
  for (std::string_view line : split_lines(text)) {
    std::string_view word;
    for (int at = 0; at < 4; ++at) {
      line = trim_start(line);
      // At the last word nothing is found, and the minimum takes the rest of the line. A line with
      // too few words ends with an empty word and is skipped.
      word = line.substr(0, std::min(line.find_first_of(" \t"), line.size()));
      line.remove_prefix(word.size());
    }
    const std::size_t colon = word.rfind(':');
    // This drops netstat's heading too, whose fourth word, "Local", has no colon.
    if (colon == word.npos) continue;
    const auto port = parse_number<std::uint16_t>(word.substr(colon + 1));
    std::string_view address = word.substr(0, colon);
    while (address.starts_with('[')) address.remove_prefix(1);
    while (address.ends_with(']')) address.remove_suffix(1);
    const Json found = {{"port", port}, {"bindAddress", address}};
    // The same port on two addresses gives two entries; only an equal pair is dropped. Text that
    // is no 16-bit number gives no port and no entry.
    if (port && std::ranges::find(all, found) == all.end()) all.push_back(found);
  }
  // Stable, so addresses with the same port stay in the order in which the tool named them.
  std::ranges::stable_sort(all, {}, [](const Json& it) { return it["port"].natural(); });
  return all;
}

}  // namespace

constexpr Taking kSavesConnection = saves("connections");
constexpr const char* kChanged = "ssh://connections-changed";  // the list of those that are saved

void add_ssh_commands(Router& router, SshConnections& connections) {
  router.add("ssh_list_saved_connections", [&](Call&) { return to_json(connections.saved()); });
  router.add("ssh_save_connection", kSavesConnection, [&](Call& call) {
    connections.save(read_config(call), read_secrets(call));
    call.events().emit(kChanged, JsonObject());
    return Json();
  });
  router.add("ssh_delete_connection", kSavesConnection, [&](Call& call) {
    connections.forget(connection_id(call));
    call.events().emit(kChanged, JsonObject());
    return Json();
  });
  router.add("ssh_has_stored_password", [&](Call& call) {
    return Json(connections.has_stored_password(connection_id(call)));
  });
  router.add("ssh_connect", [&](Call& call) {
    // The result is made before the event goes out, so a failed sign-in announces nothing.
    Json result = to_json(connections.connect(read_config(call), read_secrets(call)));
    call.events().emit(kChanged, JsonObject());  // it is saved with that
    return result;
  });
  router.add("ssh_test_connection",
             [&](Call& call) { return connections.test(read_config(call), read_secrets(call)); });
  router.add("ssh_disconnect", [&](Call& call) {
    connections.disconnect(connection_id(call));
    return Json();
  });
  router.add("ssh_disconnect_all", [&](Call&) {
    // No id stands for all connections.
    connections.disconnect(std::nullopt);
    return Json();
  });
  router.add("ssh_is_connected",
             [&](Call& call) { return Json(connections.find(connection_id(call)).has_value()); });
  router.add("ssh_get_server_info", [&](Call& call) {
    const auto active = connections.find(connection_id(call));
    // Null tells the caller that it isn't connected.
    return active ? to_json(active->server) : Json();
  });

  router.add("ssh_get_config", [](Call& call) {
    const std::string host = call.filled_text("host");
    const auto text = read_ssh_config();
    // No config file and no matching host give the same answer: found is false and there is no
    // config.
    const auto found = text ? find_ssh_host(*text, host) : std::nullopt;
    Json answer{{"found", found.has_value()}};
    if (found) answer.set("config", to_json(*found));
    return answer;
  });
  router.add("ssh_list_config_hosts",
             [](Call&) { return to_json(ssh_config_hosts(read_ssh_config().value_or(""))); });

  router.add("ssh_list_docker_containers", [&](Call& call) {
    const JsonObject* given = call.params().object();
    // No parameters, empty ones or just a null "config" mean this machine. This is decided before
    // read_config, which would demand an endpoint.
    const bool here =
        !given || given->empty() ||
        (given->size() == 1 && given->find("config") && given->find("config")->is_null());
    SshConnectionConfig config = here ? SshConnectionConfig{.host = "local"} : read_config(call);
    std::string program = "docker";
    // The container is taken out of the config because its machine has to be asked, not the
    // container itself. Only its program path and whether it is local are still used.
    if (const auto container = std::exchange(config.container, std::nullopt)) {
      if (const auto named = trim(container->docker_path); !named.empty()) program = named;
      if (container->local) config.host = "local";
    }
    if (is_blank(config.host)) config.host = "local";
    // These are real tabs, the separators that containers_in expects, and the order of the fields
    // is the one it reads. Adding one means changing both.
    const std::string format = "{{.ID}}\t{{.Names}}\t{{.Image}}\t{{.Status}}\t{{.State}}";
    const CommandTarget machine = connections.target_alone(config, read_secrets(call));
    // The command goes through a shell, so a program path with spaces and the braces and tabs of
    // the format need quoting.
    const Output output =
        machine.run(shell_quote(program) + " ps -a --format " + shell_quote(format));
    // Where there is no Docker, there are no containers.
    return Json(output.status.success() ? containers_in(to_utf8(output.text)) : JsonArray());
  });
  router.add("ssh_list_wsl_distributions", [](Call&) {
    return Json{{"supported", false}, {"distributions", JsonArray()}};
  });

  router.add("ssh_start_port_forward", [&](Call& call) {
    const auto request = call.read<PortForwardRequest>();
    if (is_blank(request.connection_id)) throw Failure("Missing 'connectionId' parameter");
    if (request.remote_port == 0) throw Failure("remotePort must be greater than 0");
    std::optional<CommandTarget> machine;
    // Whatever the reason for the failure, the caller gets this one message.
    try {
      machine = connections.target(request.connection_id);
    } catch (const Failure&) {
      throw Failure("SSH connection is not active");
    }
    return to_json(connections.forwards.start(request, *machine));
  });
  router.add("ssh_stop_port_forward", [&](Call& call) {
    connections.forwards.stop(call.deciding_text("forwardId", "forward_id"));
    return Json();
  });
  router.add("ssh_list_port_forwards", [&](Call& call) {
    return to_json(
        connections.forwards.list(call.optional_deciding_text("connectionId", "connection_id")));
  });
  router.add("ssh_list_remote_listening_ports", [&](Call& call) {
    const auto active = connections.find(connection_id(call));
    // Without a connection, or when it leads to this machine, the list is empty and no command is
    // run.
    if (!active || active->target.is_this_machine()) return Json(JsonArray());
    // netstat runs only if ss fails, for example because it isn't installed. If both fail, the
    // list is empty rather than an error.
    const Output output = active->target.run("ss -ltnH 2>/dev/null || netstat -ltn 2>/dev/null");
    return Json(output.status.success() ? ports_in(to_utf8(output.text)) : JsonArray());
  });
}

}  // namespace brask
