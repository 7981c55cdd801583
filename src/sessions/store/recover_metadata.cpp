/*
 * Rebuilds the record of a session whose metadata can't be parsed. The turns are read first, then
 * the base comes from the index or, failing that, from the turns, and refresh_from_turns() brings
 * its counters and times in line. Writing the result back is a separate last step, and the caller
 * gets the record even if that step fails.
 */
#include "sessions/store/recover_metadata.h"

#include <optional>

#include "base/files/atomic_write_json.h"
#include "base/files/read_file.h"
#include "base/files/readable_json.h"
#include "base/files/replace_file.h"
#include "base/json/elements.h"
#include "base/log/attempt.h"
#include "base/log/log.h"
#include "base/time/wall_clock.h"
#include "sessions/records/session_files.h"
#include "sessions/store/metadata_refresh.h"
#include "sessions/store/turn_files.h"

namespace brask {

namespace fs = std::filesystem;

namespace {

std::optional<SessionMetadata> find_in_index(const fs::path& sessions,
                                             const std::string& session_id) {
  const Json index = readable_json(sessions / "index.json");
  for (const Json& session : elements(index["sessions"])) {
    if (session["sessionId"].text() != session_id) continue;
    try {
      return from_json<SessionMetadata>(session);
    } catch (const JsonError&) {
      break;  // it is made anew from the turns
    }
  }
  return std::nullopt;
}

// Creation time is the first timestamp that isn't zero, while the agent type is that of the last
// user dialog that names one, as later turns overwrite earlier ones.
SessionMetadata from_turns(const std::string& session_id,
                           const std::vector<DialogTurnData>& turns) {
  SessionMetadata session{.session_id = session_id, .session_name = std::string(kNewSessionTitle)};
  for (const DialogTurnData& turn : turns) {
    if (session.created_at == 0) session.created_at = turn.timestamp;
    if (turn.agent_type && turn.kind == DialogTurnKind::user_dialog) {
      session.agent_type = *turn.agent_type;
      session.last_user_dialog_agent_type = turn.agent_type;
    }
  }
  return session;
}

void replace_damaged(const fs::path& path, const SessionMetadata& session,
                     const std::string& damaged) {
  const fs::path aside = path.native() + ".unreadable-" + utc_now("%Y%m%d_%H%M%S");
  // The copy comes before the file is overwritten, so a failure here leaves the damaged text where
  // it was.
  create_file(aside, damaged, kOwnerOnly);
  // Somebody else may have been quicker.
  if (read_file(path) != damaged) return;
  atomic_write_json(path, to_json(StoredSessionMetadataFile{.session = session}),
                    {.mode = kOwnerOnly});
  log_warning("sessions", path.string() + " was damaged and has been made anew; what it held is " +
                              aside.string());
}

}  // namespace

SessionMetadata recover_metadata(const fs::path& sessions, const std::string& session_id,
                                 const std::string& damaged) {
  const auto turns = read_all_session_turns(sessions, session_id);
  auto listed = find_in_index(sessions, session_id);
  SessionMetadata session = listed ? *std::move(listed) : from_turns(session_id, turns);
  if (!turns.empty()) {
    const DialogTurnData& last = turns.back();
    // The time of the last turn is passed rather than the present one, so that recovery doesn't
    // make an old session look just used. Without turns the record stays as the index or the
    // defaults have it.
    refresh_from_turns(session, turns, last.end_time.value_or(last.timestamp));
  }
  // the disk may be full
  attempt("sessions", "",
          [&] { replace_damaged(sessions / session_id / "metadata.json", session, damaged); });
  return session;
}

}  // namespace brask
