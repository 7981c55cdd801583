/*
 * Turns the JSON parameters of a usage request into a UsageQuery. The time zone is settled first,
 * because days, weeks and months begin at its local midnight. Unknown words for the range or the
 * kind fall back to a default, whereas an unknown zone or a custom range that makes no sense
 * throws Failure.
 */
#include "sessions/usage/usage_query.h"

#include "base/json/first_member.h"
#include "base/text/ascii.h"

namespace brask {

namespace {

using namespace std::chrono;

Moment read_moment(std::string_view text) {
  const auto moment = from_rfc3339(text);
  if (!moment) throw Failure("Invalid usage timestamp: input contains invalid characters");
  return *moment;
}

void read_range(UsageQuery& query, const Json& params, Moment now) {
  const auto range = deciding_text(params, {"timeRange", "time_range"}).value_or("");
  if (range == "all") return;
  query.end = now;
  // The local date, not that of UTC: 23:30 UTC at an offset of two hours is 01:30 of the next day.
  const local_days today(floor<days>(now + query.zone.period_at(now).offset).time_since_epoch());
  const year_month_day date(today);
  if (range == "today") {
    query.start = query.zone.moment_of(today);
  } else if (range == "thisWeek") {
    // Weekdays subtract in a circle, giving 0 to 6 days: Sunday goes back six days to Monday, and
    // Monday stays.
    query.start = query.zone.moment_of(today - (weekday(today) - Monday));
  } else if (range == "thisMonth") {
    query.start = query.zone.moment_of(local_days(date.year() / date.month() / 1));
  } else if (range == "custom") {
    const auto start = deciding_text(params, {"start"});
    if (!start) throw Failure("Missing custom range start");
    query.start = read_moment(*start);
    if (const auto end = deciding_text(params, {"end"})) query.end = read_moment(*end);
    // Without an end of its own the range ends now, so a start in the future is refused here too.
    // An empty range is refused as well.
    if (*query.start >= *query.end) throw Failure("custom time range end must be after start");
  } else {
    // Also taken when the range is missing or has a name that isn't known.
    query.start = now - hours(24);
  }
}

}  // namespace

UsageQuery UsageQuery::of(const Json& params, Moment now) {
  const auto filled = [&](MemberNames names) { return filled_deciding_text(params, names); };
  const auto zone = TimeZone::find(filled({"timeZone", "time_zone"}).value_or("UTC"));
  if (!zone) throw Failure("Invalid IANA time zone: failed to parse timezone");
  UsageQuery query{.zone = *zone};
  read_range(query, params, now);
  query.by_day = params["granularity"] == "day";
  query.with_subagents =
      first_boolean(params, {"includeSubagent", "include_subagent"}).value_or(false);
  // is_wanted() lowers only the texts it searches, so this one must be in lower case already.
  if (const auto text = filled({"filterQuery", "filter_query"})) query.text = to_lower(*text);
  const auto kind = deciding_text(params, {"filterKind", "filter_kind"}).value_or("all");
  query.kind = kind == "model" ? Kind::model : kind == "provider" ? Kind::provider : Kind::all;
  query.assistant = filled({"assistantId", "assistant_id"});
  query.workspace = filled({"workspaceId", "workspace_id"});
  query.channel_key = filled({"channelKey"});
  query.session = filled({"sessionId", "session_id"});
  return query;
}

}  // namespace brask
