#include "chat/queues/dialog_queue.h"

#include <algorithm>

#include "sessions/place/work_place.h"

namespace brask {

namespace {

constexpr std::size_t kCapacity = 64;

// Makes room for one more by dropping the oldest that may go, where there is one.
template <class Map, class MayGo>
void make_room(Map& map, std::size_t capacity, MayGo may_go) {
  if (map.size() < capacity) return;
  const auto found =
      std::find_if(map.begin(), map.end(), [&](auto& it) { return may_go(it.second); });
  if (found != map.end()) map.erase(std::string(found->first));
}

}  // namespace

std::deque<QueuedDialog>::iterator DialogQueue::Queue::find(const std::string& turn_id) {
  return std::ranges::find_if(waiting, [&](const auto& it) { return it.item.turn_id == turn_id; });
}

std::optional<DialogQueueItem> DialogQueue::Queue::known(const std::string& turn_id) {
  if (const auto found = find(turn_id); found != waiting.end()) return found->item;
  const DialogQueueItem* receipt = receipts.find(turn_id);
  return receipt ? std::optional(*receipt) : std::nullopt;
}

std::optional<QueuedDialog> DialogQueue::Queue::take(const std::string& turn_id) {
  const auto found = find(turn_id);
  if (found == waiting.end()) return std::nullopt;
  QueuedDialog taken = std::move(*found);
  waiting.erase(found);
  return taken;
}

void DialogQueue::Queue::settle(const DialogQueueItem& item) {
  ++revision;
  take(item.turn_id);
  keep_receipt(item);
}

void DialogQueue::Queue::keep_receipt(const DialogQueueItem& item) {
  receipts.erase(item.turn_id);
  make_room(receipts, kMostReceipts, [](const DialogQueueItem& it) {
    return it.status != DialogQueueStatus::queued && it.status != DialogQueueStatus::blocked;
  });
  receipts.put(item.turn_id, item);
}

template <class Work>
auto DialogQueue::with_queue(const std::string& session_id, Work work) {
  const auto queues = queues_.lock();
  if (const auto* queue = queues->find(session_id)) return work(**queue);
  make_room(*queues, kMostQueues, [](const auto& it) { return it->waiting.empty(); });
  return work(*queues->put(session_id, std::make_unique<Queue>()));
}

Json DialogQueue::snapshot(const std::string& session_id, std::optional<DialogQueueItem> receipt) {
  DialogQueueSnapshot now{.session_id = session_id,
                          .active_turn_id = find_(session_id)->active_turn(),
                          .supports_reorder = true,
                          .capacity = kCapacity,
                          .receipt = std::move(receipt)};
  with_queue(session_id, [&](const Queue& queue) {
    now.queue_epoch = queue.epoch;
    now.revision = queue.revision;
    now.used = queue.waiting.size();
    for (const QueuedDialog& it : queue.waiting) now.items.push_back(it.item);
  });
  return to_json(now);
}

Json DialogQueue::tell(const std::string& session_id, DialogQueueItem receipt) {
  Json now = snapshot(session_id, std::move(receipt));
  events_.emit("agentic://dialog-queue-updated", now);
  return now;
}

Json DialogQueue::list(const std::string& session_id) { return snapshot(session_id); }

bool DialogQueue::has_waiting(const std::string& session_id) {
  const auto alone = sessions_.lock(session_id);
  return with_queue(session_id, [](const Queue& queue) { return !queue.waiting.empty(); });
}

Json DialogQueue::get(const std::string& session_id, const std::string& turn_id) {
  return snapshot(session_id,
                  with_queue(session_id, [&](Queue& queue) { return queue.known(turn_id); }));
}

Json DialogQueue::submit(const std::string& session_id, QueuedDialog message) {
  std::optional alone = sessions_.lock(session_id);
  const auto conversation = find_(session_id);
  const bool running = conversation->active_turn().has_value();
  bool waits = false;
  const auto known = with_queue(session_id, [&](Queue& queue) {
    auto known = queue.known(message.item.turn_id);
    if (known) return known;
    if (queue.waiting.size() >= kCapacity) throw Failure("Dialog queue is at capacity");
    waits = running || !queue.waiting.empty();
    if (waits) {
      ++queue.revision;
      queue.waiting.push_back(message);
      queue.keep_receipt(message.item);
    }
    return known;
  });
  if (known) return snapshot(session_id, known);
  if (waits) {
    Json told = tell(session_id, message.item);
    if (running) return told;
    alone.reset();
    drain(session_id);  // those before it may have waited for their machine
    return get(session_id, message.item.turn_id);
  }
  return tell(session_id, run(session_id, *conversation, std::move(message)));
}

// It waits no more then. Throws Failure when it can't be run; then the queue is as it was.
DialogQueueItem DialogQueue::run(const std::string& session_id, Conversation& conversation,
                                 QueuedDialog message) {
  message.prompt.takes_stored_model = true;
  conversation.start(std::move(message.prompt));
  message.item.status = DialogQueueStatus::started;
  message.item.reason.reset();
  with_queue(session_id, [&](Queue& queue) { queue.settle(message.item); });
  return std::move(message.item);
}

Json DialogQueue::cancel(const std::string& session_id, const std::string& turn_id) {
  const auto alone = sessions_.lock(session_id);
  std::optional<DialogQueueItem> known;
  const bool cancelled = with_queue(session_id, [&](Queue& queue) {
    const auto taken = queue.take(turn_id);
    known = taken ? taken->item : queue.known(turn_id);
    if (!taken) return false;
    known->status = DialogQueueStatus::cancelled;
    ++queue.revision;
    queue.keep_receipt(*known);
    return true;
  });
  return cancelled ? tell(session_id, *known) : snapshot(session_id, known);
}

Json DialogQueue::reorder(const std::string& session_id, const std::string& turn_id,
                          const std::optional<std::string>& before,
                          std::optional<std::uint64_t> revision) {
  const auto alone = sessions_.lock(session_id);
  return tell(session_id, with_queue(session_id, [&](Queue& queue) {
                if (revision && *revision != queue.revision) {
                  throw Failure("Dialog queue revision conflict: expected " +
                                std::to_string(*revision) + ", current " +
                                std::to_string(queue.revision));
                }
                auto moved = queue.take(turn_id);
                if (!moved) throw Failure("Queued turn not found: '" + turn_id + "'");
                ++queue.revision;
                const auto place = before ? queue.find(*before) : queue.waiting.end();
                return queue.waiting.insert(place, *std::move(moved))->item;
              }));
}

Json DialogQueue::promote(const std::string& session_id, const std::string& turn_id, bool interrupt,
                          const std::optional<std::string>& expected_turn) {
  const auto alone = sessions_.lock(session_id);
  const auto conversation = find_(session_id);
  const auto active = conversation->active_turn();
  // It stays in front until it has found its place, so that no failure loses it.
  const auto message = with_queue(session_id, [&](Queue& queue) {
    auto taken = queue.take(turn_id);
    if (taken) {
      ++queue.revision;
      queue.waiting.push_front(*taken);
    }
    return taken;
  });
  if (!message) return get(session_id, turn_id);
  DialogQueueItem item = message->item;
  if (active && interrupt) {
    conversation->cancel(*active);
    return tell(session_id, item);
  }
  try {
    if (!active) return tell(session_id, run(session_id, *conversation, *message));
    item.steering_id = conversation->steer(message->prompt.input, message->prompt.scope);
  } catch (const Failure&) {
    tell(session_id, item);
    throw;
  }
  if (item.steering_id) {
    item.status = DialogQueueStatus::steered;
    item.target_turn_id = expected_turn ? expected_turn : active;
    with_queue(session_id, [&](Queue& queue) { queue.settle(item); });
  }
  return tell(session_id, item);
}

void DialogQueue::drain(const std::string& session_id) {
  // First: somebody may just be putting the session's first message behind the turn that has ended.
  const auto alone = sessions_.lock(session_id);
  if (!queues_.lock()->find(session_id)) return;
  const auto conversation = find_(session_id);
  while (!conversation->active_turn()) {
    // It stays in front until it has found its place: that may take as long as a machine doesn't
    // answer, and the user still sees it.
    const auto next = with_queue(session_id, [](const Queue& queue) {
      return queue.waiting.empty() ? std::nullopt : std::optional(queue.waiting.front());
    });
    if (!next) return;
    DialogQueueItem item = next->item;
    try {
      item = run(session_id, *conversation, *next);
    } catch (const MachineUnreachable& unreachable) {
      item.status = DialogQueueStatus::blocked;
      item.reason = unreachable.reason;
      with_queue(session_id, [&](Queue& queue) {
        ++queue.revision;
        queue.keep_receipt(item);
        queue.waiting.front().item = item;
      });
      tell(session_id, std::move(item));
      return;
    } catch (const std::exception& error) {
      item.status = DialogQueueStatus::failed;
      item.reason = error.what();
      with_queue(session_id, [&](Queue& queue) { queue.settle(item); });
    }
    const bool has_failed = item.status == DialogQueueStatus::failed;
    tell(session_id, std::move(item));
    if (has_failed) return;  // a full disk, for example, would cost the others as well
  }
}

void DialogQueue::forget(const std::string& session_id) {
  const auto alone = sessions_.lock(session_id);
  queues_.lock()->erase(session_id);
}

}  // namespace brask
