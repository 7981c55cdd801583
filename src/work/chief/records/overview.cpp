/*
 * Applies partial changes to the configuration of the Chief and holds the built-in templates for
 * workers. A patch touches just the settings that it carries, brings numbers into their bounds on
 * the way and stamps the time of the change. The templates are fixed data, built once and shared
 * by all callers.
 */
#include "work/chief/records/overview.h"

#include <algorithm>

#include "base/json/record_code.h"
#include "base/text/filled.h"
#include "work/chief/records/ledger_time.h"

template struct brask::RecordCode<brask::ChiefConfig>;
template struct brask::RecordCode<brask::ChiefConfigPatch>;
template struct brask::RecordCode<brask::ChiefOverview>;
template struct brask::RecordCode<brask::AssistantProfileCard>;
template struct brask::RecordCode<brask::UpdateAssistantProfileRequest>;

namespace brask {

void ChiefConfigPatch::apply_to(ChiefConfig& config) const {
  if (const auto text = filled(display_name)) config.display_name = *text;
  if (const auto text = filled(engine)) config.engine = *text;
  // A model id that is given but blank clears the setting, unlike a blank name or engine above,
  // which leaves the old value.
  if (model_id) config.model_id = filled(model_id);
  if (proactive_enabled) config.proactive_enabled = *proactive_enabled;
  if (patrol_cooldown_secs) {
    // Has a lower bound alone: 10 or a negative number becomes 30, and 600 stays.
    config.patrol_cooldown_secs = std::max<std::int64_t>(*patrol_cooldown_secs, 30);
  }
  if (stall_threshold_secs) {
    config.stall_threshold_secs = std::max<std::int64_t>(*stall_threshold_secs, 60);
  }
  if (max_concurrent_write_workers) {
    // 0 becomes 1, so there is room for one writer at least, and 100 becomes 32.
    config.max_concurrent_write_workers =
        std::clamp<std::uint64_t>(*max_concurrent_write_workers, 1, 32);
  }
  if (max_retry_rounds) config.max_retry_rounds = std::min(*max_retry_rounds, 5U);
  // Set even when the patch is empty or changes nothing.
  config.updated_at = ledger_time();
}

const std::vector<SubagentTemplate>& builtin_subagent_templates() {
  // The values go to the members of SubagentTemplate by position, so reordering the two flags
  // there would silently swap their meaning here. Being static, the list outlives the reference
  // that is returned.
  static const std::vector<SubagentTemplate> kAll = {
      {"coder", "Code Implementation", "coder", "acp:antigravity", true, false,
       "Isolated worktree coding and bug fixes"},
      {"frontend", "UI & Interaction", "ui-dev", "acp:codex", true, false,
       "Isolated worktree frontend and interaction work"},
      {"verifier", "Independent Verification", "qa-verifier", "acp:claude-code", true, false,
       "Independent tests, regressions, and verification"},
      {"researcher", "Read-only Research", "researcher", "readonly", false, true,
       "Zero-worktree research, code audit, and notes"}};
  return kAll;
}

}  // namespace brask
