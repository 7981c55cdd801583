// The Chief's settings, and what he knows of other assistants, in his database.
#pragma once

#include <functional>

#include "base/sqlite/database.h"
#include "work/chief/records/overview.h"

namespace brask::ledger {

// For a database that was just opened: the settings with which a Chief begins, when there are none.
void add_missing_chief_config(Database& database);
ChiefConfig read_chief_config(Database& database);
void save_chief_config(Database& database, const ChiefConfig& config);

std::optional<AssistantProfileCard> find_assistant_profile(Database& database,
                                                           const std::string& assistant_id);
// All profiles, in the order of their ids.
std::vector<AssistantProfileCard> list_assistant_profiles(Database& database);

// With all that was distilled from what the assistant has said and remembered.
void forget_assistant(Database& database, const std::string& assistant_id);

struct EditedProfile {
  AssistantProfileCard profile;
  bool changed = false;
};
// Lets `edit` work on a profile, or on a new one when there is none; it says whether there is
// anything to save. An outcome counts in any case. `is_new` says that nothing is stored yet.
using ProfileEdit = std::function<bool(AssistantProfileCard& profile, bool is_new)>;
EditedProfile edit_assistant_profile(Database& database, const std::string& assistant_id,
                                     const std::optional<HandoffOutcome>& outcome,
                                     const ProfileEdit& edit);

}  // namespace brask::ledger
