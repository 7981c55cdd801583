// TimeZone: the clocks on the walls of a region.
#pragma once

#include <chrono>
#include <optional>
#include <string_view>

#include "base/time/rfc3339.h"

namespace date {
class time_zone;
}

namespace brask {

// What a clock there shows.
using LocalTime = std::chrono::local_seconds;

class TimeZone {
 public:
  // By the exact name in the system's database, such as "Europe/Berlin". Nothing when there is
  // no such zone. "UTC" is there always.
  static std::optional<TimeZone> find(std::string_view name);

  // A time in which the clocks weren't changed.
  struct Period {
    Moment begin;
    Moment end;                   // not included
    std::chrono::seconds offset;  // of the clocks from UTC

    bool holds(Moment moment) const { return begin <= moment && moment < end; }
  };
  Period period_at(Moment moment) const;

  // The moment when the clocks show `time`. If they do so twice, that is the first of them,
  // or the second when that isn't after `latest`. If they pass over it, the moment when they
  // are changed.
  Moment moment_of(LocalTime time, Moment latest = Moment::min()) const;

 private:
  explicit TimeZone(const date::time_zone* zone) : zone_(zone) {}

  const date::time_zone* zone_;  // null for UTC; lives as long as the program
};

}  // namespace brask
