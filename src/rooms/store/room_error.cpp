/*
 * Gives the failures of a room one type, with a beginning by kind and a detail. Code that catches
 * an exception calls rethrow_as_room_error, which sorts it by its type.
 */
#include "rooms/store/room_error.h"

#include <array>

#include "base/devices/protocol_text.h"
#include "base/json/json.h"
#include "base/sqlite/database.h"
#include "rooms/protocol/room_ids.h"

namespace brask {

namespace {

// Of the texts, by their kinds.
constexpr std::array<const char*, 11> kBeginnings{"Collab protocol error: ",
                                                  "SQLite journal error: ",
                                                  "I/O error: ",
                                                  "JSON serialization error: ",
                                                  "Room not found: ",
                                                  "Missing epoch key for room ",
                                                  "Sender ",
                                                  "Permission denied: ",
                                                  "Invalid invite: ",
                                                  "Invalid path: ",
                                                  "Invalid room state: "};

}  // namespace

// The kind is the index into kBeginnings, so both lists need the same order: not_found is 4 and
// gives "Room not found: ".
RoomError::RoomError(Kind kind, const std::string& detail)
    : Failure(kBeginnings[static_cast<std::size_t>(kind)] + detail), kind(kind), detail(detail) {}

// For room "r1" and epoch 3 the whole text is "Missing epoch key for room 'r1' epoch 3".
RoomError missing_epoch_key(const std::string& room_id, std::uint64_t epoch) {
  return {RoomError::Kind::missing_key, "'" + room_id + "' epoch " + std::to_string(epoch)};
}

void rethrow_as_room_error() {
  using enum RoomError::Kind;
  try {
    // Throws the exception being handled once more, to sort it below. With none being handled,
    // this would end the program.
    throw;
  } catch (const RoomError&) {
    // Passes unchanged, or it would lose its kind and get a second beginning.
    throw;
  } catch (const CollabProtocolError& error) {
    throw RoomError(protocol, error.what());
  } catch (const ProtocolError& error) {
    throw RoomError(protocol, std::string("Underlying mobile protocol error: ") + error.what());
  } catch (const SqliteError& error) {
    throw RoomError(journal, error.what());
  } catch (const JsonError& error) {
    throw RoomError(json, error.what());
  } catch (const std::exception& error) {
    // Stands last because the first handler that fits is taken, and this one fits every standard
    // exception.
    throw RoomError(io, error.what());
  }
}

}  // namespace brask
