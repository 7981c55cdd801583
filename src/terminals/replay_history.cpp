/*
 * Keeps recent terminal output as a queue of pieces and reads it back in pages by byte offset.
 * Recording appends at the back, then trims the front until both limits hold. The oldest byte kept
 * has offset `total_ - retained_`, so `retained_` must match the text left in the pieces. A reader
 * passes `next_offset` back as `after` until it reaches `cursor`.
 */
#include "terminals/replay_history.h"

#include <algorithm>

#include "base/text/first_bytes.h"

namespace brask {

namespace {

// From there on, the first place between two characters.
std::size_t next_cut(std::string_view text, std::size_t at) {
  while (at < text.size() && (text[at] & 0xC0) == 0x80) ++at;
  return at;
}

}  // namespace

// Moves the rest only now and then: a terminal may write small pieces for ever.
void ReplayHistory::Piece::drop(std::size_t count) {
  // Erases once at least half of `data` is given up, so small drops don't each move the whole
  // rest.
  begin += count;
  if (begin < data.size() / 2) return;
  data.erase(0, begin);
  begin = 0;
}

void ReplayHistory::record_output(std::uint16_t cols, std::uint16_t rows, std::string_view text) {
  if (text.empty()) return;
  total_ += text.size();
  retained_ += text.size();
  if (pieces_.empty() || pieces_.back().cols != cols || pieces_.back().rows != rows) {
    pieces_.push_back({cols, rows, {}});
  }
  pieces_.back().data += text;
  enforce_limits();
}

void ReplayHistory::record_resize(std::uint16_t cols, std::uint16_t rows) {
  // A piece without output yet just takes the new size, so repeated resizes don't fill the queue.
  if (!pieces_.empty() && pieces_.back().text().empty()) {
    pieces_.back().cols = cols;
    pieces_.back().rows = rows;
  } else if (pieces_.empty() || pieces_.back().cols != cols || pieces_.back().rows != rows) {
    pieces_.push_back({cols, rows, {}});
  }
  enforce_limits();
}

void ReplayHistory::clear() {
  pieces_.clear();
  // `total_` stays, so offsets from before now count as truncated.
  retained_ = 0;
}

void ReplayHistory::forget_oldest() {
  retained_ -= pieces_.front().text().size();
  pieces_.pop_front();
}

void ReplayHistory::enforce_limits() {
  while (pieces_.size() > kMostPieces) forget_oldest();
  while (retained_ > kMostBytes) {
    const std::size_t excess = retained_ - kMostBytes;
    Piece& oldest = pieces_.front();
    if (excess >= oldest.text().size()) {
      forget_oldest();
      continue;
    }
    // May drop slightly more than the excess: if byte 5 is inside a character that ends at 7, the
    // cut is 7.
    const std::size_t cut = next_cut(oldest.text(), excess);
    retained_ -= cut;
    oldest.drop(cut);
  }
  while (pieces_.size() > 1 && pieces_.front().text().empty()) pieces_.pop_front();
}

ReplayHistory::Page ReplayHistory::page(std::uint64_t after, std::size_t budget) const {
  Page page;
  const std::uint64_t base = total_ - retained_;
  const std::uint64_t start = std::clamp(after, base, total_);
  // A UTF-8 character has up to 4 bytes; with less, a reader might never advance.
  budget = std::max<std::size_t>(budget, 4);
  page.history_size = retained_;
  page.cursor = total_;
  page.next_offset = start;
  // With 100 bytes recorded and 40 kept, `after` 50 starts at 60, truncated.
  page.truncated = after > total_ || after < base;

  std::uint64_t piece_start = base;
  bool full = false;
  for (const Piece& piece : pieces_) {
    const std::string_view text = piece.text();
    Json event{{"cols", piece.cols}, {"rows", piece.rows}};
    event.set("data", text);  // a list of members would copy it once more
    page.events.push_back(std::move(event));
    if (!full && start < piece_start + text.size()) {
      const std::size_t from = start > piece_start ? next_cut(text, start - piece_start) : 0;
      const std::size_t to = first_bytes(text, from + std::min(budget, text.size() - from)).size();
      page.data += text.substr(from, to - from);
      page.next_offset = piece_start + to;
      budget -= to - from;
      // Once a piece is cut short, later ones add only events, so `data` has no gap.
      full = to < text.size() || budget == 0;
    }
    piece_start += text.size();
  }
  return page;
}

}  // namespace brask
