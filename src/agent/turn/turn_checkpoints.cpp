/*
 * Captures the workspace through the session's checkpoint port at both ends of a turn and appends
 * a CheckpointRef for each capture that yields an id. The first capture runs in a task, and its
 * result enters the history only when finish_start() joins it.
 */
#include "agent/turn/turn_checkpoints.h"

#include <system_error>

namespace brask {

void TurnCheckpoints::start() {
  if (!turn_.session.ports.checkpoints) return;
  try {
    first_ = spawn([this] { return capture(Boundary::before_turn); });
  } catch (const std::system_error&) {  // there is no thread left
    // The capture then runs right here, so first_ stays empty and finish_start() has nothing left
    // to join.
    note(capture(Boundary::before_turn), Boundary::before_turn);
  }
}

void TurnCheckpoints::finish_start() {
  if (first_) note(first_.join(), Boundary::before_turn);
}

void TurnCheckpoints::capture_end() {
  if (!turn_.session.ports.checkpoints) return;
  finish_start();
  note(capture(Boundary::after_turn), Boundary::after_turn);
}

std::optional<std::string> TurnCheckpoints::capture(Boundary boundary) const {
  const SessionCore& session = turn_.session;
  return session.ports.checkpoints->capture_boundary(session.id, turn_.id, turn_.number, boundary);
}

void TurnCheckpoints::note(const std::optional<std::string>& id, Boundary boundary) const {
  if (id) turn_.append(CheckpointRef{*id, boundary});
}

}  // namespace brask
