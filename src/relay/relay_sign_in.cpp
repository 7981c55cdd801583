#include "relay/relay_sign_in.h"

#include "base/crypto/encoding.h"
#include "base/log/attempt.h"
#include "base/or_say.h"
#include "base/time/wall_clock.h"
#include "relay/account_api.h"
#include "relay/github_proof.h"
#include "relay/relay_url.h"

namespace brask {

namespace {

// Nobody will use the token that the relay has just given us.
void give_back(const std::string& relay_url, const std::string& token) {
  attempt("relay", "An unused token wasn't revoked", [&] { revoke_bearer(relay_url, token); });
}

}  // namespace

NewRelaySession ask_for_relay_session(const std::string& relay_url, const DeviceRecord& device,
                                      const RelaySessionFiles& files,
                                      const std::function<bool()>& is_wanted) {
  validate_authenticated_relay_url(relay_url);
  const DeviceIdentityRecord here = device.get();
  const GithubProof proof = github_proof();
  const Secret secret = files.device_secret(relay_url, proof.user_id, here.device_id);
  if (!is_wanted()) throw Failure("The sign-in was ended");
  const AuthResponse account =
      relay_login(relay_url, {.access_token = proof.access_token,
                              .device_id = here.device_id,
                              .device_name = here.device_name,
                              .public_key = to_base64(AgreementKey(secret).public_key())});
  if (account.user_id != proof.user_id) {
    give_back(relay_url, account.token);
    throw Failure("relay returned a different account identity");
  }
  return {{.token = account.token,
           .user_id = account.user_id,
           .master_key_b64 = to_base64(secret),
           .relay_url = relay_url,
           .device_id = here.device_id,
           .issued_at = unix_seconds()},
          proof.login};
}

std::shared_ptr<AccountSession> take_up(const NewRelaySession& session,
                                        const RelaySessionFiles& files) {
  const CurrentAccountSession& account = session.account;
  or_say("Cannot persist Relay sign-in", [&] { files.replace(account); });
  files.save_hint(session.login, account.relay_url);
  return std::make_shared<AccountSession>(RelayAccess{account.relay_url, account.token},
                                          account.user_id, account.device_secret(),
                                          files.known_keys(account.relay_url, account.user_id));
}

void give_back(const NewRelaySession& session) {
  give_back(session.account.relay_url, session.account.token);
}

std::shared_ptr<AccountSession> restore_relay_session(const RelaySessionFiles& files) {
  const auto stored = files.load();
  if (!stored) return nullptr;
  if (persisted_relay_requires_migration(stored->relay_url)) {
    throw Failure("Relay endpoint retired; sign in on the current Relay");
  }
  validate_authenticated_relay_url(stored->relay_url);
  return std::make_shared<AccountSession>(RelayAccess{stored->relay_url, stored->token},
                                          stored->user_id, stored->device_secret(),
                                          files.known_keys(stored->relay_url, stored->user_id));
}

}  // namespace brask
