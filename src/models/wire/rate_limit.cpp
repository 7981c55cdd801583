/*
 * Keeps one table of pauses for the whole process, by a hash of what makes up a route. pause_route
 * notes a pause there, and wait_for_route holds calls with the same hash until it has ended. The
 * table is locked just to read or write it, not during a wait. A wait sends heartbeats, counts
 * against the caller's budget, and ends early with an exception when the user has chosen another
 * way.
 */
#include "models/wire/rate_limit.h"

#include <algorithm>
#include <array>
#include <map>

#include "base/async/guarded.h"
#include "base/crypto/hash.h"
#include "base/crypto/random.h"
#include "base/net/url.h"
#include "base/text/ascii.h"
#include "base/text/contains_any.h"
#include "base/text/trim.h"
#include "models/engine_settings.h"
#include "models/wire/attempt_error.h"

namespace brask {

namespace {

struct Pause {
  Deadline end;
  std::string reason;
};
using Pauses = Guarded<std::map<std::string, Pause>>;

Pauses& pauses() {
  // Never destroyed, so threads that still run while the program ends can use it.
  static Pauses& pauses = *new Pauses;
  return pauses;
}

std::optional<Pause> pause_of(const std::string& route) {
  const auto all = pauses().lock();
  const auto found = all->find(route);
  // A pause that has ended counts as none, though its entry stays until pause_route next clears
  // the table.
  if (found == all->end() || found->second.end <= Clock::now()) return std::nullopt;
  return found->second;
}

// So that those who wait don't all come at once.
Duration jitter() {
  // From 5 to just under 125 milliseconds. As it is above zero, the waiter wakes after the end of
  // the pause and doesn't find the same one again.
  return std::chrono::microseconds(5'000 + random_value<std::uint32_t>() % 120'000);
}

// Whether a header of the user's decides who pays, or where the request goes.
bool leads_elsewhere(std::string_view header) {
  constexpr std::array kTelling = {
      "route",   "routing", "deployment",   "account", "tenant",        "organization",
      "project", "region",  "subscription", "group",   "authorization", "api-key",
      "apikey",  "api_key", "token",        "cookie",  "secret"};
  return contains_any(header, kTelling);
}

}  // namespace

std::string route_of(const EngineSettings& config, const std::string& endpoint,
                     const std::optional<std::string>& api_key) {
  std::string description;
  const auto add = [&](std::string_view label, std::string_view value) {
    // The sizes keep the parts apart: "ab" and "c" give "2:ab1:c", while "a" and "bc" give
    // "1:a2:bc". Without them both would be "abc" and share a hash.
    for (const std::string_view part : {label, value}) {
      description += std::to_string(part.size()) + ":";
      description += part;
    }
  };
  static const std::map<std::string, Json> kNothing;
  const auto& extra = config.request_extra ? *config.request_extra : kNothing;

  const std::string url = encode_url(endpoint).value_or(endpoint);
  // What follows "#" isn't sent to a server, so it makes no other route.
  add("endpoint", url.substr(0, url.find('#')));
  add("protocol", to_word(config.provider));
  const auto model = extra.find("model");
  const bool named = model != extra.end() && model->second.text();
  add("deployment", named ? std::string(*model->second.text()) : config.deployment_model());
  if (const auto& instance = config.provider_identity.provider_instance_id) {
    add("provider-instance", *instance);
  }
  if (api_key) add("credential", *api_key);
  for (const char* member : {"route", "provider", "deployment"}) {
    if (const auto found = extra.find(member); found != extra.end()) {
      add(member, write_json(found->second));
    }
  }
  // Sorted by lowered names, so that neither capitals nor the order of different headers change
  // the hash.
  std::multimap<std::string, std::string> headers;
  for (const auto& [name, value] : config.custom_headers) {
    headers.emplace(to_lower(trim(name)), value);
  }
  for (const auto& [name, value] : headers) {
    if (leads_elsewhere(name)) add(name, value);
  }
  return sha256_hex(description);
}

void wait_on_the_way(Deadline end, const WaitBudget& budget, Heartbeat* heartbeat) {
  constexpr auto kLook = std::chrono::seconds(1);
  while (Clock::now() < end) {
    const Deadline beat = heartbeat ? heartbeat->next() : kNever;
    // Sleeps a second at most, so that another choice of the user's is noticed soon even in a long
    // pause.
    sleep_until(std::min({end, beat, after(kLook)}));
    if (heartbeat) heartbeat->beat_when_due(StreamEvent::Phase::first_byte);
    if (Clock::now() < end && budget.leads_elsewhere()) throw WayChanged();
  }
}

void pause_route(const std::string& route, Seconds pause, const std::string& reason) {
  if (pause > kLongestPause) return;
  // A pause of zero or less still gets an end just ahead of now.
  const Deadline end = after(std::max<Seconds>(pause, std::chrono::milliseconds(1)));
  const auto all = pauses().lock();
  std::erase_if(*all, [now = Clock::now()](const auto& entry) { return entry.second.end <= now; });
  Pause& latest = (*all)[route];
  // With 30 seconds left, a new pause of 10 changes neither the end nor the reason.
  if (latest.end < end) latest = {end, reason};
}

void wait_for_route(const std::string& route, WaitBudget& budget, Heartbeat heartbeat,
                    const std::function<void(Seconds, const std::string& reason)>& tell) {
  if (budget.limit_s == 0) return;  // who tries the service out wants to know what it says now
  // Another call may have made the pause longer meanwhile, so it is looked up again after each
  // wait. Each round must fit the budget and adds its time, but `tell` is called and the wait
  // counted just once.
  for (bool first = true; const auto pause = pause_of(route); first = false) {
    const Deadline start = Clock::now();
    const Deadline wake = pause->end + jitter();
    if (!budget.allows(Seconds(wake - start).count())) {
      throw AttemptError(AttemptError::Retry::never, 429,
                         "Shared route cooldown exceeds the available retry budget or timer range");
    }
    if (first && tell) tell(wake - start, pause->reason);
    wait_on_the_way(wake, budget, &heartbeat);
    const double waited = Seconds(Clock::now() - start).count();
    budget.waited_s += waited;
    budget.throttled_s += waited;
    if (first) ++budget.throttle_waits;
  }
}

}  // namespace brask
