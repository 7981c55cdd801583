// How replies are read, of whatever kind the service is. What a server has left of the model's
// thoughts in the text is told and kept as thoughts.
#pragma once

#include <memory>

#include "models/wire/wire_service.h"

namespace brask {

// A reply that came whole. Throws AttemptError when it is unfinished.
ModelReply read_reply(const WireService& service, const Json& reply);

// A streamed one. The service, the watchdog and `on_event` have to outlive it.
std::unique_ptr<StreamedReply> open_reply(const WireService& service, StreamWatchdog& watchdog,
                                          const EventSink& on_event);

}  // namespace brask
