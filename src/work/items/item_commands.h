// The commands with which the application shows and changes items.
#pragma once

#include "base/rpc/router.h"
#include "work/items/item_ledger.h"

namespace brask {

// Whoever changes an item tells the application with this.
void tell_item_updated(const EventBus& events, const BraskItem& item);

// The ledger has to outlive the router.
void add_item_commands(Router& router, const ItemLedger& items);

}  // namespace brask
