// Missions of the Chief that a chat with a model on this machine has ordered.
#pragma once

#include <string>

#include "work/chief/ledger/chief_store.h"

namespace brask {

// No other service may hear of one.
bool is_for_here(ChiefStore& store, const std::string& mission);

}  // namespace brask
