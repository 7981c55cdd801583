/*
 * Decides which tier may delegate to which, and keeps small text rules in one place so that all
 * callers get the same result. The functions hold no state and can be called in any order. The two
 * about waiting jobs belong together, as one adds the note that the other finds and cuts off.
 */
#include "work/chief/records/tier_rules.h"

#include "base/text/ascii.h"
#include "base/text/filled.h"
#include "base/text/joined.h"
#include "work/chief/records/chief_failure.h"

namespace brask {

namespace {

// Both functions below use this very text, so reports stored with another wording would no longer
// be stripped.
constexpr std::string_view kDeferred =
    "\n[brask: turn ended; waiting for wake_on_complete background job(s):";

}  // namespace

void validate_delegation_edge(AgentTier from, AgentTier to) {
  // Comes first, so that a worker gets the forbidden fault whatever the target, even the Chief.
  if (from == AgentTier::worker) {
    throw ChiefFailure(
        ChiefFault::forbidden,
        "L0 stateless workers are leaf executors and cannot delegate or spawn child agents");
  }
  if (to == AgentTier::chief) throw Failure("Cannot delegate upward to the L2 Chief");
  if (from == AgentTier::chief && to == AgentTier::worker) {
    throw Failure(
        "L2 Chief delegates through an L1 domain assistant rather than spawning L0 workers "
        "directly");
  }
  if (from == AgentTier::assistant && to == AgentTier::assistant) {
    throw ChiefFailure(
        ChiefFault::forbidden,
        "Direct L1-to-L1 delegation is forbidden; record a cross-assistant suggestion for the "
        "Chief instead");
  }
}

std::string deferred_waiting_report(const std::optional<std::string>& report,
                                    const std::vector<std::string>& jobs) {
  return std::string(trim_end(report ? std::string_view(*report) : "")) + std::string(kDeferred) +
         " " + joined(jobs, ", ") + "]";
}

std::string strip_deferred_waiting_suffix(std::string_view report) {
  // Without a note find() gives npos and substr() keeps the whole report, less the white space at
  // its end.
  return std::string(trim_end(report.substr(0, report.find(kDeferred))));
}

std::string item_claim_key(const std::optional<std::string>& item_id,
                           const std::string& worker_id) {
  const auto item = filled(item_id);
  // The prefixes keep an item and a worker with the same id from sharing a key.
  return item ? "item:" + *item : "worker:" + worker_id;
}

std::optional<std::string> first_engine_candidate(
    std::initializer_list<std::optional<std::string>> candidates) {
  for (const auto& candidate : candidates) {
    auto engine = filled(candidate);
    if (engine && !equal_ignoring_case(*engine, "readonly")) return engine;
  }
  return std::nullopt;
}

std::string require_non_empty(std::string_view name, const std::string& text) {
  if (is_blank(text)) throw ChiefFailure(ChiefFault::invalid, std::string(name) + " is required");
  return std::string(trim(text));
}

}  // namespace brask
