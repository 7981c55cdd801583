#include "ssh/command_target.h"

#include <arpa/inet.h>
#include <sys/mman.h>
#include <unistd.h>

#include <algorithm>
#include <array>
#include <utility>

#include "base/async/wait.h"
#include "base/crypto/random.h"
#include "base/files/read_file.h"
#include "base/process/process_group.h"
#include "base/process/tools.h"
#include "base/text/ascii.h"
#include "base/text/contains_any.h"
#include "base/text/joined.h"
#include "base/text/letters.h"
#include "base/text/lines.h"
#include "base/text/numbers.h"
#include "base/text/shell_quote.h"
#include "base/text/trim.h"
#include "base/text/utf8.h"
#include "ssh/client_config.h"
#include "ssh/sign_in.h"

namespace brask {

namespace {

// None may begin like an option.
bool is_plain_name(std::string_view name) {
  return !name.starts_with('-') && is_plain_word(name, "._-");
}

// Those of a directory are "ada@corp.example" and "CORP\\ada".
bool is_valid_user(std::string_view name) {
  std::string plain(name);
  std::ranges::replace_if(
      plain, [](char c) { return c == '@' || c == '\\'; }, '_');
  return is_plain_name(plain) && !name.ends_with('\\');
}

bool is_valid_port(std::string_view text) {
  const auto port = parse_number<std::uint16_t>(text);
  return port && *port > 0 && !text.starts_with('+');
}

// "user@host:port", or parts of it.
bool is_valid_hop(std::string_view hop) {
  if (const std::size_t at = hop.rfind('@'); at != hop.npos) {
    if (at == 0 || !is_valid_user(hop.substr(0, at))) return false;
    hop.remove_prefix(at + 1);
  }
  const std::size_t end =
      hop.starts_with('[') ? hop.find(']') + 1 : std::min(hop.find(':'), hop.size());
  if (end == 0 || !is_valid_host(hop.substr(0, end))) return false;
  const std::string_view rest = hop.substr(end);
  return rest.empty() || (rest.front() == ':' && is_valid_port(rest.substr(1)));
}

// The same script for a shell that isn't ours to choose: csh and tcsh refuse quoted texts of
// several lines, and take "!" in them for something else.
std::string in_one_line(const std::string& script) {
  constexpr std::string_view kOdd = "\n!'\"$`\\";
  if (script.find_first_of("\n!") == script.npos) return script;
  std::string line = "eval \"$(printf %b \"";
  for (const char c : script) {
    if (kOdd.find(c) == kOdd.npos) {
      line += c;
    } else {
      line += {'\\', '0', static_cast<char>('0' + c / 64), static_cast<char>('0' + c / 8 % 8),
               static_cast<char>('0' + c % 8)};
    }
  }
  line += "\")\"";
  return line;
}

// The system takes little more than that in one argument.
std::string in_one_argument(const std::string& script) {
  constexpr std::size_t kLongest = 100'000;
  std::string line = in_one_line(script);
  return line.size() > kLongest ? script : line;
}

// Anybody on either machine sees the arguments of a program, and some scripts have keys in them. So
// this runs a script that stands in the first line of the input.
constexpr std::string_view kReadLine = "IFS= read -r line && ";
std::string first_line_of_input(const std::string& script) { return in_one_line(script) + "\n"; }

std::vector<std::string> container_arguments(const CommandTarget::Container& container,
                                             const std::string& script, bool terminal = false) {
  std::vector<std::string> all{"exec", terminal ? "-it" : "-i"};
  if (!container.user.empty()) all.insert(all.end(), {"-u", container.user});
  all.insert(all.end(), {container.name, "sh", "-c", script});
  return all;
}

// As people write them, with blanks between.
std::string jump_hosts(const SshConnectionConfig& config) {
  std::string all = config.proxy_jump.value_or("");
  std::erase_if(all, [](char c) { return c == ' ' || c == '\t'; });
  return all;
}

constexpr std::size_t kMost = 64 << 20;

// The client's own words.
constexpr std::string_view kHungUp = "kex_exchange_identification: ";
constexpr std::string_view kNewKey = "Warning: Permanently added ";
constexpr std::array kNoWay = {"ssh: connect to host ",
                               "ssh: Could not resolve hostname ",
                               "Host key verification failed",
                               "timed out during banner exchange",
                               "open failed: ",
                               "stdio forwarding failed"};

// Where the hosts on the way are heard.
std::filesystem::path way_log(const CommandTarget::Ssh& ssh) { return ssh.shared / "way"; }

// The client fills in what stands behind a "%".
std::string without_marks(std::string_view text) {
  std::string plain;
  for (const char c : text) plain.append(c == '%' ? 2 : 1, c);
  return plain;
}

// As the client itself would go by the last of these hosts.
std::string jump(const CommandTarget::Ssh& ssh) {
  std::string_view hop = ssh.proxy_jump;
  std::vector<std::string> words = {"exec", "ssh"};
  if (!ssh.settings.empty()) words.insert(words.end(), {"-F", shell_quote(ssh.settings.native())});
  if (const std::size_t last = hop.rfind(','); last != hop.npos) {
    words.insert(words.end(), {"-J", shell_quote(hop.substr(0, last))});
    hop.remove_prefix(last + 1);
  }
  if (const std::size_t at = hop.rfind('@'); at != hop.npos) {
    words.insert(words.end(), {"-l", shell_quote(hop.substr(0, at))});
    hop.remove_prefix(at + 1);
  }
  const bool bracketed = hop.starts_with('[');
  const std::size_t end = bracketed ? hop.find(']') : std::min(hop.find(':'), hop.size());
  const std::string_view host = hop.substr(bracketed, end - bracketed);
  const std::size_t port = hop.find(':', end);
  if (port != hop.npos) words.insert(words.end(), {"-p", std::string(hop.substr(port + 1))});
  return without_marks(joined(words, " ")) + " -W '[%h]:%p' -- " + without_marks(shell_quote(host));
}

// The way by another host, which is heard.
std::string proxy(const CommandTarget::Ssh& ssh) {
  const std::string way = ssh.proxy_command.empty() ? jump(ssh)
                                                    : "exec \"${SHELL:-sh}\" -c " +
                                                          shell_quote("exec " + ssh.proxy_command);
  return "sh -c " +
         shell_quote("exec 2>>" + without_marks(shell_quote(way_log(ssh).native())) + "; " + way);
}

// For a client that keeps its reasons to itself. This shell is its parent, by which SignIn knows
// it.
constexpr const char* kTellLoss =
    R"sh(mark=$1; shift; BRASK_SSH_ASKS=$$ BRASK_SSH_CONNECTION=$mark "$0" "$@"; status=$?
case $status in 254) status=255 ;; 255) echo "The connection is lost." ;; esac
exit $status)sh";
constexpr const char* kMark = "BRASK_SSH_CONNECTION";

// Runs $line in $shell, with the environment that the user's profile makes. The profile may change
// the directory, become another shell or end, and none of that is to happen to the line: the shell
// that has come to the end of its profile takes the mark, and becomes one that reads none. It
// begins outside of the project, where a PATH such as "./node_modules/.bin" leads to nobody's
// programs.
//
// What a command leaves running may hold its output open for as long as it lives, and the client
// would stay until then. So there are pipes between. A moment after the command has ended, what
// comes through them is thrown away, by somebody who stays: a program dies when nobody reads what
// it says.
//
// Servers and containers forward no signals. What they do is to close the input, so somebody there
// waits for that. Programs such as "timeout" make a group of their own in the session; not every
// machine can kill a session. Some shells take "--" for a process.
//
// Whose command it is stands in the environment of the line alone, and not of what carries its
// output.
//
// On a busy machine each program takes long to start, so there are as few as possible.
constexpr std::string_view kRunLine = R"sh(
exec 3<&0 </dev/null
of=$BRASK_COMMAND
unset BRASK_COMMAND
own=${SHELL##*/}
case "${chosen:-${own:-none}}" in
  "$chosen") shell=$chosen ;;
  bash|zsh|ksh) shell=$SHELL ;;
  *) shell=$(command -v bash || command -v sh) ;;
esac
readers=
pipes=${TMPDIR:-/tmp}/brask-$name
if mkfifo -m 600 "$pipes.1" "$pipes.2" 2>/dev/null; then
  cat <"$pipes.1" 3<&- &
  out=$!
  cat <"$pipes.2" >&2 3<&- &
  readers="$out $!"
  exec 7>"$pipes.1" 8>"$pipes.2" 4<"$pipes.1" 5<"$pipes.2"
  rm -f "$pipes.1" "$pipes.2" 3<&- 4<&- 5<&- 7>&- 8>&- >/dev/null 2>&1 &
else
  exec 7>&1 8>&2
fi
apart=$(command -v setsid)
attempt() {
  { [ -z "$of" ] || export BRASK_COMMAND="$of"; exec $apart "$@" 3<&- 4<&- 5<&-; } &
  child=$!
  {
    while read -r nothing; do :; done
    trap '' TERM
    for signal in TERM KILL; do
      pkill "-$signal" -s "$child"
      kill "-$signal" "-$child" || kill "-$signal" "$child"
      [ "$signal" = KILL ] || sleep 2
    done
  } <&3 3<&- 4<&- 5<&- 7>&- 8>&- >/dev/null 2>&1 &
  guard=$!
  wait "$child"
  status=$?
  { kill "$guard"; wait "$guard"; } 2>/dev/null
}
case "${shell##*/}" in
  bash|zsh|ksh|sh|dash|ash)
    has_run=
    if (: 9<<END
mark
END
    ) 2>/dev/null; then
      exec 9<<END
mark
END
      here=$PWD
      cd /
      attempt "$shell" -lc 'read -r mark <&9; cd -- "$1" && exec "$0" -c "$2" >&7 2>&8 7>&- 8>&- 9<&-' \
        "$shell" "$here" "$line" 7>&7 8>&8 9<&9 >/dev/null 2>&1
      if read -r mark <&9; then cd -- "$here" || exit; else has_run=yes; fi
      exec 9<&-
    fi
    [ "$has_run" ] || attempt "$shell" -c "$line" >&7 2>&8 7>&- 8>&- ;;
  *) attempt "$shell" -lc "$line" >&7 2>&8 7>&- 8>&- ;;
esac
exec 3<&- 7>&- 8>&-
if [ "$readers" ]; then
  { sleep 1; kill $readers; } 4<&- 5<&- >/dev/null 2>&1 &
  late=$!
  are_done=yes
  for reader in $readers; do wait "$reader" || are_done=; done 2>/dev/null
  kill "$late" 2>/dev/null
  if [ -z "$are_done" ]; then
    $apart cat <&4 4<&- 5<&- >/dev/null 2>&1 &
    $apart cat <&5 4<&- 5<&- >/dev/null 2>&1 &
  fi
fi
)sh";

}  // namespace

bool is_refusal(std::string_view said) {
  // Programs there may say something like the first, but without the ways to sign in.
  return contains_any(said, {"Permission denied (", "Too many authentication failures"});
}

bool was_turned_away(std::string_view said) {
  return said.find(kHungUp) != said.npos && !is_refusal(said) && !contains_any(said, kNoWay);
}

bool is_outside(std::string_view said) {
  return said.find(kHungUp) != said.npos || is_refusal(said) || contains_any(said, kNoWay);
}

std::string reason_in(std::string_view said) {
  std::string reasons;
  for (const std::string_view line : split_lines(said)) {
    if (!line.starts_with(kNewKey)) reasons += std::string(line) + "\n";
  }
  const std::string_view all = reasons;
  const std::string_view before = trim(all.substr(0, all.find(kHungUp)));
  return to_utf8(before.empty() ? trim(all) : before);
}

std::string complaint_in(int status, std::string_view errors) {
  const std::string said(trim(to_utf8(errors)));
  if (!said.empty()) return said;
  return status == kLostConnection ? "The connection is lost" : "exit " + std::to_string(status);
}

HeardOnTheWay::HeardOnTheWay(const CommandTarget& target)
    : file_(target.ssh && !target.ssh->shared.empty() ? way_log(*target.ssh)
                                                      : std::filesystem::path()),
      begin_([&] {
        std::error_code none;
        const auto size = std::filesystem::file_size(file_, none);
        return none ? 0 : size;
      }()) {}

std::string HeardOnTheWay::said() const {
  const std::string all = read_file(file_).value_or("");
  return all.substr(std::min<std::size_t>(begin_, all.size()));
}

void try_patiently(const std::function<bool()>& attempt) {
  constexpr std::chrono::seconds kLongestPause(4);
  for (Duration pause = std::chrono::milliseconds(100); !attempt() && pause <= kLongestPause;
       pause *= 2) {
    sleep_for(pause);
  }
}

bool is_valid_host(std::string_view host) {
  std::string address(host);
  const bool bracketed = address.starts_with('[') && address.ends_with(']');
  if (bracketed) address = address.substr(1, address.size() - 2);
  // An address may name the network for which it holds: "fe80::1%eth0".
  if (const std::size_t zone = address.find('%'); zone != address.npos) {
    const std::string_view name = std::string_view(address).substr(zone + 1);
    if (name.empty() || !is_plain_name(name)) return false;
    address.resize(zone);
    if (address.find(':') == address.npos) return false;
  }
  in6_addr parsed;
  if (inet_pton(AF_INET6, address.c_str(), &parsed) == 1) return true;
  return !bracketed && !host.empty() && is_plain_name(host);
}

bool has_valid_endpoint(const SshConnectionConfig& config) {
  if (!is_valid_host(config.host) || !is_valid_user(trim(config.username)) || config.port == 0) {
    return false;
  }
  const std::string given = jump_hosts(config);
  std::string_view hops = given;
  if (hops.ends_with(',')) return false;
  while (!hops.empty()) {
    if (!is_valid_hop(take_until(',', hops))) return false;
  }
  return true;
}

std::vector<std::string> ssh_arguments(const CommandTarget::Ssh& ssh) {
  std::vector<std::string> all;
  const auto settings = ssh.settings.empty() ? other_ssh_config() : std::optional(ssh.settings);
  if (settings) all = {"-F", settings->string()};
  if (!ssh.shared.empty()) {
    all.insert(all.end(), {"-o", "ControlMaster=auto", "-o", "ControlPersist=60", "-o",
                           "ControlPath=" + (ssh.shared / "%C").string()});
  }
  all.insert(all.end(),
             {"-o", "BatchMode=yes", "-o", "ConnectTimeout=" + std::to_string(ssh.patience.count()),
              "-o", "ServerAliveInterval=15", "-o", "ServerAliveCountMax=3", "-o",
              "StrictHostKeyChecking=accept-new", "-p", std::to_string(ssh.port)});
  if (!ssh.identity_file.empty()) all.insert(all.end(), {"-i", ssh.identity_file});
  if (!ssh.certificate_file.empty()) {
    all.insert(all.end(), {"-o", "CertificateFile=" + ssh.certificate_file});
  }
  // A server hangs up after too many keys.
  if (ssh.only_that_identity) all.insert(all.end(), {"-o", "IdentitiesOnly=yes"});
  if (!ssh.shared.empty() && !(ssh.proxy_jump + ssh.proxy_command).empty()) {
    all.insert(all.end(), {"-o", "ProxyCommand=" + proxy(ssh)});
  } else if (!ssh.proxy_jump.empty()) {
    all.insert(all.end(), {"-J", ssh.proxy_jump});
  } else if (!ssh.proxy_command.empty()) {
    all.insert(all.end(), {"-o", "ProxyCommand=" + ssh.proxy_command});
  }
  if (!ssh.username.empty()) all.insert(all.end(), {"-l", ssh.username});
  all.insert(all.end(), {"--", ssh.host});
  return all;
}

CommandTarget CommandTarget::of(const SshConnectionConfig& config,
                                const std::filesystem::path& shared) {
  const bool has_proxy = !is_blank(config.proxy_command.value_or(""));
  if (has_proxy && !is_blank(config.proxy_jump.value_or(""))) {
    throw Failure(
        "ProxyCommand and ProxyJump cannot be combined; remove one of them from the connection");
  }
  if (has_proxy && config.container) {
    throw Failure("ProxyCommand cannot be combined with a Docker container target");
  }
  if (config.wsl) throw Failure("WSL distributions can be reached on Windows only");
  CommandTarget target;
  const auto& container = config.container;
  if (container && (container->local || container->access != "sshd")) {
    target.container = {.name = container->name,
                        .user = std::string(trim(container->user.value_or(""))),
                        .shell = std::string(trim(container->shell))};
    if (const auto program = trim(container->docker_path); !program.empty()) {
      target.container->program = program;
    }
    if (is_blank(container->name)) throw Failure("Container name or ID is required");
    if (container->name.starts_with('-') || target.container->user.starts_with('-')) {
      throw Failure("Invalid container");
    }
    if (container->local) return target;
  }
  if (equal_ignoring_case(config.host, "local")) return target;
  if (!has_valid_endpoint(config)) throw Failure("Invalid SSH endpoint");

  Ssh ssh{.host = config.host,
          .port = config.port,
          .username = std::string(trim(config.username)),
          .proxy_jump = jump_hosts(config),
          .proxy_command = std::string(trim(config.proxy_command.value_or(""))),
          .shared = shared};
  if (config.options && config.options->connect_timeout_secs > 0) {
    constexpr std::uint64_t kLongest = 300;
    ssh.patience = std::chrono::seconds(std::min(config.options->connect_timeout_secs, kLongest));
  }
  if (const auto* key = config.auth.as<PrivateKeyAuth>()) {
    ssh.identity_file = trim(key->key_path);
    ssh.certificate_file = trim(key->certificate_path.value_or(""));
    ssh.only_that_identity = !ssh.identity_file.empty();
  }
  if (const auto* agent = config.auth.as<AgentAuth>()) {
    ssh.identity_file = trim(agent->fallback_key_path.value_or(""));
  }
  // The client wants addresses without brackets.
  if (ssh.host.starts_with('[')) ssh.host = ssh.host.substr(1, ssh.host.size() - 2);
  target.ssh = std::move(ssh);
  return target;
}

bool CommandTarget::has_connection() const { return !ssh || tell_shared(*this, "check"); }

bool tell_shared(const CommandTarget& target, const char* what) {
  if (!target.ssh || target.ssh->shared.empty()) return false;
  auto arguments = ssh_arguments(*target.ssh);
  arguments.insert(arguments.begin(), {"-O", what});
  try {
    return run(tool("ssh", std::move(arguments)), {.time = std::chrono::seconds(2)})
        .status.success();
  } catch (const std::exception&) {
    return false;
  }
}

Command CommandTarget::command(const std::string& script) const { return start(script, false); }

Command CommandTarget::user_command(const std::string& line, const std::string& directory,
                                    const Environment& environment,
                                    const std::filesystem::path& log) const {
  std::string script;
  for (const auto& [name, value] : environment) {
    script += "export " + name + "=" + shell_quote(value) + "\n";
  }
  if (!directory.empty()) script += "cd -- " + shell_quote(directory) + " || exit\n";
  const std::string shell = container ? container->shell : "";
  script += "line=" + shell_quote(directory.empty() ? line : line_in(directory, line)) +
            "\nchosen=" + shell_quote(shell) + "\nname=" + new_hex_id() + std::string(kRunLine) +
            "[ $status -ne 255 ] || echo " + shell_quote(kOwnStatus) + " >&2\nexit $status";
  Command command = start(script, false);
  // What the client has to say isn't the command's.
  std::vector<std::string> silence = {"-q"};
  if (!log.empty()) silence = {"-E", log, "-o", "LogLevel=ERROR"};
  if (ssh) command.arguments.insert(command.arguments.begin(), silence.begin(), silence.end());
  command.pipe_input = true;
  return command;
}

std::optional<std::string> CommandTarget::run_user_command(
    const std::string& line, const std::string& directory, const Environment& environment,
    const std::function<void(const Command& command)>& run) const {
  if (!ssh) {
    run(user_command(line, directory, environment));
    return std::nullopt;
  }
  std::string said;
  try_patiently([&] {
    const HeardOnTheWay way(*this);
    // In memory, so that nothing of it stays when we are killed.
    const Descriptor file(::memfd_create("log", MFD_CLOEXEC));
    if (!file) throw std::system_error(errno, std::generic_category(), "memfd_create");
    const std::string log =
        "/proc/" + std::to_string(::getpid()) + "/fd/" + std::to_string(file.get());
    run(user_command(line, directory, environment, log));
    said = read_file(log).value_or("");
    if (is_outside(said)) said.insert(0, way.said());
    hear(said);
    return !was_turned_away(said);
  });
  return is_outside(said) ? std::optional(reason_in(said)) : std::nullopt;
}

// The script leads a group of its own, wherever it runs, and takes that along.
Command CommandTarget::program(const std::string& line, const std::string& directory) const {
  // How the program has ended is told by shells that outlive the rest: who hears nothing of that
  // takes the machine for lost, as by status 255.
  Command command =
      start(std::string(kReadLine) + "cd -- " + shell_quote(directory) + " || exit" + R"sh(
end_all() { pkill "-$1" -s 0 2>/dev/null; kill "-$1" 0; }
exec 3<&0
trap : TERM
{ cat <&3; trap '' TERM; sleep 1; end_all TERM; sleep 2; end_all KILL; } | {
  exec 3<&-
  (eval "$line")
  status=$?
  [ $status -ne 255 ] || status=254
  trap '' TERM
  { sleep 2; end_all KILL; } </dev/null >/dev/null 2>&1 &
  end_all TERM
  exit $status
}
)sh",
            false);
  command.pipe_input = true;
  command.input = first_line_of_input(line);
  return command;
}

Command CommandTarget::terminal(const std::string& directory) const {
  const std::string enter =
      directory.empty() ? "" : "cd -- " + shell_quote(directory) + " || exit 1; ";
  const bool is_chosen = container && !container->shell.empty();
  const std::string shell = is_chosen ? shell_quote(container->shell) : "\"${SHELL:-sh}\"";
  if (!ssh) return start(enter + "exec " + shell + " -l", true);
  // The client ends with status 255 when it has lost the machine, so that of a shell is told by
  // another one. That leads the session, and at the terminal's end the system tells only it and the
  // program in front. Its guard tells the rest.
  return start(
      enter +
          R"sh([ -t 1 ] && { trap '' HUP; while [ -t 1 ]; do sleep 2; done; pkill -HUP -s $$; } &
guard=$!; trap : INT QUIT; )sh" +
          shell + " -l; status=$?; kill $guard; [ $status -ne 255 ] || status=254; exit $status",
      true);
}

Command CommandTarget::start(const std::string& script, bool terminal) const {
  if (connection && connection->is_given_up) throw Failure("The connection was given up");
  Command client = client_for(std::string(kKeepWholePlaces) + script, terminal);
  if (connection) client.environment[kMark] = connection->mark;
  if (!ssh || !terminal) return client;
  // Whoever says what has happened has to outlive the client.
  const std::string mark = std::exchange(client.environment[kMark], "");
  client.arguments.insert(client.arguments.begin(), {"-c", kTellLoss, client.program, mark});
  client.program = "sh";
  return client;
}

Command CommandTarget::client_for(const std::string& script, bool terminal) const {
  if (!ssh) {
    if (!container) return {.program = "sh", .arguments = {"-c", script}};
    return tool(container->program, container_arguments(*container, script, terminal));
  }
  // The user's own shell there may be of any kind.
  std::string there = "exec sh -c " + shell_quote(in_one_argument(script));
  if (container) {
    there = shell_quote(container->program);
    for (const std::string& argument :
         container_arguments(*container, in_one_argument(script), terminal)) {
      there += " " + shell_quote(argument);
    }
  }
  auto arguments = ssh_arguments(*ssh);
  // What the person types is for the shell, also a "~". From the tenth terminal on, the client
  // would begin with complaints that the connection can't be shared any further.
  if (terminal) {
    arguments.insert(arguments.begin(), {"-tt", "-e", "none", "-o", "LogLevel=FATAL"});
  }
  arguments.push_back(there);
  Command client = tool("ssh", std::move(arguments));
  if (sign_in) sign_in->prepare(client);
  return client;
}

Output CommandTarget::run(const std::string& script, const std::string& input,
                          Duration time) const {
  if (shells && input.empty()) {
    return reported(time, [&] { return shells->run(command("exec sh"), script, time, kMost); });
  }
  Command started = command(std::string(kReadLine) + "eval \"$line\"");
  started.input = first_line_of_input(script) + input;
  Output output;
  try_patiently([&] {
    output = run(started, time);
    return !ssh || output.status.code != kLostConnection || !output.text.empty() ||
           !was_turned_away(output.errors);
  });
  return output;
}

Output CommandTarget::run(Command started, Duration time) const {
  return reported(time, [&] {
    Output output = brask::run(
        std::move(started),
        {.time = time, .output = kMost, .leave_rest_after = std::chrono::milliseconds(200)});
    if (output.text_cut) throw too_much(kMost);
    return output;
  });
}

Output CommandTarget::reported(Duration time, const std::function<Output()>& run) const {
  try {
    const HeardOnTheWay way(*this);
    Output output = run();
    // A user's command may run a client of its own, which another machine refuses.
    const bool is_own = output.errors.find(kOwnStatus) != std::string::npos;
    if (output.status.code == kLostConnection && !is_own) {
      output.errors.insert(0, way.said());
      hear(output.errors);
    }
    return output;
  } catch (const TimedOut&) {
    throw Failure("Remote command timed out after " +
                  std::to_string(std::chrono::duration_cast<std::chrono::seconds>(time).count()) +
                  "s");
  } catch (const std::system_error& error) {
    throw Failure((ssh ? "Failed to launch ssh client: " : "Failed to execute local command: ") +
                  std::string(error.what()));
  }
}

void CommandTarget::hear(std::string_view complaint) const {
  if (!is_refusal(complaint)) return;
  // A host on the way knows nothing of the secrets.
  if (sign_in && complaint.find(kHungUp) == complaint.npos) sign_in->give_up();
  if (connection) *connection->refusal.lock() = reason_in(complaint);
}

void CommandTarget::give_up() const {
  if (connection) connection->is_given_up = true;
  tell_shared(*this, "exit");
  for (const auto& it : processes_with(kMark)) {
    if (connection && it.value == connection->mark) ::kill(it.id, SIGKILL);
  }
}

std::string CommandTarget::read(const std::string& what, const std::string& script) const {
  const Output output = run(script);
  if (output.status.success()) return output.text;
  throw Failure(what + ": " + complaint_in(output.status.code, output.errors));
}

}  // namespace brask
