// Reading and writing a chat history of 13 MB: ours, and what others do with it.
#include <benchmark/benchmark.h>
#include <rapidjson/document.h>
#include <rapidjson/stringbuffer.h>
#include <rapidjson/writer.h>

#include <nlohmann/json.hpp>
#include <random>

#include "base/json/record_code.h"

namespace brask {
namespace {

// One list of fields serves both directions: parse_record and write_record each go through it.
struct Item {
  std::string id;
  std::string type;
  std::string content;
  std::uint64_t timestamp = 0;
  std::optional<double> seconds;
  bool done = false;

  static void fields(auto& f, auto& it) {
    f("id", it.id, required);
    f("type", it.type);
    f("content", it.content);
    f("timestamp", it.timestamp);
    f("durationSeconds", it.seconds);
    f("done", it.done);
  }
};

struct History {
  std::vector<Item> items;
  static void fields(auto& f, auto& it) { f("items", it.items); }
};

// Built on the first call and then kept, so the benchmarks share one text. The seed is fixed, and
// the numbers are cut down with % because the standard leaves the results of its distributions to
// each library. The pieces mix plain text with quotes, backslashes, tabs and line feeds that need
// escapes, and with characters of several bytes.
const std::string& history() {
  static const std::string text = [] {
    std::mt19937 random(1);
    const std::vector<std::string> pieces = {"The build fails because ",
                                             "\"config.json\" ",
                                             "is read before it is written.\n",
                                             "    if (path.empty()) return;\n",
                                             "Größe ",
                                             "見てください ",
                                             "\t",
                                             "C:\\temp\\x ",
                                             "Let me look at the tests first. "};
    History history;
    for (int i = 0; i < 24'000; ++i) {
      Item item{.id = "item-" + std::to_string(random()),
                .type = i % 3 ? "text" : "tool_result",
                .timestamp = 1'766'000'000'000 + static_cast<std::uint64_t>(i),
                .done = i % 2 == 0};
      // Every fourth item has seconds, from 0 to 99.999; the others leave the optional empty.
      if (i % 4 == 0) item.seconds = (random() % 100'000) / 1000.0;
      // 0 to 39 pieces, so some contents are empty.
      for (auto count = random() % 40; count > 0; --count) {
        item.content += pieces[random() % pieces.size()];
      }
      history.items.push_back(std::move(item));
    }
    return write_record(history);
  }();
  return text;
}

// Called after the loop, when the number of iterations is final. The writers count the size of
// this text too, not of their own output, so that all rates have the same measure.
void count_bytes(benchmark::State& state) {
  state.SetBytesProcessed(static_cast<std::int64_t>(state.iterations() * history().size()));
}

// DoNotOptimize keeps the compiler from dropping a result nobody uses. The value dies within the
// iteration, so freeing it is timed as well.
void BM_ReadValue(benchmark::State& state) {
  for (auto _ : state) benchmark::DoNotOptimize(parse_json(history()));
  count_bytes(state);
}
BENCHMARK(BM_ReadValue);

void BM_ReadRecords(benchmark::State& state) {
  for (auto _ : state) benchmark::DoNotOptimize(parse_record<History>(history()));
  count_bytes(state);
}
BENCHMARK(BM_ReadRecords);

void BM_ReadNlohmann(benchmark::State& state) {
  for (auto _ : state) benchmark::DoNotOptimize(nlohmann::json::parse(history()));
  count_bytes(state);
}
BENCHMARK(BM_ReadNlohmann);

void BM_ReadRapidJson(benchmark::State& state) {
  for (auto _ : state) {
    rapidjson::Document document;
    // RapidJSON checks the encoding only when asked to. parse_json rejects invalid UTF-8, so
    // without the flag the two would do different work.
    document.Parse<rapidjson::kParseValidateEncodingFlag>(history().data(), history().size());
    benchmark::DoNotOptimize(document);
  }
  count_bytes(state);
}
BENCHMARK(BM_ReadRapidJson);

void BM_WriteValue(benchmark::State& state) {
  // Read before the loop, so only the writing is timed.
  const Json value = parse_json(history());
  for (auto _ : state) benchmark::DoNotOptimize(write_json(value));
  count_bytes(state);
}
BENCHMARK(BM_WriteValue);

void BM_WriteRecords(benchmark::State& state) {
  const auto records = parse_record<History>(history());
  for (auto _ : state) benchmark::DoNotOptimize(write_record(records));
  count_bytes(state);
}
BENCHMARK(BM_WriteRecords);

void BM_WriteNlohmann(benchmark::State& state) {
  const auto value = nlohmann::json::parse(history());
  for (auto _ : state) benchmark::DoNotOptimize(value.dump());
  count_bytes(state);
}
BENCHMARK(BM_WriteNlohmann);

void BM_WriteRapidJson(benchmark::State& state) {
  rapidjson::Document document;
  document.Parse(history().data(), history().size());
  for (auto _ : state) {
    // A new buffer in each iteration, so its growth is timed, as it is for the strings that the
    // other writers return.
    rapidjson::StringBuffer buffer;
    rapidjson::Writer<rapidjson::StringBuffer> writer(buffer);
    document.Accept(writer);
    benchmark::DoNotOptimize(buffer.GetSize());
  }
  count_bytes(state);
}
BENCHMARK(BM_WriteRapidJson);

}  // namespace
}  // namespace brask
