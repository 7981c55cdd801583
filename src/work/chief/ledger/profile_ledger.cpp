#include "work/chief/ledger/profile_ledger.h"

#include <algorithm>

#include "base/text/filled.h"
#include "work/chief/records/ledger_time.h"

namespace brask::ledger {

ChiefConfig read_chief_config(Database& database) {
  const auto read = [&]() -> std::optional<ChiefConfig> {
    Query row(database,
              "SELECT id, display_name, engine, model_id, proactive_enabled, patrol_cooldown_secs, "
              "stall_threshold_secs, max_concurrent_write_workers, max_retry_rounds, updated_at "
              "FROM chief_config WHERE id = ?",
              kChiefId);
    return one_row(row, [](Query& it) {
      const auto least = [&](int column, std::int64_t floor) {
        return static_cast<std::uint64_t>(std::max(it.integer(column), floor));
      };
      ChiefConfig config;
      config.chief_id = it.text(0);
      config.display_name = it.text(1);
      config.engine = it.text(2);
      config.model_id = it.optional_text(3);
      config.proactive_enabled = it.integer(4) != 0;
      config.patrol_cooldown_secs = it.integer(5);
      config.stall_threshold_secs = it.integer(6);
      config.max_concurrent_write_workers = least(7, 1);
      config.max_retry_rounds = static_cast<std::uint32_t>(least(8, 0));
      config.updated_at = it.text(9);
      return config;
    });
  };
  if (auto config = read()) return *std::move(config);
  database.run(
      "INSERT INTO chief_config (id, display_name, updated_at) VALUES (?, ?, ?) "
      "ON CONFLICT DO NOTHING",
      kChiefId, ChiefConfig().display_name, ledger_time());
  if (auto config = read()) return *std::move(config);
  throw Failure("Chief config missing after initialization");
}

void save_chief_config(Database& database, const ChiefConfig& config) {
  database.run(
      "INSERT INTO chief_config (id, display_name, engine, model_id, proactive_enabled, "
      "patrol_cooldown_secs, stall_threshold_secs, max_concurrent_write_workers, max_retry_rounds, "
      "updated_at) VALUES (?, ?, ?, ?, ?, ?, ?, ?, ?, ?) ON CONFLICT(id) DO UPDATE SET "
      "display_name = excluded.display_name, engine = excluded.engine, model_id = "
      "excluded.model_id, proactive_enabled = excluded.proactive_enabled, patrol_cooldown_secs = "
      "excluded.patrol_cooldown_secs, stall_threshold_secs = excluded.stall_threshold_secs, "
      "max_concurrent_write_workers = excluded.max_concurrent_write_workers, max_retry_rounds = "
      "excluded.max_retry_rounds, updated_at = excluded.updated_at",
      config.chief_id, config.display_name, filled(config.engine).value_or("Standard"),
      filled(config.model_id), config.proactive_enabled,
      std::max<std::int64_t>(config.patrol_cooldown_secs, 30),
      std::max<std::int64_t>(config.stall_threshold_secs, 60),
      std::max<std::uint64_t>(config.max_concurrent_write_workers, 1), config.max_retry_rounds,
      config.updated_at);
}

std::optional<AssistantProfileCard> find_assistant_profile(Database& database,
                                                           const std::string& assistant_id) {
  Query row(database,
            "SELECT " + kProfileColumns + " FROM assistant_profiles WHERE assistant_id = ?",
            assistant_id);
  return one_row(row, read_profile);
}

std::vector<AssistantProfileCard> list_assistant_profiles(Database& database) {
  Query rows(database,
             "SELECT " + kProfileColumns + " FROM assistant_profiles ORDER BY assistant_id");
  return all_rows(rows, read_profile);
}

EditedProfile edit_assistant_profile(Database& database, const std::string& assistant_id,
                                     const std::optional<HandoffOutcome>& outcome,
                                     const ProfileEdit& edit) {
  auto known = find_assistant_profile(database, assistant_id);
  const bool is_new = !known;
  EditedProfile edited;
  AssistantProfileCard& it = edited.profile;
  if (known) {
    it = *std::move(known);
  } else {
    it.assistant_id = it.display_name = assistant_id;
  }
  edited.changed = edit(it, is_new) || outcome;
  if (!edited.changed) return edited;
  if (outcome == HandoffOutcome::succeeded) ++it.total_completed;
  if (outcome == HandoffOutcome::failed) ++it.total_failed;
  if (outcome == HandoffOutcome::rejected) ++it.total_rejected;
  database.run("INSERT OR REPLACE INTO assistant_profiles (" + kProfileColumns +
                   ") VALUES (?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?)",
               it.assistant_id, it.display_name, it.engine, texts_json(it.specialties),
               texts_json(it.preferred_worker_engines), it.total_completed, it.total_failed,
               it.total_rejected, texts_json(it.recent_pitfalls), it.notes, it.updated_at,
               it.model_id, it.persona_summary, texts_json(it.active_focus), it.last_active_at);
  return edited;
}

}  // namespace brask::ledger
