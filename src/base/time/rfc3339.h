// Moments as texts like "2025-01-02T03:04:05.678Z".
#pragma once

#include <chrono>
#include <optional>
#include <string>
#include <string_view>

namespace brask {

// What std::chrono::system_clock::now() gives. Reaches from 1678 to 2261.
using Moment = std::chrono::sys_time<std::chrono::nanoseconds>;

// In UTC, with none, three, six or nine digits of a second: as many as the moment
// needs. `zone` is how to say UTC: "Z" or "+00:00".
std::string to_rfc3339(Moment moment, std::string_view zone = "Z");

// The present moment: "2025-01-02T03:04:05.678+00:00".
std::string rfc3339_now();

// Always with three digits and "Z", so that texts are in the order of their moments.
std::string to_rfc3339_milliseconds(Moment moment);

// Takes any zone, and a "t", "z" or blank where the format has them. Nothing when the
// text is anything else, or beyond what a Moment can hold.
std::optional<Moment> from_rfc3339(std::string_view text);

// The same in whole seconds, which reach over all years of four digits.
std::string to_rfc3339_seconds(std::chrono::sys_seconds moment);
std::optional<std::chrono::sys_seconds> seconds_from_rfc3339(std::string_view text);

}  // namespace brask
