// RoomError: why something can't be done in a room, in words for the user.
#pragma once

#include <cstdint>
#include <string>

#include "base/failure.h"

namespace brask {

struct RoomError : Failure {
  enum class Kind {
    protocol,  // another device has sent what can't be right, and never will be
    journal,
    io,
    json,
    not_found,
    missing_key,  // it will come
    not_a_member,
    denied,
    invalid_invite,
    invalid_path,
    invalid_state
  };

  RoomError(Kind kind, const std::string& detail);

  const Kind kind;
  const std::string detail;  // the text without its beginning
};

RoomError missing_epoch_key(const std::string& room_id, std::uint64_t epoch);

// To be called where an exception was caught: throws it as a RoomError.
[[noreturn]] void rethrow_as_room_error();

// Runs `work`. Whatever it throws is a RoomError, but for Cancelled.
auto in_room_terms(auto work) {
  try {
    return work();
  } catch (const std::exception&) {
    rethrow_as_room_error();
  }
}

}  // namespace brask
