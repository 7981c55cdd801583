#include "base/text/trim.h"
#include "settings/account_identity.h"
#include "settings/commands.h"

namespace brask {

namespace {

Json account_status(const AccountIdentity& account) {
  const auto me = account.identity().me;
  return {{"logged_in", me.has_value()}, {"user_id", me ? me->user_id() : std::nullopt}};
}

Json poll_sign_in(Call& call, AccountIdentity& account) {
  const std::string id(trim(call.text("transactionId", "transaction_id")));
  if (id.empty()) throw Failure("Missing 'transactionId' parameter");
  return {{"status", to_word(account.poll_sign_in(id, call.events()))}};
}

}  // namespace

void add_account_commands(Router& router, AccountIdentity& account) {
  router.add("account_github_start", [&](Call&) { return account.start_sign_in(); });
  router.add("account_github_poll", [&](Call& call) { return poll_sign_in(call, account); });
  router.add("account_github_info", [&](Call&) { return to_json(account.identity().me); });
  router.add("account_logout", [&](Call& call) {
    account.sign_out(call.events());
    return Json();
  });
  router.add("account_status", [&](Call&) { return account_status(account); });
  router.add("account_get_credential_hint",
             [&](Call&) { return to_json(account.identity().hint); });
  router.add("account_token_expired", [&](Call&) { return Json(account.token_expired()); });
}

}  // namespace brask
