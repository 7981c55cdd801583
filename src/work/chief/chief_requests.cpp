/*
 * Instantiates RecordCode explicitly for the request records, so that its member definitions for
 * them are emitted in this translation unit and other code can link against them.
 */
#include "work/chief/chief_requests.h"

#include "base/json/record_code.h"

template struct brask::RecordCode<brask::CancelMissionRequest>;
template struct brask::RecordCode<brask::DismissAlertRequest>;
template struct brask::RecordCode<brask::ChiefMemorySearchRequest>;
template struct brask::RecordCode<brask::ResolveApprovalsRequest>;
template struct brask::RecordCode<brask::ListTimelineRequest>;
template struct brask::RecordCode<brask::ListApprovalsRequest>;
template struct brask::RecordCode<brask::DraftRequest>;
template struct brask::RecordCode<brask::OverviewRequest>;
