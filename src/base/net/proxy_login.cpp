/*
 * Remembers refused proxy logins for the whole process in one locked set. A login is known by URL,
 * user and password together, so changing any of them makes it a new one.
 */
#include "base/net/proxy_login.h"

#include <set>
#include <string>
#include <tuple>

#include "base/async/guarded.h"

namespace brask {

namespace {

// All blank for the proxy that the environment names.
using Login = std::tuple<std::string, std::string, std::string>;

Login login_of(const HttpSettings& settings) {
  if (!settings.proxy) return {};
  return {settings.proxy->url, settings.proxy->user, settings.proxy->password};
}

Guarded<std::set<Login>>& refused_logins() {
  // Never destroyed, so threads that still run while the process ends can use it.
  static auto& logins = *new Guarded<std::set<Login>>;
  return logins;
}

}  // namespace

bool is_proxy_login_refused(const HttpSettings& settings) {
  return refused_logins().lock()->contains(login_of(settings));
}

void note_refused_proxy_login(const HttpSettings& settings) {
  refused_logins().lock()->insert(login_of(settings));
}

void try_proxy_logins_again() { refused_logins().lock()->clear(); }

}  // namespace brask
