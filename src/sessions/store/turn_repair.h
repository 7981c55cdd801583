// HistoryRepair: a turn whose daemon died in the middle of it says for ever that it is
// in progress. This finds such turns and settles them.
#pragma once

#include <filesystem>
#include <functional>
#include <optional>
#include <string>
#include <vector>

#include "agent/engine_session.h"
#include "agent/turn/session_meta.h"
#include "sessions/store/turn_files.h"

namespace brask {

struct EngineTurn;

// Whether the turn has ended and says how.
bool is_settled(const DialogTurnData& turn);

// Whether the agent of another program runs the turn, and keeps a history of its own.
bool is_external_turn(const DialogTurnData& turn);

// What the engine has noted of the turn's end. Nothing when there is no such note, or none that
// makes sense. Throws Failure when it can't be read.
std::optional<TurnReceipt> read_turn_receipt(const EngineSession& session,
                                             const std::string& session_id,
                                             const std::string& turn_id);

// Ends a turn as the engine's receipt says, and everything in it that seems to be going
// on. Without a receipt, or with one that isn't understood, it was interrupted.
void settle_interrupted_turn(DialogTurnData& turn, const std::optional<TurnReceipt>& receipt);

// Brings what a session's metadata say of its last turn in line with a turn that has
// ended. False when they do already, or mean another turn.
bool settle_last_turn(Json& metadata, const DialogTurnData& turn);

struct HistoryRepair {
  using IsAlive = std::function<bool(const std::string& session_id, const std::string& turn_id)>;

  std::filesystem::path sessions;      // the directory that holds those of the sessions
  std::filesystem::path turn_writers;  // where writers sign in
  EngineSessions engine_sessions;
  std::filesystem::file_time_type start;  // of this process
  std::string writer_id;                  // of this process
  IsAlive is_alive;                       // whether this process is at work on a turn

  // Whether nobody is at work any more on one of the turns that have no end.
  bool finds_interrupted(const std::string& session_id, const std::vector<ViewTurn>& turns,
                         std::uint64_t current) const;

  // Ends the turns that a writer left behind, on disk and in `turns`, which are in their order.
  // `current` is the index of the turn that is about to begin, or of the last one that there is.
  // Turns of living writers stay as they are, and all files unless the caller has the session
  // locked for writing. Nothing is written either while turns are being taken back; for those who
  // look at the others, none of them still runs that nobody is at work on. Throws Failure; turns
  // that were settled before stay so.
  void end_interrupted(const std::string& session_id, std::vector<ViewTurn>& turns,
                       std::uint64_t current, bool is_locked) const;

 private:
  // Whether nobody has written the file since this process began.
  bool is_older(const std::filesystem::path& file) const;
  bool is_interrupted(const ViewTurn& view, const std::string& session_id,
                      std::uint64_t current) const;
  bool is_at_work(const ViewTurn& view, const std::string& session_id) const;
  // `told` is what the engine tells of the session's turns, read when the first one needs it.
  void settle(ViewTurn& view, const std::string& session_id, std::uint64_t current,
              std::optional<std::vector<EngineTurn>>& told) const;
};

}  // namespace brask
