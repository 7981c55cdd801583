/*
 * Copies the listed fields from the incoming metadata into the stored ones, one by one, so that an
 * empty incoming value clears the stored one and a field that isn't listed keeps its value.
 */
#include "sessions/store/ui_metadata.h"

#include "base/json/record_code.h"
#include "sessions/store/metadata_refresh.h"

namespace brask {

template struct RecordCode<UiSessionMetadataFields>;

void merge_ui_metadata(SessionMetadata& session, const SessionMetadata& incoming,
                       const UiSessionMetadataFields& fields) {
  using Field = UiSessionMetadataField;
  for (const Field field : fields) {
    switch (field) {
      case Field::session_name:
        session.session_name = incoming.session_name;
        break;
      case Field::tags:
        session.tags = incoming.tags;
        break;
      case Field::todos:
        session.todos = incoming.todos;
        break;
      case Field::review_action_state:
        session.review_action_state = incoming.review_action_state;
        break;
      case Field::unread_completion:
        session.unread_completion = incoming.unread_completion;
        forget_own_mark(session);
        // Without a mark its target has no meaning, so the custom entry is reset along with it.
        if (!session.unread_completion) session.set_custom("unreadCompletionTarget", Json());
        break;
      case Field::needs_user_attention:
        session.needs_user_attention = incoming.needs_user_attention;
        break;
      case Field::title_metadata:
        // The title's origin has no member of its own but lies in three custom entries, which are
        // copied together so that they keep describing the same title.
        for (const char* name : {"titleSource", "titleKey", "titleParams"}) {
          session.set_custom(name, incoming.custom(name));
        }
        break;
    }
  }
}

}  // namespace brask
