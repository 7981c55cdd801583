// How fast the lines of source code and of Russian text are searched, in bytes per second.
#include <benchmark/benchmark.h>

#include <random>

#include "search/text/matcher.h"

namespace brask::search {
namespace {

// Lines of a few words each, which are drawn from a list.
std::string text_of(const std::vector<std::string>& words) {
  // The fixed seed gives the same text in each run. The remainders below are used instead of the
  // library's distributions, whose results differ between implementations.
  std::mt19937 random(1);
  std::string text;
  // Tested between lines, so the text ends with a whole line.
  while (text.size() < 8'000'000) {
    for (auto count = 2 + random() % 10; count > 0; --count) {
      text += words[random() % words.size()];
      text += count > 1 ? ' ' : '\n';
    }
  }
  return text;
}

void search(benchmark::State& state, const std::string& text, const std::string& pattern) {
  // Made outside the timed loop, so compiling isn't measured. What the matcher makes on first use
  // falls into the first round.
  Matcher matcher(pattern);
  for (auto _ : state) {
    for (std::size_t at = 0; const auto line = matcher.next_line(text, at);) at = line->end;
  }
  // Counts the whole text for each round, however many lines were found.
  state.SetBytesProcessed(static_cast<std::int64_t>(state.iterations() * text.size()));
}

// The value isn't used. Its initialization registers the benchmarks before main begins.
const bool registered = [] {
  static const std::string code = text_of({"static",      "int",
                                           "(struct",     "device",
                                           "*dev)",       "{",
                                           "\treturn",    "-EINVAL;",
                                           "if",          "(!dev->power.can_wakeup)",
                                           "unsigned",    "long",
                                           "flags;",      "}",
                                           "0x7fffffff,", "/*",
                                           "the",         "lock",
                                           "is",          "held",
                                           "*/",          "spin_unlock_irqrestore(&dev->lock,",
                                           "flags);"});
  static const std::string prose =
      text_of({"и", "в", "не", "на", "я", "он", "что", "Холмс", "сказал", "однако", "дверь",
               "комнате", "посмотрел", "Ватсон,", "который", "понимаю.", "сейчас", "улице"});
  // Most of these occur nowhere in the text and measure how fast it is skipped. The words contain
  // "return", though, and lines with "if" may end in a semicolon, so these two also measure the
  // cost of many hits.
  for (const char* pattern : {"PM_RESUME", "(?i)pm_resume", "PM_RESUME|LINK_REQ|CFG_BME", "return",
                              "\\p{Greek}", "[0-9a-f]{16}", "(\\w{5}\\s+){5}", "\\bif .*;$"}) {
    benchmark::RegisterBenchmark(("code " + std::string(pattern)).c_str(), search, code, pattern);
  }
  // Шерлок isn't among the words, and none has twelve letters. The last pattern does match, as in
  // "я сказал".
  for (const char* pattern : {"Шерлок", "(?i)шерлок", "\\w{12}", "\\bя\\s+\\w+ал\\b"}) {
    benchmark::RegisterBenchmark(("prose " + std::string(pattern)).c_str(), search, prose, pattern);
  }
  return true;
}();

}  // namespace
}  // namespace brask::search
