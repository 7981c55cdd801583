// All that is worth showing of the Chief's database at once.
#pragma once

#include "base/sqlite/database.h"
#include "work/chief/records/overview.h"

namespace brask::ledger {

// Missions, and all that belongs to them: everything that is open, with what it builds on, and as
// much of the latest that is over as fits into 64 KiB; long texts are cut there. Or all there is of
// one mission, whole. The rest stays empty.
ChiefOverview read_overview(Database& database, const std::optional<std::string>& mission_id);

GlobalPoolStats read_pool_stats(Database& database);

// The beginning and the end of a text that has more bytes than that.
std::string text_preview(const std::string& text, std::size_t most);

}  // namespace brask::ledger
