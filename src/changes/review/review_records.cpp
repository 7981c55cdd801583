#include "changes/review/review_records.h"

#include "base/json/record_code.h"

template struct brask::RecordCode<brask::ReviewIndex>;
template struct brask::RecordCode<brask::SessionEdits>;
