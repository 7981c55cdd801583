// The tables of the Chief's database.
#pragma once

#include "base/sqlite/database.h"

namespace brask {

// Makes them, or brings those of an older program up to date. Those of a newer one stay as they
// are.
void migrate_chief_ledger(Database& database);

}  // namespace brask
