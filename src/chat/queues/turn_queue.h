// TurnQueue: prompts for busy sessions, which run as soon as these are free, also after a crash.
#pragma once

#include <filesystem>
#include <string>
#include <string_view>

#include "base/async/fair_mutex.h"
#include "base/files/saved_document.h"
#include "base/rpc/event_bus.h"
#include "chat/live/conversation.h"
#include "chat/queues/turn_queue_records.h"

namespace brask {

// For any thread. Several processes may share the file: a prompt is started by one of them.
class TurnQueue {
 public:
  // Touches nothing yet.
  TurnQueue(std::filesystem::path file, FindConversation find, EventBus events)
      : file_(std::move(file), {kOwnerOnly}), find_(std::move(find)), events_(std::move(events)) {}

  // What was being started when a process died may have run or not: the user has to see to it.
  void recover();

  // Starts the prompt at once, has it steer the running turn, or lets it wait. Gives what became
  // of it. Throws Failure when it can't be started; then it doesn't wait either.
  BraskTurnQueuePrompt enqueue(BraskTurnQueuePrompt prompt);

  std::vector<BraskTurnQueuePrompt> list(std::string_view session_id) const;
  bool has_waiting(std::string_view session_id) const;

  // These change only prompts that wait. False when it doesn't.
  bool cancel(std::string_view id);
  // Nothing to tell of that job any more.
  struct Retracted {
    std::vector<std::string> cancelled;
    std::size_t prompts = 0;
  };
  Retracted cancel_job(std::string_view session_id, std::string_view job);
  // Brings the prompt forward: into the running turn, or in its place with `interrupt`. Nothing
  // when it doesn't wait.
  std::optional<BraskTurnQueuePrompt> set_mode(std::string_view id, const std::string& mode,
                                               bool interrupt);

  // Starts what waits for the session, as long as that is free.
  void drain(const std::string& session_id);
  // The session is deleted, and all that waits for it.
  void forget(const std::string& session_id);

 private:
  template <class Change>
  auto change(const std::string& session_id, Change change, std::string_view also_shown = "");
  std::optional<BraskTurnQueuePrompt> take_next(const std::string& session_id);
  BraskTurnQueuePrompt as_it_is(const BraskTurnQueuePrompt& prompt) const;
  std::optional<BraskTurnQueuePrompt> find_waiting(std::string_view id) const;
  BraskTurnQueuePrompt settle(BraskTurnQueuePrompt prompt, std::string_view status);

  FairMutex order_;  // of the events, which is that of the changes
  SavedDocument<BraskTurnQueueFile> file_;
  const FindConversation find_;
  const EventBus events_;
};

}  // namespace brask
