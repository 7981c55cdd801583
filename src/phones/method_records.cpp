/*
 * Instantiates the JSON code for the records that phones send and receive, parameters first and
 * results after them. An explicit instantiation may stand only once in a program for each record,
 * so none of these may be repeated in another source file.
 */
#include "phones/method_records.h"

#include "base/json/record_code.h"

namespace brask {

template struct RecordCode<MobileSessionsListParams>;
template struct RecordCode<MobileSessionHistoryParams>;
template struct RecordCode<MobileSessionSubscribeParams>;
template struct RecordCode<MobileChatSendParams>;
template struct RecordCode<MobileChatAbortParams>;
template struct RecordCode<MobileApprovalsListParams>;
template struct RecordCode<MobileApprovalsResolveParams>;
template struct RecordCode<MobileAlertDismissParams>;
template struct RecordCode<MobileJobDetailParams>;
template struct RecordCode<MobileJobActionParams>;
template struct RecordCode<MobileEventsSyncParams>;

template struct RecordCode<MobileApprovalItem>;
template struct RecordCode<MobileApprovalsListResult>;
template struct RecordCode<MobileAssistantSummary>;
template struct RecordCode<MobileChatTurn>;
template struct RecordCode<MobileJobSummary>;
template struct RecordCode<MobileJobDetailResult>;

}  // namespace brask
