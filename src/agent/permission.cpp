/*
 * Instantiates the JSON record code for PermissionIntent and its tagged kinds.
 */
#include "agent/permission.h"

#include "base/json/record_code.h"

namespace brask {

template struct RecordCode<PermissionIntent>;

}  // namespace brask
