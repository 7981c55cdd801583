// CommandTarget: where shell scripts run: on this machine, on another one through the system's own
// SSH client, or in a container on either. So the user's keys, agents and known hosts count here
// as they do in a terminal.
#pragma once

#include <atomic>
#include <filesystem>
#include <functional>
#include <memory>
#include <optional>
#include <string>

#include "base/async/guarded.h"
#include "base/process/run.h"
#include "ssh/connection_records.h"
#include "ssh/remote_shells.h"

namespace brask {

class SignIn;

struct CommandTarget {
  struct Ssh {
    std::string host;
    std::uint16_t port = 22;
    std::chrono::seconds patience{5};  // until it answers
    std::string username;
    std::string identity_file;
    std::string certificate_file;
    bool only_that_identity = false;  // and none that an agent may have besides
    std::string proxy_jump;
    std::string proxy_command;
    // What the client goes by instead of the user's own file; also on its way to a host between.
    std::filesystem::path settings;
    // Where the connections lie that several commands share. Without one each makes its own.
    std::filesystem::path shared;
  };
  struct Container {
    std::string program = "docker";
    std::string name;
    std::string user;
    std::string shell;  // for the user's commands; otherwise what there is
  };
  std::optional<Ssh> ssh;  // otherwise this machine
  std::optional<Container> container;
  // Where short scripts find a shell that waits for them. Without it each starts its own.
  std::shared_ptr<RemoteShells> shells = nullptr;
  // For machines that want a secret. A server takes only so many commands on one connection, so
  // another one may have to be made at any time.
  std::shared_ptr<SignIn> sign_in = nullptr;
  // What all know who work on one connection.
  struct Connection {
    std::string mark;              // in the environment of each client of it
    Guarded<std::string> refusal;  // what was said when the user wasn't let in any more
    std::atomic<bool> is_given_up = false;
  };
  std::shared_ptr<Connection> connection = nullptr;

  // Throws Failure when the configuration names nothing that can be reached.
  static CommandTarget of(const SshConnectionConfig& config, const std::filesystem::path& shared);

  bool is_this_machine() const { return !ssh && !container; }
  // Whether the connection that commands share still stands, or none is needed.
  bool has_connection() const;

  // For a script of ours.
  Command command(const std::string& script) const;
  // For what a user or an agent wants to run, in the shell that the user there is used to. It ends
  // with all that it has started when the program here does, for whatever reason, or loses its
  // input. What the SSH client has to say goes into the log, if there is one.
  Command user_command(const std::string& line, const std::string& directory = {},
                       const Environment& environment = {},
                       const std::filesystem::path& log = {}) const;
  // Has `run` run a user_command(), and again as long as a busy server hangs up before that has
  // begun. Gives why nothing of it has run, if so.
  std::optional<std::string> run_user_command(
      const std::string& line, const std::string& directory, const Environment& environment,
      const std::function<void(const Command& command)>& run) const;
  // For a program that reads what we write. It has two seconds to end when its input does.
  Command program(const std::string& line, const std::string& directory) const;
  // A shell for a person, who has a terminal. Without a directory it begins where it likes.
  Command terminal(const std::string& directory) const;
  // The script to its end, whatever status that has. Throws Failure when it can't be started, takes
  // too long, or writes too much.
  Output run(const std::string& script, const std::string& input = {},
             Duration time = std::chrono::seconds(30)) const;
  // The same for a command() or user_command() of this target, which is run once only: a busy
  // server that hangs up at once is one more status.
  Output run(Command started, Duration time) const;
  // What the script prints. When it fails, this throws Failure with `what` and its complaints.
  std::string read(const std::string& what, const std::string& script) const;
  // Takes note of what the SSH client has said when it ended.
  void hear(std::string_view complaint) const;
  // Ends all that runs there for this program, over whatever connection.
  void give_up() const;

 private:
  Command start(const std::string& script, bool terminal) const;
  Command client_for(const std::string& script, bool terminal) const;
  Output reported(Duration time, const std::function<Output()>& run) const;
};

// The status of the SSH client when it has lost the other side, or never found it. A
// user_command() that ends with that status says this in its output.
inline constexpr int kLostConnection = 255;
inline constexpr std::string_view kOwnStatus = "[the command itself has ended with status 255]";

// What the client says of its failure.
//
// A server takes ten commands on one connection. Each of the others makes one of its own, and a
// server hangs up on some of many that come at once, before they could say what they want. Whether
// that has happened. A client that has to go by another host ends with the same words whenever it
// can't.
bool was_turned_away(std::string_view said);
// Whether a machine hasn't let the user in: this one, or one on the way.
bool is_refusal(std::string_view said);
// Whether nothing has run there: the client hasn't come in.
bool is_outside(std::string_view said);
// The reason, without what only follows from it, or greets a new machine.
std::string reason_in(std::string_view said);
// What a script of ours has complained of, or the client. That one is silent when it loses a
// connection which another has made, and a script when it is killed: then how it has ended.
std::string complaint_in(int status, std::string_view errors);

// What hosts on the way to a machine say from now on. The client keeps that to itself as long as
// others are to share its connection.
class HeardOnTheWay {
 public:
  explicit HeardOnTheWay(const CommandTarget& target);
  std::string said() const;

 private:
  const std::filesystem::path file_;
  const std::uintmax_t begin_;
};

// Calls `attempt` until it says that it wasn't turned away, and for some seconds at the most.
void try_patiently(const std::function<bool()>& attempt);

// Tells the process that carries the connection of several commands to take no more ("stop"), or to
// end ("exit"), or asks for it ("check"). False when there is none; it ends by itself when nobody
// has used it for a minute.
bool tell_shared(const CommandTarget& target, const char* what);

// The arguments of the SSH client up to the host.
std::vector<std::string> ssh_arguments(const CommandTarget::Ssh& ssh);

// Whether nothing that leads to the machine can be taken for an option.
bool has_valid_endpoint(const SshConnectionConfig& config);
// A name or address that can't be taken for an option, with or without brackets.
bool is_valid_host(std::string_view host);

}  // namespace brask
