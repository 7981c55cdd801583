/*
 * Keeps the Chief's one settings row and a card for each assistant in SQLite. Values are put
 * within their limits when settings are saved, and the worker limit is checked once more when they
 * are read. The settings row has to be added after opening, as reading it without one throws.
 * Profiles change through a read, a callback and a write of the whole row, so these three belong
 * in one transaction of the caller.
 */
#include "work/chief/ledger/profile_ledger.h"

#include <algorithm>

#include "base/sqlite/columns.h"
#include "base/text/filled.h"
#include "work/chief/records/ledger_time.h"

namespace brask::ledger {

void add_missing_chief_config(Database& database) {
  // The usual case ends here without a write. Columns that the insert doesn't name get what the
  // table itself gives them.
  if (database.number("SELECT 1 FROM chief_config WHERE id = ?", kChiefId)) return;
  database.run(
      "INSERT INTO chief_config (id, display_name, updated_at) VALUES (?, ?, ?) "
      "ON CONFLICT DO NOTHING",
      kChiefId, ChiefConfig().display_name, ledger_time());
}

ChiefConfig read_chief_config(Database& database) {
  Query row(database, "SELECT " + columns_of<ChiefConfig>() + " FROM chief_config WHERE id = ?",
            kChiefId);
  auto config = one_row<ChiefConfig>(row);
  if (!config) throw Failure("Chief config missing after initialization");
  // With a stored 0, claim_workers would find its limit reached before the first writer, and no
  // writer would ever begin.
  config->max_concurrent_write_workers =
      std::max<std::uint64_t>(config->max_concurrent_write_workers, 1);
  return *std::move(config);
}

void save_chief_config(Database& database, const ChiefConfig& wanted) {
  ChiefConfig config = wanted;
  config.engine = filled(wanted.engine).value_or("Standard");
  config.model_id = filled(wanted.model_id);
  // Lower values are raised, not refused: a cooldown of 5 is stored as 30, a threshold of 45 as
  // 60.
  config.patrol_cooldown_secs = std::max<std::int64_t>(wanted.patrol_cooldown_secs, 30);
  config.stall_threshold_secs = std::max<std::int64_t>(wanted.stall_threshold_secs, 60);
  config.max_concurrent_write_workers =
      std::max<std::uint64_t>(wanted.max_concurrent_write_workers, 1);
  put_row(database, "chief_config", config, {"id"});
}

std::optional<AssistantProfileCard> find_assistant_profile(Database& database,
                                                           const std::string& assistant_id) {
  Query row(database,
            "SELECT " + columns_of<AssistantProfileCard>() +
                " FROM assistant_profiles WHERE assistant_id = ?",
            assistant_id);
  return one_row<AssistantProfileCard>(row);
}

std::vector<AssistantProfileCard> list_assistant_profiles(Database& database) {
  Query rows(database, "SELECT " + columns_of<AssistantProfileCard>() +
                           " FROM assistant_profiles ORDER BY assistant_id");
  return readable_rows<AssistantProfileCard>(rows);
}

void forget_assistant(Database& database, const std::string& assistant_id) {
  // Each piece ends where the shared condition on the assistant can follow. Timeline entries that
  // came from no session stay.
  for (const char* all : {"assistant_profiles WHERE", "cooldown_distill_cursors WHERE",
                          "global_timeline WHERE source_session_id IS NOT NULL AND"}) {
    database.run(std::string("DELETE FROM ") + all + " assistant_id = ?", assistant_id);
  }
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
  // The callback stands on the left because || stops at the first true: with the outcome first, a
  // handoff would skip the edit.
  edited.changed = edit(it, is_new) || outcome;
  // For an unknown assistant this gives back a card that isn't stored anywhere.
  if (!edited.changed) return edited;
  // An empty outcome equals none of the three. Any other outcome still gets the row saved, with
  // the counts as they were.
  if (outcome == HandoffOutcome::succeeded) ++it.total_completed;
  if (outcome == HandoffOutcome::failed) ++it.total_failed;
  if (outcome == HandoffOutcome::rejected) ++it.total_rejected;
  put_row(database, "assistant_profiles", it, {"assistant_id"});
  return edited;
}

}  // namespace brask::ledger
