// The commands by which the user looks at what agents have changed, keeps it or takes it back.
#pragma once

#include <functional>
#include <string>

#include "base/json/path_text.h"
#include "base/rpc/router.h"
#include "changes/review/review_store.h"
#include "workspaces/files/file_routing.h"

namespace brask {

// Edits are decided on as the requests came: what the user has just accepted stays when he rejects
// the rest.
inline constexpr Taking kDecides = saves("edits of a session", {"sessionId", "session_id"});

// The records that a call names. Throws Failure when somebody else has held them for some seconds:
// a window that stands still would keep the user waiting in all others.
OpenReview open_for_user(ReviewStore& reviews, const Call& call);

// What a call names. Both throw Failure when it doesn't.
inline std::string session_of(const Call& call) {
  return call.deciding_text("sessionId", "session_id");
}
inline std::string file_of(const Call& call) {
  return required_path(call.params(), {"filePath", "file_path"});
}

// Whether a session has a turn.
using IsBusy = std::function<bool(const std::string& session_id)>;

// All of them. The store has to outlive the router.
void add_review_commands(Router& router, ReviewStore& reviews, IsBusy is_busy);

// Records edits that the application knows of, and forgets them.
void add_recording_commands(Router& router, ReviewStore& reviews);
void add_decision_commands(Router& router, ReviewStore& reviews);
void add_query_commands(Router& router, ReviewStore& reviews);
// How much the records take up, and getting rid of old ones. The files of users stay as they are.
void add_storage_commands(Router& router, ReviewStore& reviews, IsBusy is_busy);

// Whether an agent works in a working tree of its own, where it's in nobody's way, or why not.
Json isolation(const Json& request, const WorkspaceStore& workspaces);

// Comparing texts, and changing them by what was compared. The files may be on another machine.
// `routing` has to outlive the router.
void add_diff_commands(Router& router, const FileRouting& routing);

}  // namespace brask
