// DialogQueue: messages that the user has written behind a running turn and may still sort. They
// live as long as the daemon does.
#pragma once

#include <cstdint>
#include <deque>
#include <memory>
#include <optional>
#include <string>

#include "base/async/fair_mutex.h"
#include "base/containers/bounded_lru_map.h"
#include "base/crypto/random.h"
#include "base/rpc/event_bus.h"
#include "chat/live/conversation.h"
#include "chat/queues/dialog_queue_records.h"

namespace brask {

// A message, with all that it takes to run it.
struct QueuedDialog {
  DialogQueueItem item;
  ConversationPrompt prompt;
};

// The queues of all sessions, for any thread. All but drain() give the session's queue as it is
// now, with what became of the message as the receipt. Throws Failure.
class DialogQueue {
 public:
  DialogQueue(FindConversation find, EventBus events)
      : find_(std::move(find)), events_(std::move(events)) {}

  Json list(const std::string& session_id);
  // Whether a message waits in the session. While one is being started, it isn't known yet whether
  // that has to wait: then this takes as long.
  bool has_waiting(const std::string& session_id);
  Json get(const std::string& session_id, const std::string& turn_id);

  // Starts the message at once when the session is free. One that is known already changes nothing.
  Json submit(const std::string& session_id, QueuedDialog message);
  Json cancel(const std::string& session_id, const std::string& turn_id);
  // Puts a message before another, or at the end. `revision` is that of the queue that the user has
  // seen.
  Json reorder(const std::string& session_id, const std::string& turn_id,
               const std::optional<std::string>& before, std::optional<std::uint64_t> revision);
  // Brings a message forward: into the running turn, or in its place with `interrupt`.
  Json promote(const std::string& session_id, const std::string& turn_id, bool interrupt,
               const std::optional<std::string>& expected_turn);

  // How many sessions have a queue.
  std::size_t count() const { return queues_.lock()->size(); }

  // The session has nothing left to do: starts the next message, if its machine answers.
  void drain(const std::string& session_id);
  // The session is about to be deleted. Starts nothing of it any more.
  void forget(const std::string& session_id);

 private:
  struct Queue {
    const std::string epoch = "epoch-" + new_hex_id();  // no older queue of the session has it
    std::deque<QueuedDialog> waiting;
    BoundedLruMap<std::string, DialogQueueItem> receipts{kMostReceipts};
    std::uint64_t revision = 0;

    std::deque<QueuedDialog>::iterator find(const std::string& turn_id);
    std::optional<DialogQueueItem> known(const std::string& turn_id);
    // Takes the message out of the queue, if it still waits there.
    std::optional<QueuedDialog> take(const std::string& turn_id);
    void keep_receipt(const DialogQueueItem& item);
    // A message waits no more: notes what has become of it.
    void settle(const DialogQueueItem& item);
  };
  using Queues = BoundedLruMap<std::string, std::unique_ptr<Queue>>;

  static constexpr std::size_t kMostReceipts = 128;
  static constexpr std::size_t kMostQueues = 256;

  template <class Work>
  auto with_queue(const std::string& session_id, Work work);
  DialogQueueItem run(const std::string& session_id, Conversation& conversation,
                      QueuedDialog message);
  Json snapshot(const std::string& session_id, std::optional<DialogQueueItem> receipt = {});
  Json tell(const std::string& session_id, DialogQueueItem receipt);

  const FindConversation find_;
  const EventBus events_;
  KeyedMutex<std::string> sessions_;  // held while a message of the session is being started
  Guarded<Queues> queues_{Queues(kMostQueues)};
};

}  // namespace brask
