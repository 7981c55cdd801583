/*
 * Instantiates the JSON code of the request records, so that the heavier record_code.h is needed
 * here and not in their header.
 */
#include "work/items/item_requests.h"

#include "base/json/record_code.h"

template struct brask::RecordCode<brask::ListItemsRequest>;
template struct brask::RecordCode<brask::ItemEventsRequest>;
template struct brask::RecordCode<brask::ItemPatchRequest>;
template struct brask::RecordCode<brask::ItemCommentRequest>;
template struct brask::RecordCode<brask::ItemLinkRequest>;
template struct brask::RecordCode<brask::ItemCloseRequest>;
template struct brask::RecordCode<brask::ItemTerminalActionRequest>;
