#include "base/text/ascii.h"
#include "base/text/trim.h"
#include "chat/live/conversation.h"
#include "chat/live/delivery_target.h"
#include "chat/live/live_sessions.h"
#include "sessions/store/session_store.h"

namespace brask {

namespace {

class EngineConversation : public Conversation {
 public:
  EngineConversation(LiveSessions& sessions, SessionStore& store, EventBus events,
                     std::string session_id)
      : sessions_(sessions),
        store_(store),
        events_(std::move(events)),
        id_(std::move(session_id)) {}

  void start(ConversationPrompt prompt) override {
    const auto metadata = store_.find_metadata(id_, prompt.scope);
    if (is_external_session(id_, metadata) || prompt.agent_type.value_or("").starts_with("acp:")) {
      throw Failure("ACP session '" + id_ + "' cannot be dispatched to built-in brask-kernel");
    }
    const bool is_delivery =
        prompt.metadata && (*prompt.metadata)["origin"].text() == kDeliveryOrigin;
    if (is_delivery) {
      if (!prompt.scope.workspace_id) throw Failure("Missing Chief workspace");
      require_delivery_target(store_, id_, *prompt.scope.workspace_id);
      if (!prompt.shown_text) prompt.shown_text = kDeliveryLabel;
    }
    // That word stands for whatever the session works with.
    if (equal_ignoring_case(trim(prompt.agent_type.value_or("")), "claw")) {
      prompt.agent_type.reset();
    }
    show_images(prompt.metadata, prompt.input.images);
    TurnMetadata told{.user_input = is_delivery ? *prompt.shown_text : prompt.input.text,
                      .original_user_input = std::move(prompt.shown_text),
                      .workspace_path = prompt.scope.workspace_path,
                      .workspace_id = prompt.scope.workspace_id,
                      .remote_connection_id = prompt.scope.remote_connection_id,
                      .user_message_metadata = std::move(prompt.metadata)};
    sessions_.start_turn({.session_id = id_,
                          .scope = std::move(prompt.scope),
                          .agent_type = std::move(prompt.agent_type),
                          .model = std::move(prompt.model),
                          .reasoning_preset = std::move(prompt.reasoning_preset)},
                         prompt.turn_id, std::move(prompt.input), std::move(told), events_,
                         std::move(prompt.result));
  }

  bool has_taken(const std::string& turn_id) override {
    return sessions_.histories().has_taken(id_, turn_id);
  }
  std::optional<std::string> steer(UserInput input, const SessionScope& scope) override {
    sessions_.require_machine(id_, scope);
    return sessions_.try_steer(id_, std::move(input));
  }
  void cancel(const std::string& turn_id) override { sessions_.cancel_turn(id_, turn_id); }
  std::optional<std::string> active_turn() const override { return sessions_.active_turn(id_); }
  std::shared_ptr<SessionEventJournal> events() override {
    return sessions_.journals().get_or_create(id_);
  }

 private:
  LiveSessions& sessions_;
  SessionStore& store_;
  const EventBus events_;
  const std::string id_;
};

}  // namespace

FindConversation engine_conversations(LiveSessions& sessions, SessionStore& store,
                                      const EventBus& events) {
  return [&sessions, &store, events](const std::string& session_id) {
    return std::make_shared<EngineConversation>(sessions, store, events, session_id);
  };
}

}  // namespace brask
