#include "work/schedules/automation_records.h"

#include <algorithm>
#include <limits>

#include "base/crypto/encoding.h"
#include "base/crypto/hash.h"
#include "base/json/record_code.h"
#include "base/text/fill_in.h"
#include "base/text/filled.h"

template struct brask::RecordCode<brask::AutomationEvent>;
template struct brask::RecordCode<brask::AutomationRun>;
template struct brask::RecordCode<brask::AutomationInput>;
template struct brask::RecordCode<brask::StoredAutomation>;
template struct brask::RecordCode<brask::AutomationsPersistedState>;

namespace brask {

std::string AutomationEvent::dedupe_key() const {
  if (const auto id = filled(delivery_id)) return "delivery:" + *id;
  return "payload:" + to_hex(sha256(write_record(*this)));
}

std::string AutomationEvent::description() const {
  if (source == "webhook") return "webhook " + path.value_or("unknown path");
  if (source == "github") {
    return fill_in("GitHub {} on {}", kind, repository.value_or("unknown repository"));
  }
  return fill_in("{} event {}", source, kind);
}

Json StoredAutomation::view() const {
  StoredAutomation shown = *this;
  shown.next_run_at_ms.reset();
  shown.last_run_at_ms.reset();
  shown.webhook_secret_hash.reset();
  if (auto* webhook = shown.input.trigger.event<WebhookTrigger>()) webhook->secret = kMaskedSecret;
  Json view = to_json(shown);
  view.set("hasWebhookSecret", webhook_secret_hash.has_value());
  return view;
}

StoredAutomation* AutomationsPersistedState::find(std::string_view id) {
  const auto found = std::ranges::find(automations, id, &StoredAutomation::id);
  return found == automations.end() ? nullptr : &*found;
}
const StoredAutomation* AutomationsPersistedState::find(std::string_view id) const {
  return const_cast<AutomationsPersistedState*>(this)->find(id);
}

void AutomationsPersistedState::add(AutomationRun& run) {
  run.id = next_run_id;
  if (next_run_id < std::numeric_limits<std::int64_t>::max()) ++next_run_id;
  runs.push_back(run);
}

void AutomationsPersistedState::prune_bounds() {
  constexpr std::size_t kMost = 100;  // of each automation
  for (auto& [id, keys] : claims) {
    if (keys.size() > kMost) keys.erase(keys.begin(), keys.end() - kMost);
  }
  std::map<std::string, std::size_t> surplus;
  for (const AutomationRun& run : runs) ++surplus[run.automation_id];
  for (auto& [id, count] : surplus) count -= std::min(count, kMost);
  std::erase_if(runs, [&](const AutomationRun& run) {
    std::size_t& left = surplus.at(run.automation_id);
    return left > 0 && left-- > 0;
  });
  for (StoredAutomation& it : automations) {
    if (auto* webhook = it.input.trigger.event<WebhookTrigger>()) webhook->secret.clear();
  }
}

}  // namespace brask
