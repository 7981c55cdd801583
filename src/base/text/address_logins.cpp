#include "base/text/address_logins.h"

#include <algorithm>

namespace brask {

std::vector<std::string_view> passwords_in(std::string_view text) {
  constexpr std::string_view kScheme = "://";
  constexpr std::size_t kShortestToken = 20;
  std::vector<std::string_view> passwords;
  for (std::size_t at = 0; (at = text.find(kScheme, at)) != text.npos;) {
    at += kScheme.size();
    std::string_view login = text.substr(at);
    login = login.substr(0, login.find_first_of("/?#\" \t\r\n"));
    const std::size_t end = login.rfind('@');
    if (end == login.npos) continue;
    login = login.substr(0, end);
    const std::size_t name = std::min(login.find(':'), login.size());
    // Some services take "token:x-oauth-basic".
    const std::string_view password =
        name < kShortestToken ? login.substr(std::min(name + 1, login.size())) : login;
    if (!password.empty()) passwords.push_back(password);
  }
  return passwords;
}

std::string without_login(const std::string& proxy) {
  const std::size_t scheme = proxy.find("://");
  const std::size_t begin = scheme == proxy.npos ? 0 : scheme + 3;
  const std::size_t at = proxy.rfind('@');
  if (at == proxy.npos || at < begin) return proxy;
  return proxy.substr(0, begin) + proxy.substr(at + 1);
}

}  // namespace brask
