// The order of a room's events, and which of them a device has.
#pragma once

#include <cstdint>
#include <map>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "base/json/record.h"

namespace brask {

// The time of day, and a counter for what happens within a millisecond or before a clock that was
// put back. As texts they are in the order of the events.
struct HlcTimestamp {
  std::uint64_t physical_ms = 0;
  std::uint16_t logical = 0;
  std::string node;

  // Throws CollabProtocolError.
  static HlcTimestamp parse(std::string_view text);
  std::string text() const;

  // The time of a device's next event, behind the latest one that it knows.
  static HlcTimestamp next(const std::optional<HlcTimestamp>& latest, std::uint64_t now_ms,
                           std::string_view device_id);
};

// Which events somebody has, by the numbers that their senders give them, from 1.
struct SyncVector {
  std::map<std::string, std::uint64_t> cursors;  // all up to that number
  std::map<std::string, std::vector<std::uint64_t>> received_above;

  void observe(const std::string& sender, std::uint64_t seq);
  bool is_missing(const std::string& sender, std::uint64_t seq) const;

  static void fields(auto& f, auto& it) {
    f("cursors", it.cursors);
    f("receivedAbove", it.received_above, omit_if(it.received_above.empty()));
  }
  bool operator==(const SyncVector&) const = default;
};

}  // namespace brask
