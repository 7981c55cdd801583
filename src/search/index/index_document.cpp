/*
 * Instantiates the JSON code for SegmentMeta explicitly in this translation unit.
 */
#include "search/index/index_document.h"

#include "base/json/record_code.h"

template struct brask::RecordCode<brask::search::SegmentMeta>;
