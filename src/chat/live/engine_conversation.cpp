/*
 * Lets callers talk to a session of the built-in engine through the Conversation interface. A
 * prompt passes through start(), which refuses sessions of other agents, checks deliveries,
 * settles mode and images, and then hands everything to LiveSessions. The objects hold no state of
 * a turn themselves, only references and the id, so several for the same session work alike.
 * hold() is the other main path: it shuts the session in this process first, and then against
 * other processes by a file lock.
 */
#include <utility>

#include "agent/modes/agent_modes.h"
#include "agent/turn/turn_lock.h"
#include "base/async/cancel.h"
#include "base/json/first_member.h"
#include "base/text/trim.h"
#include "chat/live/conversation.h"
#include "chat/live/delivery_target.h"
#include "chat/live/live_sessions.h"
#include "sessions/store/session_store.h"

namespace brask {

namespace {

// Moves the images out of the contexts into `input.images`. Without contexts it returns at once,
// so the check at the end concerns only prompts that had some: blank text with contexts that yield
// no image throws, unless an image was there already.
void read_images(UserInput& input) {
  if (input.image_contexts.empty()) return;
  // The exchange leaves the contexts empty, so a second call with the same input would add nothing
  // twice.
  for (Json& image : extract_image_parts({{"images", std::exchange(input.image_contexts, {})}})) {
    input.images.push_back(std::move(image));
  }
  if (is_blank(input.text) && input.images.empty()) throw Failure("userInput cannot be empty");
}

class EngineConversation : public Conversation {
 public:
  EngineConversation(LiveSessions& sessions, SessionStore& store, EventBus events,
                     std::string session_id)
      : sessions_(sessions),
        store_(store),
        events_(std::move(events)),
        id_(std::move(session_id)) {}

  // Everything that can refuse the prompt comes before start_turn(), so a refused prompt starts no
  // turn. The members of `prompt` are moved out bit by bit, which makes the order of the steps
  // matter.
  void start(ConversationPrompt prompt) override {
    const auto metadata = store_.find_metadata(id_, prompt.scope);
    std::optional<std::string>& mode = prompt.terms.agent_type;
    if (is_external_session(id_, metadata) || mode.value_or("").starts_with("acp:")) {
      throw Failure("ACP session '" + id_ + "' cannot be dispatched to built-in brask-kernel");
    }
    const std::string origin(prompt.metadata ? (*prompt.metadata)["origin"].text().value_or("")
                                             : "");
    const bool is_delivery = origin == kDeliveryOrigin;
    // A delivery has to name its workspace, because the target is checked against it. The label
    // stands in when the caller gives no text to show, so `shown_text` is set from here on for
    // each delivery.
    if (is_delivery) {
      if (!prompt.scope.workspace_id) throw Failure("Missing Chief workspace");
      require_delivery_target(store_, id_, *prompt.scope.workspace_id);
      if (!prompt.shown_text) prompt.shown_text = kDeliveryLabel.in();
    }
    // Who asks for the usual agent means whatever mode the session works in, unless he has chosen
    // it.
    const Json& said = prompt.metadata ? *prompt.metadata : Json();
    // A preset in the metadata, under either spelling, counts as chosen and leaves the mode alone.
    if (!first_text(said, {"kernelPreset", "kernel_preset"}) &&
        mode_id(mode.value_or("")) == "standard") {
      mode.reset();
    }
    read_images(prompt.input);
    show_images(prompt.metadata, prompt.input.images);
    // Members are initialized in the order written: `user_input` copies the shown text before the
    // next line moves it away. The scope is copied here too, since start_turn() gets the original
    // by move. For a delivery both texts are thus the shown one, while the engine still receives
    // the full input.
    TurnMetadata told{.user_input = is_delivery ? *prompt.shown_text : prompt.input.text,
                      .original_user_input = std::move(prompt.shown_text),
                      .workspace_path = prompt.scope.workspace_path,
                      .workspace_id = prompt.scope.workspace_id,
                      .remote_connection_id = prompt.scope.remote_connection_id,
                      .user_message_metadata = std::move(prompt.metadata)};
    sessions_.start_turn(
        {.session_id = id_, .scope = std::move(prompt.scope), .terms = std::move(prompt.terms)},
        {.id = std::move(prompt.turn_id),
         .input = std::move(prompt.input),
         .metadata = std::move(told),
         .is_news = is_delivery || origin == kJobOrigin,
         .result = std::move(prompt.result)},
        events_);
  }

  bool has_taken(const std::string& turn_id) override {
    return sessions_.histories().has_taken(id_, turn_id);
  }
  bool take_back(const std::string& turn_id, const std::function<bool(UserInput)>& keep) override {
    return sessions_.histories().take_back(id_, turn_id, keep);
  }
  // Reads images as start() does, so contexts that yield nothing fail here too when the text is
  // blank.
  std::optional<std::string> steer(UserInput input, const SessionScope& scope) override {
    sessions_.require_machine(id_, scope);
    read_images(input);
    return sessions_.try_steer(id_, std::move(input));
  }
  DialogCancelStatus cancel(const std::string& turn_id) override {
    return sessions_.cancel_turn(id_, turn_id);
  }
  std::optional<std::string> cancel_all() override { return sessions_.cancel_session(id_); }
  std::optional<std::string> active_turn() const override { return sessions_.active_turn(id_); }
  bool is_at_work() const override { return sessions_.is_at_work(id_); }
  // A turn of this process is ruled out first, as the look at the session's directory is meant to
  // tell of other processes. The qualified name is needed because the member has_turn() hides the
  // free function.
  bool is_busy_elsewhere() const override {
    return !active_turn() && brask::has_turn(store_.engine_sessions().of(id_));
  }
  bool has_turn(const std::string& turn_id) const override {
    return sessions_.owns_turn(id_, turn_id);
  }

  bool is_waiting(const std::string& id) const override { return sessions_.is_waiting(id_, id); }

  // Returns null when the session can't be had alone. Otherwise the pointer owns both the closure
  // here and the lock, and they last until its last copy is gone. Members are destroyed in
  // reverse, so the file lock goes first.
  std::shared_ptr<void> hold() override {
    struct Alone {
      LiveSessions::Closed here;
      std::optional<FileLock> there = {};  // in other processes
    };
    auto here = sessions_.close_if_idle(id_);
    if (!here) return nullptr;
    const auto alone = std::make_shared<Alone>(*std::move(here));
    const EngineSession directory = store_.engine_sessions().of(id_);
    // Without notes no lock is tried, and the closure in this process is all that's held.
    if (!std::filesystem::exists(directory.notes())) return alone;
    if ((alone->there = try_lock_turns(directory))) return alone;
    // Someone else has the lock. Waiting makes sense only if the record says that the last turn is
    // over; with no record, no last turn or one in progress, the answer is null at once.
    const auto session = store_.find_metadata(id_);
    const auto& last = session ? session->last_turn : std::nullopt;
    if (!last || last->status == TurnStatus::inprogress) return nullptr;
    // The last turn of another process has told its end, and still tidies up.
    alone->there = within(std::chrono::seconds(5), [&] { return wait_for_turn(directory); });
    // If five seconds brought no lock, dropping `alone` gives up the closure here as well.
    return alone->there ? alone : nullptr;
  }

 private:
  LiveSessions& sessions_;
  SessionStore& store_;
  const EventBus events_;
  const std::string id_;
};

}  // namespace

// The result keeps references to `sessions` and `store`, which have to outlive it, but its own
// copy of `events`. Each lookup makes a new object, whether or not the session is open.
FindConversation engine_conversations(LiveSessions& sessions, SessionStore& store,
                                      const EventBus& events) {
  return FindConversation(
      [&sessions, &store, events](const std::string& id, const std::string&) {
        return std::make_shared<EngineConversation>(sessions, store, events, id);
      },
      [&sessions](const std::string& id) { return sessions.is_open(id); });
}

}  // namespace brask
