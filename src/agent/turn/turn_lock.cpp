#include "agent/turn/turn_lock.h"

#include <chrono>
#include <system_error>

#include "agent/engine_session.h"
#include "base/async/cancel.h"

namespace brask {

namespace {

std::filesystem::path turn_lock(const std::filesystem::path& session) {
  return EngineSession(session).notes() / "turn.lock";
}

// Held by who is next.
std::filesystem::path next_lock(const std::filesystem::path& session) {
  return EngineSession(session).notes() / "turn.next.lock";
}

}  // namespace

void make_place_for_notes(const std::filesystem::path& session) {
  std::error_code error;  // whoever wants to write there hears of it
  std::filesystem::create_directory(EngineSession(session).notes(), error);
}

std::optional<FileLock> try_lock_turns(const std::filesystem::path& session) {
  make_place_for_notes(session);
  return FileLock::try_acquire(turn_lock(session));
}

bool has_turn(const std::filesystem::path& session) {
  return std::filesystem::exists(turn_lock(session)) && !try_lock_turns(session);
}

bool has_others_first(const std::filesystem::path& session) {
  return !try_lock_turns(session) || !FileLock::try_acquire(next_lock(session));
}

FileLock wait_for_turn(const std::filesystem::path& session) {
  // Then we go before the one who is next: his process may have been stopped.
  constexpr std::chrono::seconds kPatience(10);
  make_place_for_notes(session);
  const auto next = within(kPatience, [&] { return FileLock::acquire(next_lock(session)); });
  return FileLock::acquire(turn_lock(session));
}

}  // namespace brask
