// Signing this machine in to a relay.
#pragma once

#include <functional>
#include <memory>
#include <string>

#include "relay/account_session.h"
#include "relay/device_record.h"
#include "relay/relay_session_files.h"

namespace brask {

// What a relay has given to the user's GitHub account. Nothing here knows of it yet.
struct NewRelaySession {
  CurrentAccountSession account;
  std::string login;  // the user's name at GitHub
};

// Takes as long as the relay does, which hears of this device only if somebody still wants that.
// Throws Failure.
NewRelaySession ask_for_relay_session(const std::string& relay_url, const DeviceRecord& device,
                                      const RelaySessionFiles& files,
                                      const std::function<bool()>& is_wanted);

// The new session is on disk then, in place of another one that is still to be revoked. Throws
// Failure, and all is as before: the caller still has to give it back.
std::shared_ptr<AccountSession> take_up(const NewRelaySession& session,
                                        const RelaySessionFiles& files);
// Nobody wants it any more.
void give_back(const NewRelaySession& session);

// The session of an earlier process; nothing when there is none. Throws Failure when the user has
// to sign in anew.
std::shared_ptr<AccountSession> restore_relay_session(const RelaySessionFiles& files);

}  // namespace brask
