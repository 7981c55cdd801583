/*
 * Plans how a session loses its turns from a boundary on: which files go, and which are written
 * anew with what text. The cut itself is returned as FileChange values for the caller to apply.
 * mend_stored_turns writes at once, and it belongs before read_stored_turns, which throws on a
 * file that can't be parsed. The stored turns and metadata that were read then feed shown_turns
 * and cut_stored_history.
 */
#include "changes/rewind/history_cut.h"

#include <map>

#include "base/crypto/hash.h"
#include "base/files/json_file.h"
#include "base/text/numbers.h"
#include "base/text/or_os_error.h"
#include "base/text/trim.h"
#include "base/time/wall_clock.h"
#include "sessions/store/compaction_cards.h"
#include "sessions/store/engine_turns.h"
#include "sessions/store/metadata_refresh.h"
#include "sessions/store/retired_turns.h"
#include "sessions/store/turn_files.h"

namespace brask {

namespace fs = std::filesystem;

namespace {

// "context-7.json" and the like: what the model had before a turn of that index.
std::optional<std::uint64_t> snapshot_index(const fs::path& file) {
  const std::string name = file.stem();
  if (file.extension() != ".json") return std::nullopt;
  for (const std::string_view kind : {"context-", "skill-agent-"}) {
    if (!name.starts_with(kind)) continue;
    return parse_number<std::uint64_t>(std::string_view(name).substr(kind.size()));
  }
  return std::nullopt;
}

}  // namespace

// Works in two passes: the first sorts the stored files into readable ones, by turn id, and
// damaged ones, by index. The second walks the engine's turns in order and gives those that no
// readable file has the indexes of the damaged ones.
void mend_stored_turns(const fs::path& session_dir, const EngineSession& engine) {
  std::map<std::string, std::uint64_t> known;
  std::set<std::uint64_t> damaged;
  for (const std::string& name :
       session_turn_files(session_dir.parent_path(), session_dir.filename())) {
    const fs::path file = session_dir / "turns" / name;
    const std::uint64_t index = parse_turn_file_index(name).value();
    try {
      if (const auto stored = read_turn_file(file)) known.emplace(stored->turn.turn_id, index);
    } catch (const MalformedJsonFile& malformed) {
      set_aside(file, malformed.what());
      damaged.insert(index);
    }
  }
  if (damaged.empty()) return;
  auto place = damaged.begin();
  for (DialogTurnData& turn : read_engine_turns(engine, session_dir.filename())) {
    // A known turn moves the free place behind its own index, which keeps the order. With 0 and 3
    // readable and 1 and 2 damaged, two unknown turns after turn 0 get 1 and 2; one more finds no
    // place and isn't stored.
    if (const auto found = known.find(turn.turn_id); found != known.end()) {
      place = damaged.upper_bound(found->second);
    } else if (place != damaged.end()) {
      turn.turn_index = *place++;
      write_session_turn(session_dir.parent_path(), turn, {}, true);
    }
  }
}

std::vector<StoredTurn> read_stored_turns(const fs::path& session_dir,
                                          const std::string& session_id) {
  std::vector<StoredTurn> turns;
  std::set<std::string> ids;
  std::set<std::uint64_t> indexes;
  for (const std::string& name : session_turn_files(session_dir.parent_path(), session_id)) {
    const fs::path file = session_dir / "turns" / name;
    auto stored = read_turn_file(file);
    if (!stored) continue;
    DialogTurnData& turn = stored->turn;
    const std::uint64_t index = turn.turn_index;
    // The index inside the file has to be the one in its name; a name without an index fails here
    // as well.
    if (index != parse_turn_file_index(name)) {
      throw Failure("Invalid persisted turn index in '" + file.string() + "'");
    }
    // The insertions are the test for duplicates: a second turn with index 4, or with an id seen
    // before, can't be inserted, and the whole reading fails.
    if (turn.session_id != session_id || is_blank(turn.turn_id) || !indexes.insert(index).second ||
        !ids.insert(turn.turn_id).second) {
      throw Failure("Ambiguous persisted turn identity in '" + file.string() + "'");
    }
    turns.push_back({file, std::move(turn)});
  }
  return turns;
}

std::optional<StoredMetadata> read_stored_metadata(const fs::path& session_dir) {
  const fs::path path = session_dir / "metadata.json";
  auto bytes = read_json_text(path);
  if (!bytes) return std::nullopt;
  try {
    auto file = parse_record<StoredSessionMetadataFile>(*bytes);
    // The raw bytes stay beside the parsed record, as the cut takes their digest later.
    return StoredMetadata{*std::move(bytes), std::move(file)};
  } catch (const JsonError& error) {
    throw MalformedJsonFile(path, error);
  }
}

std::vector<DialogTurnData> shown_turns(const std::vector<StoredTurn>& turns,
                                        const StoredMetadata& metadata,
                                        const EngineSession& engine) {
  std::vector<ViewTurn> outlines;
  for (const StoredTurn& it : turns) {
    // Id, index, time and kind are enough here, so the contents of the turns aren't copied.
    outlines.push_back({.turn = {.turn_id = it.turn.turn_id,
                                 .turn_index = it.turn.turn_index,
                                 .timestamp = it.turn.timestamp,
                                 .kind = it.turn.kind}});
  }
  SessionMetadata session = metadata.file.session;
  EngineStory::read(engine).show(session, outlines, std::nullopt);
  std::vector<DialogTurnData> shown;
  for (ViewTurn& it : outlines) shown.push_back(std::move(it.turn));
  return shown;
}

std::vector<FileChange> cut_stored_history(const fs::path& session_dir,
                                           const StoredMetadata& metadata,
                                           const std::vector<StoredTurn>& turns,
                                           std::uint64_t boundary, const TurnIds& unstored) {
  std::vector<FileChange> changes;
  std::vector<DialogTurnData> kept;
  RetiredTurns retired = RetiredTurns::read(session_dir);
  for (const std::string& id : unstored) retired.add(id);
  for (const StoredTurn& it : turns) {
    // The boundary itself goes: with 3, turns 0 to 2 stay, while 3 and later lose their files and
    // are listed as retired.
    if (it.turn.turn_index < boundary) {
      kept.push_back(it.turn);
    } else {
      changes.push_back({it.file});
      retired.add(it.turn.turn_id);
    }
  }
  changes.push_back({.path = RetiredTurns::path(session_dir),
                     .content = [text = write_record_pretty(retired) + "\n"] { return text; }});
  const fs::path snapshots = session_dir / "snapshots";
  or_os_error("Cannot read " + snapshots.string(), [&] {
    if (!fs::exists(snapshots)) return;
    for (const fs::path& file : fs::directory_iterator(snapshots)) {
      const auto index = snapshot_index(file);
      // The snapshot with the boundary's own index goes too; files with other kinds of names stay.
      if (index && *index >= boundary) changes.push_back({file});
    }
  });
  for (const fs::path& file : {session_dir / "turn-catalog.json", revert_journal(session_dir)}) {
    if (fs::exists(file)) changes.push_back({file});
  }
  StoredSessionMetadataFile after = metadata.file;
  go_back_to(after.session, kept, unix_milliseconds());
  // If the metadata is written after it was read, its digest no longer fits what is expected here,
  // so newer data isn't silently replaced by a text made from the older one.
  changes.push_back({.path = session_dir / "metadata.json",
                     .content = [text = write_json_pretty(to_json(after)) + "\n"] { return text; },
                     .is_expected = expect_digest(sha256_hex(metadata.bytes))});
  return changes;
}

std::optional<FileChange> cut_checkpoints(const fs::path& path, const TurnCut& cut,
                                          std::vector<CheckpointSnapshot>& removed) {
  const auto bytes = read_json_text(path);
  if (!bytes) return std::nullopt;
  CheckpointIndex index;
  // A list that can't be parsed is set aside and counts as no list, so the cut can go on without
  // it, whereas broken metadata makes its reading throw.
  try {
    index = parse_record<CheckpointIndex>(*bytes);
  } catch (const JsonError& error) {
    set_aside(path, error.what());
    return std::nullopt;
  }
  std::erase_if(index.checkpoints, [&](TurnCheckpointRecord& it) {
    if (!cut.takes(it.turn_id, it.turn_index)) return false;
    // The snapshot is moved out of a record that goes; one that stays has returned before this and
    // keeps its own.
    removed.push_back(std::move(it.snapshot));
    return true;
  });
  // A change is returned even if no record was taken, and the list is then written anew with the
  // same records.
  return FileChange{.path = path,
                    .content = [text = write_record_pretty(index) + "\n"] { return text; },
                    .is_expected = expect_digest(sha256_hex(*bytes))};
}

}  // namespace brask
