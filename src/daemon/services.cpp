#include "daemon/services.h"

namespace brask {

Services::Services(const StorageRoots& roots, const EventBus& events)
    : roots(roots), events(events) {}

Services::~Services() = default;

}  // namespace brask
