// Terminals: all that the application has open, and those that ended a while ago.
#pragma once

#include <map>
#include <memory>
#include <string>
#include <string_view>
#include <vector>

#include "base/async/guarded.h"
#include "ssh/ssh_connections.h"
#include "terminals/terminal_records.h"
#include "terminals/terminal_session.h"
#include "workspaces/catalog/workspace_store.h"

namespace brask {

// For any number of tasks.
class Terminals {
 public:
  using Session = std::shared_ptr<TerminalSession>;

  Terminals(
      const WorkspaceStore& workspaces, const SshConnections& connections,
      NoteCommand note_command = [](const auto&, auto, auto) {})
      : workspaces_(workspaces),
        connections_(connections),
        note_command_(std::move(note_command)) {}

  // Starts a shell, here or on another machine. Throws Failure, as they all do.
  Session create(const CreateSessionRequest& request, const EventBus& events);

  Session get(const std::string& id) const;
  // The oldest first.
  std::vector<Session> all() const;

  // Ends the shell and forgets the terminal.
  void close(const std::string& id);
  // `signal` is its name in the system, such as "SIGINT". The terminal stays when the shell ends.
  void send_signal(const std::string& id, std::string_view signal) const;

  // Never fails.
  void close_all();

 private:
  using Sessions = std::map<std::string, Session>;
  void forget_ended();
  std::string directory_for(const CreateSessionRequest& request) const;
  void lead_to_other_machine(TerminalSession::Plan& plan, const CreateSessionRequest& request,
                             const EventBus& events) const;

  const WorkspaceStore& workspaces_;
  const SshConnections& connections_;
  const NoteCommand note_command_;
  Guarded<Sessions> sessions_;
};

// What can't be done with terminals on other machines, by the code that the application knows.
Failure remote_terminal_failure(std::string_view code);

}  // namespace brask
