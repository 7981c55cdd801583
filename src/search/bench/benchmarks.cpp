/*
 * Decides what is searched, and where the indexes for it are kept. select_benchmarks() either
 * narrows the built-in table of corpora() by the filter, or makes a single target from the
 * repository and patterns of the user. Both ways check that the path exists and derive a storage
 * directory from the name and the index settings, so that runs with different settings don't share
 * one.
 */
#include "search/bench/benchmarks.h"

#include <utility>

#include "base/text/fill_in.h"
#include "base/text/utf8.h"
#include "search/files/repository_paths.h"
#include "search/index/app_error.h"

namespace brask::search {

namespace {

namespace fs = std::filesystem;

struct Corpus {
  const char* name;
  const char* path;  // in the directory of the suite
  std::vector<Benchmark> benchmarks;
};

// Made anew for each call, so the caller may erase benchmarks from its copy. The `true` at the end
// of an entry makes the search ignore case.
std::vector<Corpus> corpora() {
  const std::string events = "ERR_SYS|PME_TURN_OFF|LINK_REQ_RST|CFG_BME_EVT";
  const std::string english =
      "Sherlock Holmes|John Watson|Irene Adler|Inspector Lestrade|Professor Moriarty";
  const std::string russian =
      "Шерлок Холмс|Джон Уотсон|Ирен Адлер|инспектор Лестрейд|профессор Мориарти";
  const std::string five_words = R"(\w{5}\s+\w{5}\s+\w{5}\s+\w{5}\s+\w{5})";
  // Appends two more words to the five, which makes seven.
  const std::string seven_words = five_words + R"(\s+\w{5}\s+\w{5})";
  return {
      {"linux",
       "linux",
       {{"linux_literal", {"PM_RESUME"}},
        {"linux_literal_casei", {"PM_RESUME"}, true},
        {"linux_re_literal_suffix", {"[A-Z]+_RESUME"}},
        {"linux_word", {R"(\bPM_RESUME\b)"}},
        {"linux_unicode_greek", {R"(\p{Greek})"}},
        {"linux_unicode_greek_casei", {R"(\p{Greek})"}, true},
        {"linux_unicode_word", {R"(\wAh)"}},
        {"linux_no_literal", {five_words}},
        {"linux_alternates", {events}},
        {"linux_alternates_casei", {events}, true}}},
      {"subtitles-en",
       "subtitles/en.sample.txt",
       {{"subtitles_en_literal", {"Sherlock Holmes"}},
        {"subtitles_en_literal_casei", {"Sherlock Holmes"}, true},
        {"subtitles_en_literal_word", {R"(\bSherlock Holmes\b)"}},
        {"subtitles_en_alternate", {english}},
        {"subtitles_en_alternate_casei", {english}, true},
        {"subtitles_en_surrounding_words", {R"(\w+\s+Holmes\s+\w+)"}},
        {"subtitles_en_no_literal", {seven_words}}}},
      {"subtitles-ru",
       "subtitles/ru.txt",
       {{"subtitles_ru_literal", {"Шерлок Холмс"}},
        {"subtitles_ru_literal_casei", {"Шерлок Холмс"}, true},
        {"subtitles_ru_literal_word", {R"(\bШерлок Холмс\b)"}},
        {"subtitles_ru_alternate", {russian}},
        {"subtitles_ru_alternate_casei", {russian}, true},
        {"subtitles_ru_surrounding_words", {R"(\w+\s+Холмс\s+\w+)"}},
        {"subtitles_ru_no_literal", {seven_words}}}},
  };
}

// The ending of a storage key, such as `-no-ignore-trigram`. Each option's value serves as the
// index into its list of words, so both have to be in the same order.
std::string index_settings(const BenchConfig& config) {
  return fill_in("-{}-{}", words(config.corpus_mode)[static_cast<std::size_t>(config.corpus_mode)],
                 words(config.tokenizer)[static_cast<std::size_t>(config.tokenizer)]);
}

std::vector<BenchTarget> select_from_suite(const BenchConfig& config) {
  std::vector<BenchTarget> targets;
  for (auto& [name, path, benchmarks] : corpora()) {
    std::erase_if(benchmarks, [&](const Benchmark& it) {
      // The filter may be anywhere in the name, and case counts. Without a filter the empty string
      // is looked for, which is found in every name.
      return it.name.find(config.filter.value_or("")) == it.name.npos;
    });
    // Has to come before the check of the path: a corpus that the filter has emptied needn't be
    // there.
    if (benchmarks.empty()) continue;
    const std::string key = name + index_settings(config);
    targets.push_back({.name = name,
                       .path = config.suite_dir / path,
                       .storage_root = config.suite_dir / ".quarrix-bench" / key,
                       .fixture = key,
                       .benchmarks = std::move(benchmarks)});
    // One missing corpus ends the selection, even if others are present.
    if (!fs::exists(targets.back().path)) {
      throw bad_index(
          fill_in("missing benchmark corpus for {} at {}", name, targets.back().path.string()));
    }
  }
  if (targets.empty()) {
    throw AppError(AppError::Kind::invalid_pattern, "no benchmarks matched the provided filter");
  }
  return targets;
}

BenchTarget select_custom(const BenchConfig& config) {
  if (!fs::exists(*config.repo)) {
    throw bad_index("missing custom benchmark repo at " + config.repo->string());
  }
  // A path that ends in a slash has an empty filename(), and one may end in `..`; normalized
  // first, `./my app/../my app/` gives `my app`. The root directory has no name even so and
  // becomes `custom`.
  std::string directory =
      to_utf8(fs::path(normalize_lexical_path(config.repo->native())).filename().native());
  if (directory.empty()) directory = "custom";
  const std::string name = config.name.value_or(directory);
  // Only the key is made fit for a path; the name in reports stays as given. The directory `my
  // app` with the name `x/y` gives `my-app-x-y` and then the settings.
  const std::string key = sanitize_benchmark_name(directory) + "-" + sanitize_benchmark_name(name) +
                          index_settings(config);
  BenchTarget target{.name = name,
                     .path = *config.repo,
                     .storage_root = config.suite_dir / ".quarrix-bench" / "custom-runtime" / key,
                     .fixture = name};
  const std::vector<std::string>& patterns = config.patterns;
  // A trace is one benchmark that goes through all the patterns. Otherwise each pattern becomes a
  // benchmark of its own, numbered from 1 as in `x/y_1` and `x/y_2`, but a single pattern keeps
  // the plain name.
  if (patterns.size() == 1 || config.query_mode == BenchQueryArg::trace) {
    target.benchmarks = {{name, patterns, config.case_insensitive}};
  } else {
    for (std::size_t i = 0; i < patterns.size(); ++i) {
      target.benchmarks.push_back(
          {fill_in("{}_{}", name, i + 1), {patterns[i]}, config.case_insensitive});
    }
  }
  return target;
}

}  // namespace

std::string Benchmark::pattern_text() const {
  // Two patterns are shown as `trace[2]`, since a list of them could get too long for a title.
  return patterns.size() == 1 ? patterns.front() : fill_in("trace[{}]", patterns.size());
}

std::vector<BenchTarget> select_benchmarks(const BenchConfig& config) {
  if (config.repo) return {select_custom(config)};
  return select_from_suite(config);
}

std::string sanitize_benchmark_name(std::string_view name) {
  std::string safe;
  // Goes by characters and not by bytes, so `aéb` becomes `a-b` with one hyphen, although é has
  // two bytes. Slashes and dots are replaced as well, so the result is a single component of a
  // path and can't be `..`.
  for (const char32_t c : characters_of(to_utf8(name))) {
    const bool stays = (c >= '0' && c <= '9') || (c >= 'A' && c <= 'Z') || (c >= 'a' && c <= 'z');
    safe += stays ? static_cast<char>(c) : '-';
  }
  const std::size_t start = safe.find_first_not_of('-');
  if (start == safe.npos) return "custom";
  // Trims hyphens at both ends but keeps those inside: `__x__` becomes `--x--`, where start and
  // last are both 2, and the length 2 + 1 - 2 leaves `x`. A name with nothing else became `custom`
  // above.
  return safe.substr(start, safe.find_last_not_of('-') + 1 - start);
}

}  // namespace brask::search
