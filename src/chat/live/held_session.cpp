/*
 * Keeps turns out of an idle session by closing it in this process and then locking its directory;
 * the Held that it returns owns both.
 */
#include "chat/live/held_session.h"

#include "agent/turn/kernel_session.h"

namespace brask {

std::unique_ptr<SessionHold::Held> LiveSessionHold::try_hold(const std::string& session_id) {
  struct Alone : Held {
    Alone(LiveSessions::Closed here, std::optional<FileLock> there)
        : here(std::move(here)), there(std::move(there)) {}
    LiveSessions::Closed here;
    std::optional<FileLock> there;  // in other processes
  };
  if (has_waiting_(session_id)) return nullptr;
  auto here = sessions_.close_if_idle(session_id);
  if (!here) return nullptr;
  const std::filesystem::path directory = engine_sessions_ / session_id;
  std::optional<FileLock> there;
  // Without the state no lock is tried and `there` stays empty. If the lock can't be had,
  // returning drops `here` too.
  if (std::filesystem::exists(directory / ".state") &&
      !(there = KernelSession::try_lock(directory))) {
    return nullptr;
  }
  return std::make_unique<Alone>(*std::move(here), std::move(there));
}

}  // namespace brask
