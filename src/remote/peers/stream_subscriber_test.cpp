/*
 * Plays a host with one numbered stream and checks what a subscriber tells its listener from first
 * page to teardown. The fake answers reads from a small guarded state, which the test changes
 * before it sends a hint or asks for older history. Everything the listener hears becomes one
 * string in a channel, so the expectations depend on order, and each step starts from the position
 * the previous one left. Whatever a step causes has to be taken from the channel before the next
 * step.
 */
#include "remote/peers/stream_subscriber.h"

#include <gmock/gmock.h>

#include "base/failure_of.h"

namespace brask {
namespace {

using namespace std::chrono_literals;
using Hints = Broadcast<std::optional<StreamHint>>;

// A host with one stream, whose events are "n" with their number.
class FakeStreams : public StreamTransport {
 public:
  StreamPage read(const StreamReadRequest& request) override {
    const auto now = state.lock();
    if (now->is_away) throw Failure("away");
    StreamPage page{.stream_id = "s", .epoch = now->epoch, .cursor = now->last, .oldest_seq = 1};
    // With last at 4, after 3 gives event 4, before 3 gives event 2 alone, and neither gives event
    // 4 alone. After 4 gives nothing, because the first number is then past the last.
    const std::uint64_t first = request.after    ? *request.after + 1
                                : request.before ? *request.before - 1
                                                 : now->last;
    const std::uint64_t last = request.before ? first : now->last;
    for (std::uint64_t seq = first; seq <= last; ++seq) page.events.push_back({seq, "n", seq});
    page.has_more = !request.after && first > 1;
    // Without turns a page is whole when there is nothing more, so these say that they are.
    for (auto& event : page.events) {
      // Events read with `after` stay plain "n", so the test can tell a followed event from a page
      // of history.
      if (request.after) continue;
      const std::string turn = std::to_string(event.seq);
      event = {event.seq,
               "session-record",
               {{"id", "turn/" + turn},
                {"turn", {{"turnId", turn}}},
                {"turnRecordIds", JsonArray{"turn/" + turn}}}};
    }
    return page;
  }
  void unsubscribe(const std::string&) override { unsubscribed.set(true); }

  struct State {
    std::uint64_t epoch = 1;
    std::uint64_t last = 3;
    bool is_away = false;
  };
  Guarded<State> state;
  Watched<bool> unsubscribed;
};

TEST(HostStreamSubscriber, FollowsASessionThroughRestartsAndFailures) {
  const auto streams = std::make_shared<FakeStreams>();
  const Hints hints(64);
  Channel<std::string> heard;
  const HostStreamSubscriber::Listener listener{
      [&](std::string_view event, const Json& payload) {
        const Json& id = payload["id"];
        heard.send(std::string(event) + (id.is_null() ? "" : ":" + write_json(id)) +
                   (payload["live"].boolean() == true ? ":live" : ""));
      },
      [&](const std::string& fault) { heard.send("failed:" + fault); }};
  const auto next = [&] { return heard.take().value(); };
  {
    HostStreamSubscriber subscriber(streams, "d", "s", listener, hints.subscribe());
    EXPECT_EQ(next(), R"(session-record:"turn/3")");
    EXPECT_EQ(next(), "relay://session-ready");

    streams->state.lock()->last = 4;
    // Neither of these two brings anything new: one is for another device, and the other ends at
    // 3, which the first page already held.
    hints.send(StreamHint{"other", "s", 1, 9});
    hints.send(StreamHint{"d", "s", 1, 3});
    EXPECT_EQ(heard.size(), 0);
    hints.send(StreamHint{"d", "s", 1, 4});
    EXPECT_EQ(next(), "n");

    subscriber.load_older();
    // The oldest record held is still turn/3, though event 4 came since, so the older page is
    // turn/2.
    EXPECT_EQ(next(), R"(session-record:"turn/2")");
    EXPECT_EQ(next(), "relay://session-ready");

    streams->state.lock()->is_away = true;
    // A hint without a value makes the subscriber read again, which fails while the host is away.
    hints.send(std::nullopt);
    EXPECT_EQ(next(), "failed:away");
    EXPECT_EQ(failure_of([&] { subscriber.load_older(); }), "away");
    streams->state.lock()->is_away = false;
    std::string back = next();
    while (back == "failed:away") back = next();  // it may have tried again before
    // Nothing was added while the host was away, so no record comes before this.
    EXPECT_EQ(back, "relay://session-ready:live");

    streams->state.lock()->epoch = 2;
    // The new epoch makes the older position useless: the call fails, yet the listener still gets
    // a gap and the latest page.
    EXPECT_EQ(failure_of([&] { subscriber.load_older(); }),
              "Session history restarted on the host; reloaded from its latest page");
    EXPECT_EQ(next(), "relay://session-gap");
    EXPECT_EQ(next(), R"(session-record:"turn/4")");
    EXPECT_EQ(next(), "relay://session-ready");
    EXPECT_EQ(heard.size(), 0);
  }
  // The subscriber's scope has ended, and the host must hear of it.
  wait_for(streams->unsubscribed.until(true));

  // A first read that fails comes out of the constructor, not through the listener.
  streams->state.lock()->is_away = true;
  EXPECT_EQ(
      failure_of([&] { HostStreamSubscriber(streams, "d", "s", listener, hints.subscribe()); }),
      "away");
}

}  // namespace
}  // namespace brask
