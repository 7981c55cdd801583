// Models that only this version and newer ones can serve stand in the settings
// file as placeholders, so that an older application fails on them instead of
// using them wrongly. The placeholder carries the original.
#pragma once

#include <map>
#include <string>
#include <vector>

#include "base/json/json.h"
#include "settings/config/config_diagnostic.h"

namespace brask {

// What the placeholders of a document carry, by model id.
using GuardSources = std::map<std::string, Json, std::less<>>;
GuardSources account_guard_sources(const Json& document);

// For reading a document: puts the originals back, and says which it couldn't.
std::vector<ConfigDiagnostic> restore_account_models(Json& document);

// For writing one. What other versions have added to the placeholders, as
// `sources` tells, is kept as long as the account is the same.
void protect_account_models(Json& document, const GuardSources& sources);

}  // namespace brask
