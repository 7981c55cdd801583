/*
 * Instantiates the JSON code of the request records, and refuses sessions of collaborations.
 */
#include "chat/kernel_requests.h"

#include "base/json/record_code.h"
#include "sessions/records/session_id.h"

namespace brask {

// Each record of kernel_requests.h has its line here; a new one needs its own.
template struct RecordCode<KernelSessionIdRequest>;
template struct RecordCode<OpenKernelSessionRequest>;
template struct RecordCode<KernelSubmitTurnRequest>;
template struct RecordCode<KernelSwitchPresetRequest>;
template struct RecordCode<KernelSwitchModelRequest>;
template struct RecordCode<KernelSwitchBranchRequest>;
template struct RecordCode<KernelResolvePermissionRequest>;

// Returns quietly for other ids, so callers simply go on.
void refuse_collab_session(std::string_view session_id) {
  if (!is_collab_session_id(session_id)) return;
  throw Failure(
      "collab-isolated sessions cannot be accessed or controlled via ordinary kernel RPC");
}

}  // namespace brask
