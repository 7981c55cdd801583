// What becomes of a session that goes back to the moment before one of its turns: that turn and
// all later ones are gone from what the application shows, and from what the model sees.
#pragma once

#include <cstdint>
#include <filesystem>
#include <optional>
#include <string>
#include <vector>

#include "agent/engine_session.h"
#include "agent/history/session_tree.h"
#include "changes/checkpoints/checkpoint_records.h"
#include "changes/rewind/turn_cut.h"
#include "changes/undo/rollback_journal.h"
#include "sessions/records/dialog_turn.h"
#include "sessions/records/session_files.h"

namespace brask {

struct StoredTurn {
  std::filesystem::path file;
  DialogTurnData turn;
};

// Sets turns aside that nobody can read, and stores them anew from the engine's history. Nobody
// else writes turns of the session meanwhile.
void mend_stored_turns(const std::filesystem::path& session_dir, const EngineSession& engine);

// All turns of a session, in their order. `session_dir` is the directory of the session. Throws
// Failure when a file can't be read, or when it isn't clear which turn has which place.
std::vector<StoredTurn> read_stored_turns(const std::filesystem::path& session_dir,
                                          const std::string& session_id);

// "metadata.json" as it is now. Nothing when the session has none. Throws Failure.
struct StoredMetadata {
  std::string bytes;
  StoredSessionMetadataFile file;
};
std::optional<StoredMetadata> read_stored_metadata(const std::filesystem::path& session_dir);

// The same turns in short, as the application shows them: each compaction has one, whether that was
// stored or not.
std::vector<DialogTurnData> shown_turns(const std::vector<StoredTurn>& turns,
                                        const StoredMetadata& metadata,
                                        const EngineSession& engine);

// What is to happen to the files of a session, so that it has the turns below an index only. The
// session's revert_journal() goes as well. `unstored` are further turns that must not be saved
// any more.
std::vector<FileChange> cut_stored_history(const std::filesystem::path& session_dir,
                                           const StoredMetadata& metadata,
                                           const std::vector<StoredTurn>& turns,
                                           std::uint64_t boundary, const TurnIds& unstored = {});

// What is to happen to the list of a session's checkpoints, so that it has none of the turns that
// go. Their snapshots are added to `removed`. Nothing when there is no list.
std::optional<FileChange> cut_checkpoints(const std::filesystem::path& path, const TurnCut& cut,
                                          std::vector<CheckpointSnapshot>& removed);

}  // namespace brask
