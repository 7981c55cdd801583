// Automaton: walks a program over a text in linear time. It remembers each situation that
// it has met as a row of a table, so that nearly every character costs one look-up.
//
// One thread at a time may use it, and the program has to outlive it.
#pragma once

#include <array>
#include <cstdint>
#include <optional>
#include <string_view>
#include <unordered_map>
#include <utility>
#include <vector>

#include "search/text/program.h"

namespace brask::search {

class Automaton {
 public:
  enum class Goal {
    any_end,  // the first place where a match ends
    end,      // the end of the match that a backtracking engine would find first
    start,    // where the longest match begins: for programs that read backwards
  };

  Automaton(const Program& program, Goal goal);
  Automaton(const Automaton&) = delete;
  Automaton& operator=(const Automaton&) = delete;

  // In text[from, to). Backwards, the match has to end right at `to`. Looks see what lies
  // around these bounds.
  std::optional<std::size_t> find(std::string_view text, std::size_t from, std::size_t to);

  // The start of the first line in text[from, to) with a match, for the goal any_end and
  // patterns that match no line feed. `from` is the start of a line; `to` is one as well,
  // or the end of the text. Reads at several places at once.
  std::optional<std::size_t> find_line(std::string_view text, std::size_t from, std::size_t to);

 private:
  // A row of the table, or what has to be done before going on.
  using Place = std::uint32_t;
  static constexpr Place kMarked = 0x80000000;   // there is something to do
  static constexpr Place kMatched = 0x40000000;  // a match ended before this symbol
  static constexpr Place kOver = 0x20000000;     // nothing can follow
  static constexpr Place kRow = 0x1FFFFFFF;
  static constexpr Place kUnknown = 0xFFFFFFFF;

  // All ways through the program that are open, the preferred ones first.
  struct Situation {
    std::vector<std::uint32_t> nodes;
    std::uint8_t behind;  // the side of what was read last
    bool seeking;         // a match may still begin
    bool operator==(const Situation&) const = default;
  };
  struct Hash {
    std::size_t operator()(const Situation& situation) const;
  };

  // Nodes that were met already, since the last reset.
  class Marks {
   public:
    explicit Marks(std::size_t nodes) : times_(nodes) {}
    void reset() {
      if (++now_ != 0) return;
      times_.assign(times_.size(), 0);
      now_ = 1;
    }
    bool add(std::uint32_t node) { return std::exchange(times_[node], now_) != now_; }

   private:
    std::vector<std::uint32_t> times_;
    std::uint32_t now_ = 0;
  };

  // A row stands for a situation, or for half a character that was read in one.
  struct Row {
    const Situation* situation;
    Place before;       // where the character began
    std::uint8_t read;  // bytes of it
  };

  // One character that was read.
  struct Move {
    Place place;
    std::size_t start, end;
  };

  // Where find_line reads at once. One look-up has to wait for the one before, but the
  // processor has time for others meanwhile.
  static constexpr std::size_t kLanes = 4;
  struct Lanes {
    std::array<std::size_t, kLanes> at, end;
    std::array<Place, kLanes> row;
  };

  Place start(std::uint8_t behind);
  Move move(std::string_view text, Place row, std::size_t at);
  std::size_t run(std::string_view text, Lanes& lanes, std::size_t steps) const;
  std::optional<std::size_t> walk(std::string_view text, Place row, std::size_t at, std::size_t to);
  std::optional<std::size_t> walk_back(std::string_view text, std::size_t from, std::size_t to);
  Place next(Place row, Symbol symbol);
  Place compute(const Situation& now, Symbol symbol);
  void open(std::uint32_t node, std::vector<std::uint32_t>& nodes);
  Place row_of(Situation situation);
  Place add_row(const Situation* situation, Place before, std::uint8_t read);
  void remember(Place row, std::string_view character, Place place);

  const Program& program_;
  const Goal goal_;
  // A row has a column for each symbol, which is all that ASCII needs. Behind those are
  // columns for the bytes of other characters.
  const std::uint32_t width_;
  std::array<std::uint16_t, 256> column_;  // of each byte

  std::vector<Place> table_;
  std::vector<Row> about_;  // the rows of the table
  std::unordered_map<Situation, Place, Hash> rows_;
  std::array<Place, 32> starts_;  // by the side behind
  std::size_t held_ = 0;          // bytes, by all of these
  std::size_t restarts_ = 0;      // how often the table was emptied

  Marks met_, opened_;
  std::vector<std::uint32_t> stack_, opening_;
};

}  // namespace brask::search
