/*
 * Runs one query over a DocumentList with several threads and returns the finds in the order of
 * the list. The query is compiled once; each thread then takes document numbers from a shared
 * counter, searches with its own Searcher and keeps its finds to itself until it is done. A shared
 * count of results tells the threads when to stop taking documents. Since they may find more than
 * was asked for, and in mixed order, the finds are sorted by document number and then cut to the
 * limit by tell().
 */
#include "search/query/document_search.h"

#include <algorithm>
#include <atomic>
#include <vector>

#include "base/async/cancel.h"
#include "base/async/fair_mutex.h"
#include "base/async/guarded.h"
#include "base/async/parallel.h"
#include "search/index/app_error.h"
#include "search/query/search_file.h"
#include "search/text/regex_parser.h"

namespace brask::search {

namespace {

// `document` is the position in the DocumentList. It is enough to restore the order, and the path
// is asked for only once a find is really told.
struct Found {
  std::size_t document;
  SearchedText text;
};

// files_with_matches and count_only share the default: the first needs to know just whether there
// is a match, the second tells the number of lines.
TextSearch::Wanted wanted_for(SearchMode mode) {
  switch (mode) {
    case SearchMode::line_matches:
      return TextSearch::Wanted::line_numbers;
    case SearchMode::count_matches:
      return TextSearch::Wanted::match_count;
    default:
      return TextSearch::Wanted::line_count;
  }
}

// More threads than that would cost more than they bring.
std::size_t useful_threads(const DocumentList& documents) {
  constexpr std::uint64_t kWorthAThread = 256 << 10;
  const std::size_t most = std::min(processor_count(), documents.size());
  std::uint64_t bytes = 0;
  // Stops adding up once there is work for `most` threads, so a long list isn't walked to its end.
  for (std::size_t i = 0; i < documents.size() && bytes < most * kWorthAThread; ++i) {
    bytes += documents.bytes(i);
  }
  // 600 KiB in 1000 documents on 8 processors: 600 / 256 is 2, plus 1 makes 3 threads. An empty
  // list gives 0, since `most` is 0 then.
  return std::min<std::size_t>(most, bytes / kWorthAThread + 1);
}

// Searches texts for one thread.
class Searcher {
 public:
  // Large files are searched one at a time, each by all processors.
  Searcher(const TextSearch& search, FairMutex& large_files)
      : search_(search), large_files_(large_files) {}

  SearchedText search(const DocumentList& documents, std::size_t document, std::uint64_t limit) {
    constexpr std::uint64_t kLarge = 8 << 20;
    // The text may lie in holder_, so a view of it lasts only until the next document is asked
    // for.
    const DocumentList::Text text = documents.text(document, holder_);
    if (const auto* whole = std::get_if<std::string_view>(&text)) {
      return search_.search(*whole, limit);
    }
    const TextFile& file = std::get<TextFile>(text);
    if (file.size() < kLarge) return search_file(search_, file, limit, holder_);
    // Held until the search returns. Without it, 8 threads that each meet a large file could ask
    // for 8 threads each, 64 in all.
    const auto held = large_files_.lock();
    return search_file(search_, file, limit, holder_, {.threads = processor_count()});
  }

 private:
  // A copy for each thread, while large_files_ is the one lock that they share.
  TextSearch search_;
  FairMutex& large_files_;
  std::string holder_;
};

// With 5 line numbers and room for 2, the first 2 stay and both counts drop to at most 2, so that
// the sums in tell() fit the lines it gives.
void cut_off(SearchedText& text, std::uint64_t lines) {
  if (text.line_numbers.size() <= lines) return;
  text.line_numbers.resize(lines);
  text.matched_lines = std::min(text.matched_lines, lines);
  text.matched_occurrences = std::min(text.matched_occurrences, lines);
}

// Of documents in their order, and no more than the query wants.
SearchResults tell(std::vector<Found> found, const QueryConfig& query,
                   const DocumentList& documents) {
  SearchResults told;
  const bool lines = query.search_mode == SearchMode::line_matches;
  std::uint64_t left = limit_of(query);
  for (Found& it : found) {
    if (left == 0) break;
    if (lines) cut_off(it.text, left);
    // The limit counts lines for line_matches and documents otherwise. cut_off() has made sure
    // that no more than `left` is taken away, so the unsigned number can't wrap around.
    left -= lines ? it.text.line_numbers.size() : 1;
    ++told.searches_with_match;
    told.matched_lines += it.text.matched_lines;
    told.matched_occurrences += it.text.matched_occurrences;
    std::string path = documents.path(it.document);
    switch (query.search_mode) {
      case SearchMode::files_with_matches:
        told.matched_paths.push_back(std::move(path));
        break;
      case SearchMode::line_matches:
        told.line_match_files.push_back({std::move(path), std::move(it.text.line_numbers)});
        break;
      case SearchMode::count_only:
        told.file_counts.push_back({std::move(path), it.text.matched_lines});
        break;
      case SearchMode::count_matches:
        told.file_match_counts.push_back({std::move(path), it.text.matched_occurrences});
        break;
    }
  }
  return told;
}

}  // namespace

TextSearch search_for(const QueryConfig& query) {
  const MatchOptions options{.ignore_case = query.case_insensitive,
                             .fixed_strings = query.fixed_strings,
                             .whole_words = query.word_regexp,
                             .whole_lines = query.line_regexp,
                             .across_lines = query.multiline,
                             .dot_matches_line_feed = query.dot_matches_new_line};
  try {
    // `pattern` counts only when `patterns` is empty.
    return TextSearch(query.patterns.empty() ? std::vector{query.pattern} : query.patterns, options,
                      wanted_for(query.search_mode));
  } catch (const BadPattern& error) {
    throw AppError(AppError::Kind::invalid_pattern, error.what());
  }
}

SearchResults search_documents(const QueryConfig& query, const DocumentList& documents) {
  const TextSearch search = search_for(query);
  const bool lines = query.search_mode == SearchMode::line_matches;
  const std::uint64_t limit = limit_of(query);
  std::uint64_t most = query.max_count.value_or(TextSearch::kNoLimit);
  // In this mode one document can use up the whole limit: with a max_count of 10 and a limit of 5,
  // it is searched for 5 lines. In the others the limit counts documents and must not cut the
  // counts within one.
  if (lines) most = std::min(most, limit);

  // Documents are taken in their order and then searched to the end, so whatever is among the
  // first results has been taken when there are enough of them.
  std::atomic<std::size_t> next = 0;
  std::atomic<std::uint64_t> results = 0, bytes_read = 0;
  Guarded<std::vector<Found>> all;
  FairMutex large_files;
  in_parallel(useful_threads(documents), [&] {
    Searcher searcher(search, large_files);
    std::vector<Found> found;
    std::uint64_t bytes = 0;
    try {
      while (results < limit) {
        const std::size_t document = next++;
        if (document >= documents.size()) break;
        throw_if_cancelled();
        SearchedText text = searcher.search(documents, document, most);
        bytes += text.bytes_searched;
        if (text.matched_lines == 0 && text.matched_occurrences == 0) continue;
        results += lines ? text.line_numbers.size() : 1;
        found.push_back({document, std::move(text)});
      }
    } catch (...) {
      // Leaves nothing to take, so the other threads stop after the document they are at. A cancel
      // comes this way too.
      next = documents.size();
      throw;
    }
    bytes_read += bytes;
    // The lock is a temporary that lives to the end of the statement, so it covers the whole move.
    // Each thread takes it once.
    std::ranges::move(found, std::back_inserter(*all.lock()));
  });
  std::vector<Found> found = std::move(*all.lock());
  std::ranges::sort(found, {}, &Found::document);
  SearchResults told = tell(std::move(found), query, documents);
  // The whole list, with the documents that were not reached because of the limit.
  told.candidate_docs = documents.size();
  told.bytes_searched = bytes_read;
  return told;
}

}  // namespace brask::search
