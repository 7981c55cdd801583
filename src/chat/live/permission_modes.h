// PermissionModes: what each session may do without asking, also after a restart.
#pragma once

#include <filesystem>
#include <map>
#include <optional>
#include <string>

#include "base/async/fair_mutex.h"
#include "base/async/guarded.h"
#include "chat/requests/permission_broker.h"
#include "sessions/store/session_store.h"

namespace brask {

// Keeps the modes that the DaemonPermissionBroker has of sessions, in files that several processes
// share. For any task.
class PermissionModes {
 public:
  // Both have to outlive it.
  PermissionModes(SessionStore& store, DaemonPermissionBroker& broker)
      : store_(store), broker_(broker) {}

  // Without a mode the settings decide. Throws Failure when it can't be stored; it holds for now
  // then.
  void set(const std::string& session_id, const SessionScope& scope,
           std::optional<DaemonPermissionMode> mode);

  // Takes the mode that was stored last, also by other processes. What was chosen here holds until
  // another process stores something else. When nobody can tell what is stored, and no mode is
  // known either, this gives the reason: then the session must not get what the settings allow.
  std::optional<std::string> restore(const std::string& session_id, const SessionScope& scope);

  void forget(const std::string& session_id);

 private:
  // As it was last seen on disk.
  struct Stored {
    std::filesystem::path file;
    std::optional<std::string> word;
  };

  SessionStore& store_;
  DaemonPermissionBroker& broker_;
  KeyedMutex<std::string> changing_;
  Guarded<std::map<std::string, Stored>> stored_;  // by session
};

}  // namespace brask
