// Signing this machine in to a relay.
#pragma once

#include <memory>
#include <string>

#include "relay/account_session.h"
#include "relay/device_record.h"
#include "relay/relay_session_files.h"

namespace brask {

// With the GitHub account of the user. The new session is on disk then, in place of another one
// that is still to be revoked. Throws Failure, and all is as before.
std::shared_ptr<AccountSession> sign_in_to_relay(const std::string& relay_url,
                                                 const DeviceRecord& device,
                                                 const RelaySessionFiles& files);

// The session of an earlier process; nothing when there is none. Throws Failure when the user has
// to sign in anew.
std::shared_ptr<AccountSession> restore_relay_session(const RelaySessionFiles& files);

}  // namespace brask
