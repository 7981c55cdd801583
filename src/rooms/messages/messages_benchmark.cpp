/*
 * Times posting, the search for missing events, catching up and the intake of events without a
 * key, in rooms of a given length. LongRoom is filled before the timed loops start, and new
 * devices are made while the clock stands still.
 */
#include <benchmark/benchmark.h>

#include "rooms/messages/room_devices.h"

namespace brask {
namespace {

// A room with many messages of its founder.
struct LongRoom {
  RoomDevice ann;
  const std::string room = ann.found("Garden");

  // Writes all events in one change and with one payload, directly in epoch 1.
  explicit LongRoom(std::int64_t events) {
    ann.rooms.in(room, [&](RoomJournal& it) {
      const auto payload = RoomEventPayload::of(ChatMessagePayload{
          .body_markdown = "The roses want water, and somebody has to look after the cat."});
      for (std::int64_t at = 0; at < events; ++at) it.author(1, payload);
    });
  }
};

// Each pass adds a message itself, so the argument is the length at the start.
void BM_SayWord(benchmark::State& state) {
  LongRoom many(state.range(0));
  for (auto _ : state) post_message(many.ann.rooms, many.room, {.body_markdown = "Hello"}, true);
}
BENCHMARK(BM_SayWord)->Arg(100)->Arg(100'000)->Unit(benchmark::kMicrosecond);

// What somebody lacks who has all but the last few events.
void BM_FindMissing(benchmark::State& state) {
  LongRoom many(100'000);
  SyncVector theirs = many.ann.rooms.in(many.room, sync_vector);
  // The founder alone has spoken, so 10 off her cursor leaves 10 events to find. Any other number
  // aborts, lest the wrong work be timed.
  for (auto& [sender, cursor] : theirs.cursors) cursor -= 10;
  for (auto _ : state) {
    many.ann.rooms.in(many.room, [&](RoomJournal& it) {
      if (missing_envelopes(it, theirs, 1024 * 1024, {}).envelopes.size() != 10) std::abort();
    });
  }
}
BENCHMARK(BM_FindMissing)->Unit(benchmark::kMillisecond);

void BM_CatchUp(benchmark::State& state) {
  LongRoom many(10'000);
  for (auto _ : state) {
    state.PauseTiming();
    RoomDevice bob;
    state.ResumeTiming();
    bob.join(many.ann, many.room, "Bob");
    // One hearing may not bring everything. The loop ends when a hearing leaves the vector as it
    // was, so the last round is timed too.
    for (;;) {
      const auto before = bob.rooms.in(many.room, sync_vector);
      bob.hear(many.ann, many.room);
      if (bob.rooms.in(many.room, sync_vector) == before) break;
    }
  }
}
BENCHMARK(BM_CatchUp)->Unit(benchmark::kMillisecond)->Iterations(1);

// Events that come before the key that it takes to read them.
void BM_WaitForKey(benchmark::State& state) {
  LongRoom many(state.range(0));
  const auto events = many.ann.rooms.in(many.room, [](RoomJournal& it) {
    // Goes on page by page, each time from the cursor that the last page gave, until none is left.
    std::vector<SignedRoomEnvelope> all;
    std::optional<std::string> cursor;
    for (bool more = true; more;) {
      auto page = missing_envelopes(it, {}, 1024 * 1024, cursor);
      std::ranges::move(page.envelopes, std::back_inserter(all));
      more = page.has_more;
      cursor = page.next_cursor;
    }
    return all;
  });
  for (auto _ : state) {
    state.PauseTiming();
    RoomDevice bob;
    // Bob prepares to join but is never admitted, so he has no key for what comes.
    prepare_join(bob.rooms, create_invite(many.ann.rooms, many.room, 60, true, {}).encode_uri(),
                 "Bob");
    state.ResumeTiming();
    for (const SignedRoomEnvelope& it : events) ingest_envelope(bob.rooms, many.room, it, true);
  }
}
BENCHMARK(BM_WaitForKey)->Arg(1000)->Arg(10'000)->Unit(benchmark::kMillisecond)->Iterations(1);

}  // namespace
}  // namespace brask
