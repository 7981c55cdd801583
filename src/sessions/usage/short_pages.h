// The short form of pages of usage records, beside them: a year of it is read in a tenth of the
// time.
#pragma once

#include <filesystem>
#include <optional>
#include <vector>

#include "sessions/usage/usage_record.h"

namespace brask {

// Both are for pages whose day is over, since these hardly ever change.

// The records of that page, as they were read from it before. Nothing when it has changed since.
std::optional<std::vector<StoredTokenUsageRecord>> read_short_form(
    const std::filesystem::path& page);

// Keeps what was read of that page. It's no failure when that can't be done.
void keep_short_form(const std::filesystem::path& page,
                     const std::vector<StoredTokenUsageRecord>& records);

}  // namespace brask
