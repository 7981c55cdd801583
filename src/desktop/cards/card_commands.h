// The commands for desktop cards.
#pragma once

#include "base/files/saved_document.h"
#include "base/rpc/router.h"
#include "desktop/cards/card_records.h"

namespace brask {

// The cards have to outlive the router.
void add_desktop_card_commands(Router& router, SavedDocument<DesktopCards>& cards);

}  // namespace brask
