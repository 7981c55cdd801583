/*
 * Measures how long the ledger takes to read half a million records, to sum them up and to add one
 * beside thousands of pages. Made-up requests are written as page files into a temporary
 * directory, and a ledger is then opened on it. The first two benchmarks share one set of pages,
 * whereas the third writes and so has its own.
 */
#include <benchmark/benchmark.h>

#include <fstream>
#include <string>

#include "base/crypto/random.h"
#include "base/files/atomic_write_json.h"
#include "base/files/temporary_directory.h"
#include "sessions/usage/token_ledger.h"
#include "sessions/usage/usage_statistics.h"

namespace brask {
namespace {

using std::chrono::minutes;

// Neighbouring numbers share much of their origin: 250 gives session-2, a turn ending in 50,
// workspace-0 and model-1, with 50,250 tokens in and 50,750 in total. The id is new at each call,
// so the ledger takes none for a repetition.
StoredTokenUsageRecord request(int number) {
  StoredTokenUsageRecord record;
  record.id = "kernel:" + new_uuid();
  record.session_id = "session-" + std::to_string(number / 100);
  record.turn_id = "turn_0123456789abcdef0123456789" + std::to_string(number / 5);
  record.workspace_id = "workspace-" + std::to_string(number / 20000);
  record.model_config_id = "model-" + std::to_string(number % 3);
  record.effective_model_name = "claude-opus-4-5";
  record.provider_name = "anthropic";
  record.endpoint = "https://api.example/v1/messages";
  record.protocol = "anthropic";
  record.engine_kind = "brask-kernel";
  record.timestamp = *from_rfc3339("2025-01-01T00:00:00Z") + minutes(number);
  record.input_tokens = 50'000 + static_cast<std::uint64_t>(number % 1000);
  record.cached_tokens = 40'000;
  record.cached_tokens_available = true;
  record.output_tokens = 500;
  record.total_tokens = record.input_tokens + 500;
  return record;
}

// As a year leaves them.
struct Pages {
  Pages(int pages, int records_of_page) {
    int number = 0;
    for (int page = 0; page < pages; ++page) {
      const std::string day = to_rfc3339(request(number).timestamp).substr(0, 10);
      JsonArray records;
      for (int i = 0; i < records_of_page; ++i) records.push_back(to_json(request(number++)));
      // Adding 100,000,000 and cutting off the first digit pads to eight digits: page 7 becomes
      // 00000007.
      const std::string index = std::to_string(100'000'000 + page).substr(1);
      atomic_write_json(files / "data/token_usage/daemon-records" / (day + "." + index + ".json"),
                        {{"records", std::move(records)}, {"version", 1}});
    }
  }
  // Must stay before `roots`, which is made from its path.
  const TemporaryDirectory files;
  const StorageRoots roots = StorageRoots::from_user_root(files.path());
};

Pages& half_a_million() {
  static Pages pages(1000, 500);
  return pages;
}

// The file counts in pages of memory, taken as 4096 bytes here: 25,000 resident ones give 102.4.
double megabytes_in_use() {
  std::ifstream status("/proc/self/statm");
  double size = 0, resident = 0;
  status >> size >> resident;
  return resident * 4096 / 1e6;
}

void reads_half_a_million_records(benchmark::State& state) {
  const Pages& pages = half_a_million();
  for (auto _ : state) {
    const double before = megabytes_in_use();
    TokenLedger ledger(pages.roots);
    benchmark::DoNotOptimize(ledger.records());
    state.counters["MB"] = megabytes_in_use() - before;
  }
}
BENCHMARK(reads_half_a_million_records)
    ->Unit(benchmark::kMillisecond)
    ->MeasureProcessCPUTime()
    ->Iterations(1);

void sums_up_half_a_million_records(benchmark::State& state) {
  TokenLedger ledger(half_a_million().roots);
  const auto records = ledger.records();
  for (auto _ : state) {
    benchmark::DoNotOptimize(
        usage_statistics(*records, {{"timeRange", "all"}, {"timeZone", "Europe/Berlin"}}, {}));
  }
}
BENCHMARK(sums_up_half_a_million_records)->Unit(benchmark::kMillisecond);

void records_a_request_beside_5000_pages(benchmark::State& state) {
  const Pages pages(5000, 10);
  TokenLedger ledger(pages.roots);
  int number = 1'000'000;
  // The first call reads the 5000 pages, so it's kept out of the timing. Numbers from 1,000,000 on
  // lie far beyond the 50,000 in the pages.
  ledger.record(request(number));
  for (auto _ : state) ledger.record(request(++number));
}
BENCHMARK(records_a_request_beside_5000_pages)->Unit(benchmark::kMillisecond);

}  // namespace
}  // namespace brask
