// "bus.items.*": Sparks and the list of what is to be done.
#pragma once

#include <string>
#include <string_view>

#include "base/rpc/event_bus.h"
#include "work/items/item_ledger.h"

namespace brask {

// A Spark speaks as itself, and never as the user. Throws Failure.
Json call_items(const ItemLedger& items, const EventBus& events, const std::string& spark,
                std::string_view operation, const Json& params);

}  // namespace brask
