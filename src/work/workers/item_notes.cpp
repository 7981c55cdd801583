/*
 * Writes the state of a worker into the item he works on, and answers whether an item was
 * cancelled. Without an item there is nothing to do, and a Failure is caught here in both cases,
 * so the caller goes on.
 */
#include "work/workers/item_notes.h"

#include "base/async/cancel.h"
#include "work/items/item_commands.h"

namespace brask {

void tell_item(const ItemLedger& all, const EventBus& events, const WorkerSummaryView& view) {
  if (!view.item_id) return;
  const CancelShield shield;
  try {
    const ItemLedger items = view.stays_here ? all.for_agent(Hearers::here_only()) : all;
    if (view.status == "starting") {
      items.link(*view.item_id, {LinkKind::worker, view.id, view.title, view.status}, "worker");
    } else {
      items.record_worker(
          *view.item_id, view.id, view.status, view.last_report.value_or(""),
          {{"workerId", view.id}, {"actorSessionId", view.session_id}, {"status", view.status}});
    }
    // Read again after the note, so that the event carries the item as it is now; when the note
    // fails, no event is sent.
    if (const auto item = items.find(*view.item_id)) tell_item_updated(events, *item);
  } catch (const Failure&) {
    // Somebody may have named another kind of item.
  }
}

bool is_cancelled(const ItemLedger& items, const std::optional<std::string>& id) {
  if (!id) return false;
  try {
    const auto item = items.find(*id);
    return item && item->status == ItemStatus::cancelled;
  } catch (const Failure&) {
    return false;  // somebody may have named another kind of item
  }
}

}  // namespace brask
