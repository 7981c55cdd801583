// What runs and delegations wait for that have yet to begin.
#pragma once

#include <map>
#include <string>

#include "work/chief/ledger/chief_store.h"

namespace brask {

// In words for the user, by the id of who waits.
std::map<std::string, std::string> find_waits(ChiefStore& store);

}  // namespace brask
