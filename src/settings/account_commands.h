// Commands about the signed-in user.
#pragma once

#include "base/rpc/router.h"
#include "settings/account_identity.h"

namespace brask {

// `account` has to outlive the router.
void add_account_commands(Router& router, AccountIdentity& account);

}  // namespace brask
