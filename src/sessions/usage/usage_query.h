// UsageQuery: which usage somebody wants to know of.
#pragma once

#include <optional>
#include <string>

#include "base/json/json.h"
#include "base/time/zones/time_zone.h"

namespace brask {

struct UsageQuery {
  enum class Kind { all, model, provider };

  // Reads the parameters of "get_token_usage_statistics". Throws Failure when they make no
  // sense.
  static UsageQuery of(const Json& params, Moment now);

  TimeZone zone;
  // Both included; nothing where there is no limit.
  std::optional<Moment> start = {};
  std::optional<Moment> end = {};
  bool by_day = false;
  bool with_subagents = false;
  std::optional<std::string> text = {};  // in lower case, to be found in what `kind` says
  Kind kind = Kind::all;
  std::optional<std::string> assistant = {};
  std::optional<std::string> workspace = {};
  std::optional<std::string> channel_key = {};
  std::optional<std::string> session = {};
};

}  // namespace brask
