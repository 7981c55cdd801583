#include "remote/peers/stream_subscriber.h"

#include <algorithm>

#include "base/crypto/random.h"
#include "base/log/log.h"

namespace brask {

namespace {

using namespace std::chrono_literals;

constexpr std::uint64_t kFirstPage = 48;
constexpr auto kLook = 240s;  // should a hint have got lost
constexpr auto kOlderLimit = 120s;
constexpr std::chrono::milliseconds kLongestPause = 30s;
constexpr std::chrono::milliseconds kCallLimit = 120s;
constexpr const char* kStreamRestarted = "host stream restarted";
constexpr const char* kClosed = "Session subscriber closed";

// What the user is told. Devices with an earlier version don't know the question.
std::string describe(const std::string& fault) {
  for (const char* sign :
       {"invalid RPC command", "unknown variant", "Could not parse device command"}) {
    if (fault.find(sign) == std::string::npos) continue;
    return "The controlled device runs an older Marivex version that does not support on-demand "
           "session streaming. Update Marivex on that device to continue.";
  }
  return fault;
}

class DeviceStreams : public StreamTransport {
 public:
  DeviceStreams(std::shared_ptr<AccountSession> account, std::string device_id)
      : account_(std::move(account)), device_id_(std::move(device_id)) {}

  StreamPage read(const StreamReadRequest& request) override {
    Json command = to_json(request);
    command.set("cmd", "read_stream");
    command.set("subscription_id", id_);
    const Json answer = parse_json(account_->call(device_id_, write_json(command), kCallLimit));
    const auto kind = answer["resp"].text();
    if (kind == "error") {
      throw Failure(std::string(answer["message"].text().value_or("Remote error")));
    }
    if (kind != "stream_page") {
      throw Failure("unexpected stream response: " +
                    (kind ? "Some(\"" + std::string(*kind) + "\")" : "None"));
    }
    is_subscribed_ = answer["subscription_id"].text() == id_;
    return from_json<StreamPage>(answer);
  }

  void unsubscribe(const std::string& stream_id) override {
    if (!is_subscribed_) return;
    try {
      account_->call(
          device_id_,
          write_json(
              {{"cmd", "unsubscribe_stream"}, {"stream_id", stream_id}, {"subscription_id", id_}}),
          10s);
    } catch (const std::exception& error) {
      log_debug("relay",
                [&] { return std::string("Host stream unsubscribe skipped: ") + error.what(); });
    }
  }

 private:
  const std::shared_ptr<AccountSession> account_;
  const std::string device_id_;
  const std::string id_ = new_uuid();
  std::atomic<bool> is_subscribed_ = false;
};

}  // namespace

std::shared_ptr<StreamTransport> device_streams(std::shared_ptr<AccountSession> account,
                                                std::string device_id) {
  return std::make_shared<DeviceStreams>(std::move(account), std::move(device_id));
}

HostStreamSubscriber::HostStreamSubscriber(std::shared_ptr<StreamTransport> transport,
                                           std::string device_id, std::string session_id,
                                           Listener listener,
                                           Broadcast<std::optional<StreamHint>>::Receiver hints)
    : transport_(std::move(transport)),
      device_id_(std::move(device_id)),
      session_id_(std::move(session_id)),
      listener_(std::move(listener)) {
  try {
    open_latest();
  } catch (const Failure& failure) {
    throw Failure(describe(failure.what()));
  }
  const CancelShield outliving_the_caller;
  task_ = spawn([this, hints = std::move(hints)]() mutable { follow(std::move(hints)); });
}

HostStreamSubscriber::~HostStreamSubscriber() {
  task_ = {};
  // The other device may be slow to hear it, or gone.
  const CancelShield shield;
  spawn([transport = transport_, session = session_id_] {
    transport->unsubscribe(session);
  }).abandon();
}

StreamPage HostStreamSubscriber::read(const StreamReadRequest& request) const {
  StreamPage page = transport_->read(request);
  if (page.stream_id != session_id_) throw Failure("stream page identity mismatch");
  return page;
}

void HostStreamSubscriber::open_latest() {
  const StreamPage page = read_history_page([this](const auto& request) { return read(request); },
                                            {.stream_id = session_id_,
                                             .limit = kFirstPage,
                                             .subscribe = true,
                                             .turn_history = turn_request()},
                                            place_.knows_turns);
  place_ = {.epoch = page.epoch,
            .cursor = page.cursor,
            .oldest_seq = page.events.empty() ? page.cursor + 1 : page.events.front().seq,
            .has_more = page.has_more,
            .knows_turns = page.turn_history.has_value()};
  if (page.turn_history) place_.before_turn = page.turn_history->before_turn;
  tell_page(page, true);
  tell_ready(false);
}

void HostStreamSubscriber::begin_anew() {
  listener_.tell("relay://session-gap",
                 {{"reason", kStreamRestarted}, {"resync", true}, {"sessionId", session_id_}});
  open_latest();
}

void HostStreamSubscriber::tell_page(const StreamPage& page, bool is_history) const {
  for (const HostStreamEvent& event : page.events) {
    Json payload = event.payload;
    if (is_history && event.event == "session-record" && (payload.object() || payload.is_null())) {
      payload.set("historyReplay", true);
    }
    listener_.tell(event.event, std::move(payload));
  }
}

void HostStreamSubscriber::tell_ready(bool is_live) const {
  Json payload = {{"cursor", place_.cursor},
                  {"hasMore", place_.has_more},
                  {"historyBatches", true},
                  {"oldestSeq", place_.oldest_seq},
                  {"sessionId", session_id_}};
  if (is_live) payload.set("live", true);
  listener_.tell("relay://session-ready", std::move(payload));
}

bool HostStreamSubscriber::is_new(const StreamHint& hint) const {
  return hint.source_device_id == device_id_ && hint.stream_id == session_id_ &&
         (hint.epoch != place_.epoch || hint.cursor > place_.cursor);
}

void HostStreamSubscriber::read_live() {
  for (;;) {
    const StreamPage page = read({.stream_id = session_id_,
                                  .after = place_.cursor,
                                  .epoch = place_.epoch,
                                  .subscribe = true});
    const bool has_gap = page.evicted_through
                             ? place_.cursor < *page.evicted_through
                             : page.truncated && place_.cursor + 1 < page.oldest_seq;
    if (page.epoch != place_.epoch || has_gap) return begin_anew();
    tell_page(page, false);
    if (!page.events.empty()) place_.cursor = std::max(place_.cursor, page.events.back().seq);
    if (!page.has_more || page.events.empty()) {
      place_.cursor = std::max(place_.cursor, page.cursor);
      return;
    }
  }
}

void HostStreamSubscriber::try_read_live() {
  try {
    read_live();
    if (retry_at_ != kNever) tell_ready(true);
    retry_at_ = kNever;
    pause_ = 0ms;
  } catch (const std::exception& failure) {
    pause_ = std::clamp<std::chrono::milliseconds>(pause_ * 2, 1s, kLongestPause);
    retry_at_ = after(pause_);
    listener_.fail(describe(failure.what()));
  }
}

StreamPage HostStreamSubscriber::read_older(const Place& from) const {
  StreamReadRequest request{.stream_id = session_id_, .epoch = from.epoch, .subscribe = true};
  if (from.knows_turns) {
    request.turn_history = turn_request(from.before_turn);
  } else {
    request.before = from.oldest_seq;
  }
  return read_history_page([this](const auto& wanted) { return read(wanted); }, request,
                           from.knows_turns);
}

// Gives what to say to those who have asked for it; nothing when all is well.
std::string HostStreamSubscriber::apply_older(const StreamPage& page) {
  if (page.epoch != place_.epoch) {
    begin_anew();
    return "Session history restarted on the host; reloaded from its latest page";
  }
  tell_page(page, true);
  if (!page.events.empty()) place_.oldest_seq = page.events.front().seq;
  place_.has_more = page.has_more;
  place_.before_turn = page.turn_history ? page.turn_history->before_turn : std::nullopt;
  tell_ready(false);
  return "";
}

void HostStreamSubscriber::follow(Broadcast<std::optional<StreamHint>>::Receiver hints) {
  using Hints = Broadcast<std::optional<StreamHint>>;
  Deadline look_at = after(kLook);
  WatchedOlder asked;  // who waits for the older page that is being read
  std::uint64_t from_epoch = 0;
  Task<StreamPage> older;
  const auto answer = [&](const std::string& fault) {
    older = {};
    std::exchange(asked, nullptr)->set({true, fault});
  };
  struct LeaveNobodyWaiting {
    WatchedOlder& asked;
    Channel<WatchedOlder>& wanted;
    ~LeaveNobodyWaiting() {
      wanted.close();
      do {
        if (asked) asked->set({true, kClosed});
        asked = wanted.try_take()->value_or(nullptr);
      } while (asked);
    }
  } const leave_nobody_waiting{asked, older_};

  for (;;) {
    if (older) {
      if (older.finished()) {
        try {
          answer(apply_older(older.join()));
        } catch (const std::exception& error) {
          answer(error.what());
        }
      } else if (from_epoch != place_.epoch) {
        answer("Session history restarted during the older read");
      }
    } else if (const auto next = older_.try_take()) {
      asked = **next;
      if (!place_.has_more) {
        answer("");
      } else {
        from_epoch = place_.epoch;
        older = spawn([this, from = place_] { return read_older(from); });
      }
      continue;
    }

    // While one older page is read, those who want another one wait.
    struct Work {
      Task<StreamPage>& older;
      Channel<WatchedOlder>& wanted;
      std::optional<std::monostate> try_take() const {
        const bool is_there = older ? older.finished() : wanted.size() > 0;
        return is_there ? std::optional(std::monostate()) : std::nullopt;
      }
      Wake wake() const { return older ? older.end().wake() : wanted.wake(); }
    };
    auto won = wait_any(hints, at(look_at), at(retry_at_), Work{older, older_});
    if (won.index() == 3) continue;
    if (won.index() == 1) look_at = after(kLook);
    if (won.index() == 0) {
      const auto& hint = std::get<0>(won);
      if (std::holds_alternative<Hints::Closed>(hint)) return;
      const auto* value = std::get_if<Hints::Value>(&hint);
      if (value && **value && (retry_at_ != kNever || !is_new(***value))) continue;
    }
    try_read_live();
  }
}

void HostStreamSubscriber::load_older() {
  const auto older = std::make_shared<Watched<Older>>();
  if (!older_.send(older)) throw Failure(kClosed);
  auto won =
      wait_any(older->until([](const Older& now) { return now.is_done; }), at(after(kOlderLimit)));
  if (won.index() == 1) throw Failure("Session history page timed out");
  if (const std::string& fault = std::get<0>(won).fault; !fault.empty()) throw Failure(fault);
}

}  // namespace brask
