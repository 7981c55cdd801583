/*
 * Brings the free wording of execution settings to fixed words, writes the text that an agent
 * reads, and reads stored mandates back. ExecutionWish::normalized is put together from the
 * functions for effort, tier and fast mode, and the last two look words up in one table of tiers.
 * Both work from the tier and the fast mode as they were given, not from each other's result, so
 * the order of the calls doesn't matter. Reading a mandate reports bad text as Failure, whatever
 * the JSON code threw.
 */
#include "work/chief/records/mandate.h"

#include <algorithm>

#include "base/json/record_code.h"
#include "base/text/ascii.h"
#include "base/text/filled.h"
#include "base/text/joined.h"

// Explicit instantiations put the code for these records into this object file. A record whose
// code is used elsewhere without one may fail to link.
template struct brask::RecordCode<brask::ChiefDeliveryTarget>;
template struct brask::RecordCode<brask::WorkerMandate>;
template struct brask::RecordCode<brask::DelegationExecutionOptions>;

namespace brask {

namespace {

// is_fast is empty where the word doesn't settle the question, as with auto.
struct Tier {
  std::string_view word, meaning;
  std::optional<bool> is_fast;
};
// Words have to be in lower case, since find_tier lowers what it looks for. Only case is evened
// out, so "ultra_fast", "ultra-fast" and "ultra fast" each need an entry.
constexpr Tier kTiers[] = {
    {"priority", "priority", true},   {"fast", "priority", true},
    {"ultra", "priority", true},      {"ultrafast", "priority", true},
    {"ultra_fast", "priority", true}, {"ultra-fast", "priority", true},
    {"ultra fast", "priority", true}, {"default", "default", false},
    {"standard", "default", false},   {"normal", "default", false},
    {"flex", "flex", false},          {"auto", "auto", std::nullopt},
};

// tier has to be set, as it is dereferenced unchecked; both callers return earlier when it is
// blank. Gives null for a word that isn't in the table.
const Tier* find_tier(const std::optional<std::string>& tier) {
  const auto* const found = std::ranges::find(kTiers, to_lower(*tier), &Tier::word);
  return found == std::end(kTiers) ? nullptr : found;
}

}  // namespace

std::optional<std::string> normalize_reasoning_effort(const std::optional<std::string>& effort) {
  const auto text = filled(effort);
  return text ? std::optional(to_lower(*text)) : std::nullopt;
}

// A tier that is given wins over fast_mode: "Ultra-Fast" becomes "priority", and "flex" stays
// "flex" even with fast_mode true. Without a tier, true gives "priority", while false and unset
// give nothing.
std::optional<std::string> normalize_service_tier(const std::optional<std::string>& tier,
                                                  std::optional<bool> fast_mode) {
  const auto text = filled(tier);
  if (!text) return fast_mode == true ? std::optional<std::string>("priority") : std::nullopt;
  const Tier* const known = find_tier(text);
  return known ? std::string(known->meaning) : text;
}

// Here fast_mode wins over the tier, the other way round than above: "priority" with false stays
// false. Only when it is unset does the tier decide: "fast" gives true, "flex" false, and "auto"
// or an unknown word leaves it unset.
std::optional<bool> resolve_effective_fast_mode(const std::optional<std::string>& tier,
                                                std::optional<bool> fast_mode) {
  const auto text = filled(tier);
  if (fast_mode || !text) return fast_mode;
  const Tier* const known = find_tier(text);
  return known ? known->is_fast : std::nullopt;
}

ExecutionWish ExecutionWish::normalized() const {
  return {.model_id = filled(model_id),
          .reasoning_effort = normalize_reasoning_effort(reasoning_effort),
          .service_tier = normalize_service_tier(service_tier, fast_mode),
          .fast_mode = resolve_effective_fast_mode(service_tier, fast_mode),
          .preset_id = filled(preset_id),
          .target_session_id = filled(target_session_id),
          .session_policy = session_policy,
          .local_model = local_model};
}

std::string WorkerMandate::execution_prompt() const {
  // readonly is asked first, so a mandate that is both read-only and isolated gets the read-only
  // text and no leave to write in a worktree.
  const char* const permissions =
      readonly ? "Read-only: do not modify files, Git state, configuration, or other persistent "
                 "state, and do not delegate mutations."
      : isolate_worktree ? "Perform project writes only in the assigned worktree."
                         : "Follow the path restrictions below.";
  // An empty list is put into words, so the agent reads that there is no restriction and not a
  // blank that could mean that nothing is allowed.
  const auto listed = [](const std::vector<std::string>& paths, const char* none) {
    return paths.empty() ? none : joined(paths, ", ");
  };
  return goal + "\n\nSummary: " + summary + "\nDone means: " + done_means +
         "\nPermissions: " + permissions +
         "\nAllowed paths: " + listed(allowed_paths, "No additional path restriction") +
         "\nForbidden paths (take precedence): " + listed(forbidden_paths, "None specified");
}

WorkerMandate parse_worker_mandate(std::string_view text) {
  // Only the first character after leading blanks is looked at. Empty text, an array or a bare
  // value ends here with a clear message; a broken object gets through and fails in the parser
  // below.
  if (!trim_start(text).starts_with('{')) {
    throw Failure("Expected a JSON object for the worker mandate");
  }
  try {
    return parse_record<WorkerMandate>(text);
  } catch (const JsonError& error) {
    throw Failure("invalid worker mandate", error);
  }
}

}  // namespace brask
