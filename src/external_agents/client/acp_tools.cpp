#include "external_agents/client/acp_tools.h"

#include "base/json/record_code.h"

template struct brask::RecordCode<brask::acp::PermissionRequest>;
template struct brask::RecordCode<brask::acp::PermissionResponse>;
template struct brask::RecordCode<brask::acp::ContentBlock>;
template struct brask::RecordCode<brask::acp::ToolContent>;
template struct brask::RecordCode<brask::acp::ToolLocation>;
template struct brask::RecordCode<brask::acp::ToolCallUpdate>;
template struct brask::RecordCode<brask::acp::PermissionOption>;
