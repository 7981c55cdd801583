/*
 * Keeps one saved record of the control conversation: commands make it, replace it, and add to it
 * what was spoken. Each change is decided twice, first on what get() gives, which saves a write
 * when nothing is to be done, and again within change(), as another call may have been quicker.
 * The counters of Activity rise within change(), and only where something was really added.
 */
#include "chat/continuity/control_conversation.h"

#include <algorithm>

#include "base/crypto/random.h"
#include "base/json/first_member.h"
#include "base/json/record_code.h"
#include "base/text/utf8.h"
#include "base/time/wall_clock.h"

namespace brask {

template struct RecordCode<ControlConversationRecord>;

namespace {

// Has no exchanges, so assigning it over a record drops what was said in the one before.
ControlConversationRecord conversation_of(std::string session,
                                          const std::filesystem::path& directory) {
  return {.session_id = std::move(session),
          .workspace_id = "control-conversation",
          .workspace_path = to_utf8(directory.native())};
}

// The conversation as it is, or a new one in place of what is `outdated`.
Json current(ControlConversation& conversation, const std::filesystem::path& directory,
             Activity& activity, const auto& outdated) {
  // Done on each call, so that a directory removed since comes back even when the conversation
  // stays.
  std::filesystem::create_directories(directory);
  auto record = *conversation.get();
  if (outdated(record)) {
    record = conversation.change([&](ControlConversationRecord& now) {
      // Two calls may both want 'ctrl-a' replaced. The first makes 'ctrl-b'; the second then finds
      // that not outdated and answers with it, instead of making a third.
      if (!outdated(now)) return now;
      now = conversation_of("ctrl-" + new_hex_id(), directory);
      ++activity.sessions_created;
      return now;
    });
  }
  return {{"sessionId", record.session_id},
          {"workspaceId", record.workspace_id},
          {"workspacePath", record.workspace_path}};
}

Json record_exchange(Call& call, ControlConversation& conversation,
                     const std::filesystem::path& directory, Activity& activity) {
  const auto session = call.optional_deciding_text("sessionId", "session_id");
  const auto id = call.optional_deciding_text("exchangeId", "exchange_id");
  if (!session || !id) throw Failure("session_id and exchange_id are required");
  // A text that is missing under all its names is saved as an empty one.
  const auto said = [&](MemberNames names) {
    return std::string(deciding_text(call.params(), names).value_or(""));
  };
  const auto is_same = [&](const VoiceExchangeEntry& it) { return it.exchange_id == *id; };
  if (std::ranges::any_of(conversation.get()->exchanges, is_same)) return nullptr;
  conversation.change([&](ControlConversationRecord& now) {
    // When there is no conversation yet, the caller's session becomes it. Otherwise the exchange
    // is added even if its session is another, and keeps that id for itself.
    if (now.session_id.empty()) now = conversation_of(*session, directory);
    if (std::ranges::any_of(now.exchanges, is_same)) return;
    now.exchanges.push_back(
        {.exchange_id = *id,
         .session_id = *session,
         .user_text = said({"userText", "user_text", "transcript", "userMessage"}),
         .assistant_text = said({"assistantText", "assistant_text", "response", "assistantReply"}),
         .recorded_at_ms = static_cast<std::uint64_t>(unix_milliseconds())});
    ++activity.messages_processed;
  });
  return nullptr;
}

}  // namespace

void add_control_conversation_commands(Router& router, ControlConversation& conversation,
                                       const std::filesystem::path& directory, Activity& activity) {
  // The directory is copied into the handlers, because what the reference means may end before the
  // router does.
  router.add("ensure_control_conversation", [&, directory](Call&) {
    return current(conversation, directory, activity,
                   [](const ControlConversationRecord& it) { return it.session_id.empty(); });
  });
  router.add("create_control_conversation", [&, directory](Call& call) {
    const auto expected = call.optional_deciding_text("expectedSessionId", "expected_session_id");
    if (!expected) throw Failure("The current control conversation is required");
    return current(conversation, directory, activity, [&](const ControlConversationRecord& it) {
      return it.session_id.empty() || it.session_id == *expected;
    });
  });
  router.add("record_voice_exchange", [&, directory](Call& call) {
    return record_exchange(call, conversation, directory, activity);
  });
}

}  // namespace brask
