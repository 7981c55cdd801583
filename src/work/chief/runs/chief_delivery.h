// Telling the Chief what has come of the work that he has given to others: a prompt in the
// conversation where the user has asked for it.
#pragma once

#include "chat/queues/turn_queue.h"
#include "sessions/store/session_store.h"
#include "work/chief/ledger/chief_store.h"
#include "work/chief/ledger/delegation_ledger.h"

namespace brask {

// After a delegation has ended. Does nothing unless the Chief is to be told now. Never fails: what
// has become of it stands in the log. What was cut short can be done again, and tells him once.
void deliver_to_chief(ChiefStore& store, SessionStore& sessions, TurnQueue& queue,
                      const std::string& delegation_id);

// The prompt for these results.
BraskTurnQueuePrompt delivery_prompt(const ledger::ChiefDelivery& delivery,
                                     const DelegationRecord& settled);

}  // namespace brask
