/*
 * Settles which turns leave a session when the chat goes back to the moment before one of them,
 * and throws Failure where the request and the session disagree. The turns are read first, as the
 * later steps work on them. The target is then looked up among the stored turns, or taken from its
 * checkpoint when it isn't stored. The ids retired there finally divide the turns into gone and
 * kept.
 */
#include "changes/rewind/rewind_target.h"

#include <algorithm>
#include <limits>

#include "base/containers/add_once.h"
#include "base/crypto/encoding.h"
#include "base/crypto/hash.h"
#include "base/text/trim.h"
#include "changes/rewind/session_rewind.h"
#include "sessions/store/session_view.h"

namespace brask {

namespace fs = std::filesystem;

namespace {

// By this the application and we see that we mean the same turns: it makes its own in the same way
// from their indexes.
std::string catalog_revision(const std::vector<std::uint64_t>& turns) {
  Sha256 hash;
  const auto add = [&](std::uint64_t number) {
    std::string bytes;
    // The lowest byte goes first, whatever the machine's own order: 258 becomes 2, 1 and six
    // zeros.
    for (int byte = 0; byte < 8; ++byte) bytes += static_cast<char>(number >> (8 * byte));
    hash.add(bytes);
  };
  // The count leads, then each position with its index: turns 0 and 2 are hashed as 2, 0, 0, 1, 2.
  // Another order gives another revision.
  add(turns.size());
  for (std::size_t at = 0; at < turns.size(); ++at) {
    add(at);
    add(turns[at]);
  }
  return "v2-" + to_hex(hash.digest());
}

// The caller may have read the stored turns, or what is shown of the session.
bool is_known(const std::string& revision, const std::string& session_id, const KnownTurns& turns) {
  std::vector<std::uint64_t> stored, shown;
  for (const StoredTurn& it : turns.stored) stored.push_back(it.turn.turn_index);
  for (const DialogTurnData& it : turns.shown) shown.push_back(it.turn_index);
  // Any one match is enough, and the catalog is built only when neither list of indexes fits.
  return revision == catalog_revision(stored) || revision == catalog_revision(shown) ||
         build_turn_catalog(session_id, turns.shown)["revision"].text() == revision;
}

}  // namespace

Failure no_checkpoint() {
  return Failure(
      "Nothing was kept of the moment before this message, so there is no way back to it");
}

KnownTurns read_turns(const fs::path& session_dir, const EngineSession& engine,
                      const RewindSessionToTurnRequest& request, const StoredMetadata& metadata,
                      const std::optional<std::string>& workspace_id) {
  const auto& of_session = metadata.file.session.workspace_id;
  // Only two named workspaces can clash: a request without one, or a session whose own is absent
  // or empty, passes.
  if (workspace_id && !of_session.value_or("").empty() && of_session != workspace_id) {
    throw Failure("Requested workspace does not match the session workspace");
  }
  KnownTurns turns{.stored = read_stored_turns(session_dir, request.session_id)};
  turns.shown = shown_turns(turns.stored, metadata, engine);
  const auto& expected = request.expected_catalog_revision;
  if (expected && !is_known(*expected, request.session_id, turns))
    throw Failure("Session rewind target is stale");
  return turns;
}

RewindTarget find_target(const RewindSessionToTurnRequest& request,
                         const TurnCheckpointRecord* checkpoint,
                         const std::vector<TurnCheckpointRecord>& checkpoints,
                         const KnownTurns& turns) {
  RewindTarget target;
  const auto retire = [&](const std::string& id) { add_once(target.retired, id); };
  const auto stored = std::ranges::find_if(turns.stored, [&](const StoredTurn& it) {
    return it.turn.turn_id == request.target_turn_id;
  });
  if (stored == turns.stored.end()) {
    // Without a stored turn only the checkpoint can tell the index, and the message and images
    // stay empty.
    if (!checkpoint) throw no_checkpoint();
    target.index = checkpoint->turn_index;
    for (const TurnCheckpointRecord& it : checkpoints) {
      if (it.turn_index >= target.index) retire(it.turn_id);
    }
  } else {
    // The cast below would cut a larger index: 4294967296 would become 0, and every shown turn
    // would be retired.
    if (stored->turn.turn_index > std::numeric_limits<std::uint32_t>::max()) {
      throw Failure("Rewind target index exceeds the checkpoint index range");
    }
    target.index = static_cast<std::uint32_t>(stored->turn.turn_index);
    const UserMessageData& said = stored->turn.user_message;
    if (!is_blank(said.content)) target.message = said.content;
    if (said.metadata) target.images = (*said.metadata)["images"];
    for (const DialogTurnData& it : turns.shown) {
      if (it.turn_index >= target.index) retire(it.turn_id);
    }
  }
  // The lists searched above need not hold the target itself, so it is added here; add_once keeps
  // it from being there twice.
  retire(request.target_turn_id);
  const auto& expected = request.expected_storage_turn_index;
  if (expected && *expected != target.index) {
    throw Failure("expected turn index " + std::to_string(*expected) + " but target is " +
                  std::to_string(target.index));
  }
  return target;
}

TurnCut cut_at(const RewindTarget& target, const TurnCheckpointRecord* checkpoint,
               const KnownTurns& turns, const SessionTree* history) {
  // The index in the checkpoint may differ from the stored one, so both are carried along.
  TurnCut cut{.gone = {target.retired.begin(), target.retired.end()},
              .stored_index = target.index,
              .engine_index = checkpoint ? checkpoint->turn_index : target.index};
  for (const DialogTurnData& it : turns.shown) {
    if (!cut.gone.contains(it.turn_id)) cut.kept.insert(it.turn_id);
  }
  if (!history) return cut;
  // The chat may have gone back before, so that a turn that goes now has the number of another.
  // What that had done may be there again, by an undo.
  for (const auto& entry : history->entries()) {
    if (!entry->turn_id) continue;
    // The walk ends at the first turn that goes: with entries of a, b, c and c gone, a and b are
    // kept even if b is no longer shown, and nothing behind c is looked at.
    if (cut.gone.contains(*entry->turn_id)) break;
    cut.kept.insert(*entry->turn_id);
  }
  return cut;
}

}  // namespace brask
