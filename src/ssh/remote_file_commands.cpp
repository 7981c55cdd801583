#include <algorithm>
#include <filesystem>
#include <map>

#include "base/async/cancel.h"
#include "base/crypto/random.h"
#include "base/files/entries_in.h"
#include "base/json/path_text.h"
#include "base/text/os_error.h"
#include "base/text/utf8.h"
#include "base/text/without_slashes.h"
#include "ssh/commands.h"
#include "ssh/remote_files.h"
#include "ssh/remote_transfers.h"
#include "ssh/ssh_connections.h"

namespace brask {

namespace {

std::string path_of(const Call& call, MemberNames names = {"path"}) {
  return required_path(call.params(), names);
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
    for (const std::filesystem::path& entry : entries_in(path)) {
      throw_if_cancelled();
      try {
        Json child = tree_here(entry, depth - 1);
        children.emplace(std::pair(child["isDir"] == false, entry.filename()), std::move(child));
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

constexpr Taking kSavesFile = saves("remote file", {"connectionId", "connection_id", "path"});
// It takes along what was saved under the old name.
constexpr Taking kRenamesFile =
    saves("remote file", {"connectionId", "connection_id", "oldPath", "old_path"});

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
    return to_json(files.list(path));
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
  router.add("remote_rename", kRenamesFile, [&](Call& call) {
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
    const auto not_begun = target.run_user_command(
        command, {}, {}, [&](const Command& it) { output = target.run(it, kPatience); });
    std::string errors = to_utf8(output.errors);
    if (output.status.code == kLostConnection) {
      if (const std::size_t own = errors.rfind(kOwnStatus); own != errors.npos) {
        errors.erase(own, kOwnStatus.size() + 1);
      } else {
        connections.doubt(connection);
        if (not_begun) {
          errors = "The command hasn't begun, since the machine of '" + connection +
                   "' can't be reached: " + *not_begun + "\n";
        } else {
          errors += "The connection to '" + connection + "' was lost while the command ran\n";
        }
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

}  // namespace brask
