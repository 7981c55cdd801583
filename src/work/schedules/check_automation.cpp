/*
 * Checks an automation and gives the digest of a webhook's secret. validate_automation_input()
 * goes through name, prompt, bound item and target, then hands the trigger on: a clock's schedule
 * to validate_cron_schedule(), an event to the check() overload for its kind. Those overloads
 * share one signature so that std::visit can call them alike. The first broken rule ends it all
 * with a Failure, so the order decides which message the user sees.
 */
#include "work/schedules/check_automation.h"

#include "base/crypto/encoding.h"
#include "base/crypto/hash.h"
#include "base/text/fill_in.h"
#include "base/text/lines.h"
#include "base/text/trim.h"
#include "base/text/utf8.h"

namespace brask {

namespace {

constexpr std::size_t kLongestName = 120, kLongestPrompt = 20'000;  // in characters
constexpr std::size_t kMostConditions = 20;

void require(bool holds, const std::string& text) {
  if (!holds) throw Failure(text);
}

// The words of a text are one when there is no white space between them.
bool is_one_word(std::string_view text) { return one_line(text).find(' ') == std::string::npos; }

bool is_valid_webhook_path(std::string_view path) {
  return trim(path).starts_with('/') && is_one_word(path);
}

bool is_valid_github_repository(std::string_view repository) {
  std::string_view name = trim(repository);
  // take_until() cuts the owner off `name`, so it has to run before the tests of what is left:
  // `a/b` leaves `b`, `a` leaves nothing, and `a/b/c` leaves `b/c`, which still has a slash.
  return !take_until('/', name).empty() && !name.empty() && name.find('/') == name.npos &&
         is_one_word(repository);
}

void check(const std::vector<EventCondition>& conditions) {
  require(conditions.size() <= kMostConditions,
          fill_in("invalid_trigger: at most {} conditions are supported", kMostConditions));
  for (const EventCondition& it : conditions) {
    const std::string_view path = trim(it.path);
    std::string_view rest = path;
    // The loop can't see an empty segment behind a last dot, as `a.` leaves nothing to go on with,
    // hence the test here. In the loop take_until() has to stand left of `is_whole`: the other way
    // round, `a..b` would stop getting shorter after its empty segment and the loop would not end.
    bool is_whole = !path.empty() && !path.ends_with('.');
    while (!rest.empty()) is_whole = !is_blank(take_until('.', rest)) && is_whole;
    require(is_whole,
            "invalid_condition: condition path must be a dotted path without empty segments");
    if (it.op == ConditionOp::exists || it.op == ConditionOp::lacks) continue;
    require(it.value.has_value(),
            fill_in("invalid_condition: condition `{}` requires a value", path));
    require(it.op != ConditionOp::in || it.value->array(),
            "invalid_condition: condition `in` requires an array value");
  }
}

using Digest = std::optional<std::string>;

Digest check(const WebhookTrigger& trigger, std::int64_t, const Digest& known) {
  require(is_valid_webhook_path(trigger.path),
          "invalid_trigger: webhook path must start with `/` and contain no whitespace");
  check(trigger.where);
  const std::string_view secret = trim(trigger.secret);
  require(!secret.empty(), "invalid_trigger: webhook secret is required");
  // A masked secret that comes back keeps the digest already known, since a hash of the mask would
  // replace the real one. What is hashed is the trimmed secret, so blanks around it make no
  // difference.
  return known && secret == kMaskedSecret ? known : to_hex(sha256(secret));
}

Digest check(const GithubTrigger& trigger, std::int64_t, const Digest&) {
  require(is_valid_github_repository(trigger.repository),
          "invalid_trigger: GitHub repository must be `owner/name`");
  require(!trigger.events.empty(), "invalid_trigger: select at least one GitHub event");
  check(trigger.where);
  return std::nullopt;
}

Digest check(const WaitTrigger& trigger, std::int64_t now, const Digest&) {
  const auto until = parse_rfc3339_ms(trigger.until);
  require(until.has_value(), "invalid_trigger: wait deadline must be an RFC 3339 timestamp");
  require(*until > now, "invalid_trigger: wait deadline must be in the future");
  return std::nullopt;
}

}  // namespace

std::optional<std::string> validate_automation_input(const AutomationInput& input, std::int64_t now,
                                                     const std::optional<std::string>& known) {
  const std::string_view name = trim(input.name);
  require(!name.empty(), "invalid_automation: automation name is required");
  require(
      count_characters(name) <= kLongestName,
      fill_in("invalid_automation: automation name must be at most {} characters", kLongestName));
  require(!is_blank(input.prompt), "invalid_automation: automation prompt is required");
  require(count_characters(input.prompt) <= kLongestPrompt,
          fill_in("invalid_automation: automation prompt must be at most {} characters",
                  kLongestPrompt));
  require(!input.item_id || !is_blank(*input.item_id),
          "invalid_automation: bound item id must not be empty");
  validate_cron_target(input.target);
  if (const auto* clock = input.trigger.as<ClockAutomationTrigger>()) {
    validate_cron_schedule(clock->schedule);
    return std::nullopt;
  }
  // What isn't a clock is taken for an event without a test, so a third kind of trigger would need
  // its own branch above.
  return std::visit([&](const auto& trigger) { return check(trigger, now, known); },
                    input.trigger.as<EventAutomationTrigger>()->event);
}

}  // namespace brask
