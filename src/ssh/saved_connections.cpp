/*
 * Keeps the saved connections, the remains of deleted ones and the list of connections with a
 * stored password in one document, and the passwords themselves in a vault beside it. A record
 * also notes under "reached" which way led to which machine. That note moves along when a
 * connection is saved again or deleted, so a later connection can get its old id back and two ids
 * can be compared by machine. Records are handled as raw JSON and parsed one by one, so one that
 * can't be parsed doesn't hide the rest.
 */
#include "ssh/saved_connections.h"

#include <algorithm>
#include <ranges>

#include "base/crypto/hash.h"
#include "base/crypto/random.h"
#include "base/files/json_file.h"
#include "base/json/record_code.h"
#include "base/log/attempt.h"
#include "base/text/trim.h"

namespace brask {

namespace {

// Whether a password for one is a password for the other.
bool is_same_machine(const SshConnectionConfig& saved, const SshConnectionConfig& config) {
  // Neither the name nor the way of signing in counts, so changing those keeps a stored password
  // usable.
  return saved.host == config.host && saved.port == config.port &&
         saved.username == config.username && saved.proxy_jump == config.proxy_jump &&
         saved.proxy_command == config.proxy_command;
}

// Where a connection leads, with its id.
Json way_of(const std::string& id, const SshConnectionConfig& connection) {
  // The id is part of the way, so two ways are equal only under the same id. Both has_led and the
  // hash in remains_of build on these very members: adding one makes notes that are already stored
  // differ from new ones.
  const auto& container = connection.container;
  return {{"id", id},
          {"host", connection.host},
          {"port", connection.port},
          {"username", connection.username},
          {"proxyJump", connection.proxy_jump},
          {"proxyCommand", connection.proxy_command},
          {"container", container ? Json(container->name) : Json()},
          {"wsl", to_json(connection.wsl)}};
}

// Takes a copy, so the caller's record keeps its machine. What is left has the form of way_of and
// can be compared with it.
Json without_machine(Json reached) {
  if (JsonObject* const members = reached.object()) members->erase("machine");
  return reached;
}

// What is kept of a connection that the user has deleted: enough to know it again, and no name of a
// machine or a user.
Json remains_of(const Json& reached) {
  // A "way" that is text marks a record that has been reduced already. It passes unchanged, so
  // reducing twice doesn't hash a hash.
  if (!reached.object() || reached["way"].text()) return reached;
  Json kept{{"id", reached["id"]}, {"way", sha256_hex(write_json(without_machine(reached)))}};
  if (reached["machine"].text()) kept.set("machine", reached["machine"]);
  return kept;
}

// A forgotten record holds only the hash of its way, so the new way is hashed alike before the
// comparison. A full record is compared member by member.
bool has_led(const Json& reached, const Json& way) {
  return reached["way"].text() ? reached["way"] == remains_of(way)["way"]
                               : without_machine(reached) == way;
}

}  // namespace

// A bare list becomes the connections of an otherwise empty document. In the full form, forgotten
// records are reduced on each load, which leaves those that are reduced already as they are.
SavedConnections::File SavedConnections::File::from(ReadAs stored) {
  if (auto* const list = std::get_if<std::vector<Json>>(&stored)) {
    return {Stored{.connections = std::move(*list)}};
  }
  File file{std::get<Stored>(std::move(stored))};
  for (Json& former : file.forgotten) former = remains_of(former);  // earlier versions kept it all
  return file;
}

// A saved record wins over a forgotten one with the same id, even when it has no note yet. A
// forgotten one counts only if its machine is known.
Json SavedConnections::File::reached(const std::string& id) const {
  const auto is_meant = [&](const Json& it) { return it["id"].text() == id; };
  const auto saved = std::ranges::find_if(connections, is_meant);
  if (saved != connections.end()) return (*saved)["reached"];
  const auto former = std::ranges::find_if(forgotten, is_meant);
  return former != forgotten.end() && (*former)["machine"].text() ? *former : Json();
}

// The vault's directory is a member declared before the passwords, which are built from it.
// Swapping those declarations would use it before it is set.
SavedConnections::SavedConnections(const StorageRoots& roots)
    : file_(roots.user_root / "ssh_connections.json"),
      vault_(ssh_vault(roots)),
      passwords_(vault_ / "key", vault_ / "passwords.json") {}

std::vector<SavedConnection> SavedConnections::list() const {
  std::vector<SavedConnection> all;
  const auto file = file_.get();
  for (const Json& record : file->connections) {
    try {
      all.push_back(from_json<SavedConnection>(record));
    } catch (const JsonError&) {
      continue;  // another version's; it stays in the file
    }
  }
  return all;
}

std::optional<SavedConnection> SavedConnections::find(const std::string& id) const {
  for (SavedConnection& it : list()) {
    if (it.id == id) return std::move(it);
  }
  return std::nullopt;
}

std::string SavedConnections::new_id(const SshConnectionConfig& config) const {
  const auto file = file_.get();
  // The latest forgotten one is tried first. Each candidate is compared under its own id, because
  // the id is part of the way and of its hash.
  for (const Json& former : file->forgotten | std::views::reverse) {
    const std::string id(former["id"].text().value_or(""));
    if (!id.empty() && has_led(former, way_of(id, config))) return id;
  }
  return "ssh-" + new_hex_id();
}

bool SavedConnections::note_machine(const SshConnectionConfig& config, const std::string& machine) {
  const Json before = file_.get()->reached(config.id);
  Json now = way_of(config.id, config);
  // Example: the host changes from a to b. If machine M answers again, the way is new but the
  // machine is not, so the note is updated and the result is true. If N answers instead of M, the
  // result is false and the old note stays.
  const bool is_moved = !before.is_null() && !has_led(before, now);
  if (is_moved && before["machine"] != machine) return false;
  now.set("machine", machine);
  // Connecting again to the same place leaves the file unwritten.
  if (before == now) return true;
  attempt<Failure>("ssh", "", [&] {
    file_.change([&](File& file) {
      for (Json& it : file.connections) {
        if (it["id"].text() == config.id) it.set("reached", now);
      }
    });
  });
  return true;
}

bool SavedConnections::are_apart(const std::string& id, const std::string& other) const {
  const auto file = file_.get();
  const Json one = file->reached(id), another = file->reached(other);
  // An unknown machine proves nothing, so the answer is false unless both are known.
  return !one.is_null() && !another.is_null() && one["machine"] != another["machine"];
}

std::vector<std::string> SavedConnections::ways_to_machine_of(const std::string& id) const {
  std::vector<std::string> ways = {id};
  const auto file = file_.get();
  const Json machine = file->reached(id)["machine"];
  // Without this, an unknown machine would equal every other unknown one, and unrelated
  // connections would be returned.
  if (machine.is_null()) return ways;
  for (const auto* const known : {&file->connections, &file->forgotten}) {
    for (const Json& it : *known) {
      const std::string other(it["id"].text().value_or(""));
      if (other != id && file->reached(other)["machine"] == machine) ways.push_back(other);
    }
  }
  return ways;
}

void SavedConnections::put(const SshConnectionConfig& config,
                           std::optional<std::uint64_t> connected) {
  file_.change([&](File& file) {
    // Has to be read before the next line, since for a deleted connection that is saved again the
    // note stands only among the forgotten.
    Json reached = file.reached(config.id);
    std::erase_if(file.forgotten, [&](const Json& it) { return it["id"].text() == config.id; });
    const auto is_same = [&](const Json& other) { return other["id"].text() == config.id; };
    const auto old = std::ranges::find_if(file.connections, is_same);
    const bool known = old != file.connections.end();
    SavedConnection saved{config, connected, false, std::move(reached), {}};
    if (is_blank(saved.name)) saved.name = saved.host;
    if (!known) return file.connections.push_back(to_json(saved));
    // Saving without connecting keeps the earlier time, and below also the wish to stay
    // disconnected. With a time given, `disconnected` stays false, so connecting ends that wish.
    if (!connected) saved.last_connected = (*old)["lastConnected"].natural();
    try {
      SavedConnection before = from_json<SavedConnection>(*old);
      // The old password is for the old machine alone.
      if (!is_same_machine(before, config)) std::erase(file.stored_password_ids, config.id);
      if (!connected) saved.disconnected = before.disconnected;
      saved.others = std::move(before.others);
    } catch (const JsonError&) {
      // What another version has made of it ends with what the user wants now.
    }
    *old = to_json(saved);
  });
}

void SavedConnections::forget(const std::string& id) {
  constexpr std::size_t kMostForgotten = 200;
  // Empty for a record that can't be parsed. That one is still deleted below, but leaves no
  // remains.
  const auto known = find(id);
  file_.change([&](File& file) {
    if (known) {
      // The note is taken before the record is erased. A connection that never had one is
      // remembered by its saved way, without a machine.
      Json reached = file.reached(id);
      file.forgotten.push_back(remains_of(reached.is_null() ? way_of(id, *known) : reached));
    }
    // A call adds one at most, so dropping the first, which is the oldest, brings 201 back to 200.
    if (file.forgotten.size() > kMostForgotten) file.forgotten.erase(file.forgotten.begin());
    std::erase_if(file.connections, [&](const Json& other) { return other["id"].text() == id; });
    std::erase(file.stored_password_ids, id);
  });
  // Nobody can read it there, and the next password that is kept sets the file aside.
  attempt<Failure>("ssh", "", [&] { passwords_.remove(id); });
}

void SavedConnections::note_disconnected(const std::optional<std::string>& id) {
  attempt<Failure>("ssh", "", [&] {
    file_.change([&](File& file) {
      for (Json& record : file.connections) {
        // A record that was never connected has no time and is left alone, even when no id is
        // given and all are meant.
        const bool is_meant = record.object() && record["lastConnected"].natural() &&
                              (!id || record["id"].text() == *id);
        if (is_meant) record.set("disconnected", true);
      }
    });
  });
}

bool SavedConnections::has_password(const std::string& id) const {
  const auto file = file_.get();
  return std::ranges::find(file->stored_password_ids, id) != file->stored_password_ids.end();
}

SavedConnections::Secrets SavedConnections::complete(const SshConnectionConfig& config,
                                                     const Secrets& entered) const {
  // Anything entered wins, even if a password is stored. Other ways of signing in never get the
  // stored one.
  if (!entered.empty() || !config.auth.as<PasswordAuth>() || !has_password(config.id)) {
    return entered;
  }
  const auto saved = find(config.id);
  // The config may differ from the saved record under the same id, so the machine is compared
  // again before the password is handed out.
  auto password =
      saved && is_same_machine(*saved, config) ? passwords_.get(config.id) : std::nullopt;
  return password ? Secrets{*std::move(password)} : Secrets();
}

void SavedConnections::keep_password(const SshConnectionConfig& config, const Secrets& entered) {
  // Only a single secret can be the password. Several are answers to a server's questions and
  // aren't kept.
  if (!config.auth.as<PasswordAuth>() || entered.size() != 1) return;
  const auto file = vault_ / "passwords.json";
  try {
    // Read only to find out whether it can be parsed. A malformed file is set aside before the
    // vault writes to it.
    read_json_file<JsonObject>(file);
  } catch (const MalformedJsonFile& malformed) {
    set_aside(file, malformed.what());
  }
  // The vault comes first: if it throws, the id isn't listed as having a password. Erasing the id
  // before adding it keeps it from standing there twice.
  passwords_.set(config.id, entered[0]);
  file_.change([&](File& file) {
    std::erase(file.stored_password_ids, config.id);
    file.stored_password_ids.push_back(config.id);
  });
}

void SavedConnections::drop_password(const std::string& id) {
  if (!has_password(id)) return;
  attempt<Failure>("ssh", "", [&] {
    // Unlisted first, so has_password already says no if removing it from the vault fails.
    file_.change([&](File& file) { std::erase(file.stored_password_ids, id); });
    passwords_.remove(id);
  });
}

}  // namespace brask
