/*
 * Instantiates the JSON record code for stream requests and pages.
 */
#include "remote/protocol/stream_records.h"

#include "base/json/record_code.h"

namespace brask {

template struct RecordCode<StreamReadRequest>;
template struct RecordCode<StreamPage>;

}  // namespace brask
