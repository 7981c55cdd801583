/*
 * Gives events a time that sorts, and keeps account of which events of each sender have arrived.
 * HlcTimestamp goes to and from a text of time, counter and node, and next builds on the latest
 * known time so that a slow clock doesn't fall behind it. In a SyncVector, observe moves a
 * sender's cursor over numbers without a gap and puts those beyond a gap into a sorted list;
 * is_missing looks at both.
 */
#include "rooms/protocol/room_clock.h"

#include <algorithm>
#include <limits>

#include "base/json/record_code.h"
#include "base/text/fill_in.h"
#include "base/text/numbers.h"
#include "rooms/protocol/room_ids.h"

namespace brask {

template struct RecordCode<SyncVector>;

HlcTimestamp HlcTimestamp::parse(std::string_view text) {
  const std::size_t first = text.find(':');
  const std::size_t second = first == text.npos ? text.npos : text.find(':', first + 1);
  // Only the first two colons divide the text, so the node may have colons but can't be empty. The
  // counter is read as hexadecimal.
  if (second != text.npos && second + 1 < text.size()) {
    const auto physical = parse_number<std::uint64_t>(text.substr(0, first));
    const auto logical =
        parse_number<std::uint16_t>(text.substr(first + 1, second - first - 1), 16);
    if (physical && logical) return {*physical, *logical, std::string(text.substr(second + 1))};
  }
  throw CollabProtocolError("Invalid HLC timestamp: " + std::string(text));
}

std::string HlcTimestamp::text() const {
  // Fixed widths make the texts sort like the numbers: 1000 ms becomes "0000000001000" and a
  // counter of 16 becomes "0010".
  return padded(physical_ms, 13) + ":" + padded(logical, 4, 16) + ":" + node;
}

HlcTimestamp HlcTimestamp::next(const std::optional<HlcTimestamp>& latest, std::uint64_t now_ms,
                                std::string_view device_id) {
  constexpr std::size_t kTag = 8;
  HlcTimestamp next{.physical_ms = now_ms, .node = std::string(device_id.substr(0, kTag))};
  // Equal times count too, or two events of one millisecond would get the same stamp. After 1000
  // ms with counter 5, a clock at 990 gives 1000 with 6, and a clock at 1001 gives 1001 with 0.
  if (latest && latest->physical_ms >= now_ms) {
    constexpr auto kMost = std::numeric_limits<std::uint16_t>::max();
    next.physical_ms = latest->physical_ms;
    // Stops at 65535, since a wrap to 0 would put the event before the latest one.
    next.logical = latest->logical == kMost ? kMost : latest->logical + 1;
  }
  return next;
}

void SyncVector::observe(const std::string& sender, std::uint64_t seq) {
  constexpr std::size_t kMost = 1024;
  if (seq == 0) return;
  std::uint64_t& cursor = cursors[sender];
  if (seq <= cursor) return;
  if (seq > cursor + 1) {
    auto& above = received_above[sender];
    const auto place = std::ranges::lower_bound(above, seq);
    // Sorted and without duplicates, as the binary searches need it. Once 1024 numbers wait, a
    // further one isn't noted and still counts as missing.
    if (above.size() < kMost && (place == above.end() || *place != seq)) above.insert(place, seq);
    return;
  }
  cursor = seq;
  const auto found = received_above.find(sender);
  if (found == received_above.end()) return;
  auto& above = found->second;
  auto rest = above.begin();
  // With the cursor at 3 and 5 and 6 waiting, the arrival of 4 takes the cursor to 6 and empties
  // the list. max keeps it from going back if the list holds numbers that it has already passed.
  for (; rest != above.end() && *rest <= cursor + 1; ++rest) cursor = std::max(cursor, *rest);
  above.erase(above.begin(), rest);
  if (above.empty()) received_above.erase(found);
}

bool SyncVector::is_missing(const std::string& sender, std::uint64_t seq) const {
  if (seq == 0) return false;
  if (const auto cursor = cursors.find(sender); cursor != cursors.end() && seq <= cursor->second) {
    return false;
  }
  const auto above = received_above.find(sender);
  return above == received_above.end() || !std::ranges::binary_search(above->second, seq);
}

}  // namespace brask
