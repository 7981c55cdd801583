/*
 * Instantiates the JSON code of the three request types in this one translation unit.
 */
#include "work/schedules/automation_requests.h"

#include "base/json/record_code.h"

template struct brask::RecordCode<brask::AutomationIdRequest>;
template struct brask::RecordCode<brask::SetAutomationEnabledRequest>;
template struct brask::RecordCode<brask::AutomationRunsRequest>;
