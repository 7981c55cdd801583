// HostStreamSubscriber: follows a session that runs on another device of the user.
#pragma once

#include <functional>
#include <memory>
#include <string>

#include "base/async/channel.h"
#include "base/async/task.h"
#include "base/async/watched.h"
#include "relay/account_session.h"
#include "remote/peers/turn_history.h"

namespace brask {

// Another device's streams. For any number of tasks.
class StreamTransport {
 public:
  virtual ~StreamTransport() = default;
  virtual StreamPage read(const StreamReadRequest& request) = 0;
  // Nobody reads the stream any more. Must not throw.
  virtual void unsubscribe(const std::string& stream_id) = 0;
};

// Over the relay.
std::shared_ptr<StreamTransport> device_streams(std::shared_ptr<AccountSession> account,
                                                std::string device_id);

// Begins with the latest part of the session's history, and tells from then on what happens there,
// for as long as it exists. What it misses while the other device is away comes when that is back.
class HostStreamSubscriber {
 public:
  struct Listener {
    // In the order in which things happened, and one after the other.
    std::function<void(std::string_view event, Json payload)> tell;
    // The other device can't be read now, which is tried again.
    std::function<void(const std::string& message)> fail;
  };

  // Returns when the first part was told. Throws Failure when it can't be read.
  HostStreamSubscriber(std::shared_ptr<StreamTransport> transport, std::string device_id,
                       std::string session_id, Listener listener,
                       Broadcast<std::optional<StreamHint>>::Receiver hints);
  ~HostStreamSubscriber();

  // Tells the part of the history that comes before the oldest one told so far, if there is any.
  // For any number of tasks. Throws Failure.
  void load_older();

 private:
  struct Older {
    bool is_done = false;
    std::string fault = {};
  };
  using WatchedOlder = std::shared_ptr<Watched<Older>>;

  // How far the stream was read.
  struct Place {
    std::uint64_t epoch = 0;
    std::uint64_t cursor = 0;
    std::uint64_t oldest_seq = 1;
    bool has_more = false;
    bool knows_turns = false;
    std::optional<std::uint64_t> before_turn;
  };

  StreamPage read(const StreamReadRequest& request) const;
  void open_latest();
  void begin_anew();
  void follow(Broadcast<std::optional<StreamHint>>::Receiver hints);
  void read_live();
  void try_read_live();
  bool is_new(const StreamHint& hint) const;
  StreamPage read_older(const Place& from) const;
  std::string apply_older(const StreamPage& page);
  void tell_page(const StreamPage& page, bool is_history) const;
  void tell_ready(bool is_live) const;

  const std::shared_ptr<StreamTransport> transport_;
  const std::string device_id_;
  const std::string session_id_;
  const Listener listener_;
  Place place_;
  std::chrono::milliseconds pause_{0};  // after a failure
  Deadline retry_at_ = kNever;
  Channel<WatchedOlder> older_;
  Task<> task_;
};

}  // namespace brask
