/*
 * Measures how fast DocumentTerms takes the terms of made-up source text of about 1 KiB, 16 KiB
 * and 1 MiB.
 */
#include <benchmark/benchmark.h>

#include <random>
#include <string>

#include "search/index/terms.h"

namespace brask::search {
namespace {

// Something like source code: words of a vocabulary, some more often than others.
std::string source_text(std::size_t size) {
  std::mt19937 random(3);
  std::vector<std::string> words(4000);
  for (std::string& word : words) {
    for (std::size_t left = 2 + random() % 9; left > 0; --left)
      word += "etaoinshrdlu_cmf"[random() % 16];
  }
  std::string text;
  while (text.size() < size) {
    // The inner number sets a bound and the outer one picks below it, so words at the front come
    // more often: the first can come under each bound, the last only under 4000.
    text += words[random() % (1 + random() % words.size())];
    text += std::string_view(" \t\n(->;")[random() % 7];
  }
  return text;
}

void takes_the_terms_of_documents(benchmark::State& state) {
  const std::string text = source_text(static_cast<std::size_t>(state.range(0)));
  DocumentTerms terms({});
  for (auto _ : state) benchmark::DoNotOptimize(terms.of(text).data());
  state.SetBytesProcessed(state.iterations() * static_cast<std::int64_t>(text.size()));
}
BENCHMARK(takes_the_terms_of_documents)->Arg(1 << 10)->Arg(1 << 14)->Arg(1 << 20);

}  // namespace
}  // namespace brask::search
