// Which turns of a session go when the chat goes back to the moment before one of them.
#pragma once

#include <cstdint>
#include <filesystem>
#include <optional>
#include <string>
#include <vector>

#include "agent/history/session_tree.h"
#include "changes/checkpoints/checkpoint_records.h"
#include "changes/rewind/history_cut.h"
#include "changes/rewind/turn_cut.h"

namespace brask {

struct RewindSessionToTurnRequest;

struct RewindTarget {
  std::uint32_t index = 0;                  // of the first turn that goes, as it is stored
  std::vector<std::string> retired;         // it and all later ones
  std::optional<std::string> message = {};  // what the user had said in it
  Json images = {};                         // that he had sent with that
};

struct KnownTurns {
  std::vector<StoredTurn> stored;
  std::vector<DialogTurnData> shown;  // as shown_turns() has them
};

// Throws Failure when the caller has seen others.
KnownTurns read_turns(const std::filesystem::path& session_dir, const EngineSession& engine,
                      const RewindSessionToTurnRequest& request, const StoredMetadata& metadata,
                      const std::optional<std::string>& workspace_id);

// Throws Failure when nobody knows that turn, or it isn't where the caller believes.
RewindTarget find_target(const RewindSessionToTurnRequest& request,
                         const TurnCheckpointRecord* checkpoint,
                         const std::vector<TurnCheckpointRecord>& checkpoints,
                         const KnownTurns& turns);
Failure no_checkpoint();

// `history` may be null, as for the agents of other programs.
TurnCut cut_at(const RewindTarget& target, const TurnCheckpointRecord* checkpoint,
               const KnownTurns& turns, const SessionTree* history);

}  // namespace brask
