#include "sessions/store/ui_metadata.h"

#include "base/json/record_code.h"
#include "sessions/store/metadata_refresh.h"

namespace brask {

template struct RecordCode<UiSessionMetadataFields>;

namespace {

void merge_title_metadata(SessionMetadata& session, const SessionMetadata& incoming) {
  JsonObject custom = session.custom_members();
  for (const char* name : {"titleSource", "titleKey", "titleParams"}) {
    custom.erase(name);
    if (const Json& value = incoming.custom(name); !value.is_null()) custom.set(name, value);
  }
  session.custom_metadata.reset();
  if (!custom.empty()) session.custom_metadata = std::move(custom);
}

}  // namespace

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
        if (!session.unread_completion && session.custom_metadata &&
            session.custom_metadata->object()) {
          session.custom_metadata->object()->erase("unreadCompletionTarget");
        }
        break;
      case Field::needs_user_attention:
        session.needs_user_attention = incoming.needs_user_attention;
        break;
      case Field::title_metadata:
        merge_title_metadata(session, incoming);
        break;
    }
  }
}

}  // namespace brask
