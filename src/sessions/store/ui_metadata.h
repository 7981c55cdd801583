// What of a session's metadata the user interface owns, and may change by itself.
#pragma once

#include <array>
#include <vector>

#include "sessions/records/session_metadata.h"

namespace brask {

enum class UiSessionMetadataField {
  session_name,
  tags,
  todos,
  review_action_state,
  unread_completion,
  needs_user_attention,
  title_metadata,  // how the title came about, which is custom metadata
};
constexpr auto words(UiSessionMetadataField) {
  return std::array{
      "sessionName",        "tags",         "todos", "reviewActionState", "unreadCompletion",
      "needsUserAttention", "titleMetadata"};
}
using UiSessionMetadataFields = std::vector<UiSessionMetadataField>;

// Takes over those fields, missing ones as well, and leaves all others alone.
void merge_ui_metadata(SessionMetadata& session, const SessionMetadata& incoming,
                       const UiSessionMetadataFields& fields);

}  // namespace brask
