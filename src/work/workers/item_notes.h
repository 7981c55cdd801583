// What an item hears of those who work on it.
#pragma once

#include "base/rpc/event_bus.h"
#include "work/items/item_ledger.h"
#include "work/workers/worker_records.h"

namespace brask {

// Notes in the item of a worker, if he has one, how he is doing. His work goes on if there is no
// such item.
void tell_item(const ItemLedger& items, const EventBus& events, const WorkerSummaryView& view);

// Whether the user has cancelled the item, if there is one. Never fails.
bool is_cancelled(const ItemLedger& items, const std::optional<std::string>& item);

}  // namespace brask
