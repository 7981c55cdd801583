#include "search/query/search_file.h"

#include <algorithm>
#include <atomic>
#include <string_view>
#include <utility>
#include <vector>

#include "base/async/cancel.h"
#include "base/async/guarded.h"
#include "base/async/parallel.h"
#include "search/text/lines.h"

namespace brask::search {

namespace {

// A text cut into parts of the same size. A line belongs to the part in which it starts.
class Parts {
 public:
  Parts(const TextFile& file, std::uint64_t start, std::size_t size)
      : file_(file), start_(start), size_(size) {}

  std::uint64_t count() const { return (file_.size() - start_ + size_ - 1) / size_; }

  // The lines of a part. `holder` only ever grows.
  std::string_view lines(std::uint64_t part, std::string& holder) const {
    // Whether a line starts with the part, the byte before it tells.
    const std::size_t before = part > 0;
    const std::uint64_t from = start_ + part * size_ - before;
    std::size_t length = read(from, 0, before + size_, holder);
    const std::string_view text(holder.data(), length);
    const std::size_t start = before ? end_of_line(text, 0) : 0;
    if (start == length) return {};
    for (std::size_t step = 1024; holder[length - 1] != '\n'; step *= 2) {
      const std::size_t more = read(from, length, step, holder);
      if (more == 0) break;
      length += end_of_line({holder.data() + length, more}, 0);
    }
    return {holder.data() + start, length - start};
  }

 private:
  // Appends to the first bytes of the holder, which are those at `from`.
  std::size_t read(std::uint64_t from, std::size_t length, std::size_t more,
                   std::string& holder) const {
    if (holder.size() < length + more) holder.resize(length + more);
    return file_.read(from + length, {holder.data() + length, more});
  }

  const TextFile& file_;
  const std::uint64_t start_;
  const std::size_t size_;
};

struct FoundInPart {
  std::uint64_t part;
  std::uint64_t bytes, line_feeds;  // of its text
  SearchedText found;
};

// What was found, in the order of the parts. None is missing before the one where the search ends.
std::vector<FoundInPart> search_parts(TextSearch& search, const Parts& parts, TextForm form,
                                      std::uint64_t limit, std::string& holder,
                                      std::size_t threads) {
  std::atomic<std::uint64_t> next = 0, lines_found = 0;
  Guarded<std::vector<FoundInPart>> all;
  const auto work = [&](TextSearch& mine, std::string& holder) {
    try {
      while (lines_found < limit) {
        const std::uint64_t part = next++;
        if (part >= parts.count()) break;
        throw_if_cancelled();
        const std::string_view lines = parts.lines(part, holder);
        SearchedText found = mine.search_part(lines, form, limit);
        lines_found += found.matched_lines;
        if (found.bytes_searched < lines.size()) next = parts.count();
        const bool numbered = mine.wanted() == TextSearch::Wanted::line_numbers;
        all.lock()->push_back(
            {part, lines.size(), numbered ? count_line_feeds(lines) : 0, std::move(found)});
      }
    } catch (...) {
      next = parts.count();
      throw;
    }
  };
  if (threads == 1) {
    work(search, holder);
  } else {
    in_parallel(threads, [&] {
      TextSearch mine = search;
      std::string my_holder;
      work(mine, my_holder);
    });
  }
  std::vector<FoundInPart> found = std::move(*all.lock());
  std::ranges::sort(found, {}, &FoundInPart::part);
  return found;
}

}  // namespace

SearchedText search_file(TextSearch& search, const TextFile& file, std::uint64_t limit,
                         std::string& holder, FileParts sizes) {
  if (file.size() <= sizes.size) return search.search(file.text(holder), limit);
  holder.resize(std::max(holder.size(), TextSearch::kTextStart));
  const std::size_t start = file.read(0, {holder.data(), TextSearch::kTextStart});
  const TextForm form = search.form_of({holder.data(), start}, limit);
  if (limit == 0 || form == TextForm::binary) return {};
  if (form == TextForm::marked_utf16 || search.across_lines()) {
    return search.search(file.text(holder), limit);
  }

  const Parts parts(file, form == TextForm::marked_utf8 ? 3 : 0, sizes.size);
  SearchedText all;
  std::uint64_t lines_before = 0;
  for (FoundInPart& it : search_parts(search, parts, form, limit, holder, sizes.threads)) {
    const std::uint64_t left = limit - all.matched_lines;
    const bool is_last = it.found.matched_lines >= left;
    // Only a search that ends at the limit tells what counts up to there.
    if (is_last) it.found = search.search_part(parts.lines(it.part, holder), form, left);
    for (const std::uint64_t line : it.found.line_numbers) {
      all.line_numbers.push_back(lines_before + line);
    }
    all.matched_lines += it.found.matched_lines;
    all.matched_occurrences += it.found.matched_occurrences;
    all.bytes_searched += it.found.bytes_searched;
    if (is_last || it.found.bytes_searched < it.bytes) break;
    lines_before += it.line_feeds;
  }
  if (form == TextForm::words) all.bytes_searched = file.size();
  return all;
}

}  // namespace brask::search
