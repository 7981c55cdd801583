/*
 * Lets an assistant register a webhook that is called when its agent is mentioned, and take it
 * back. subscribe_assistant reads the wish from the params, sends a challenge to the address and
 * saves the subscription once the challenge has come back. The small readers at the top accept an
 * older and a newer form of the params, and the form found also decides how the answer looks. What
 * is agreed on lives in the bridge's store, under the slug of the endpoint.
 */
#include <algorithm>

#include "base/crypto/mac.h"
#include "base/crypto/random.h"
#include "base/json/first_member.h"
#include "base/rpc/json_rpc.h"
#include "base/text/ascii.h"
#include "base/text/numbers.h"
#include "base/time/rfc3339.h"
#include "base/time/wall_clock.h"
#include "rooms/assistants/mcp_server.h"
#include "rooms/assistants/webhook.h"

namespace brask {

namespace {

constexpr std::int64_t kInvalid = JsonRpcError::kInvalidParams, kUnreachable = -32001;

// A URL inside "delivery" goes before one at the top level, whichever of the names either has.
std::optional<std::string> callback_url(const Json& params) {
  const auto named_in = [](const Json& place) {
    return first_text(place, {"url", "webhookUrl", "webhook_url", "callbackUrl", "callback_url"});
  };
  auto url = named_in(params["delivery"]);
  return url ? url : named_in(params);
}

// Without a name it is the mentioned event, so a request that names none can still be met.
std::string event_type(const Json& params) {
  return first_text(params, {"name", "eventType", "event_type", "event"})
      .value_or(std::string(kMentionedEvent));
}

// None is no error: subscribing then makes up an id, and unsubscribing hands the gap on to the
// store.
std::optional<std::string> subscription_id(const Json& params) {
  return first_text(params, {"id", "subscriptionId", "subscription_id"});
}

// Those who name the event the new way get their messages in the new form.
bool is_mcp2(const Json& params) {
  // A "delivery" object settles it. Without one, "name" alone counts as new, but "name" together
  // with "eventType" as old. The default end, the stored protocol and the form of the answers hang
  // on this, so they change together.
  return params["delivery"].object() ||
         (first_text(params, {"name"}) && !first_text(params, {"eventType"}));
}

std::optional<std::int64_t> moment_in(const Json& value) {
  constexpr std::int64_t kFirst = -62'167'219'200, kLast = 253'402'300'799;  // years 0 to 9999
  // Takes seconds as a number, as text or as RFC 3339: 86400, "86400" and "1970-01-02T00:00:00Z"
  // give the same moment. Text is tried as a number first.
  std::optional<std::int64_t> seconds = value.integer();
  if (const auto text = value.text()) {
    seconds = parse_number<std::int64_t>(trim(*text));
    if (const auto moment = seconds ? std::nullopt : seconds_from_rfc3339(trim(*text))) {
      seconds = moment->time_since_epoch().count();
    }
  }
  // What lies outside the range counts as not given. A moment in milliseconds, such as
  // 1,700,000,000,000, is above kLast and so dropped.
  return seconds && *seconds >= kFirst && *seconds <= kLast ? seconds : std::nullopt;
}

// Until when the assistant wants to hear of it.
std::optional<std::int64_t> refresh_before(const Json& params, std::int64_t now) {
  constexpr std::int64_t kMinute = 60, kDay = 86'400, kMonth = 30 * kDay;
  // A moment goes before a duration and is taken as it is, even when it has passed;
  // subscribe_assistant looks at that. One that moment_in turns down falls through to the lines
  // below.
  if (const auto moment = moment_in(first_member(params, {"refreshBefore", "refresh_before"}))) {
    return moment;
  }
  if (const auto ttl = first_member(params, {"ttlMs", "ttl_ms"}).integer()) {
    // Milliseconds become seconds, held between a minute and 30 days: 30,000 gives 30 and so 60,
    // 90,500 gives 90, and a negative value gives 60.
    return now + std::clamp(*ttl / 1000, kMinute, kMonth);
  }
  // When no end is named, the new form gets a day and the old one gets no end.
  return is_mcp2(params) ? std::optional(now + kDay) : std::nullopt;
}

// Throws Failure unless whoever is there gives the challenge back.
void challenge(const Webhook& webhook, const std::string& challenge) {
  const std::string failed = "callback challenge verification failed: ";
  const auto answer = send_webhook(webhook);
  if (!answer) throw Failure(failed + "transport error");
  // Any 2xx will do here, but a 204 without a body then fails as JSON.
  if (answer->status / 100 != 2) throw Failure(failed + "HTTP " + std::to_string(answer->status));
  Json body;
  try {
    body = parse_json(answer->body);
  } catch (const JsonError&) {
    throw Failure(failed + "invalid JSON response");
  }
  if (!is_same_secret(challenge, std::as_const(body)["challenge"].text().value_or(""))) {
    throw Failure(failed + "challenge mismatch");
  }
}

// What an assistant asks for. Throws JsonRpcError when it can't have that.
TavelSubscriptionRecord wanted_subscription(const std::string& slug, const Json& params,
                                            std::int64_t now) {
  const std::string event = event_type(params);
  if (event != kMentionedEvent) {
    throw JsonRpcError(kInvalid, "unsupported eventType '" + event + "': only '" +
                                     std::string(kMentionedEvent) + "' is supported");
  }
  // No mode at all counts as "webhook".
  const auto mode = params["delivery"]["mode"].text();
  if (mode && !equal_ignoring_case(trim(*mode), "webhook")) {
    throw JsonRpcError(kInvalid, "unsupported delivery.mode '" + std::string(*mode) +
                                     "': only 'webhook' is supported");
  }
  const auto url = callback_url(params);
  if (!url) {
    throw JsonRpcError(kInvalid, "missing required parameter 'delivery.url' or 'callbackUrl'");
  }
  try {
    // Has to come before the challenge, since that already sends a request to the address.
    validate_callback_url(*url);
  } catch (const Failure& failure) {
    throw JsonRpcError(kInvalid, failure.what());
  }

  // Without a secret here the field stays empty, and the endpoint's own signing secret is used for
  // the challenge and for later messages.
  const auto secret = first_text(params["delivery"], {"secret"});
  return {.endpoint_slug = slug,
          .callback_url = *url,
          .subscription_id = subscription_id(params).value_or("sub_" + new_hex_id()),
          .refresh_before = refresh_before(params, now),
          .signing_secret = secret ? secret : first_text(params, {"secret"}),
          .protocol = is_mcp2(params) ? SubscriptionProtocol::mcp2 : SubscriptionProtocol::legacy,
          .room_filter = first_text(params["arguments"], {"roomId", "room_id"})};
}

}  // namespace

Json subscribe_assistant(TavelBridge& bridge, const TavelEndpointRecord& endpoint,
                         const Json& params) {
  const std::string& slug = endpoint.endpoint_slug;
  const std::int64_t now = unix_seconds();
  // The order matters: check the wish, prove the address, save. Whatever throws before the save
  // keeps the new address out of the store.
  TavelSubscriptionRecord wanted = wanted_subscription(slug, params, now);
  const std::string& event = wanted.event_type;
  const bool is_new_form = wanted.protocol == SubscriptionProtocol::mcp2;
  // The assistant may bring its own word; else a new one is made for each attempt.
  const std::string word = first_text(params, {"challenge"}).value_or("ch_" + new_hex_id());
  try {
    challenge({.url = wanted.callback_url,
               .key = wanted.signing_secret.value_or(endpoint.signing_secret),
               .message_id = "msg_ch_" + new_hex_id().substr(0, 16),
               .subscription_id = wanted.subscription_id,
               .event = "events/challenge",
               .timestamp = now,
               .body = is_new_form ? Json{{"challenge", word}, {"type", "verification"}}
                                   : Json{{"challenge", word},
                                          {"endpointSlug", slug},
                                          {"event", "events/challenge"},
                                          {"eventType", event},
                                          {"subscriptionId", wanted.subscription_id},
                                          {"timestamp", now},
                                          {"type", "challenge"}}},
              word);
  } catch (const Failure& failure) {
    // One that works goes on until it runs out: this may have been the attempt to renew it.
    TavelBridge::note([&] {
      const auto known = bridge.store.subscription(slug);
      const auto liveness = known ? known->liveness_at(now) : SubscriptionLiveness::missing;
      const bool works = liveness == SubscriptionLiveness::active ||
                         liveness == SubscriptionLiveness::expiring_soon;
      // The reason is kept in both cases, but a subscription that still works stays "active", so a
      // failed renewal doesn't cut it short.
      bridge.store.set_subscription_status(slug, works ? "active" : "error", failure.what());
    });
    throw JsonRpcError(kUnreachable, failure.what());
  }
  // An end that has passed is no error: the subscription is saved, but as expired. The old form of
  // the answer shows that in "status", the new one just by "refreshBefore".
  if (wanted.refresh_before && now >= *wanted.refresh_before) {
    wanted.status = "expired";
    wanted.last_error = "subscription refreshBefore is already in the past";
  }
  bridge.store.save(wanted);
  bridge.tell_change(
      {{"endpointSlug", slug}, {"eventType", event}, {"subscriptionStatus", wanted.status}});
  Json until;
  if (const auto end = wanted.refresh_before) {
    until = to_rfc3339_seconds(std::chrono::sys_seconds(std::chrono::seconds(*end)));
  }
  const std::string& id = wanted.subscription_id;
  if (is_new_form) {
    return {{"cursor", nullptr}, {"id", id}, {"refreshBefore", until}, {"truncated", false}};
  }
  return {{"challenge", word},
          {"eventType", event},
          {"id", id},
          {"name", event},
          {"refreshBefore", until},
          {"refreshBeforeUnix", wanted.refresh_before},
          {"status", wanted.status},
          {"subscriptionId", id},
          {"verified", true}};
}

Json unsubscribe_assistant(TavelBridge& bridge, const TavelEndpointRecord& endpoint,
                           const Json& params) {
  // Not compared with kMentionedEvent as in subscribing: the store gets the event as it was named.
  const std::string event = event_type(params);
  const bool removed = bridge.store.delete_subscription(
      endpoint.endpoint_slug, event, subscription_id(params), callback_url(params));
  // Told only when something went, so asking a second time reports no further change.
  if (removed) {
    bridge.tell_change(
        {{"endpointSlug", endpoint.endpoint_slug}, {"eventType", event}, {"unsubscribed", true}});
  }
  // The new form gets an empty object whether or not something was removed; the old one can read
  // it in "unsubscribed".
  if (is_mcp2(params)) return JsonObject();
  return {{"eventType", event}, {"unsubscribed", removed}};
}

}  // namespace brask
