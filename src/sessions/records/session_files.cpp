/*
 * Instantiates the JSON code of both records in one place.
 */
#include "sessions/records/session_files.h"

#include "base/json/record_code.h"

namespace brask {

template struct RecordCode<StoredSessionMetadataFile>;
template struct RecordCode<ScopeRegistry>;

}  // namespace brask
