/*
 * Keeps one process-wide choice behind a lock and fills it into settings that name no proxy.
 */
#include "base/net/user_proxy.h"

#include <utility>

#include "base/async/guarded.h"

namespace brask {

namespace {

Guarded<std::optional<HttpSettings::Proxy>>& user_proxy() {
  // Never destroyed, so threads that outlive main can still lock it.
  static auto& proxy = *new Guarded<std::optional<HttpSettings::Proxy>>;
  return proxy;
}

}  // namespace

void set_user_proxy(std::optional<HttpSettings::Proxy> chosen) {
  *user_proxy().lock() = std::move(chosen);
}

HttpSettings with_user_proxy(HttpSettings settings) {
  if (!settings.proxy) settings.proxy = *user_proxy().lock();
  return settings;
}

}  // namespace brask
