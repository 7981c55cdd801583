// The members that many events begin with.
#pragma once

#include "base/json/record.h"

namespace brask::events {

void list_session(auto& f, auto& it) { f("session_id", it.session_id, required); }

// The lists build on each other, so list_round visits session_id, turn_id and round_id in that
// order.
void list_turn(auto& f, auto& it) {
  list_session(f, it);
  f("turn_id", it.turn_id, required);
}

void list_round(auto& f, auto& it) {
  list_turn(f, it);
  f("round_id", it.round_id, required);
}

// The two attempt members go without the required mark, unlike the ids before them.
void list_attempt(auto& f, auto& it) {
  list_round(f, it);
  f("attempt_id", it.attempt_id);
  f("attempt_index", it.attempt_index);
}

}  // namespace brask::events
