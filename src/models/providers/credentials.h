// ProviderCredentials: secrets that the user has entered for services which are no models of
// the settings: web searches, and the decision model.
#pragma once

#include <map>
#include <optional>
#include <string>

#include "base/files/saved_document.h"
#include "base/rpc/router.h"

namespace brask {

struct CredentialsFile {
  std::optional<std::string> decision_model_secret;
  std::map<std::string, std::string> web_search;  // by provider

  static void fields(auto& f, auto& it) {
    f("decisionModelSecret", it.decision_model_secret, null_when_absent);
    f("webSearch", it.web_search);
  }
};
using ProviderCredentials = SavedDocument<CredentialsFile>;

// The commands say whether there is a secret, never which. `credentials` has to outlive the
// router.
void add_credential_commands(Router& router, ProviderCredentials& credentials);

}  // namespace brask
