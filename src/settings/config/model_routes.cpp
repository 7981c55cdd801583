/*
 * Works out how much input a model can take, which models may stand in for it, and how pools of
 * accounts are renumbered when settings are stored. channel_members checks the fallbacks one after
 * the other and uses the input budgets to rule out one that would take less than the primary.
 * reconcile_account_pools compares incoming entries with the stored ones by ID and changes only
 * the incoming. Whatever breaks a rule ends in a Failure with the ID or the reason.
 */
#include "settings/config/model_routes.h"

#include <algorithm>
#include <limits>
#include <set>
#include <string>

#include "base/failure.h"
#include "base/text/trim.h"

namespace brask {

namespace {

std::uint32_t window_of(const AIModelConfig& model) {
  return model.context_window.value_or(kUsualContextWindow);
}

bool is_clean(std::string_view id) { return !is_blank(id) && trim(id) == id; }

// Whether `fallback` takes everything that could be sent to `primary`.
bool can_replace(const AIModelConfig& fallback, const AIModelConfig& primary) {
  // The window alone isn't enough. Of two models with a window of 100,000, one that keeps 40,000
  // for its answer takes 60,000 as input and the other, with no limit set, 76,000, so the first
  // can't replace the second.
  return window_of(fallback) >= window_of(primary) &&
         input_budget(fallback) >= input_budget(primary) &&
         std::ranges::all_of(primary.capabilities, [&](ModelCapability capability) {
           return std::ranges::find(fallback.capabilities, capability) !=
                  fallback.capabilities.end();
         });
}

const AIModelConfig& find_fallback(const std::vector<AIModelConfig>& models,
                                   const std::string& id) {
  const auto found = std::ranges::find(models, id, &AIModelConfig::id);
  if (found == models.end()) throw Failure("Fallback channel not found: " + id);
  // An ID that occurs twice is refused instead of taking the first, since the two entries may
  // differ. Starting at found + 1 is fine because the end was ruled out above.
  if (std::any_of(found + 1, models.end(), [&](const auto& other) { return other.id == id; })) {
    throw Failure("Ambiguous fallback channel: " + id);
  }
  return *found;
}

void check_account_pool(const SubscriptionPoolAuth& pool) {
  std::set<std::string_view> seen;
  // An empty pool has to be ruled out by itself, as all_of is true for no accounts.
  const bool good =
      !pool.accounts.empty() && std::ranges::all_of(pool.accounts, [&](const std::string& account) {
        return is_clean(account) && seen.insert(account).second;
      });
  if (!good) {
    throw Failure("Subscription account pool must contain distinct non-empty account IDs");
  }
}

}  // namespace

std::uint32_t input_budget(const AIModelConfig& model) {
  const std::uint32_t window = window_of(model);
  // Stays at a quarter for windows under 32,000, where not even 8,000 fits: 10,000 keeps 2,500 for
  // the answer and leaves 7,500.
  std::uint32_t answer = window / 4;
  if (window >= 400'000) {
    answer = 64'000;
  } else {
    // From the largest down, the first that fits into a quarter of the window. For 100,000 the
    // quarter is 25,000, so 24,000 is kept and 76,000 remain.
    for (const std::uint32_t usual : {32'000u, 24'000u, 16'000u, 8'000u}) {
      if (usual > window / 4) continue;
      answer = usual;
      break;
    }
  }
  // A limit of its own counts unless it takes more than 40% of the window.
  const std::uint64_t own = model.max_tokens.value_or(0);
  if (own != 0 && own * 100 <= std::uint64_t(window) * 40) answer = static_cast<std::uint32_t>(own);
  return window - std::min(window, answer);
}

// The pointers lead to `primary` and into `models`, so both have to outlive the route and `models`
// must not be resized meanwhile.
std::vector<const AIModelConfig*> channel_members(const AIModelConfig& primary,
                                                  const std::vector<AIModelConfig>& models) {
  std::vector<const AIModelConfig*> route = {&primary};
  if (!primary.channel_routing) return route;
  const ModelChannelRouting& routing = *primary.channel_routing;
  if (routing.version != 1) {
    throw Failure("Unsupported channel routing version: " + std::to_string(routing.version));
  }
  // Starts with the primary, so that a model can't be its own fallback and may yet be the manual
  // channel.
  std::set<std::string_view> seen = {primary.id};
  for (const std::string& id : routing.fallback_model_ids) {
    if (!is_clean(id) || !seen.insert(id).second) {
      throw Failure("Channel routing requires distinct model configuration IDs");
    }
    const AIModelConfig& fallback = find_fallback(models, id);
    if (!fallback.supports(ModelCapability::text_chat)) {
      throw Failure("Fallback channel does not generate text: " + id);
    }
    const auto& onward = fallback.channel_routing;
    // A fallback may carry routing of its own as long as that leads nowhere. Fallbacks of
    // fallbacks aren't followed, so they are refused rather than ignored.
    if (onward && (onward->version != 1 || !onward->fallback_model_ids.empty())) {
      throw Failure("Nested channel routing is not supported: " + id);
    }
    if (!can_replace(fallback, primary)) {
      throw Failure("Fallback channel cannot preserve the primary input contract: " + id);
    }
    route.push_back(&fallback);
  }
  // Has to wait until the loop has put every fallback into `seen`.
  if (routing.manual_channel && !seen.contains(*routing.manual_channel)) {
    throw Failure("Manual channel must be a member of the configured route");
  }
  return route;
}

void reconcile_account_pools(const std::vector<AIModelConfig>& stored,
                             std::vector<AIModelConfig>& incoming, bool reject_stale) {
  for (AIModelConfig& model : incoming) {
    auto* pool = std::get_if<SubscriptionPoolAuth>(&model.auth);
    if (!pool) continue;
    const auto known = std::ranges::find(stored, model.id, &AIModelConfig::id);
    const auto same_id = [&](const auto& other) { return other.id == model.id; };
    if (known != stored.end() && std::any_of(known + 1, stored.end(), same_id)) {
      throw Failure("Ambiguous account pool model ID: " + model.id);
    }
    const auto* before = known == stored.end() ? nullptr : known->auth.as<SubscriptionPoolAuth>();
    // Comes before the check, so a pool that is stored already passes unchanged even if it would
    // fail it.
    if (before && *before == *pool) continue;
    check_account_pool(*pool);
    // A pool that is new keeps the revision it came with.
    if (!before) continue;

    if (reject_stale && pool->revision < before->revision) {
      throw Failure(
          "SUBSCRIPTION_ACCOUNT_POOL_CONFLICT: Subscription account pool changed while it was "
          "being edited: " +
          model.id);
    }
    const bool same = pool->provider == before->provider && pool->accounts == before->accounts;
    // Adding 1 to the highest revision would wrap to 0 and make the newest pool look like the
    // oldest.
    if (!same && before->revision == std::numeric_limits<std::uint64_t>::max()) {
      throw Failure(
          "Subscription account pool revision overflow; existing configuration was preserved");
    }
    // Never falls below what is stored. With 5 stored, a changed pool that comes with 5 or 4 gets
    // 6, one that comes with 9 keeps 9, and one with the same accounts and revision 4 gets 5.
    pool->revision = std::max(pool->revision, before->revision + (same ? 0 : 1));
  }
}

}  // namespace brask
