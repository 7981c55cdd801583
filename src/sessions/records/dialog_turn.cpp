/*
 * Instantiates the JSON code of the turn records and turns a stored user message into one whose
 * content is plain text.
 */
#include "sessions/records/dialog_turn.h"

#include "base/json/record_code.h"
#include "sessions/records/user_content.h"

namespace brask {

template struct RecordCode<DialogTurnData>;
template struct RecordCode<StoredDialogTurnFile>;
template struct RecordCode<ToolResultData>;

UserMessageData UserMessageData::from(ReadAs stored) {
  UserMessageData message;
  message.id = std::move(stored.id);
  message.timestamp = stored.timestamp;
  message.metadata = std::move(stored.metadata);
  message.others = std::move(stored.others);
  if (const auto text = stored.content.text()) {
    message.content = *text;
  } else if (!stored.content.is_null()) {
    message.content = readable_user_content(stored.content);
    // The text must be made before this moves the content away. Any "contentBlocks" that was
    // stored beside it is replaced.
    message.others.set("contentBlocks", std::move(stored.content));
  }
  return message;
}

}  // namespace brask
