/*
 * Takes one request to a whole reply or to a final ModelError. Each round of call_model renews the
 * settings, lets ModelExchange make an attempt, and on failure decides from the kind of error, the
 * retry counts and the wait budget whether to pause and go round again. The request refers to a
 * local copy of the settings, so what renew writes there holds for the next attempt. Failed
 * requests and broken streams are counted apart, while one WaitBudget spans all attempts.
 */
#include "models/wire/model_call.h"

#include <algorithm>
#include <array>
#include <cmath>

#include "base/text/fill_in.h"
#include "models/engine_settings.h"
#include "models/wire/model_exchange.h"

namespace brask {

namespace {

// Trying again changes nothing about these.
constexpr std::array kFinalCodes = {"subscription_sharing_usage_limit_exceeded",
                                    "subscription_sharing_user_not_eligible",
                                    "subscription_sharing_unsupported_capability",
                                    "subscription_sharing_route_not_supported",
                                    "subscription_sharing_invalid_user",
                                    "chatpass_v2_scope_not_authorized",
                                    "chatpass_v2_invalid_authorization_context",
                                    "insufficient_quota",
                                    "quota_exceeded",
                                    "usage_limit_reached",
                                    "billing_hard_limit_reached",
                                    "INVALID_ARGUMENT",
                                    "UNAUTHENTICATED",
                                    "PERMISSION_DENIED",
                                    "NOT_FOUND",
                                    "FAILED_PRECONDITION",
                                    "invalid_api_key",
                                    "authentication_error",
                                    "permission_error",
                                    "invalid_request_error",
                                    "context_length_exceeded",
                                    "model_not_found",
                                    "content_policy_violation"};

// 0.25 seconds, 0.5, 1, 2, 4, 8, and 15 from then on.
Seconds back_off(std::uint32_t retries) {
  // The exponent stops at 6 before the cast, so a large count can't overflow. 5 retries give 8
  // seconds; 6 give 16, which the outer min cuts to 15.
  return Seconds(std::min(std::ldexp(0.25, static_cast<int>(std::min(retries, 6u))), 15.0));
}

// An error without a code can still be retried; a code from the list rules that out whatever the
// status is.
bool can_help(const AttemptError& error) {
  return error.retry != AttemptError::Retry::never && !error.is_context_overflow() &&
         (!error.code || std::ranges::find(kFinalCodes, *error.code) == kFinalCodes.end());
}

// How long an overloaded service is asked again: mostly that takes minutes.
constexpr auto kLongestOverload = std::chrono::minutes(10);

// A service that hung up counts as overloaded whatever its status.
bool is_overloaded(const AttemptError& error) {
  constexpr std::array<std::uint16_t, 3> kStatuses = {429, 503, 529};
  return error.code == "overloaded_error" || error.retry == AttemptError::Retry::hung_up ||
         std::ranges::find(kStatuses, error.status) != kStatuses.end();
}

bool is_silent(const AttemptError& error) {
  return error.retry == AttemptError::Retry::request && error.status == 0;
}

// The words of a broken connection, or of a service that gives up, don't say which model it was,
// nor what helps.
std::string told(const AttemptError& error, const std::string& model) {
  // Only streams that broke without a status, or from overload, are reworded. Other errors keep
  // the service's own message.
  const bool has_broken =
      error.retry == AttemptError::Retry::stream && (error.status == 0 || is_overloaded(error));
  if (!has_broken) return error.message;
  return fill_in("`{}` has not finished its answer: {}. Try again later, or choose another model.",
                 model, readable_refusal(error.message));
}

// Another model gets a request of its own, once this one has failed to answer.
void renew(EngineSettings& config, bool is_first) {
  if (!config.renew_route) return;
  // The renewal works on a copy, so when it fails or leads to another model, config still holds
  // the old route.
  EngineSettings now = config;
  if (!config.renew_route(now)) {
    throw ModelError(0, "`" + config.catalog_model_id.value_or(config.model) +
                            "` isn't among the models of the settings any more");
  }
  if (now.catalog_model_id == config.catalog_model_id) {
    config = std::move(now);
  } else if (!is_first) {
    // The first attempt goes on with the settings it was given, even if another model has been
    // chosen. Later ones end the call here: call_model doesn't catch ModelError, so there is no
    // retry.
    throw ModelError(0, "another model was chosen meanwhile");
  }
}

// Compares a fresh route with the current one without changing config. A route that can't be
// renewed counts as changed too; the next renew then reports it.
bool leads_elsewhere(const EngineSettings& config) {
  if (!config.renew_route) return false;
  EngineSettings now = config;
  return !config.renew_route(now) || now.catalog_model_id != config.catalog_model_id ||
         now.address() != config.address() || now.resolve_api_key() != config.resolve_api_key();
}

}  // namespace

ModelReply call_model(const ModelRequest& wanted) {
  bool is_first = true;
  struct Count {
    const char* kind;
    std::uint32_t most;
    std::uint32_t retries = 0;
  };
  EngineSettings config = wanted.config;
  RejectedMembers rejected;
  ModelRequest request = wanted.with(config);
  // Without a store from the caller, refusals are kept for the length of this call, so that later
  // attempts still know of them.
  if (!request.rejected) request.rejected = &rejected;
  // Until there is a network again, unless others can be asked meanwhile.
  const bool waits = config.unbounded_connection_retries && config.stand_ins.empty();
  const Deadline enough = after(kLongestOverload);
  bool is_paid = false;  // the last attempt has cost something: its answer had begun
  // Calls the function in `wanted`, not the one in `request`: that is this very lambda and would
  // call itself without end.
  request.on_broken_off = [&](const ModelReply& told) {
    is_paid = true;
    if (wanted.on_broken_off) wanted.on_broken_off(told);
  };
  // These failures may go beyond the retry count while `waits` holds. A lost connection has no
  // time limit here, but an overload must be free of cost and within ten minutes of the start of
  // the call.
  const auto may_pass = [&](const AttemptError& error) {
    return error.retry == AttemptError::Retry::connection ||
           (!is_paid && is_overloaded(error) && Clock::now() < enough);
  };
  Count requests{"request", config.request_max_retries};
  // A broken answer costs something each time, so where another model can answer there is only one
  // more attempt.
  Count streams{"stream", config.stand_ins.empty() ? config.stream_max_retries
                                                   : std::min(config.stream_max_retries, 1u)};
  WaitBudget budget{config.retry_budget_s};
  budget.leads_elsewhere = [&] { return leads_elsewhere(config); };
  if (!config.stand_ins.empty()) budget.longest_s = 5;
  for (;;) {
    std::optional<AttemptError> error;
    // The flag speaks of one attempt only, so an earlier broken answer must not count against this
    // one.
    is_paid = false;
    try {
      // The exchange clears is_first before renew runs, so an attempt given up for a new way has
      // used up the first turn as well.
      renew(config, std::exchange(is_first, false));
      ModelReply reply = ModelExchange(request).attempt(budget, back_off(requests.retries));
      reply.throttle_waits = budget.throttle_waits;
      reply.throttle_wait_s = budget.throttled_s;
      if (request.on_event) request.on_event({.kind = StreamEvent::Kind::completed});
      return reply;
    } catch (const AttemptError& failed) {
      error = failed;
    } catch (const WayChanged&) {
      // A changed way is no failure: it uses up no retry and goes round without a pause.
      continue;
    }
    Count& count = error->retry == AttemptError::Retry::stream ? streams : requests;
    const bool may_go_on = count.retries < count.most || (waits && may_pass(*error));
    // A time named by the service goes before the back-off. The count is raised only further down,
    // so the first retry waits 0.25 seconds.
    const Seconds delay =
        error->retry_after_s ? Seconds(*error->retry_after_s) : back_off(count.retries);
    // A pause that is too long ends the call rather than being shortened, since asking earlier
    // than the service said would gain nothing.
    if (!can_help(*error) || !may_go_on || delay > kLongestPause || !budget.allows(delay.count())) {
      ModelError last(error->status, told(*error, config.model), error->code);
      last.waited_s = budget.waited_s;
      throw last;
    }
    ++count.retries;
    if (request.on_retry) {
      // When `waits` lets the count pass its limit, the limit shown grows along: the third retry
      // with a limit of 2 is told as 3 of 3.
      request.on_retry({.error = error->what(),
                        .kind = count.kind,
                        .attempt = count.retries,
                        .most_attempts = std::max(count.most, count.retries),
                        .delay_s = delay.count(),
                        .status = error->status ? std::optional(error->status) : std::nullopt,
                        .may_pass = error->retry == AttemptError::Retry::connection ||
                                    is_overloaded(*error) || is_silent(*error)});
    }
    // After "too many requests" the next attempt waits along with all others.
    if (error->status == 429) continue;
    try {
      wait_on_the_way(after(delay), budget);
      // Reached only after the full pause; one cut short by a changed way isn't added.
      budget.waited_s += delay.count();
    } catch (const WayChanged&) {  // the next attempt takes the new one
    }
  }
}

}  // namespace brask
