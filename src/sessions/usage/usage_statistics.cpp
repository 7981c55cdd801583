/*
 * Works out the statistics of the usage that a query asks for. usage_statistics() goes over the
 * records once: the origin of each is turned into Facts and checked against the query the first
 * time it turns up, then the record's counters go into a Tally and into the Calendar. grouped()
 * afterwards builds totals and rankings from the tallies alone. Tallies point at the Facts in
 * their slots, and Facts point at origins, so all of these must stay in place until grouped() is
 * done.
 */
#include "sessions/usage/usage_statistics.h"

#include <algorithm>
#include <array>
#include <deque>
#include <set>
#include <unordered_map>

#include "base/json/record_code.h"
#include "base/net/url.h"
#include "base/text/ascii.h"
#include "models/wire/pricing.h"
#include "sessions/usage/usage_query.h"

namespace brask {

namespace {

// trend() shows at most this many buckets. Hours without usage have no bucket and don't count
// towards the limit; 8784 hours make 366 days.
constexpr std::size_t kMostDays = 3660;
constexpr std::size_t kMostHours = 8784;

// A sum that would overflow stops at the largest number of its type instead of starting again from
// zero.
void add_up(auto& sum, auto more) { sum = saturating_sum(sum, more); }

// Sums over any number of requests. fields() leaves out `failed` and `fresh_input`, so these two
// reach the result only through the totals that grouped() writes itself.
struct UsageCounters {
  std::uint64_t input_tokens = 0;
  std::uint64_t output_tokens = 0;
  std::uint64_t cached_tokens = 0;
  std::uint64_t cache_write_tokens = 0;
  std::uint64_t cache_reported_input_tokens = 0;
  // Of the requests that tell how much of which input came from the cache.
  std::uint64_t cache_comparable_read_tokens = 0;
  std::uint64_t cache_comparable_input_tokens = 0;
  std::uint64_t cache_comparable_raw_input_tokens = 0;
  // Requests whose cached tokens can't be set against an input. They count among the requests but
  // have no part in the hit rate.
  std::uint32_t cache_uncomparable_requests = 0;
  std::uint64_t tokens = 0;
  std::uint32_t requests = 0;
  std::uint32_t unknown_usage = 0;
  std::uint32_t failed = 0;
  std::uint64_t fresh_input = 0;
  std::optional<double> cache_hit_rate = {};  // of the comparable input: from 0 to 1

  static void fields(auto& f, auto& it) {
    f("inputTokens", it.input_tokens);
    f("outputTokens", it.output_tokens);
    f("cachedTokens", it.cached_tokens);
    f("cacheWriteTokens", it.cache_write_tokens);
    f("cacheReportedInputTokens", it.cache_reported_input_tokens);
    f("cacheComparableReadTokens", it.cache_comparable_read_tokens);
    f("cacheComparableInputTokens", it.cache_comparable_input_tokens);
    f("cacheComparableRawInputTokens", it.cache_comparable_raw_input_tokens);
    f("cacheUncomparableRequests", it.cache_uncomparable_requests);
    f("tokens", it.tokens);
    f("requests", it.requests);
    f("unknownUsageRequests", it.unknown_usage);
    f("cacheHitRate", it.cache_hit_rate, null_when_absent);
  }

  // The rate is worked out anew from the sums, not averaged: 50 of 100 and 0 of 300 give 50 / 400
  // = 0.125, not 0.25. While there is no comparable input it stays absent, which is not the same
  // as zero.
  void add(const UsageCounters& other) {
    add_up(input_tokens, other.input_tokens);
    add_up(output_tokens, other.output_tokens);
    add_up(cached_tokens, other.cached_tokens);
    add_up(cache_write_tokens, other.cache_write_tokens);
    add_up(cache_reported_input_tokens, other.cache_reported_input_tokens);
    add_up(cache_comparable_read_tokens, other.cache_comparable_read_tokens);
    add_up(cache_comparable_input_tokens, other.cache_comparable_input_tokens);
    add_up(cache_comparable_raw_input_tokens, other.cache_comparable_raw_input_tokens);
    add_up(cache_uncomparable_requests, other.cache_uncomparable_requests);
    add_up(tokens, other.tokens);
    add_up(requests, other.requests);
    add_up(unknown_usage, other.unknown_usage);
    add_up(failed, other.failed);
    add_up(fresh_input, other.fresh_input);
    if (cache_comparable_input_tokens == 0) return;
    cache_hit_rate = std::min(1.0, static_cast<double>(cache_comparable_read_tokens) /
                                       static_cast<double>(cache_comparable_input_tokens));
  }
};

// What was used of one model, endpoint or the like.
struct UsageGroup {
  std::string key;
  std::string name;
  std::optional<std::string> provider_name;
  std::string attribution_status;
  UsageCounters counters;
  // Only Groups::add_account() sets this and the cost, and only the ranking by assistant sets the
  // sessions.
  std::optional<std::string> authentication;
  std::optional<double> reference_cost_usd;
  std::optional<std::uint64_t> sessions;

  static void fields(auto& f, auto& it) {
    f("key", it.key);
    f("name", it.name);
    f("providerName", it.provider_name, null_when_absent);
    f("attributionStatus", it.attribution_status);
    UsageCounters::fields(f, it.counters);
    f("authentication", it.authentication);
    f("referenceCostUsd", it.reference_cost_usd);
    f("sessions", it.sessions);
  }
};

// What a request was, as far as its origin says so.
struct Facts {
  // Not owned: the origin has to outlive the facts.
  const UsageOrigin* origin;
  std::string model;    // that answered
  std::string display;  // its name for people
  std::string identity;
  std::optional<std::string> provider;
  std::optional<std::string> endpoint;
  std::string scope;  // the assistant or workspace; empty when there is none
  // The key of the way to the model. Without one, grouped() puts the usage among the unrouted
  // models.
  std::optional<std::string> route;
  std::string route_label;
  std::string attribution;  // whether we know which of the configured models served it
  bool is_composite = false;
  std::optional<ModelPricing> pricing;
};

Facts facts_of(const UsageOrigin& origin, const ModelSummaries& models) {
  Facts facts{.origin = &origin};
  // A response model that is present but empty still wins here, and the model is then "Unknown".
  facts.model = origin.response_model.value_or(origin.effective_model_name);
  if (facts.model.empty()) facts.model = "Unknown";
  const auto found = models.find(origin.model_config_id);
  const ModelConfigSummary* configured = found == models.end() ? nullptr : &found->second;
  facts.attribution = configured                       ? "resolved"
                      : origin.model_config_id.empty() ? "config_id_missing"
                                                       : "config_missing";
  // The origin tells more than which configured model was meant. The name is then that of the
  // model that answered, and grouped() adds model and provider to the key.
  facts.is_composite = origin.response_model || origin.provider_name ||
                       (origin.channel_name && !origin.effective_model_name.empty());
  facts.display = !facts.is_composite && configured ? configured->name : facts.model;
  facts.identity = origin.model_config_id.empty() ? facts.model : origin.model_config_id;
  facts.provider = origin.provider_name ? origin.provider_name : origin.channel_name;
  if (!facts.provider && configured) facts.provider = configured->provider;
  // Older versions have stored what they were told.
  const auto endpoint = public_endpoint(origin.endpoint);
  // The configured endpoint may fill in for display, but the route below looks only at the one
  // that the origin itself tells.
  facts.endpoint = endpoint;
  if (!facts.endpoint && configured) facts.endpoint = public_endpoint(configured->endpoint);
  // An assistant that is missing or empty gives way to the workspace.
  facts.scope = origin.assistant_id.value_or("");
  if (facts.scope.empty()) facts.scope = origin.workspace_id.value_or("");

  // The most telling part that is there makes the route: first the channel, then the endpoint,
  // then the provider. The prefix keeps equal texts of different kinds apart.
  if (!origin.channel_name.value_or("").empty()) {
    const std::string& channel = *origin.channel_name;
    const bool by_name = origin.protocol == "acp" || origin.model_config_id.empty();
    const std::string& id = by_name ? channel : origin.model_config_id;
    // With a fingerprint the key is id and fingerprint, such as "channel:m1:f", so a channel known
    // by its configuration keeps its route when it is renamed. Without one, a JSON array holds the
    // parts, so that colons within them can't make two channels look alike.
    facts.route = "channel:" + (origin.binding_fingerprint
                                    ? id + ":" + *origin.binding_fingerprint
                                    : write_json(JsonArray{id, channel, origin.protocol}));
    facts.route_label = channel;
  } else if (endpoint) {
    facts.route = "endpoint:" + *endpoint;
    facts.route_label = *endpoint;
  } else if (origin.provider_name) {
    facts.route = "provider:" + *origin.provider_name;
    facts.route_label = *origin.provider_name;
  }
  // A subscription gets no price and thus no cost. Where nothing is said about authentication, a
  // price is looked up.
  if (origin.authentication != "subscription") {
    facts.pricing = known_pricing(facts.model);
    if (!facts.pricing) facts.pricing = known_pricing(origin.effective_model_name);
  }
  return facts;
}

// All filters must agree, except that a workspace given along with an assistant widens the choice
// instead of narrowing it.
bool is_wanted(const Facts& facts, const UsageQuery& query) {
  const UsageOrigin& origin = *facts.origin;
  if (origin.is_subagent && !query.with_subagents) return false;
  if (query.session && origin.session_id != *query.session) return false;
  const bool in_workspace = query.workspace && origin.workspace_id == query.workspace;
  if (query.assistant) {
    // With assistant a1 and workspace w1 wanted, usage of a1 passes in whichever workspace, and
    // usage in w1 passes if it names no assistant. Usage of a2 in w1 doesn't.
    if (facts.scope != *query.assistant && (origin.assistant_id || !in_workspace)) return false;
  } else if (query.workspace && !in_workspace) {
    return false;
  }
  // Usage without a route equals no key, so it is left out as soon as a channel is asked for.
  if (query.channel_key && facts.route != query.channel_key) return false;
  if (!query.text) return true;

  const auto holds = [&](std::string_view text) {
    return to_lower(text).find(*query.text) != std::string::npos;
  };
  const bool by_model = holds(facts.model) || holds(origin.effective_model_name) ||
                        holds(facts.display) || holds(origin.model_config_id);
  const bool by_provider = facts.provider && holds(*facts.provider);
  switch (query.kind) {
    case UsageQuery::Kind::model:
      return by_model;
    case UsageQuery::Kind::provider:
      return by_provider;
    case UsageQuery::Kind::all:
      break;
  }
  // Endpoint and route label are searched only when the kind is not narrowed to models or
  // providers.
  return by_model || by_provider || (facts.endpoint && holds(*facts.endpoint)) ||
         (facts.route && holds(facts.route_label));
}

// The numbers are unsigned, so a plain subtraction would turn a small deficit into a huge count.
std::uint64_t less(std::uint64_t a, std::uint64_t b) { return a > b ? a - b : 0; }

// Counts a single request. The hit rate is left empty here, because UsageCounters::add() derives
// it from the sums.
UsageCounters counters_of(const UsageEntry& entry) {
  using enum CacheInputSemantics;
  const std::uint64_t cached = entry.cached_tokens;
  const std::uint64_t written = entry.cache_write_tokens;
  const auto& reported = entry.cache_reported_input_tokens;
  const std::uint64_t with_cache =
      saturating_sum(saturating_sum(entry.input_tokens, cached), written);
  auto semantics = entry.cache_input_semantics;
  // If nobody said whether the input includes the cache, the total may tell. Input 10, cached 80,
  // written 5 and output 5 with a total of 100 only add up if the input leaves the cache out. With
  // an input of 95 they would make 185, so the semantics stay open and are treated as inclusive.
  if (!semantics && !reported && (cached != 0 || written != 0) && entry.total_tokens != 0 &&
      saturating_sum(with_cache, entry.output_tokens) == entry.total_tokens) {
    semantics = exclusive;
  }
  // An input about which the cache said nothing counts as zero, so it doesn't pass for fresh
  // input.
  const std::uint64_t input =
      reported.value_or(entry.cached_tokens_available ? entry.input_tokens : 0);
  // The request counts as uncomparable until the checks below are passed. Fresh input is what
  // neither came from the cache nor went into it: 95 - 80 - 5 = 10 if the input includes them, or
  // the input as it is if it doesn't.
  UsageCounters counters{
      .input_tokens = entry.input_tokens,
      .output_tokens = entry.output_tokens,
      .cached_tokens = cached,
      .cache_write_tokens = written,
      .cache_reported_input_tokens = input,
      .cache_uncomparable_requests = 1,
      .tokens = entry.total_tokens,
      .requests = 1,
      .unknown_usage = entry.unknown_usage,
      .failed = entry.failed,
      .fresh_input = semantics == exclusive ? input : less(less(input, cached), written)};
  if (!entry.cached_tokens_available && !reported) return counters;
  // The whole input on either reading: 10 + 80 + 5 = 95 when the cache is left out, or 95 as told.
  // Of that, 80 came from the cache.
  const std::uint64_t comparable =
      semantics == exclusive ? saturating_sum(saturating_sum(input, cached), written) : input;
  // No input at all, or more from the cache than there was input, gives no sensible share, so the
  // request stays uncomparable.
  if (comparable == 0 || cached > comparable) return counters;
  counters.cache_comparable_read_tokens = cached;
  counters.cache_comparable_input_tokens = comparable;
  // The input as the record has it, without the cache added; a larger reported figure is cut down
  // to it.
  counters.cache_comparable_raw_input_tokens =
      std::min(reported.value_or(entry.input_tokens), entry.input_tokens);
  counters.cache_uncomparable_requests = 0;
  return counters;
}

// Everything of one origin, apart for requests of which the usage is known and is not. All
// groups are made of these, so no record is looked at twice.
struct Tally {
  const Facts* facts;
  bool is_known;
  UsageCounters counters = {};
  std::optional<double> cost = {};

  void add(const UsageEntry& entry, const UsageCounters& counted) {
    counters.add(counted);
    // The cost stays absent here, so that no cost known can be told from a cost of zero.
    if (!is_known || !facts->pricing) return;
    const ReplyUsage usage{.input_tokens = entry.input_tokens,
                           .cached_tokens = entry.cached_tokens,
                           .cache_write_tokens = entry.cache_write_tokens,
                           .output_tokens = entry.output_tokens};
    // A request whose cost can't be computed adds zero, but the tally has a cost from then on.
    cost = cost.value_or(0) + compute_cost_usd({}, facts->pricing, usage).value_or(0);
  }
};

// By their keys.
class Groups {
 public:
  // Name, provider and attribution are those of the first tally under a key; later ones only add
  // their counters. The reference stays good while further groups are added, since a map doesn't
  // move its elements.
  UsageGroup& add(const std::string& key, const std::string& name,
                  const std::optional<std::string>& provider, const Tally& tally) {
    const auto [found, is_new] = groups_.try_emplace(key);
    UsageGroup& group = found->second;
    if (is_new) {
      group.key = key;
      group.name = name;
      group.provider_name = provider;
      group.attribution_status = tally.facts->attribution;
    }
    group.counters.add(tally.counters);
    return group;
  }

  // By the model, who serves it and how it is paid for.
  void add_account(const Tally& tally) {
    const Facts& facts = *tally.facts;
    const auto& authentication = facts.origin->authentication;
    // Requests of unknown usage get a group of their own, so they don't blur the cost of those
    // that are known.
    const std::string key =
        write_json(JsonArray{facts.model, facts.provider, authentication, tally.is_known});
    // This must be asked before add(), which creates the group.
    const bool is_new = !groups_.contains(key);
    UsageGroup& group = add(key, facts.model, facts.provider, tally);
    if (is_new) group.authentication = authentication;
    if (tally.cost) group.reference_cost_usd = group.reference_cost_usd.value_or(0) + *tally.cost;
  }

  // What has used most comes first.
  std::vector<UsageGroup> ranked() && {
    // Moves the groups out, so it can be called just once, on Groups that are no longer needed.
    std::vector<UsageGroup> groups;
    for (auto& [key, group] : groups_) groups.push_back(std::move(group));
    // Groups with the same number of tokens stay in the order of their keys, because the map hands
    // them over that way.
    std::ranges::stable_sort(groups, std::greater(),
                             [](const UsageGroup& group) { return group.counters.tokens; });
    return groups;
  }

 private:
  std::map<std::string, UsageGroup> groups_;
};

// Finds the hour and the bucket of records that come more or less in order of time.
class Calendar {
 public:
  Calendar(const TimeZone& zone, bool by_day) : zone_(zone), by_day_(by_day) {}

  void add(const UsageEntry& entry, const UsageCounters& counters) {
    using namespace std::chrono;
    const Moment moment = entry.timestamp;
    // The offset from UTC holds for a whole period, so the zone is asked again only when a record
    // falls outside the last one.
    if (!period_ || !period_->holds(moment)) {
      period_ = zone_.period_at(moment);
      // When clocks are set back, the same local hour comes twice with the same begin. Without
      // this, records of the second would go into the bucket of the first.
      bucket_ = nullptr;
    }
    const auto shown = floor<seconds>(moment).time_since_epoch() + period_->offset;
    const auto hour = floor<std::chrono::hours>(shown);
    // The index is the local hour since midnight, from 0 to 23: 15:40 counts under 15, whatever
    // the day.
    add_up(hours_[static_cast<std::size_t>((hour - floor<days>(shown)).count())],
           entry.total_tokens);
    const seconds begin = by_day_ ? seconds(floor<days>(shown)) : seconds(hour);
    // The pointer may be kept from record to record, because a map's elements stay in place as
    // others are added. Records out of order merely cost another lookup.
    if (!bucket_ || begin != begin_) {
      begin_ = begin;
      const LocalTime time(begin);
      // For an hour the record's moment goes along, since the local time alone doesn't say which
      // of two repeated hours is meant.
      bucket_ = &buckets_[by_day_ ? zone_.moment_of(time) : zone_.moment_of(time, moment)];
    }
    bucket_->add(counters);
  }

  // What was used in each of the 24 hours of a day.
  JsonArray hours() const { return JsonArray(hours_.begin(), hours_.end()); }

  JsonArray trend() const {
    const std::size_t most = by_day_ ? kMostDays : kMostHours;
    JsonArray points;
    auto bucket = buckets_.begin();
    // The map is ordered by time, so it is the oldest buckets that are skipped.
    if (buckets_.size() > most) std::advance(bucket, buckets_.size() - most);
    for (; bucket != buckets_.end(); ++bucket) {
      const UsageCounters& it = bucket->second;
      points.push_back({{"bucket", to_rfc3339(bucket->first)},  // when it begins
                        {"totalTokens", it.tokens},
                        {"inputTokens", it.input_tokens},
                        {"outputTokens", it.output_tokens},
                        {"cacheReadTokens", it.cached_tokens},
                        {"cacheWriteTokens", it.cache_write_tokens},
                        {"cacheReportedInputTokens", it.cache_reported_input_tokens},
                        {"cacheComparableReadTokens", it.cache_comparable_read_tokens},
                        {"cacheComparableInputTokens", it.cache_comparable_input_tokens},
                        {"cacheComparableRawInputTokens", it.cache_comparable_raw_input_tokens},
                        {"cacheUncomparableRequests", it.cache_uncomparable_requests},
                        {"cacheHitRate", it.cache_hit_rate}});
    }
    return points;
  }

 private:
  const TimeZone zone_;
  const bool by_day_;
  std::array<std::uint64_t, 24> hours_{};
  std::map<Moment, UsageCounters> buckets_;
  // Those of the last record.
  std::optional<TimeZone::Period> period_;
  std::chrono::seconds begin_{};
  UsageCounters* bucket_ = nullptr;
};

// In the order in which the first record of each came.
struct Tallies {
  // Of one origin; nothing when it isn't wanted.
  struct Slot {
    std::optional<Facts> facts;
    // Indexed by whether the usage is known: 0 for unknown, 1 for known. Null until the first such
    // record comes.
    std::array<Tally*, 2> tallies{};
  };
  // The key is the address of an origin, not its content. Tallies point at the facts in here,
  // which is sound because rehashing doesn't move the elements.
  std::unordered_map<const UsageOrigin*, Slot> slots;
  // A deque, because slots keep pointers to its elements and growing at the end leaves those
  // valid.
  std::deque<Tally> all;

  Tally& of(Slot& slot, const UsageEntry& entry) {
    // A total that isn't split into input and output can't be priced, so it is tallied as unknown,
    // although the counter of unknown requests follows only the record's own flag.
    const bool says_nothing =
        entry.total_tokens != 0 && entry.input_tokens == 0 && entry.output_tokens == 0;
    const bool is_known = !entry.unknown_usage && !says_nothing;
    // A reference to the slot's pointer, so that the new tally is remembered for the next record.
    Tally*& tally = slot.tallies[is_known];
    if (!tally) tally = &all.emplace_back(Tally{&*slot.facts, is_known});
    return *tally;
  }
};

// Puts each tally into all the groups it belongs to and writes out the rankings together with the
// totals.
Json grouped(const std::deque<Tally>& tallies) {
  struct Channel {
    Groups accounts;
    std::optional<std::string> protocol;
  };
  Groups models, groups, endpoints, assistants, unrouted, channels;
  std::map<std::string, Channel> by_route;
  std::map<std::pair<std::string, std::string>, Groups> by_assistant_and_route;
  // Views into the session ids of the origins, which are not copied. Sets, so that a session
  // counts once however many origins it has.
  std::set<std::string_view> sessions;
  std::map<std::string, std::set<std::string_view>> sessions_of;
  UsageCounters total;
  std::uint64_t of_main_agents = 0;

  for (const Tally& tally : tallies) {
    const Facts& facts = *tally.facts;
    const UsageOrigin& origin = *facts.origin;
    total.add(tally.counters);
    if (!origin.is_subagent) add_up(of_main_agents, tally.counters.tokens);
    if (!origin.session_id.empty()) sessions.insert(origin.session_id);

    // One configuration may be answered by several models or providers; a composite origin then
    // gets an entry for each. Otherwise the identity alone is the key.
    const std::string model_key =
        facts.is_composite ? write_json(JsonArray{facts.identity, facts.model, facts.provider})
                           : facts.identity;
    models.add(model_key, facts.display, facts.provider, tally);
    // The provider instance makes the key if there is one, so two instances that share a group
    // name are listed apart under that name.
    const std::string group = origin.group.value_or(facts.provider.value_or("Unknown"));
    groups.add(origin.provider_instance_id ? "provider:" + *origin.provider_instance_id : group,
               group, {}, tally);
    const std::string endpoint = facts.endpoint.value_or("default");
    endpoints.add(endpoint, endpoint, facts.provider, tally);
    if (!facts.scope.empty()) {
      assistants.add(facts.scope, facts.scope, {}, tally);
      auto& known = sessions_of[facts.scope];
      if (!origin.session_id.empty()) known.insert(origin.session_id);
    }
    // Without a route there is no channel to count under, so the usage goes to the unrouted models
    // and the rest is skipped.
    if (!facts.route) {
      unrouted.add_account(tally);
      continue;
    }
    channels.add(*facts.route, facts.route_label, facts.provider, tally);
    Channel& channel = by_route[*facts.route];
    // The first origin of a route that names a protocol decides it.
    if (!channel.protocol) channel.protocol = origin.protocol;
    channel.accounts.add_account(tally);
    if (!facts.scope.empty()) {
      by_assistant_and_route[{facts.scope, *facts.route}].add_account(tally);
    }
  }

  auto by_assistant = std::move(assistants).ranked();
  for (UsageGroup& it : by_assistant) it.sessions = sessions_of[it.key].size();
  JsonArray by_channel;  // the ways to reach models, with what went over each
  // Every key found here is in by_route too, as the loop above fills both together.
  for (const UsageGroup& it : std::move(channels).ranked()) {
    Channel& channel = by_route[it.key];
    Json& shown = by_channel.emplace_back(to_json(it));
    shown.set("models", to_json(std::move(channel.accounts).ranked()));
    shown.set("protocol", channel.protocol);
  }
  // What one assistant has spent on one model over one of them.
  JsonArray by_assistant_channel;
  // Ordered by assistant and then by route; only within such a pair does what used most come
  // first.
  for (auto& [key, accounts] : by_assistant_and_route) {
    for (const UsageGroup& it : std::move(accounts).ranked()) {
      Json& shown = by_assistant_channel.emplace_back(to_json(it));
      shown.set("assistantKey", key.first);
      shown.set("channelKey", key.second);
    }
  }
  return {{"totalRequests", total.requests},
          {"unknownUsageRequests", total.unknown_usage},
          {"failedRequests", total.failed},
          {"byChannel", std::move(by_channel)},
          {"byAssistant", to_json(by_assistant)},
          {"byAssistantChannel", std::move(by_assistant_channel)},
          {"unroutedModels", to_json(std::move(unrouted).ranked())},
          {"mainTokens", of_main_agents},
          {"freshInputTokens", total.fresh_input},
          {"totalSessions", sessions.size()},
          {"cacheHitRate", total.cache_hit_rate},
          {"totalTokens", total.tokens},
          {"totalInputTokens", total.input_tokens},
          {"totalOutputTokens", total.output_tokens},
          {"totalCachedTokens", total.cached_tokens},
          {"totalCacheWriteTokens", total.cache_write_tokens},
          {"totalCacheReportedInputTokens", total.cache_reported_input_tokens},
          {"totalCacheComparableReadTokens", total.cache_comparable_read_tokens},
          {"totalCacheComparableInputTokens", total.cache_comparable_input_tokens},
          {"totalCacheComparableRawInputTokens", total.cache_comparable_raw_input_tokens},
          {"totalCacheUncomparableRequests", total.cache_uncomparable_requests},
          {"byModel", to_json(std::move(models).ranked())},
          {"byGroup", to_json(std::move(groups).ranked())},
          {"byEndpoint", to_json(std::move(endpoints).ranked())},
          // The application asks for them, but there is nothing that they would show.
          {"byAccount", JsonArray()},
          {"recentAttempts", JsonArray()},
          {"attemptsTruncated", false}};
}

}  // namespace

// These characters mark user information, a query or a fragment in a URL, which is where keys and
// passwords turn up. Other addresses are returned unchanged, and a missing one stays missing.
std::optional<std::string> public_endpoint(const std::optional<std::string>& address) {
  const bool may_hold_secrets = address && address->find_first_of("@?#") != std::string::npos;
  return may_hold_secrets ? public_url(*address) : address;
}

Json usage_statistics(const UsageRecords& records, const Json& params,
                      const ModelSummaries& models) {
  // Parameters that make no sense throw Failure here, before any record is looked at.
  const UsageQuery query = UsageQuery::of(params, std::chrono::system_clock::now());
  Calendar calendar(query.zone, query.by_day);
  Tallies tallies;
  const UsageOrigin* last = nullptr;
  Tallies::Slot* slot = nullptr;
  for (const UsageEntry* entry : records.all()) {
    // Both limits belong to the range: a record exactly at the start or the end is counted.
    if ((query.start && entry->timestamp < *query.start) ||
        (query.end && entry->timestamp > *query.end)) {
      continue;
    }
    // The slots are searched only when the origin changes from one record to the next. The slot
    // pointer survives new insertions, since the map's elements don't move.
    if (&entry->origin() != last) {
      last = &entry->origin();
      const auto [found, is_new] = tallies.slots.try_emplace(last);
      slot = &found->second;
      // The origin is judged once. If it isn't wanted, its slot stays without facts, and its later
      // records are dropped by the check below.
      if (is_new) {
        // The facts keep a pointer to what origin_of() refers to, so that has to last until
        // grouped() has run.
        Facts facts = facts_of(records.origin_of(*entry), models);
        if (is_wanted(facts, query)) slot->facts = std::move(facts);
      }
    }
    if (!slot->facts) continue;
    // Counted once and added twice, so the trend and the totals rest on the same numbers.
    const UsageCounters counted = counters_of(*entry);
    tallies.of(*slot, *entry).add(*entry, counted);
    calendar.add(*entry, counted);
  }
  Json statistics = grouped(tallies.all);
  statistics.set("hourOfDay", calendar.hours());
  statistics.set("trend", calendar.trend());
  statistics.set("granularity", query.by_day ? "day" : "hour");
  return statistics;
}

}  // namespace brask
