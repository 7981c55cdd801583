/*
 * Registers the commands that show, save and clear the secrets for web searches and for the
 * decision model. Reading takes the current document from the shared ProviderCredentials, and
 * writing goes through its change function. Replies carry just a provider and a flag, so a secret
 * goes in but does not come back out.
 */
#include "models/providers/credentials.h"

#include "base/json/record_code.h"

namespace brask {

template struct RecordCode<CredentialsFile>;

namespace {

// Stops the command before anything is changed when no secret is given.
std::string secret_in(const Call& call) {
  const auto secret = call.optional_deciding_text("secret", "apiKey", "api_key");
  if (!secret) throw Failure("Missing non-empty 'secret' parameter");
  return *secret;
}

Json web_search_status(const std::string& provider, bool configured) {
  return {{"provider", provider}, {"configured", configured}};
}

}  // namespace

constexpr Taking kSavesCredentials = saves("credentials");

void add_credential_commands(Router& router, ProviderCredentials& credentials) {
  router.add("get_web_search_credential_status", [&](Call& call) {
    const std::string provider = call.deciding_text("provider");
    // Kept in a variable because the iterator found next points into this document.
    const auto stored = credentials.get();
    const auto secret = stored->web_search.find(provider);
    // A stored secret that is blank counts as not configured, just like a missing one.
    return web_search_status(provider,
                             secret != stored->web_search.end() && !is_blank(secret->second));
  });
  router.add("save_web_search_credential", kSavesCredentials, [&](Call& call) {
    const std::string provider = call.deciding_text("provider");
    const std::string secret = secret_in(call);
    // Replaces an earlier secret of the same provider and leaves the other providers alone.
    credentials.change([&](CredentialsFile& now) { now.web_search[provider] = secret; });
    return web_search_status(provider, true);
  });
  router.add("clear_web_search_credential", kSavesCredentials, [&](Call& call) {
    const std::string provider = call.deciding_text("provider");
    // Erasing a provider that has no entry does nothing, so clearing twice gives the same reply.
    credentials.change([&](CredentialsFile& now) { now.web_search.erase(provider); });
    return web_search_status(provider, false);
  });
  router.add("get_decision_model_credential_status", [&](Call&) -> Json {
    return {{"configured", !is_blank(credentials.get()->decision_model_secret.value_or(""))}};
  });
  router.add("save_decision_model_credential", kSavesCredentials, [&](Call& call) -> Json {
    const std::string secret = secret_in(call);
    credentials.change([&](CredentialsFile& now) { now.decision_model_secret = secret; });
    return {{"configured", true}};
  });
  router.add("clear_decision_model_credential", kSavesCredentials, [&](Call&) -> Json {
    credentials.change([](CredentialsFile& now) { now.decision_model_secret.reset(); });
    return {{"configured", false}};
  });
}

}  // namespace brask
