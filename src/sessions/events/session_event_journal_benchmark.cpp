// What the journal costs each streamed piece of text.
#include <benchmark/benchmark.h>

#include "sessions/events/agentic_event.h"
#include "sessions/events/journal_event.h"

namespace brask {
namespace {

// Far more than kMostRecent, so nearly all chunks also pay for dropping the oldest recent event.
constexpr int kChunks = 100'000;

const std::string kSession = "3f2c8a4e-5b1d-4c7e-9a60-1d2e3f4a5b6c";
const std::string kTurn = "9b1deb4d-3b7d-4bad-9bdd-2b0d7b3dcb6d";
const std::string kRound = "1b9d6bcd-bbfd-4b2d-9b5d-ab8dfbbd4bed";

void BM_RecordText(benchmark::State& state) {
  for (auto _ : state) {
    // Made anew in each iteration, so that no run starts with the text of the one before. Its
    // making is timed as well.
    SessionEventJournal journal;
    for (int i = 0; i < kChunks; ++i) {
      journal.record(events::TextChunk{
          .session_id = kSession, .turn_id = kTurn, .round_id = kRound, .text = " a few words"});
    }
  }
  // Counts chunks instead of iterations: three iterations are 300,000 items.
  state.SetItemsProcessed(state.iterations() * kChunks);
}
BENCHMARK(BM_RecordText);

// With the making of the payload.
void BM_RecordAndAttach(benchmark::State& state) {
  const Json payload = {{"sessionId", kSession},
                        {"turnId", kTurn},
                        {"roundId", kRound},
                        {"text", " a few words"},
                        {"subagentParentInfo", nullptr}};
  for (auto _ : state) {
    SessionEventJournal journal;
    for (int i = 0; i < kChunks; ++i) {
      // record_and_attach adds the cursor to what it is given, so each chunk needs a fresh copy,
      // and the time includes it.
      Json sent = payload;
      record_and_attach(journal, "agentic://text-chunk", sent);
    }
  }
  state.SetItemsProcessed(state.iterations() * kChunks);
}
BENCHMARK(BM_RecordAndAttach);

}  // namespace
}  // namespace brask
