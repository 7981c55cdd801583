/*
 * Queues framed messages for one client and counts the bytes not yet written, apart for answers
 * and notifications. answer(), notify() and probe() go through send(), which adds to a count;
 * write_to() subtracts again. These counts decide when progress is left out, when no more requests
 * are read and when the client is given up.
 */
#include "search/server/outbox.h"

#include <utility>
#include <variant>

#include "base/async/descriptor.h"

namespace brask::search {

namespace notification = protocol::notification;

void Outbox::set_wishes(const protocol::ClientCapabilities& wishes) {
  wishes_.lock()->kinds = wishes;
}

void Outbox::start_notifications() { wishes_.lock()->started = true; }

bool Outbox::wants(const protocol::Notification& notification) const {
  const Wishes wishes = *wishes_.lock();
  if (!wishes.started) return false;
  if (std::holds_alternative<notification::Progress>(notification)) {
    // Progress stops at 65,536 unread bytes of notifications, the other kinds at 4,194,304.
    return wishes.kinds.progress && unread_.get().notifications < kMostBeforeProgress;
  }
  return std::holds_alternative<notification::TaskFinished>(notification)
             ? wishes.kinds.task_notifications
             : wishes.kinds.status_notifications;
}

void Outbox::answer(const protocol::ResponseEnvelope& answer) {
  send(protocol::framed(protocol::write_server_message(answer), framing_), &Unread::answers);
}

void Outbox::notify(const protocol::Notification& notification) {
  if (!wants(notification) || is_too_much(unread_.get())) return;
  const protocol::NotificationEnvelope envelope{.notification = notification};
  send(protocol::framed(protocol::write_server_message(envelope), framing_),
       &Unread::notifications);
}

void Outbox::probe() {
  if (framing_ == protocol::Framing::lines) send("\n", &Unread::answers);
}

void Outbox::send(std::string text, std::size_t Unread::*kind) {
  // Counted before it is queued: the writer may take it at once, and subtracting first would wrap
  // the unsigned count around.
  unread_.update([&](Unread& unread) { unread.*kind += text.size(); });
  messages_.send({std::move(text), kind});
}

void Outbox::write_to(int output) {
  while (const auto message = messages_.take()) {
    write_all(output, message->text);
    // Subtracted after the write, so a message stuck in a full pipe still counts as unread.
    unread_.update([&](Unread& unread) { unread.*message->kind -= message->text.size(); });
  }
}

}  // namespace brask::search
