#include "ssh/ssh_commands.h"

#include <algorithm>
#include <filesystem>
#include <map>

#include "base/async/cancel.h"
#include "base/crypto/random.h"
#include "base/json/path_text.h"
#include "base/text/lines.h"
#include "base/text/numbers.h"
#include "base/text/os_error.h"
#include "base/text/shell_quote.h"
#include "base/text/trim.h"
#include "base/text/utf8.h"
#include "base/text/without_slashes.h"
#include "settings/workspace_keys.h"
#include "ssh/client_config.h"
#include "ssh/remote_files.h"

namespace brask {

namespace {

std::string connection_id(const Call& call) {
  return call.deciding_text("connectionId", "connection_id");
}

std::string path_of(const Call& call, MemberNames names = {"path"}) {
  return required_path(call.params(), names);
}

// Either the parameters, or their member "config".
SshConnectionConfig read_config(const Call& call) {
  const Json* wrapped = call.params().find("config");
  SshConnectionConfig config;
  try {
    config = from_json<SshConnectionConfig>(wrapped ? *wrapped : call.params());
  } catch (const JsonError& error) {
    throw Failure("Invalid SSH connection config: " + std::string(error.what()));
  }
  const auto& container = config.container;
  const bool is_here = config.wsl || (container && container->local && container->access != "sshd");
  if (!is_here && !has_valid_endpoint(config)) throw Failure("Invalid SSH endpoint");
  return config;
}

// What stands beside the rest of `auth`. It goes to the client that signs in, and nowhere else.
SshConnections::Secrets read_secrets(const Call& call) {
  const Json* wrapped = call.params().find("config");
  const Json& auth = (wrapped ? *wrapped : call.params())["auth"];
  SshConnections::Secrets secrets;
  for (const char* name : {"password", "passphrase"}) {
    if (const auto secret = auth[name].text(); secret && !secret->empty()) {
      secrets.emplace_back(*secret);
    }
  }
  if (const JsonArray* answers = auth["responses"].array()) {
    for (const Json& answer : *answers) secrets.emplace_back(answer.text().value_or(""));
  }
  return secrets;
}

template <class Record>
Json list_of(const std::vector<Record>& records) {
  JsonArray all;
  for (const Record& record : records) all.push_back(to_json(record));
  return all;
}

// Fields between tabs.
std::vector<DockerContainerInfo> containers_in(std::string_view text) {
  std::vector<DockerContainerInfo> all;
  for (std::string_view line : split_lines(text)) {
    std::vector<std::string> fields;
    while (!line.empty()) fields.emplace_back(trim(take_until('\t', line)));
    if (fields.size() >= 5) all.push_back({fields[0], fields[1], fields[2], fields[3], fields[4]});
  }
  return all;
}

// What "ss" or "netstat" tells: the address is the fourth word of a line.
std::vector<RemoteListeningPort> ports_in(std::string_view text) {
  std::vector<RemoteListeningPort> all;
  for (std::string_view line : split_lines(text)) {
    std::string_view word;
    for (int at = 0; at < 4; ++at) {
      line = trim_start(line);
      word = line.substr(0, std::min(line.find_first_of(" \t"), line.size()));
      line.remove_prefix(word.size());
    }
    const std::size_t colon = word.rfind(':');
    if (colon == word.npos) continue;
    const auto port = parse_number<std::uint16_t>(word.substr(colon + 1));
    std::string_view address = word.substr(0, colon);
    while (address.starts_with('[')) address.remove_prefix(1);
    while (address.ends_with(']')) address.remove_suffix(1);
    const auto is_same = [&](const auto& it) {
      return it.port == port && it.bind_address == address;
    };
    if (port && std::ranges::none_of(all, is_same)) all.push_back({*port, std::string(address)});
  }
  std::ranges::stable_sort(all, {}, &RemoteListeningPort::port);
  return all;
}

std::string_view last_name(std::string_view path) {
  path = directory_without_slashes(path);
  return path == "/" ? path : path.substr(path.rfind('/') + 1);
}

// What lies on this machine, with links followed: directories first.
Json tree_here(const std::filesystem::path& path, std::uint64_t depth) {
  std::error_code error;
  const auto status = std::filesystem::status(path, error);
  if (!std::filesystem::exists(status)) {
    throw Failure("Failed to inspect '" + to_utf8(path.native()) + "': " + os_error(error));
  }
  const std::string text = to_utf8(path.native());
  const bool is_dir = std::filesystem::is_directory(status);
  Json node{{"name", last_name(text)}, {"path", text}, {"isDir", is_dir}};
  if (!is_dir) return node;
  std::map<std::pair<bool, std::string>, Json> children;
  if (depth > 0) {
    for (std::filesystem::directory_iterator it(path, error), end; !error && it != end;
         it.increment(error)) {
      throw_if_cancelled();
      try {
        Json child = tree_here(it->path(), depth - 1);
        children.emplace(std::pair(child["isDir"] == false, it->path().filename()),
                         std::move(child));
      } catch (const Failure&) {
        continue;  // a link to nowhere
      }
    }
  }
  JsonArray all;
  for (auto& [order, child] : children) all.push_back(std::move(child));
  node.set("children", std::move(all));
  return node;
}

}  // namespace

constexpr Taking kSavesWorkspaces = saves("remote workspaces");
constexpr Taking kSavesConnection = saves("connections");

void add_ssh_commands(Router& router, SshConnections& connections) {
  router.add("ssh_list_saved_connections", [&](Call&) { return list_of(connections.saved()); });
  router.add("ssh_save_connection", kSavesConnection, [&](Call& call) {
    connections.save(read_config(call), read_secrets(call));
    return Json();
  });
  router.add("ssh_delete_connection", kSavesConnection, [&](Call& call) {
    connections.forget(connection_id(call));
    return Json();
  });
  router.add("ssh_has_stored_password", [&](Call& call) {
    return Json(connections.has_stored_password(connection_id(call)));
  });
  router.add("ssh_connect", [&](Call& call) {
    return to_json(connections.connect(read_config(call), read_secrets(call)));
  });
  router.add("ssh_test_connection", [&](Call& call) {
    return to_json(connections.test(read_config(call), read_secrets(call)));
  });
  router.add("ssh_disconnect", [&](Call& call) {
    connections.disconnect(connection_id(call));
    return Json();
  });
  router.add("ssh_disconnect_all", [&](Call&) {
    connections.disconnect(std::nullopt);
    return Json();
  });
  router.add("ssh_is_connected",
             [&](Call& call) { return Json(connections.find(connection_id(call)).has_value()); });
  router.add("ssh_get_server_info", [&](Call& call) {
    const auto active = connections.find(connection_id(call));
    return active ? to_json(active->server) : Json();
  });

  router.add("ssh_get_config", [](Call& call) {
    const std::string host = call.filled_text("host");
    const auto text = read_ssh_config();
    const auto found = text ? find_ssh_host(*text, host) : std::nullopt;
    Json answer{{"found", found.has_value()}};
    if (found) answer.set("config", to_json(*found));
    return answer;
  });
  router.add("ssh_list_config_hosts",
             [](Call&) { return list_of(ssh_config_hosts(read_ssh_config().value_or(""))); });

  router.add("ssh_list_docker_containers", [&](Call& call) {
    const JsonObject* given = call.params().object();
    const bool here =
        !given || given->empty() ||
        (given->size() == 1 && given->find("config") && given->find("config")->is_null());
    SshConnectionConfig config = here ? SshConnectionConfig{.host = "local"} : read_config(call);
    std::string program = "docker";
    if (const auto container = std::exchange(config.container, std::nullopt)) {
      if (const auto named = trim(container->docker_path); !named.empty()) program = named;
      if (container->local) config.host = "local";
    }
    if (is_blank(config.host)) config.host = "local";
    const std::string format = "{{.ID}}\t{{.Names}}\t{{.Image}}\t{{.Status}}\t{{.State}}";
    const CommandTarget machine = connections.target_alone(config, read_secrets(call));
    const Output output =
        machine.run(shell_quote(program) + " ps -a --format " + shell_quote(format));
    // Where there is no Docker, there are no containers.
    return list_of(output.status.success() ? containers_in(to_utf8(output.text))
                                           : std::vector<DockerContainerInfo>());
  });
  router.add("ssh_list_wsl_distributions", [](Call&) {
    return Json{{"supported", false}, {"distributions", JsonArray()}};
  });

  router.add("ssh_start_port_forward", [&](Call& call) {
    const auto request = call.read<PortForwardRequest>();
    if (is_blank(request.connection_id)) throw Failure("Missing 'connectionId' parameter");
    if (request.remote_port == 0) throw Failure("remotePort must be greater than 0");
    std::optional<CommandTarget> machine;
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
    return list_of(
        connections.forwards.list(call.optional_deciding_text("connectionId", "connection_id")));
  });
  router.add("ssh_list_remote_listening_ports", [&](Call& call) {
    const auto active = connections.find(connection_id(call));
    if (!active || active->target.is_this_machine()) return Json(JsonArray());
    const Output output = active->target.run("ss -ltnH 2>/dev/null || netstat -ltn 2>/dev/null");
    return list_of(output.status.success() ? ports_in(to_utf8(output.text))
                                           : std::vector<RemoteListeningPort>());
  });
}

constexpr Taking kSavesFile = saves("remote file", {"connectionId", "connection_id", "path"});

void add_remote_file_commands(Router& router, const SshConnections& connections) {
  // All that work on one path of one connection.
  const auto add_taken = [&](const char* name, const Taking& taking, auto work) {
    router.add(name, taking, [&connections, work](Call& call) {
      const std::string connection = connection_id(call), path = path_of(call);
      return Json(work(RemoteFiles(connections.target(connection)), path, call.params()));
    });
  };
  const auto add = [&](const char* name, auto work) { add_taken(name, {}, work); };
  add("remote_read_file", [](const RemoteFiles& files, const std::string& path, const Json&) {
    const std::string text = files.read(path);
    // Whoever saved it again would destroy it.
    if (!is_utf8(text)) {
      throw Failure("Failed to read remote file '" + path +
                    "': stream did not contain valid UTF-8");
    }
    return Json(text);
  });
  add_taken("remote_write_file", kSavesFile,
            [](const RemoteFiles& files, const std::string& path, const Json& params) {
              const auto content = params["content"].text();
              if (!content) throw Failure("Missing 'content' parameter");
              files.write(path, std::string(*content));
              return Json();
            });
  add("remote_exists", [](const RemoteFiles& files, const std::string& path, const Json&) {
    return Json(files.exists(path));
  });
  add("remote_read_dir", [](const RemoteFiles& files, const std::string& path, const Json&) {
    return list_of(files.list(path));
  });
  router.add("remote_get_tree", [&](Call& call) {
    const std::string connection = connection_id(call), path = path_of(call);
    const CommandTarget target = connections.target(connection);
    if (target.is_this_machine()) {
      constexpr std::uint64_t kDeepest = 8;
      return tree_here(path, std::min(call.params()["depth"].natural().value_or(2), kDeepest));
    }
    // One level; the application asks for the next when somebody opens it.
    const RemoteFiles files(target);
    JsonArray children;
    for (const RemoteFileEntry& entry : files.list(path)) {
      Json child{{"name", entry.name}, {"path", entry.path}, {"isDir", entry.is_dir}};
      if (entry.is_dir) child.set("children", JsonArray());
      children.push_back(std::move(child));
    }
    return Json{{"name", last_name(path)},
                {"path", path},
                {"isDir", true},
                {"children", std::move(children)}};
  });
  add("remote_create_dir",
      [](const RemoteFiles& files, const std::string& path, const Json& params) {
        files.make_directory(path, params["recursive"].boolean().value_or(true));
        return Json();
      });
  add_taken("remote_remove", kSavesFile,
            [](const RemoteFiles& files, const std::string& path, const Json& params) {
              files.remove(path, params["recursive"].boolean().value_or(false));
              return Json();
            });
  router.add("remote_rename", [&](Call& call) {
    const std::string connection = connection_id(call);
    const std::string from = path_of(call, {"oldPath", "old_path"});
    const std::string to = path_of(call, {"newPath", "new_path"});
    RemoteFiles(connections.target(connection)).rename(from, to);
    return Json();
  });
  router.add("remote_execute", [&](Call& call) {
    constexpr std::chrono::hours kPatience(24);
    const std::string connection = connection_id(call), command = call.deciding_text("command");
    const CommandTarget target = connections.target(connection);
    Output output;
    target.run_job(command, {}, {},
                   [&](const Command& job) { output = target.run(job, kPatience); });
    std::string errors = to_utf8(output.errors);
    if (output.status.code == kLostConnection) {
      if (const std::size_t own = errors.rfind(kOwnStatus); own != errors.npos) {
        errors.erase(own, kOwnStatus.size() + 1);
      } else {
        connections.doubt(connection);
        errors += "The connection to '" + connection + "' was lost while the command ran\n";
      }
    }
    return Json(JsonArray{to_utf8(output.text), errors, output.status.code});
  });
}

void add_remote_transfer_commands(Router& router, const SshConnections& connections,
                                  RemoteTransfers& transfers) {
  // What the work of each is told: the other machine, the paths here and there, and whom to tell.
  using Move = std::function<Json(const CommandTarget& target, const std::string& local,
                                  const std::string& remote, const TransferProgress& progress)>;
  const auto add = [&](const std::string& name, const char* event, const char* moved, Move move) {
    router.add(name, [&connections, &transfers, name, event, moved, move](Call& call) {
      const std::string connection = connection_id(call);
      const std::string local = path_of(call, {"localPath", "local_path"});
      const std::string remote = path_of(call, {"remotePath", "remote_path"});
      const auto given = deciding_text(call.params(), {"transferId", "transfer_id"});
      const std::string id = given ? std::string(*given) : new_uuid();
      const auto tell = [&](std::uint64_t count, std::uint64_t total) {
        call.events().emit(event, {{"transferId", id}, {moved, count}, {"total", total}});
      };
      Json answer;
      const bool is_done = transfers.run(id, [&] {
        const CommandTarget target = connections.target(connection);
        try {
          answer = move(target, local, remote, tell);
        } catch (const std::system_error& error) {
          throw Failure(name + ": " + os_error(error.code()));
        } catch (const Failure& failure) {
          throw Failure(name + ": " + failure.what());
        }
      });
      if (!is_done) throw Failure(name + ": Transfer cancelled");
      return answer;
    });
  };
  add("remote_download_to_local_path", "download_progress", "downloaded",
      [](const CommandTarget& target, const std::string& local, const std::string& remote,
         const TransferProgress& progress) {
        download_file(target, remote, local, progress);
        return Json();
      });
  add("remote_upload_from_local_path", "upload_progress", "uploaded",
      [](const CommandTarget& target, const std::string& local, const std::string& remote,
         const TransferProgress& progress) {
        return Json{{"wasDirectory", upload_path(local, target, remote, progress)}};
      });
  router.add("cancel_transfer", urgent(), [&](Call& call) {
    transfers.cancel(call.deciding_text("transferId", "transfer_id"));
    return Json();
  });
}

void add_remote_workspace_commands(Router& router, const SshConnections& connections,
                                   RemoteWorkspaceList& workspaces) {
  router.add("remote_open_workspace", kSavesWorkspaces, [&](Call& call) {
    RemoteWorkspace opened{.connection_id = connection_id(call)};
    opened.remote_path = path_of(call, {"remotePath", "remote_path"});
    if (opened.remote_path.starts_with('~')) {
      opened.remote_path = connections.connected(opened.connection_id).in_home(opened.remote_path);
    }
    // The chats there find their workspace by its id, whenever it is opened.
    opened.workspace_id =
        "remote-ws-" + readable_key(opened.connection_id + ":" +
                                    normalize_remote_workspace_path(opened.remote_path));
    opened.connection_name = opened.connection_id;
    const auto saved = connections.saved();
    const auto known = std::ranges::find(saved, opened.connection_id, &SavedConnection::id);
    if (const auto active = connections.find(opened.connection_id)) {
      const auto& config = active->config;
      opened.connection_name = is_blank(config.name) ? config.host : config.name;
      opened.ssh_host = config.host;
    } else if (known != saved.end()) {
      opened.connection_name = known->name;
      opened.ssh_host = known->host;
    }
    workspaces.change([&](RemoteWorkspaces& all) {
      std::erase_if(all.entries, [&](const RemoteWorkspace& other) {
        if (!other.is_at(opened.connection_id, opened.remote_path)) return false;
        if (other.workspace_id) opened.workspace_id = other.workspace_id;
        return true;
      });
      all.entries.push_back(opened);
      all.active = opened;
    });
    return Json();
  });
  router.add("remote_close_workspace", kSavesWorkspaces, [&](Call&) {
    workspaces.change([](RemoteWorkspaces& all) { all.active.reset(); });
    return Json();
  });
  router.add("remote_remove_workspace", kSavesWorkspaces, [&](Call& call) {
    const std::string connection = connection_id(call);
    const std::string path = path_of(call, {"remotePath", "remote_path"});
    workspaces.change([&](RemoteWorkspaces& all) {
      const auto is_meant = [&](const RemoteWorkspace& it) { return it.is_at(connection, path); };
      std::erase_if(all.entries, is_meant);
      if (all.active && is_meant(*all.active)) all.active.reset();
    });
    return Json();
  });
  router.add("remote_get_workspace_info", [&](Call&) {
    const auto all = workspaces.get();
    return to_json(all->active);
  });
}

}  // namespace brask
