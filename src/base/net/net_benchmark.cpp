/*
 * Measures the HTTP client against a server in the same process, and the event stream parser on
 * text held in memory. The client's benchmarks set up server and client once and time only the
 * exchanges. The parser's benchmarks make a new parser in each iteration, so no state carries
 * over.
 */
#include <benchmark/benchmark.h>

#include "base/net/event_stream.h"
#include "base/net/http_client.h"
#include "base/net/test_server.h"

namespace brask {
namespace {

// One after the other on one connection. The server's side of the work counts too.
void BM_Request(benchmark::State& state) {
  // The loop ends when request() gives an empty text, which means that the client is gone.
  TestServer server([](auto& connection) {
    while (!connection.request().empty()) connection.answer("{}");
  });
  const HttpClient client;
  for (auto _ : state) client.send({.url = server.url()}).read_all(10);
}
BENCHMARK(BM_Request)->UseRealTime();

void BM_Body(benchmark::State& state) {
  const std::string body(256 * 1024 * 1024, 'x');
  // The body is captured by reference. It is declared before the server and so outlives it.
  TestServer server([&](auto& connection) {
    while (!connection.request().empty()) connection.answer(body);
  });
  const HttpClient client;
  for (auto _ : state) {
    const auto reply = client.send({.url = server.url()});
    // Each piece is dropped as it comes, so the whole body is never gathered here.
    while (wait_for(reply.body())) {
    }
  }
  state.SetBytesProcessed(static_cast<std::int64_t>(body.size()) * state.iterations());
}
// The waiting happens partly for other threads' work, so wall time is measured and not this
// thread's CPU time.
BENCHMARK(BM_Body)->UseRealTime();

// A model's answer, word by word, in pieces of as many bytes as a read gives.
void BM_Events(benchmark::State& state) {
  const std::string event =
      R"(data: {"id":"chatcmpl-1","object":"chat.completion.chunk","created":1700000000,)"
      R"("model":"m","choices":[{"index":0,"delta":{"content":" word"},"finish_reason":null}]})"
      "\n\n";
  std::string stream;
  for (int i = 0; i < 10'000; ++i) stream += event;
  for (auto _ : state) {
    EventStreamParser parser;
    for (std::string_view rest = stream; !rest.empty();) {
      // substr() stops at the end of the text, so the last piece may be shorter than 16384 bytes.
      const auto piece = rest.substr(0, 16 * 1024);
      rest.remove_prefix(piece.size());
      parser.feed(piece);
      // Takes out all events that are complete so far before more bytes are fed; a piece may end
      // in the middle of one.
      while (parser.next()) {
      }
    }
  }
  state.SetItemsProcessed(10'000 * state.iterations());
  state.SetBytesProcessed(static_cast<std::int64_t>(stream.size()) * state.iterations());
}
BENCHMARK(BM_Events);

// An image inside an event, in small pieces.
void BM_LongLine(benchmark::State& state) {
  const std::string line = "data: " + std::string(50'000'000, 'x') + "\n\n";
  for (auto _ : state) {
    EventStreamParser parser;
    // The line has 50,000,008 bytes: that many calls of feed() with pieces of 1, and 3052 with
    // pieces of 16384.
    for (std::size_t at = 0; at < line.size(); at += static_cast<std::size_t>(state.range(0))) {
      parser.feed(std::string_view(line).substr(at, static_cast<std::size_t>(state.range(0))));
    }
    benchmark::DoNotOptimize(parser.next());
  }
  state.SetBytesProcessed(static_cast<std::int64_t>(line.size()) * state.iterations());
}
BENCHMARK(BM_LongLine)->Arg(1)->Arg(16 * 1024)->Unit(benchmark::kMillisecond);

}  // namespace
}  // namespace brask
