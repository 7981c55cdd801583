#include "ssh/ssh_connections.h"

#include <algorithm>

#include "base/crypto/hash.h"
#include "base/files/directory_tree.h"
#include "base/log/attempt.h"
#include "base/log/log.h"
#include "base/text/lines.h"
#include "base/text/shell_quote.h"
#include "base/text/trim.h"
#include "base/text/utf8.h"
#include "base/time/wall_clock.h"
#include "ssh/sign_in.h"

namespace brask {

namespace {

// Throws Failure unless it answers.
ServerInfo probe(const CommandTarget& target, const SshConnectionConfig& config, Duration time) {
  time += target.ssh ? target.ssh->patience : CommandTarget::Ssh().patience;
  // A machine has its own keys, whatever its name and address. Other users may read their public
  // parts. Containers have those of their image, if any, but each is given a name.
  std::string script = "uname -s; hostname || uname -n; printf '%s\\n' \"$HOME\"; ";
  script += config.container ? "uname -n; :"
                             : "cat /etc/ssh/ssh_host_*_key.pub 2>/dev/null || "
                               "cat /etc/machine-id 2>/dev/null || uname -n; :";
  if (target.container && !target.container->shell.empty()) {
    const std::string shell = shell_quote(target.container->shell);
    script = "command -v " + shell + " >/dev/null || { echo There is no shell " + shell +
             " in the container >&2; exit 127; }; " + script;
  }
  const Output output = target.run(script, {}, time);
  if (!output.status.success()) {
    // An account without a shell says so in its output.
    const std::string& reason = is_blank(output.errors) ? output.text : output.errors;
    const std::string said(trim(to_utf8(reason)));
    throw Failure(
        said.empty() ? "SSH probe exited with status " + std::to_string(output.status.code) : said);
  }
  const std::string text = to_utf8(output.text);
  const auto lines = split_lines(text);
  const auto line = [&](std::size_t at, std::string_view otherwise) {
    const auto found = at < lines.size() ? trim(lines[at]) : std::string_view();
    return std::string(found.empty() ? otherwise : found);
  };
  std::string machine = config.container ? config.container->name : "";
  for (std::size_t at = 3; at < lines.size(); ++at) machine += "\n" + std::string(lines[at]);
  return {line(0, "linux"), line(1, config.container ? config.container->name : config.host),
          line(2, "/"), sha256_hex(machine)};
}

// The same for the first time, when somebody waits for it: the machine may be busy for a moment.
ServerInfo first_probe(const CommandTarget& target, const SshConnectionConfig& config) {
  // Who signs in with a yes on his phone needs a while.
  const std::uint64_t wanted = config.options ? config.options->auth_timeout_secs : 0;
  const std::chrono::seconds time(std::clamp<std::uint64_t>(wanted, 25, 300));
  std::optional<ServerInfo> found;
  std::string said;
  try_patiently([&] {
    try {
      found = probe(target, config, time);
    } catch (const Failure& failure) {
      said = failure.what();
    }
    // Without shells that wait there, each command tries patiently by itself.
    return found || !target.shells || !was_turned_away(said);
  });
  if (found) return *std::move(found);
  const std::string why = reason_in(said);
  const bool knows_password = config.auth.as<PasswordAuth>() && target.sign_in;
  if (!knows_password || target.sign_in->is_wrong() || !is_refusal(why)) throw Failure(why);
  throw Failure(why +
                "\nHosts on the way aren't given the password. They need an IdentityFile in "
                "~/.ssh/config, or a key in the SSH agent.");
}

// Whether the user has told another window of a new password.
bool has_new_secrets(const SavedConnections& saved, const SshConnectionConfig& config,
                     const CommandTarget& target) {
  if (!target.sign_in) return false;
  try {
    const auto kept = saved.complete(config, {});
    return !kept.empty() && kept != target.sign_in->answers();
  } catch (const Failure&) {
    return false;  // nobody can tell
  }
}

std::shared_ptr<Child> hold(const CommandTarget& target) {
  Command command = target.command("cat > /dev/null");
  command.pipe_input = true;
  return std::make_shared<Child>(command);
}

}  // namespace

SshConnections::~SshConnections() {
  forwards.stop_all(std::nullopt);
  for (const auto& [id, connection] : std::exchange(state_.lock()->active, {})) {
    tell_shared(connection.target, "exit");
  }
}

void SshConnections::save(SshConnectionConfig config, const Secrets& secrets) {
  if (!config.wsl) CommandTarget::of(config, {});  // throws when it makes no sense
  if (is_blank(config.id)) config.id = saved_.new_id(config);
  saved_.put(config, std::nullopt);
  saved_.keep_password(config, secrets);
  state_.lock()->refused.erase(config.id);  // the password may be a new one
}

void SshConnections::forget(const std::string& id) {
  {
    const auto alone = keeping_.lock();
    saved_.forget(id);
    state_.lock()->left.insert(id);
  }
  disconnect(id);
}

std::string SshConnections::Active::in_home(const std::string& path) const {
  if (path != "~" && !path.starts_with("~/")) return path;
  const std::size_t rest = path.find_first_not_of('/', 1);
  return rest == path.npos ? server.home_dir : path_in(server.home_dir, path.substr(rest));
}

SshConnectionResult SshConnections::connect(SshConnectionConfig config, const Secrets& entered) {
  if (is_blank(config.id)) config.id = saved_.new_id(config);
  state_.lock()->left.erase(config.id);
  try {
    const Secrets secrets = saved_.complete(config, entered);
    Active made{config, {}, client_.shared_target(config, secrets)};
    made.server = first_probe(made.target, config);
    if (!saved_.note_machine(config, made.server.machine)) {
      tell_shared(made.target, "exit");
      const std::string former = std::exchange(config.id, "");
      SshConnectionResult result = connect(std::move(config), secrets);
      if (result.success) forget(former);
      return result;
    }
    if (made.target.sign_in) made.holder = hold(made.target);
    std::optional<Active> old;
    {
      const auto alone = keeping_.lock();
      if (state_.lock()->left.contains(config.id)) {
        made.target.give_up();
        throw Failure("The connection was given up meanwhile");
      }
      // It is connected all the same.
      attempt<Failure>("ssh", "Connection '" + config.id + "' can't be saved", [&] {
        saved_.put(config, static_cast<std::uint64_t>(unix_seconds()));
        saved_.note_machine(config, made.server.machine);
        made.way = saved_way(config.id);
        saved_.keep_password(config, secrets);
      });
      const auto state = state_.lock();
      if (auto replaced = state->active.extract(config.id)) old = std::move(replaced.mapped());
      state->active.emplace(config.id, made);
    }
    forwards.stop_all(config.id);
    if (old) tell_shared(old->target, "stop");
    tell_answered(config.id);
    return {.success = true, .connection_id = config.id, .server_info = made.server};
  } catch (const Failure& failure) {
    return {.error = failure.what()};
  }
}

Json SshConnections::test(const SshConnectionConfig& config, const Secrets& secrets) const {
  Json stage = {{"id", "transport"}, {"label", "Connect to remote host"}, {"success", true}};
  Json report = {{"success", true}};
  try {
    const CommandTarget target = target_alone(config, saved_.complete(config, secrets));
    if (target.is_this_machine()) stage.set("label", "Verify local transport");
    report.set("serverInfo", to_json(first_probe(target, config)));
    if (const auto& container = config.container) {
      report.set("resolvedContainerAccess",
                 container->access == "auto" ? "docker-exec" : container->access);
    }
  } catch (const Failure& failure) {
    report.set("success", false);
    stage.set("success", false);
    stage.set("error", failure.what());
  }
  const Json checked = {
      {"id", "config"}, {"label", "Validate connection configuration"}, {"success", true}};
  report.set("stages", JsonArray{checked, std::move(stage)});
  return report;
}

void SshConnections::disconnect(const std::optional<std::string>& id) {
  std::map<std::string, Active> gone;
  {
    const auto alone = keeping_.lock();
    const auto known = id ? std::vector<SavedConnection>() : saved();
    saved_.note_disconnected(id);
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
  for (const auto& [name, connection] : gone) connection.target.give_up();
}

std::optional<SshConnections::Active> SshConnections::entered(const std::string& id) const {
  const auto state = state_.lock();
  const auto found = state->active.find(id);
  return found == state->active.end() ? std::nullopt : std::optional(found->second);
}

std::optional<SshConnections::Active> SshConnections::find(const std::string& id) const {
  auto active = entered(id);
  const bool is_refused = active && (!active->target.connection->refusal.lock()->empty() ||
                                     state_.lock()->refused.contains(id));
  return is_refused ? std::nullopt : active;
}

// One that the user has had, also before the daemon started, and hasn't given up since.
std::optional<SshConnectionConfig> SshConnections::known(const std::string& id) const {
  if (const auto active = entered(id)) return active->config;
  const auto alone = keeping_.lock();
  const auto saved = saved_.find(id);
  if (!saved || !saved->last_connected || saved->disconnected) return std::nullopt;
  state_.lock()->left.erase(id);  // he has connected it since, in another window
  return *saved;
}

Json SshConnections::saved_way(const std::string& id) const {
  std::optional<SshConnectionConfig> saved = saved_.find(id);
  if (!saved) return {};
  saved->name = "";
  saved->default_workspace = std::nullopt;
  return to_json(*saved);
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
  state_.lock()->refused.erase(id);
  if (const auto tell = *answered_.lock()) tell(id);
}

bool SshConnections::is_refused(const std::string& id) const {
  const Json now = saved(id);
  const auto state = state_.lock();
  const auto refused = state->refused.find(id);
  return refused != state->refused.end() && refused->second.saved == now;
}

// Whoever connects or corrects it, in whatever window, changes that.
Json SshConnections::saved(const std::string& id) const {
  const auto stored = saved_.find(id);
  return stored ? to_json(*stored) : Json();
}

std::optional<std::string> SshConnections::just_refused(const std::string& id,
                                                        const Json& saved) const {
  // Many servers bear five refusals in ten minutes, and each window asks by itself.
  constexpr std::chrono::minutes kPause(5);
  const auto state = state_.lock();
  const auto refused = state->refused.find(id);
  const bool is_recent = refused != state->refused.end() && refused->second.saved == saved &&
                         Clock::now() < refused->second.when + kPause;
  return is_recent ? std::optional(refused->second.why) : std::nullopt;
}

void SshConnections::note_refusal(const std::string& id, const Json& saved,
                                  const Active& lost) const {
  const std::string why = std::exchange(*lost.target.connection->refusal.lock(), {});
  if (why.empty() || has_new_secrets(saved_, lost.config, lost.target)) return;
  if (lost.target.sign_in && lost.target.sign_in->is_wrong()) saved_.drop_password(id);
  state_.lock()->refused[id] = {{Clock::now(), why}, saved};
}

SshConnections::Active SshConnections::connected(const std::string& id) const {
  constexpr std::chrono::seconds kTrusted(20);
  drop_outdated(id);
  const auto fresh = [&] {
    auto active = find(id);
    const bool holds = active && Clock::now() - active->answered < kTrusted &&
                       SshClientDirectory::has_files_of(active->target) &&
                       SshClientDirectory::is_carried(active->target);
    return holds ? active : std::nullopt;
  };
  if (const auto active = fresh()) return *active;
  const Deadline asked = Clock::now();
  const auto alone = looking_.lock(id);
  if (const auto active = fresh()) return *active;
  // Each look may take half a minute. What somebody has found meanwhile holds for all who waited.
  if (const Miss last = state_.lock()->silent[id]; last.when > asked)
    throw NotConnected(id, last.why);
  const auto lost = entered(id);
  const Json saved = this->saved(id);
  if (lost) note_refusal(id, saved, *lost);
  if (const auto why = just_refused(id, saved)) throw NotConnected(id, *why);
  const Json way = saved_way(id);
  const auto config = known(id);
  if (!config) throw NotConnected(id, "");

  const bool has_way = lost && !(lost->target.sign_in && lost->target.sign_in->is_wrong()) &&
                       !has_new_secrets(saved_, *config, lost->target);
  CommandTarget target =
      has_way ? lost->target : client_.shared_target(*config, saved_.complete(*config, {}));
  // A connection may be dead without anybody having noticed; so the second try makes a new one. The
  // other machine may also have been busy for a moment. What runs there on the old one goes on.
  bool is_old = has_way && SshClientDirectory::has_files_of(target);
  if (has_way && !is_old) target = client_.anew(target, *config);
  std::string why;
  for (const int seconds : {0, 15}) {
    try {
      Active found{*config,
                   probe(target, *config, std::chrono::seconds(seconds)),
                   target,
                   Clock::now(),
                   is_old ? lost->holder : nullptr,
                   way};
      if (!saved_.note_machine(*config, found.server.machine)) {
        why = "It leads to another machine than before. Connect it to work there.";
        tell_shared(target, "exit");
        break;
      }
      if (!is_old && target.sign_in) found.holder = hold(target);
      if (enter(id, lost, found)) {
        if (lost && !is_old) tell_shared(lost->target, "stop");
        tell_answered(id);
        return found;
      }
      target.give_up();
      break;
    } catch (const Failure& reason) {
      log_warning("ssh", "Connection '" + id + "' doesn't answer: " + reason.what());
      const std::string_view said = reason.what();
      why = reason_in(said);
      if (is_refusal(said)) state_.lock()->refused[id] = {{Clock::now(), why}, saved};
      if (target.sign_in && target.sign_in->is_wrong()) saved_.drop_password(id);
      if (!is_old) tell_shared(target, "exit");
      if (is_outside(said) && !was_turned_away(said)) break;
    }
    if (std::exchange(is_old, false)) target = client_.anew(target, *config);
  }
  if (state_.lock()->left.contains(id)) throw NotConnected(id, "");
  state_.lock()->silent[id] = {Clock::now(), why};
  throw NotConnected(id, why);
}

}  // namespace brask
