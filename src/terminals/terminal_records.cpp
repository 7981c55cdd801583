/*
 * Instantiates RecordCode for the terminal requests that the header declares; neither the shared
 * base TerminalRequest nor the nested HostTerminalWorkspaceTarget has a line of its own.
 */
#include "terminals/terminal_records.h"

#include "base/json/record_code.h"

namespace brask {

template struct RecordCode<CreateSessionRequest>;
template struct RecordCode<WriteRequest>;
template struct RecordCode<ResizeRequest>;
template struct RecordCode<CloseSessionRequest>;
template struct RecordCode<SignalRequest>;
template struct RecordCode<AcknowledgeRequest>;
template struct RecordCode<SendCommandRequest>;
template struct RecordCode<ExecuteCommandRequest>;

}  // namespace brask
