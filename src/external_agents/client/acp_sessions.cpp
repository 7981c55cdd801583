/*
 * Compiles `RecordCode` for the records listed below by explicit instantiation. `record_code.h` is
 * included for the template's definitions, which have to be visible here for that to emit any
 * code.
 */
#include "external_agents/client/acp_sessions.h"

#include "base/json/record_code.h"

template struct brask::RecordCode<brask::acp::InitializeResponse>;
template struct brask::RecordCode<brask::acp::OpenRequest>;
template struct brask::RecordCode<brask::acp::OpenResponse>;
template struct brask::RecordCode<brask::acp::SessionRequest>;
template struct brask::RecordCode<brask::acp::SetModelRequest>;
template struct brask::RecordCode<brask::acp::SetConfigOptionRequest>;
template struct brask::RecordCode<brask::acp::SetConfigOptionResponse>;
template struct brask::RecordCode<brask::acp::Cost>;
