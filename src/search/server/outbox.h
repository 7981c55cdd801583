// Outbox: all that a client is still to read.
#pragma once

#include <cstddef>
#include <string>

#include "base/async/channel.h"
#include "base/async/guarded.h"
#include "base/async/watched.h"
#include "search/protocol/message_reader.h"
#include "search/protocol/responses.h"

namespace brask::search {

// Any number of tasks may put something in; none of them waits for the client. One task takes
// it out again, with write_to().
class Outbox {
 public:
  explicit Outbox(protocol::Framing framing) : framing_(framing) {}

  // Which notifications the client wants, and that it is ready for them.
  void set_wishes(const protocol::ClientCapabilities& wishes);
  void start_notifications();

  void answer(const protocol::ResponseEnvelope& answer);

  // If the client wants it. Progress is left out while the client has much to read.
  void notify(const protocol::Notification& notification);

  // For the system to find out whether somebody is still there. Says nothing to the client.
  void probe();

  // Writes what comes, until all is written after close(). Throws std::system_error.
  void write_to(int output);
  void close() { messages_.close(); }

  // Ready while the client may ask for more.
  auto has_room() const {
    return unread_.until([](const Unread& unread) { return unread.answers < kMostAnswers; });
  }
  // Ready once the client has left so much unread that it gets no more notifications.
  auto has_overflown() const { return unread_.until(&Outbox::is_too_much); }

 private:
  // In bytes.
  struct Unread {
    std::size_t answers = 0;
    std::size_t notifications = 0;
  };
  struct Message {
    std::string text;
    std::size_t Unread::*kind;
  };
  static constexpr std::size_t kMostAnswers = 16 << 20;
  static constexpr std::size_t kMostNotifications = 4 << 20;
  static constexpr std::size_t kMostBeforeProgress = 64 << 10;

  static bool is_too_much(const Unread& unread) {
    return unread.notifications >= kMostNotifications;
  }
  bool wants(const protocol::Notification& notification) const;
  void send(std::string text, std::size_t Unread::*kind);

  struct Wishes {
    protocol::ClientCapabilities kinds;
    bool started = false;
  };
  const protocol::Framing framing_;
  Guarded<Wishes> wishes_;
  Channel<Message> messages_;
  Watched<Unread> unread_;
};

}  // namespace brask::search
