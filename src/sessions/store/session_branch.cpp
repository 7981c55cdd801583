#include "sessions/store/session_branch.h"

#include <algorithm>
#include <ranges>

#include "base/text/fill_in.h"
#include "base/text/trim.h"
#include "base/time/wall_clock.h"
#include "sessions/records/external_binding.h"
#include "sessions/records/session_id.h"
#include "sessions/store/catalog_events.h"
#include "sessions/store/engine_turns.h"
#include "sessions/store/metadata_refresh.h"
#include "sessions/store/session_state.h"
#include "sessions/store/session_title.h"
#include "sessions/store/stored_sessions.h"
#include "sessions/store/turn_files.h"
#include "sessions/store/turn_repair.h"

namespace brask {

namespace fs = std::filesystem;

namespace {

// The record of the branch, as yet without an id, a name and an origin. It stands for itself,
// whatever the source belongs to.
SessionMetadata independent_copy(const SessionMetadata& source, bool has_turns) {
  SessionMetadata branch = source;
  branch.relationship.reset();
  branch.session_kind = SessionKind::standard;
  branch.status = SessionStatus::active;
  branch.unread_completion.reset();
  branch.needs_user_attention.reset();
  std::erase_if(branch.tags, [](const std::string& tag) {
    constexpr auto kKinds = words(SessionRelationshipKind());
    return std::ranges::find(kKinds, tag) != kKinds.end();
  });
  for (const char* name : {"kind", "parentSessionId", "parentRequestId", "parentDialogTurnId",
                           "parentTurnIndex", "parentToolCallId", "subagentType"}) {
    branch.set_custom(name, Json());
  }
  begin_anew_with_external_agent(branch, has_turns);
  return branch;
}

void keep_up_to(std::vector<DialogTurnData>& turns, std::string_view last_turn_id,
                const std::string& source_id) {
  last_turn_id = trim(last_turn_id);
  if (last_turn_id.empty()) throw Failure("source_turn_id cannot be empty");
  const auto last = std::ranges::find(turns, last_turn_id, &DialogTurnData::turn_id);
  if (last == turns.end()) {
    throw Failure(fill_in("Turn '{}' not found in session '{}'", last_turn_id, source_id));
  }
  turns.erase(last + 1, turns.end());
}

}  // namespace

SessionMetadata branch_session(SessionStore& sessions, SessionTurns& turns,
                               const std::string& source_id, const SessionScope& scope,
                               const std::optional<std::string>& last_turn_id,
                               const EventBus& events) {
  const MetadataFiles& metadata = sessions.stored().metadata;
  const auto found = sessions.find_directory(source_id, scope);
  const auto source = found ? metadata.read(*found, source_id) : std::nullopt;
  if (!source) throw Failure("Source session not found: '" + source_id + "'");
  const fs::path& directory = *found;
  std::vector<DialogTurnData> copied = turns.load_whole(source_id, scope);
  // Very old turns have an id only for the engine, and that is made of the place they had.
  for (DialogTurnData& turn : copied) turn.turn_id = engine_turn_id(turn);
  if (last_turn_id) keep_up_to(copied, *last_turn_id, source_id);

  JsonObject origin = {{"sessionId", source_id}, {"turnId", nullptr}, {"turnIndex", nullptr}};
  if (!copied.empty()) {
    origin.set("turnId", copied.back().turn_id);
    origin.set("turnIndex", copied.back().turn_index);
  }
  SessionMetadata branch = independent_copy(*source, !copied.empty());
  branch.session_id = new_session_id();
  const EngineSession engine_session = sessions.engine_sessions().of(branch.session_id);
  // All of it comes to its place at once: what a crash leaves elsewhere goes with the next sweep.
  const UnfinishedSessions unfinished(directory);
  try {
    for (std::size_t at = 0; at < copied.size(); ++at) {
      DialogTurnData& turn = copied[at];
      turn.session_id = branch.session_id;
      turn.turn_index = at;
      // It may be going on in the source, but not here.
      if (turn.status == TurnStatus::inprogress) settle_interrupted_turn(turn, std::nullopt);
      write_session_turn(unfinished.directory, turn);
    }
    // What the user has forbidden in the source is forbidden in the branch, from its first moment.
    std::optional<std::string> mode;
    try {
      mode = stored_permission_mode(directory / source_id / "state.json");
    } catch (const Failure&) {
      mode = "ask";  // nobody can tell what that was
    }
    if (mode) write_permission_mode(unfinished.directory / branch.session_id / "state.json", mode);
    // Where that isn't possible, the engine begins with the turns as they are stored, which have
    // less.
    std::vector<std::string> last_turns;
    for (const DialogTurnData& turn : copied | std::views::reverse) {
      last_turns.push_back(turn.turn_id);
      // The engine knows nothing of commands that the application carries out.
      if (turn.kind == DialogTurnKind::user_dialog) break;
    }
    copy_engine_history(sessions.engine_sessions().of(source_id), engine_session, last_turns);
    const auto lock = metadata.lock(directory);
    const BranchTitle title = branch_title(*source, metadata.read_all(directory));
    branch.session_name = fill_in("{} ({})", title.base, title.number);
    origin.set("baseTitle", title.base);
    branch.set_custom("forkOrigin", std::move(origin));
    branch.created_at = branch.last_active_at = unix_milliseconds();
    refresh_from_turns(branch, copied, branch.created_at);
    metadata.write(unfinished.directory, branch);
    fs::rename(unfinished.directory / branch.session_id, directory / branch.session_id);
    metadata.write(directory, branch);
  } catch (...) {
    std::error_code ignored;
    fs::remove_all(directory / branch.session_id, ignored);
    fs::remove_all(engine_session, ignored);
    throw;
  }
  if (auto settled = sessions.settle(branch.session_id, scope)) branch = *std::move(settled);
  emit_session_created(events, branch);
  return branch;
}

}  // namespace brask
