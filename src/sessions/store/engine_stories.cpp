/*
 * Finds where the engine keeps a session and gives its story, which is read again only when the
 * stamp of the history or of the session meta has changed. The lock is held for looking up and for
 * putting in, not while files are read.
 */
#include "sessions/store/engine_stories.h"

#include "agent/turn/session_meta.h"
#include "base/failure.h"
#include "sessions/records/session_id.h"

namespace brask {

namespace {

// A record may name anything as the parent, a room as well.
bool can_name_session(const std::string& id) try {
  validate_session_id(id);
  return true;
} catch (const Failure&) {
  return false;
}

}  // namespace

std::shared_ptr<const EngineStory> EngineStories::of(const SessionMetadata& session) {
  EngineSession engine = sessions_.of(session.session_id);
  const auto parent = session.parent_session_id();
  // A parent counts only while the session has no engine directory of its own.
  if (parent && can_name_session(*parent) && !std::filesystem::exists(engine.directory())) {
    engine = sessions_.of(*parent).helper(session.session_id);
  }
  // Taken before reading: if a file changes in between, the story is kept under the older stamp
  // and the next call reads again.
  const std::array stamps = {json_file_stamp(engine.history()),
                             json_file_stamp(SessionMeta::path(engine))};
  {
    const auto known = known_.lock();
    const Known* before = known->find(session.session_id);
    if (before && before->stamps == stamps) return before->story;
  }
  auto story = std::make_shared<const EngineStory>(EngineStory::read(engine));
  known_.lock()->put(session.session_id, {stamps, story});
  return story;
}

}  // namespace brask
