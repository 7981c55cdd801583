#include "ssh/client_directory.h"

#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>

#include "base/crypto/encoding.h"
#include "base/crypto/hash.h"
#include "base/files/entries_in.h"
#include "base/files/place_for_programs.h"
#include "base/files/replace_file.h"
#include "base/process/tools.h"
#include "base/text/lines.h"
#include "base/text/trim.h"
#include "base/time/wall_clock.h"
#include "ssh/client_config.h"
#include "ssh/sign_in.h"

namespace brask {

namespace {

constexpr std::string_view kPrivate = "brask-ssh-";

std::filesystem::path parent_of_private() {
  // A path to a socket may have 107 bytes. The client puts a name of 40 letters and, for a moment,
  // one of 17 more behind that of our directory.
  // The client runs a program of ours there, to be told a password.
  constexpr std::size_t kLongest = 20;
  return place_for_programs(kLongest);
}

std::filesystem::path private_directory() {
  std::string name = parent_of_private() / (std::string(kPrivate) + "XXXXXX");
  return ::mkdtemp(name.data()) ? std::filesystem::path(name) : std::filesystem::path();
}

// Those of daemons that were killed. A daemon that lives holds the lock in its own, or is just
// making it.
void remove_left_directories() {
  constexpr std::int64_t kLongest = 60;
  for (const std::filesystem::path& path : entries_in(parent_of_private())) {
    struct stat status;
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

// The user's own settings may name hosts on the way, which have to be heard like those that the
// connection names.
void find_proxy(CommandTarget::Ssh& ssh) {
  if (!(ssh.proxy_jump + ssh.proxy_command).empty()) return;
  auto arguments = ssh_arguments(ssh);
  arguments.insert(arguments.begin(), "-G");
  Output output;
  try {
    output = run(tool("ssh", std::move(arguments)), {.time = std::chrono::seconds(5)});
  } catch (const std::exception&) {
    return;  // the client finds its way by itself, or says what is wrong
  }
  for (const std::string_view line : split_lines(output.text)) {
    std::string_view value = line;
    const std::string_view name = take_until(' ', value);
    if (name == "proxyjump") ssh.proxy_jump = value;
    if (name == "proxycommand" && value != "none") ssh.proxy_command = value;
  }
}

}  // namespace

SshClientDirectory::~SshClientDirectory() {
  const CancelShield shield;
  const auto own = own_.lock();
  std::error_code ignored;
  if (!own->path.empty()) std::filesystem::remove_all(own->path, ignored);
}

std::filesystem::path SshClientDirectory::path() const {
  const auto own = own_.lock();
  // Without its lock, other daemons take the directory for one that was left.
  std::error_code none;
  if (!own->path.empty() && std::filesystem::exists(own->path / "lock", none)) return own->path;
  remove_left_directories();
  const std::filesystem::path made = private_directory();
  if (!made.empty()) own->lock.emplace(FileLock::acquire(made / "lock"));
  return own->path = made;
}

CommandTarget SshClientDirectory::target_in(const std::filesystem::path& shared,
                                            const SshConnectionConfig& config,
                                            const std::vector<std::string>& secrets) const {
  CommandTarget target = CommandTarget::of(config, shared);
  const std::filesystem::path own = target.ssh ? path() : std::filesystem::path();
  if (own.empty()) return target;
  if (!secrets.empty()) target.sign_in = std::make_shared<SignIn>(own, config.auth, secrets);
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

std::filesystem::path SshClientDirectory::new_shared() const {
  std::filesystem::path directory = path();
  if (!directory.empty()) {
    directory /= std::to_string(++shared_);
    std::filesystem::create_directory(directory);
  }
  return directory;
}

CommandTarget SshClientDirectory::shared_target(const SshConnectionConfig& config,
                                                const std::vector<std::string>& secrets) const {
  CommandTarget found = target_in(new_shared(), config, secrets);
  if (!found.is_this_machine()) found.shells = std::make_shared<RemoteShells>();
  found.connection = std::make_shared<CommandTarget::Connection>(mark_ + "-" + config.id);
  if (found.ssh) find_proxy(*found.ssh);
  return found;
}

bool SshClientDirectory::has_files_of(const CommandTarget& target) {
  if (!target.ssh) return true;
  const auto is_there = [](const std::filesystem::path& path) {
    std::error_code none;
    return path.empty() || std::filesystem::exists(path, none);
  };
  return is_there(target.ssh->settings) && is_there(target.ssh->shared) &&
         (!target.sign_in || target.sign_in->has_files());
}

bool SshClientDirectory::is_carried(const CommandTarget& target) {
  if (!target.ssh || target.ssh->shared.empty()) return true;
  std::error_code none;
  // The client removes its socket when it loses the machine.
  return std::ranges::any_of(std::filesystem::directory_iterator(target.ssh->shared, none),
                             [](const auto& file) {
                               std::error_code none;
                               return file.is_socket(none);
                             });
}

CommandTarget SshClientDirectory::anew(CommandTarget target,
                                       const SshConnectionConfig& config) const {
  if (!has_files_of(target)) {
    const bool has_answers = target.sign_in && !target.sign_in->is_wrong();
    return shared_target(config,
                         has_answers ? target.sign_in->answers() : std::vector<std::string>());
  }
  if (target.ssh) target.ssh->shared = new_shared();
  if (target.shells) target.shells = std::make_shared<RemoteShells>();
  return target;
}

}  // namespace brask
