#include "ssh/ssh_connections.h"

#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>

#include "base/crypto/encoding.h"
#include "base/crypto/hash.h"
#include "base/crypto/random.h"
#include "base/files/directory_tree.h"
#include "base/files/json_file.h"
#include "base/files/replace_file.h"
#include "base/json/record_code.h"
#include "base/log/log.h"
#include "base/process/tools.h"
#include "base/text/ascii.h"
#include "base/text/lines.h"
#include "base/text/shell_quote.h"
#include "base/text/trim.h"
#include "base/text/utf8.h"
#include "base/time/wall_clock.h"
#include "ssh/client_config.h"
#include "ssh/sign_in.h"

namespace brask {

namespace {

std::string new_id() { return "ssh-" + new_hex_id(); }

constexpr std::string_view kPrivate = "brask-ssh-";

std::filesystem::path parent_of_private() {
  constexpr std::size_t kLongest = 30;  // the system wants paths to sockets to be short
  std::filesystem::path parent = std::filesystem::temp_directory_path();
  return parent.native().size() > kLongest ? "/tmp" : parent;
}

std::filesystem::path private_directory() {
  std::string name = parent_of_private() / (std::string(kPrivate) + "XXXXXX");
  return ::mkdtemp(name.data()) ? std::filesystem::path(name) : std::filesystem::path();
}

// Those of daemons that were killed. Who lives holds the lock in its own, or is just making it.
void remove_left_directories() {
  constexpr std::int64_t kLongest = 60;
  std::error_code error;
  for (std::filesystem::directory_iterator it(parent_of_private(), error), end; !error && it != end;
       it.increment(error)) {
    struct stat status;
    const std::filesystem::path& path = it->path();
    if (!path.filename().native().starts_with(kPrivate) || ::lstat(path.c_str(), &status) != 0 ||
        !S_ISDIR(status.st_mode) || status.st_uid != ::geteuid() ||
        unix_seconds() - status.st_mtime < kLongest) {
      continue;
    }
    try {
      const auto lock = FileLock::try_acquire(path / "lock");
      std::error_code ignored;
      if (lock) std::filesystem::remove_all(path, ignored);
    } catch (const std::system_error&) {
      continue;  // somebody else removes it
    }
  }
}

bool is_refusal(std::string_view said) { return said.find("Permission denied") != said.npos; }

// Throws Failure unless it answers.
ServerInfo probe(const CommandTarget& target, const SshConnectionConfig& config,
                 Duration time = std::chrono::seconds(25)) {
  time += target.ssh ? target.ssh->patience : CommandTarget::Ssh().patience;
  std::string script = "uname -s; hostname; printf '%s\\n' \"$HOME\"";
  if (target.container && !target.container->shell.empty()) {
    const std::string shell = shell_quote(target.container->shell);
    script = "command -v " + shell + " >/dev/null || { echo There is no shell " + shell +
             " in the container >&2; exit 127; }; " + script;
  }
  const Output output = target.run(script, {}, time);
  if (!output.status.success()) {
    const std::string said(trim(to_utf8(output.errors)));
    throw Failure(
        said.empty() ? "SSH probe exited with status " + std::to_string(output.status.code) : said);
  }
  const std::string text = to_utf8(output.text);
  const auto lines = split_lines(text);
  const auto line = [&](std::size_t at, std::string_view otherwise) {
    const auto found = at < lines.size() ? trim(lines[at]) : std::string_view();
    return std::string(found.empty() ? otherwise : found);
  };
  return {line(0, "linux"), line(1, config.container ? config.container->name : config.host),
          line(2, "/")};
}

// The same for the first time. As long as others are to share the connection, the client keeps to
// itself what a host on the way has said.
ServerInfo first_probe(const CommandTarget& target, const SshConnectionConfig& config) {
  try {
    return probe(target, config);
  } catch (const Failure& failure) {
    constexpr std::string_view kNoReason = "Connection closed";
    if (!target.ssh || std::string_view(failure.what()).find(kNoReason) == std::string::npos) throw;
  }
  CommandTarget alone = target;
  alone.ssh->shared.clear();
  alone.shells = nullptr;
  try {
    return probe(alone, config);
  } catch (const Failure& failure) {
    const std::string said = failure.what();
    if (!config.auth.as<PasswordAuth>() || !config.proxy_jump || !is_refusal(said)) throw;
    throw Failure(said +
                  "\nHosts on the way aren't given the password. They need an IdentityFile in "
                  "~/.ssh/config, or a key in the SSH agent.");
  }
}

// The user's own settings, behind those that hold for every host on the way. What he has set for
// himself at a prompt, such as a command to begin with, or ports, would be in the way of ours.
std::string settings_for_all(const std::string& patience) {
  const char* home = std::getenv("HOME");
  const auto own =
      other_ssh_config().value_or(std::filesystem::path(home ? home : "/") / ".ssh/config");
  return "Host *\nBatchMode yes\nStrictHostKeyChecking accept-new\nRemoteCommand none\n"
         "RequestTTY no\nPermitLocalCommand no\nClearAllForwardings yes\nConnectTimeout " +
         patience + "\nInclude \"" + own.string() + "\"\nInclude /etc/ssh/ssh_config\n";
}

// The public part of the agent's key with that fingerprint; nothing when it has none.
std::optional<std::string> agent_key(std::string_view fingerprint) {
  if (fingerprint.starts_with("SHA256:")) fingerprint.remove_prefix(7);
  const std::string keys = run(tool("ssh-add", {"-L"}), {.time = std::chrono::seconds(5)}).text;
  for (const std::string_view line : split_lines(keys)) {
    std::string_view rest = line;
    take_until(' ', rest);  // the kind of key
    const auto key = from_base64(take_until(' ', rest));
    if (!key) continue;
    std::string digest = to_base64(sha256(*key));
    while (digest.ends_with('=')) digest.pop_back();
    if (digest == fingerprint) return std::string(line) + "\n";
  }
  return std::nullopt;
}

std::shared_ptr<Child> hold(const CommandTarget& target) {
  Command command = target.command("cat > /dev/null");
  command.pipe_input = true;
  return std::make_shared<Child>(command);
}

// Whether a password for one is a password for the other.
bool is_same_machine(const SavedConnection& saved, const SshConnectionConfig& config) {
  return saved.host == config.host && saved.port == config.port &&
         saved.username == config.username && saved.proxy_jump == config.proxy_jump &&
         saved.proxy_command == config.proxy_command;
}

}  // namespace

SshConnections::File SshConnections::File::from(ReadAs stored) {
  if (auto* const list = std::get_if<std::vector<Json>>(&stored)) {
    return {Stored{.connections = std::move(*list), .stored_password_ids = {}, .others = {}}};
  }
  return {std::get<Stored>(std::move(stored))};
}

SshConnections::SshConnections(const StorageRoots& roots)
    : file_(roots.user_root / "ssh_connections.json"),
      vault_(ssh_vault(roots)),
      passwords_(vault_ / "key", vault_ / "passwords.json") {}

std::filesystem::path SshConnections::shared() const {
  const auto alone = making_.lock();
  std::filesystem::path directory = *shared_.lock();
  if (!directory.empty()) return directory;
  remove_left_directories();
  directory = private_directory();
  if (!directory.empty()) lock_.emplace(FileLock::acquire(directory / "lock"));
  *shared_.lock() = directory;
  return directory;
}

SshConnections::~SshConnections() {
  forwards.stop_all(std::nullopt);
  for (const auto& [id, connection] : std::exchange(state_.lock()->active, {})) {
    tell_shared(connection.target, "exit");
  }
  std::error_code error;
  const std::filesystem::path directory = *shared_.lock();
  if (!directory.empty()) std::filesystem::remove_all(directory, error);
}

std::vector<SavedConnection> SshConnections::saved() const {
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

void SshConnections::put(const SshConnectionConfig& config,
                         std::optional<std::uint64_t> connected) {
  file_.change([&](File& file) {
    const auto is_same = [&](const Json& other) { return other["id"].text() == config.id; };
    const auto old = std::ranges::find_if(file.connections, is_same);
    const bool known = old != file.connections.end();
    SavedConnection saved{.id = config.id,
                          .name = is_blank(config.name) ? config.host : config.name,
                          .host = config.host,
                          .port = config.port,
                          .username = config.username,
                          .auth_type = config.auth,
                          .default_workspace = config.default_workspace,
                          .last_connected = connected,
                          .proxy_jump = config.proxy_jump,
                          .proxy_command = config.proxy_command,
                          .container = config.container,
                          .wsl = config.wsl,
                          .options = config.options};
    if (!known) return file.connections.push_back(to_json(saved));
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

void SshConnections::save(SshConnectionConfig config, const Secrets& secrets) {
  if (!config.wsl) CommandTarget::of(config, {});  // throws when it makes no sense
  if (is_blank(config.id)) config.id = new_id();
  put(config, std::nullopt);
  keep_password(config, secrets);
}

void SshConnections::forget(const std::string& id) {
  file_.change([&](File& file) {
    std::erase_if(file.connections, [&](const Json& other) { return other["id"].text() == id; });
    std::erase(file.stored_password_ids, id);
  });
  disconnect(id);
  try {
    passwords_.remove(id);
  } catch (const Failure& failure) {
    // Nobody can read it there, and the next password that is kept sets the file aside.
    log_warning("ssh", failure.what());
  }
}

SshConnections::Secrets SshConnections::complete(const SshConnectionConfig& config,
                                                 const Secrets& entered) const {
  if (!entered.empty() || !config.auth.as<PasswordAuth>() || !has_stored_password(config.id)) {
    return entered;
  }
  for (const SavedConnection& it : saved()) {
    if (it.id != config.id || !is_same_machine(it, config)) continue;
    if (auto password = passwords_.get(config.id)) return {*std::move(password)};
  }
  return {};
}

void SshConnections::keep_password(const SshConnectionConfig& config, const Secrets& entered) {
  if (!config.auth.as<PasswordAuth>() || entered.size() != 1) return;
  const auto file = vault_ / "passwords.json";
  try {
    read_json_file<JsonObject>(file);
  } catch (const MalformedJsonFile& malformed) {
    set_aside(file, malformed.what());
  }
  passwords_.set(config.id, entered[0]);
  file_.change([&](File& file) {
    std::erase(file.stored_password_ids, config.id);
    file.stored_password_ids.push_back(config.id);
  });
}

void SshConnections::drop_password(const std::string& id) const {
  if (!has_stored_password(id)) return;
  try {
    file_.change([&](File& file) { std::erase(file.stored_password_ids, id); });
    passwords_.remove(id);
  } catch (const Failure& failure) {
    log_warning("ssh", failure.what());
  }
}

std::string SshConnections::Active::in_home(const std::string& path) const {
  if (path != "~" && !path.starts_with("~/")) return path;
  const std::size_t rest = path.find_first_not_of('/', 1);
  return rest == path.npos ? server.home_dir : path_in(server.home_dir, path.substr(rest));
}

bool SshConnections::has_stored_password(const std::string& id) const {
  const auto file = file_.get();
  return std::ranges::find(file->stored_password_ids, id) != file->stored_password_ids.end();
}

CommandTarget SshConnections::target_in(const SshConnectionConfig& config,
                                        const std::filesystem::path& shared) const {
  CommandTarget target = CommandTarget::of(config, shared);
  const std::filesystem::path own = target.ssh ? this->shared() : std::filesystem::path();
  if (own.empty()) return target;
  const std::string patience = std::to_string(target.ssh->patience.count());
  target.ssh->settings = own / ("settings-" + patience);
  if (std::error_code none; !std::filesystem::exists(target.ssh->settings, none)) {
    replace_file(target.ssh->settings, settings_for_all(patience));
  }
  const auto* agent = config.auth.as<AgentAuth>();
  if (!agent || is_blank(agent->key_fingerprint.value_or(""))) return target;
  const std::string wanted(trim(*agent->key_fingerprint));
  // The client finds the agent's key by its public part.
  if (const auto key = agent_key(wanted)) {
    target.ssh->identity_file = own / (fnv1a_hex(wanted) + ".pub");
    replace_file(target.ssh->identity_file, *key);
  } else if (target.ssh->identity_file.empty()) {
    throw Failure("SSH agent has no identity with fingerprint '" + wanted + "'");
  }
  target.ssh->only_that_identity = true;
  return target;
}

CommandTarget SshConnections::new_target(const SshConnectionConfig& config) const {
  std::filesystem::path directory = shared();
  if (!directory.empty()) directory /= std::to_string(++opened_);
  if (!directory.empty()) std::filesystem::create_directory(directory);
  CommandTarget target = target_in(config, directory);
  if (!target.is_this_machine()) target.shells = std::make_shared<RemoteShells>();
  return target;
}

CommandTarget SshConnections::target_alone(const SshConnectionConfig& config,
                                           const Secrets& secrets) const {
  CommandTarget target = target_in(config, {});
  if (target.ssh && !secrets.empty()) {
    target.sign_in = std::make_shared<SignIn>(shared(), config.auth, secrets);
  }
  return target;
}

SshConnectionResult SshConnections::connect(SshConnectionConfig config, const Secrets& entered) {
  if (is_blank(config.id)) config.id = new_id();
  try {
    const Secrets secrets = complete(config, entered);
    Active made{config, {}, new_target(config)};
    if (made.target.ssh && !secrets.empty()) {
      made.target.sign_in = std::make_shared<SignIn>(shared(), config.auth, secrets);
    }
    made.server = first_probe(made.target, config);
    if (made.target.sign_in) made.holder = hold(made.target);
    forwards.stop_all(config.id);
    std::optional<Active> old;
    {
      const auto state = state_.lock();
      if (auto replaced = state->active.extract(config.id)) old = std::move(replaced.mapped());
      state->active.emplace(config.id, made);
      state->left.erase(config.id);
    }
    if (old) tell_shared(old->target, "stop");
    try {
      put(config, static_cast<std::uint64_t>(unix_seconds()));
      const Json way = saved_way(config.id);
      {
        const auto state = state_.lock();
        const auto now = state->active.find(config.id);
        if (now != state->active.end()) now->second.way = way;
      }
      keep_password(config, secrets);
    } catch (const Failure& failure) {
      // It is connected all the same.
      log_warning("ssh", "Connection '" + config.id + "' can't be saved: " + failure.what());
    }
    tell_answered(config.id);
    return {.success = true, .connection_id = config.id, .server_info = made.server};
  } catch (const Failure& failure) {
    return {.error = failure.what()};
  }
}

ConnectionTestReport SshConnections::test(const SshConnectionConfig& config,
                                          const Secrets& secrets) const {
  ConnectionTestReport report;
  report.stages.push_back({"config", "Validate connection configuration", true});
  ConnectionTestStage stage{"transport", "Connect to remote host", true};
  try {
    const CommandTarget target = target_alone(config, complete(config, secrets));
    if (target.is_this_machine()) stage.label = "Verify local transport";
    report.server_info = probe(target, config);
    if (const auto& container = config.container) {
      report.resolved_container_access =
          container->access == "auto" ? "docker-exec" : container->access;
    }
  } catch (const Failure& failure) {
    stage.success = report.success = false;
    stage.error = failure.what();
  }
  report.stages.push_back(std::move(stage));
  return report;
}

void SshConnections::disconnect(const std::optional<std::string>& id) {
  const auto known = id ? std::vector<SavedConnection>() : saved();
  std::map<std::string, Active> gone;
  {
    const auto state = state_.lock();
    if (id) {
      if (auto found = state->active.extract(*id)) gone.insert(std::move(found));
      state->left.insert(*id);
    } else {
      gone.swap(state->active);
      for (const auto& [name, connection] : gone) state->left.insert(name);
      for (const SavedConnection& it : known) state->left.insert(it.id);
    }
  }
  forwards.stop_all(id);
  for (const auto& [name, connection] : gone) tell_shared(connection.target, "stop");
  note_disconnected(id);
}

// So that it stays so after a restart.
void SshConnections::note_disconnected(const std::optional<std::string>& id) {
  try {
    file_.change([&](File& file) {
      for (Json& record : file.connections) {
        const bool is_meant = record.object() && record["lastConnected"].natural() &&
                              (!id || record["id"].text() == *id);
        if (is_meant) record.set("disconnected", true);
      }
    });
  } catch (const Failure& failure) {
    log_warning("ssh", failure.what());
  }
}

std::optional<SshConnections::Active> SshConnections::find(const std::string& id) const {
  const auto state = state_.lock();
  const auto found = state->active.find(id);
  return found == state->active.end() ? std::nullopt : std::optional(found->second);
}

// One that the user has had, also before the daemon started, and hasn't given up since.
std::optional<SshConnectionConfig> SshConnections::known(const std::string& id) const {
  if (const auto active = find(id)) return active->config;
  if (state_.lock()->left.contains(id)) return std::nullopt;
  for (const SavedConnection& it : saved()) {
    if (it.id == id && it.last_connected && !it.disconnected) return it.config();
  }
  return std::nullopt;
}

Json SshConnections::saved_way(const std::string& id) const {
  for (SavedConnection it : saved()) {
    if (it.id != id) continue;
    it.name = "";
    it.default_workspace = std::nullopt;
    it.last_connected = std::nullopt;
    it.disconnected = false;
    it.others = {};
    return to_json(it);
  }
  return {};
}

void SshConnections::drop_outdated(const std::string& id) const {
  const Json way = saved_way(id);
  std::optional<Active> old;
  {
    const auto state = state_.lock();
    const auto found = state->active.find(id);
    if (found == state->active.end() || found->second.way.is_null() || way.is_null() ||
        found->second.way == way) {
      return;
    }
    old = std::move(found->second);
    state->active.erase(found);
  }
  tell_shared(old->target, "stop");
}

void SshConnections::doubt(const std::string& id) const {
  const auto state = state_.lock();
  const auto found = state->active.find(id);
  if (found != state->active.end()) found->second.answered = {};
}

bool SshConnections::enter(const std::string& id, const std::optional<Active>& lost,
                           Active& found) const {
  const auto state = state_.lock();
  if (state->left.contains(id)) return false;
  auto& now = state->active[id];
  const bool is_newer = now.target.shells && !(lost && lost->target.shells == now.target.shells);
  if (is_newer) {
    found = now;
  } else {
    now = found;
  }
  return true;
}

void SshConnections::tell_answered(const std::string& id) const {
  if (const auto tell = *answered_.lock()) tell(id);
}

SshConnections::Active SshConnections::connected(const std::string& id) const {
  constexpr std::chrono::seconds kTrusted(20);
  drop_outdated(id);
  const auto fresh = [&] {
    auto active = find(id);
    return active && Clock::now() - active->answered < kTrusted ? active : std::nullopt;
  };
  if (const auto active = fresh()) return *active;
  const auto alone = looking_.lock(id);
  if (const auto active = fresh()) return *active;
  const Json way = saved_way(id);
  const auto config = known(id);
  if (!config) throw Failure("SSH connection '" + id + "' is not connected");

  const auto lost = find(id);
  CommandTarget target = lost ? lost->target : new_target(*config);
  if (!lost && target.ssh) {
    const Secrets kept = complete(*config, {});
    if (!kept.empty()) target.sign_in = std::make_shared<SignIn>(shared(), config->auth, kept);
  }
  // A connection may be dead without anybody having noticed; so the second try makes a new one.
  for (const int seconds : {0, 15}) {
    try {
      Active found{*config,
                   probe(target, *config, std::chrono::seconds(seconds)),
                   target,
                   Clock::now(),
                   lost ? lost->holder : nullptr,
                   way};
      if (!lost && target.sign_in) found.holder = hold(target);
      if (enter(id, lost, found)) {
        tell_answered(id);
        return found;
      }
      tell_shared(target, "stop");
      break;
    } catch (const Failure& failure) {
      log_warning("ssh", "Connection '" + id + "' doesn't answer: " + failure.what());
      if (target.sign_in && is_refusal(failure.what())) {
        target.sign_in->give_up();
        drop_password(id);
      }
      tell_shared(target, "exit");
    }
  }
  throw Failure("SSH connection '" + id + "' is not connected");
}

}  // namespace brask
