/*
 * Explicitly instantiates RecordCode for BackgroundCommandLifecycleInfo, so that its member code
 * is compiled here.
 */
#include "sessions/events/backend_event.h"

#include "base/json/record_code.h"

namespace brask {

template struct RecordCode<BackgroundCommandLifecycleInfo>;

}  // namespace brask
