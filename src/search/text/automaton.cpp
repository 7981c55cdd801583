/*
 * Walks a text by rows of a table that is filled only as situations turn up. Forwards, find goes
 * through walk, which follows plain entries byte by byte and leaves marked or unknown ones to
 * move. That one asks next, which computes what is missing, and remember stores the way over
 * longer characters. Backwards, walk_back asks next for one character at a time. find_line lets
 * run advance several lanes together, then finishes them with walk. All share one table, and next
 * may empty it, after which rows obtained earlier mean nothing.
 */
#include "search/text/automaton.h"

#include <algorithm>

#include "search/text/lines.h"

namespace brask::search {

namespace {

using NodeKind = Program::Node::Kind;

// Beyond this the table starts anew.
constexpr std::size_t kLargestTable = 32 << 20;

// A round of find_line covers about four times this, 16384 bytes, plus what rounding up to whole
// lines adds. That bounds what later lanes read in vain when an earlier one has the match.
constexpr std::size_t kLaneBytes = 4096;

}  // namespace

std::size_t Automaton::Hash::operator()(const Situation& situation) const {
  std::size_t hash = situation.behind * 2 + situation.seeking;
  for (const std::uint32_t node : situation.nodes) {
    hash = (hash ^ node) * 0x9E3779B97F4A7C15;
    // Multiplying carries differences only upwards, so this brings the high bits back down.
    hash ^= hash >> 32;
  }
  return hash;
}

Automaton::Automaton(const Program& program, Goal goal)
    : program_(program),
      goal_(goal),
      width_(static_cast<std::uint32_t>(program.alphabet.size() + 0x80)),
      met_(program.nodes.size()),
      opened_(program.nodes.size()) {
  const Alphabet& alphabet = program.alphabet;
  for (unsigned byte = 0; byte < column_.size(); ++byte) {
    // When words are asked about, what lies around a high byte can matter even in an alphabet of
    // bytes. Such a byte gets a column that is never filled, so it goes through move each time.
    const bool is_symbol = byte < 0x80 || (alphabet.of_bytes() && !(program.asked & kWord));
    // With 10 symbols a row is 138 wide, and byte 0xC3 gets column 10 + 0xC3 - 0x80 = 77.
    column_[byte] =
        static_cast<std::uint16_t>(is_symbol ? alphabet.of_byte(static_cast<unsigned char>(byte))
                                             : alphabet.size() + byte - 0x80);
  }
  starts_.fill(kUnknown);
}

// A row is named by the index of its first entry, which saves a multiplication in each look-up;
// dividing by width_ leads to its entry in about_. With a width of 138 the third row is 276.
// Growing may move the table, so no pointer or reference into it survives this call.
Automaton::Place Automaton::add_row(const Situation* situation, Place before, std::uint8_t read) {
  const auto row = static_cast<Place>(table_.size());
  table_.resize(table_.size() + width_, kUnknown);
  about_.push_back({situation, before, read});
  held_ += width_ * sizeof(Place) + sizeof(Row);
  return row;
}

Automaton::Place Automaton::row_of(Situation situation) {
  const auto [known, is_new] = rows_.try_emplace(std::move(situation));
  if (is_new) {
    held_ += known->first.nodes.size() * sizeof(std::uint32_t) + 100;
    // The row points to the key within the map, which stays where it is when an unordered_map
    // grows.
    known->second = add_row(&known->first, 0, 0);
  }
  return known->second;
}

Automaton::Place Automaton::start(std::uint8_t behind) {
  // Sides that the program never asks about are dropped, so that situations which differ in
  // nothing else share a row.
  behind &= program_.asked;
  Place& row = starts_[behind];
  if (row != kUnknown) return row;
  // Forwards there are no nodes yet: while seeking, compute enters the program anew at each
  // symbol. Backwards the match is tied to one place, so the program is entered just once, here.
  Situation situation{{}, behind, !program_.backwards};
  if (program_.backwards) {
    opened_.reset();
    open(program_.start, situation.nodes);
  }
  return row = row_of(std::move(situation));
}

// Adds the nodes where one has to wait for a symbol.
void Automaton::open(std::uint32_t first, std::vector<std::uint32_t>& nodes) {
  opening_.push_back(first);
  while (!opening_.empty()) {
    const std::uint32_t number = opening_.back();
    opening_.pop_back();
    if (!opened_.add(number)) continue;
    const Program::Node& node = program_.nodes[number];
    if (node.kind == NodeKind::fork) {
      // The stack hands out the last one first, so `next` and all behind it come before `other`.
      // This keeps the preferred ways in front.
      opening_.push_back(node.other);
      opening_.push_back(node.next);
    } else {
      // Looks wait here too, since what lies on their far side is known only with the next symbol.
      nodes.push_back(number);
    }
  }
}

Automaton::Place Automaton::compute(const Situation& now, Symbol symbol) {
  const Alphabet::Sides sides = program_.alphabet.sides(symbol);
  const bool backwards = program_.backwards;
  // Backwards the symbol lies to the left of the place and what was read before it to the right,
  // so the two swap roles.
  const unsigned left = backwards ? sides.from_behind : now.behind;
  const unsigned right = backwards ? now.behind : sides.from_before;
  Situation then{{}, backwards ? sides.from_before : sides.from_behind, now.seeking};
  then.behind &= program_.asked;

  met_.reset();
  opened_.reset();
  Place marks = 0;
  // Returns whether the ways behind this one still count.
  const auto follow = [&](std::uint32_t first) {
    // Goes from one node through forks and looks that hold, and takes each step that accepts the
    // symbol. met_ spans all calls for this symbol, so a node is handled once, by its most
    // preferred way.
    stack_.assign(1, first);
    while (!stack_.empty()) {
      const std::uint32_t number = stack_.back();
      stack_.pop_back();
      if (!met_.add(number)) continue;
      const Program::Node& node = program_.nodes[number];
      switch (node.kind) {
        case NodeKind::fork:
          stack_.push_back(node.other);
          stack_.push_back(node.next);
          break;
        case NodeKind::look:
          if (holds(node.look, left, right)) stack_.push_back(node.next);
          break;
        case NodeKind::step:
          if (program_.sets[node.other][symbol]) open(node.next, then.nodes);
          break;
        case NodeKind::match:
          marks = kMarked | kMatched;
          // Less preferred ways can't win any more once this one matches. Nodes already in `then`
          // are preferred to it and go on, as a greedy repeat does. For the goal `start` the
          // longest match counts, so nothing is cut off.
          if (goal_ != Goal::start) return false;
      }
    }
    return true;
  };
  const bool all =
      std::ranges::all_of(now.nodes, follow) && (!now.seeking || follow(program_.start));
  if (!all) then.seeking = false;
  const bool over = symbol == Alphabet::kEdge || (goal_ == Goal::any_end && marks != 0) ||
                    (then.nodes.empty() && !then.seeking);
  if (over) return marks | kMarked | kOver;
  // With this goal the first match ends the walk, so order has no meaning, and sorting lets equal
  // sets share one row.
  if (goal_ == Goal::any_end) std::ranges::sort(then.nodes);
  return marks | row_of(std::move(then));
}

Automaton::Place Automaton::next(Place row, Symbol symbol) {
  if (held_ > kLargestTable) {
    // Has to be a copy, since clearing rows_ destroys the original. The result isn't stored, as
    // the row it would belong to is gone; the returned place lies in the new table.
    const Situation now = *about_[row / width_].situation;
    table_.clear();
    rows_.clear();
    about_.clear();
    starts_.fill(kUnknown);
    held_ = 0;
    ++restarts_;
    return compute(now, symbol);
  }
  if (table_[row + symbol] != kUnknown) return table_[row + symbol];
  // Computed before the entry is addressed, because compute may add a row and move the table.
  const Place place = compute(*about_[row / width_].situation, symbol);
  return table_[row + symbol] = place;
}

// So that the table leads from one place to the other over the bytes of a character.
void Automaton::remember(Place row, std::string_view character, Place place) {
  const Place before = row;
  const auto column = [&](std::size_t at) {
    return column_[static_cast<unsigned char>(character[at])];
  };
  std::uint8_t read = 0;
  while (read + 1u < character.size()) {
    // A character of three bytes needs two half rows, with `read` 1 and 2; the entry for its third
    // byte holds the real place. Characters with the same first bytes share the half rows.
    Place half = table_[row + column(read)];
    if (half == kUnknown) {
      half = add_row(nullptr, before, read + 1);
      table_[row + column(read)] = half;
    }
    row = half;
    ++read;
  }
  table_[row + column(read)] = place;
}

// What the table doesn't know, or what is marked. Goes back to where the character starts.
Automaton::Move Automaton::move(std::string_view text, Place row, std::size_t at) {
  // A half row has no situation to compute from, so the character is read again as a whole from
  // its first byte.
  if (const Row& about = about_[row / width_]; about.read > 0) {
    at -= about.read;
    row = about.before;
  }
  if (at == text.size()) return {next(row, Alphabet::kEdge), at, at};
  const Alphabet::Step step = program_.alphabet.at(text, at);
  const std::size_t restarts = restarts_;
  const Place place = next(row, step.symbol);
  // Of the bytes that are no character, most might begin one elsewhere.
  const bool always =
      !program_.alphabet.of_bytes() && (step.length > 1 || (text[at] & 0xC0) == 0x80);
  // Marked places are left out, as walk would come back here for them anyway. After a restart
  // `row` no longer exists. ASCII needs nothing more, since next has filled the very column its
  // byte uses.
  if (always && !(place & kMarked) && restarts == restarts_) {
    remember(row, text.substr(at, step.length), place);
  }
  return {place, at, at + step.length};
}

std::optional<std::size_t> Automaton::walk(std::string_view text, Place row, std::size_t at,
                                           std::size_t to) {
  std::optional<std::size_t> end;
  for (;;) {
    // Fetched anew in each round, because move may have let the table grow.
    const Place* const table = table_.data();
    while (at < to) {
      const Place place = table[row + column_[static_cast<unsigned char>(text[at])]];
      // kUnknown has this bit as well, so one test catches both what is missing and what needs
      // attention.
      if (place & kMarked) break;
      row = place;
      ++at;
    }
    const Move move = this->move(text, row, at);
    // Happens when the last character reached beyond `to`.
    if (move.start > to) return end;
    // A later match replaces an earlier one: only ways preferred to the earlier one were still
    // open.
    if (move.place & kMatched) end = move.start;
    // A match shows only with the symbol behind it, so one symbol at `to` is read before giving
    // up.
    if (move.place & kOver || move.start == to) return end;
    row = move.place & kRow;
    at = move.end;
  }
}

std::optional<std::size_t> Automaton::walk_back(std::string_view text, std::size_t from,
                                                std::size_t to) {
  const Alphabet& alphabet = program_.alphabet;
  Place row = start(to == text.size() ? +kTextEdge
                                      : alphabet.sides(alphabet.at(text, to).symbol).from_before);
  std::optional<std::size_t> begin;
  for (std::size_t at = to;;) {
    const Alphabet::Step step =
        at == 0 ? Alphabet::Step{Alphabet::kEdge, 0} : alphabet.before(text, at);
    const Place place = next(row, step.symbol);
    if (place & kMarked) {
      // Going left, each further match is longer, so the last one found stays.
      if (place & kMatched) begin = at;
      if (place & kOver) return begin;
    }
    // Tested after the symbol before `from` was read, which tells of a match that begins right at
    // `from` and lets looks see past it.
    if (at <= from) return begin;
    row = place & kRow;
    at -= step.length;
  }
}

std::optional<std::size_t> Automaton::find(std::string_view text, std::size_t from,
                                           std::size_t to) {
  if (program_.backwards) return walk_back(text, from, to);
  const Alphabet& alphabet = program_.alphabet;
  // Within a character only the empty text can match.
  for (; from < to && alphabet.splits(text, from); ++from) {
    if (next(start(kNoCharacter), Alphabet::kInvalid) & kMatched) return from;
  }
  const std::uint8_t behind =
      from == 0 ? +kTextEdge : alphabet.sides(alphabet.before(text, from).symbol).from_behind;
  return walk(text, start(behind), from, to);
}

// Up to `steps` bytes in every lane. Stops before something that has to be looked at.
std::size_t Automaton::run(std::string_view text, Lanes& lanes, std::size_t steps) const {
  const Place* const table = table_.data();
  const std::uint16_t* const column = column_.data();
  std::array<const unsigned char*, kLanes> bytes;
  for (std::size_t lane = 0; lane < kLanes; ++lane) {
    bytes[lane] = reinterpret_cast<const unsigned char*>(text.data()) + lanes.at[lane];
  }
  std::array<std::size_t, kLanes> row;  // wide, as addresses are
  std::ranges::copy(lanes.row, row.begin());
  std::size_t i = 0;
  for (; i < steps; ++i) {
    std::array<std::size_t, kLanes> next;
    std::size_t all = 0;
#pragma GCC unroll 16
    for (std::size_t lane = 0; lane < kLanes; ++lane) {
      next[lane] = table[row[lane] + column[bytes[lane][i]]];
      // Gathers the marks of all lanes, so that a step needs one branch instead of one for each
      // lane.
      all |= next[lane];
    }
    // Leaves before the rows are replaced, so every lane still stands in front of the byte it just
    // looked up.
    if (all & kMarked) break;
#pragma GCC unroll 16
    for (std::size_t lane = 0; lane < kLanes; ++lane) row[lane] = next[lane];
  }
  for (std::size_t lane = 0; lane < kLanes; ++lane) lanes.row[lane] = static_cast<Place>(row[lane]);
  for (std::size_t& at : lanes.at) at += i;
  return i;
}

std::optional<std::size_t> Automaton::find_line(std::string_view text, std::size_t from,
                                                std::size_t to) {
  // The end of a lane is the start of the next line: a match there is none of ours.
  const auto line_in = [&](Place row, std::size_t at,
                           std::size_t end) -> std::optional<std::size_t> {
    const auto match = walk(text, row, at, end);
    if (!match || (*match == end && text[end - 1] == '\n')) return std::nullopt;
    return start_of_line(text, *match);
  };

  while (from < to) {
    const std::size_t length = std::min(kLaneBytes, (to - from) / kLanes);
    if (length < 64) return line_in(start(kLineFeed), from, to);

    Lanes lanes;
    std::size_t bound = from;
    for (std::size_t lane = 0; lane < kLanes; ++lane) {
      lanes.at[lane] = bound;
      // Lanes are cut behind a line feed. As no match contains one, none can cross from lane to
      // lane, and each may begin like a fresh line. Once `to` is reached, the remaining lanes are
      // empty.
      const std::size_t feed = bound + length < to ? text.find('\n', bound + length) : text.npos;
      lanes.end[lane] = bound = feed == text.npos ? to : std::min(feed + 1, to);
    }
    lanes.row.fill(start(kLineFeed));

    const std::size_t restarts = restarts_;
    std::size_t open = kLanes;  // lanes that can still hold the first match
    std::optional<std::size_t> match;
    while (open == kLanes) {
      std::size_t steps = text.size();
      for (std::size_t lane = 0; lane < kLanes; ++lane) {
        steps = std::min(steps, lanes.end[lane] - lanes.at[lane]);
      }
      // Some lane is at its end, or was empty from the start; the others are finished one by one
      // below.
      if (run(text, lanes, steps) == steps) break;
      for (std::size_t lane = 0; lane < open; ++lane) {
        const Move move = this->move(text, lanes.row[lane], lanes.at[lane]);
        // The other lanes hold rows of the emptied table, so the whole stretch is read again in
        // one go.
        if (restarts != restarts_) return line_in(start(kLineFeed), from, to);
        if (move.place & kMatched) {
          match = move.start;
          // Later lanes no longer matter, but an earlier one may still hold an earlier line.
          open = lane;
        } else {
          lanes.row[lane] = move.place & kRow;
          lanes.at[lane] = move.end;
        }
      }
    }
    for (std::size_t lane = 0; lane < open; ++lane) {
      const auto line = line_in(lanes.row[lane], lanes.at[lane], lanes.end[lane]);
      // Valid even after a restart, since walk goes on in the new table by itself. Only the rows
      // kept for later lanes are lost.
      if (line) return line;
      if (restarts != restarts_) return line_in(start(kLineFeed), from, to);
    }
    if (match) return start_of_line(text, *match);
    from = bound;
  }
  return std::nullopt;
}

}  // namespace brask::search
