#include "base/net/http_connection.h"

#include <openssl/err.h>
#include <openssl/ssl.h>

#include <cerrno>
#include <cstdlib>
#include <string>

#include "base/net/proxy_login.h"
#include "base/text/ascii.h"
#include "base/text/contains_any.h"
#include "base/text/trim.h"

namespace brask {

namespace {

HttpError::Kind kind_of(CURLcode code, long system_error) {
  using enum HttpError::Kind;
  switch (code) {
    case CURLE_URL_MALFORMAT:
    case CURLE_BAD_FUNCTION_ARGUMENT:
      return invalid_request;
    case CURLE_COULDNT_RESOLVE_HOST:
    case CURLE_COULDNT_RESOLVE_PROXY:
      return name_lookup;
    case CURLE_COULDNT_CONNECT:
      return system_error == ECONNREFUSED ? refused : connection;
    case CURLE_PEER_FAILED_VERIFICATION:
    case CURLE_SSL_CERTPROBLEM:
    case CURLE_SSL_CACERT_BADFILE:
    case CURLE_SSL_ISSUER_ERROR:
    case CURLE_SSL_INVALIDCERTSTATUS:
      return certificate;
    case CURLE_SSL_CONNECT_ERROR:
    case CURLE_PROXY:
      return connection;
    case CURLE_OPERATION_TIMEDOUT:
      return timeout;
    default:
      return broken;
  }
}

const char* variable(const char* name, const char* other_name) {
  const char* const value = std::getenv(name);
  return value ? value : std::getenv(other_name);
}

// The hosts that no proxy is asked for. This machine always is one, wherever a
// redirect comes from. That the environment wants no proxy for any host doesn't count for one that
// somebody has chosen all the same.
std::string hosts_without_proxy(const HttpSettings& settings) {
  const std::string here = "localhost,127.0.0.0/8,0.0.0.0,::1";
  const char* const others = variable("no_proxy", "NO_PROXY");
  const bool are_all = others && trim(others) == "*";
  if (!others || (are_all && settings.proxy)) return here;
  return are_all ? "*" : here + "," + others;
}

// The authority of the user's company counts beside those that the system knows.
CURLcode trust_named_authority(CURL*, void* context, void*) {
  const char* const file = std::getenv("SSL_CERT_FILE");
  X509_STORE* const store = SSL_CTX_get_cert_store(static_cast<SSL_CTX*>(context));
  if (file && *file && X509_STORE_load_locations(store, file, nullptr) != 1) ERR_clear_error();
  return CURLE_OK;
}

}  // namespace

void set_up_connection(CURL* easy, const HttpSettings& settings, std::string_view url) {
  const auto set = [&](CURLoption option, auto value) { curl_easy_setopt(easy, option, value); };
  set(CURLOPT_NOSIGNAL, 1L);
  set(CURLOPT_QUICK_EXIT, 1L);  // never waits for a name look-up it has given up
  set(CURLOPT_TCP_KEEPALIVE, 1L);
  set(CURLOPT_TCP_KEEPIDLE, 15L);
  set(CURLOPT_CONNECTTIMEOUT_MS,
      static_cast<long>(settings.connect_timeout / std::chrono::milliseconds(1)));
  set(CURLOPT_SSL_CTX_FUNCTION, &trust_named_authority);
  if (!settings.check_certificates) {
    set(CURLOPT_SSL_VERIFYPEER, 0L);
    set(CURLOPT_SSL_VERIFYHOST, 0L);
  }

  set(CURLOPT_SUPPRESS_CONNECT_HEADERS, 1L);
  set(CURLOPT_NOPROXY, hosts_without_proxy(settings).c_str());
  // We have nothing to show for this one, so no login is sent.
  if (is_proxy_login_refused(settings)) set(CURLOPT_PROXYAUTH, static_cast<long>(CURLAUTH_BEARER));
  if (settings.proxy) {
    set(CURLOPT_PROXY, settings.proxy->url.c_str());
    if (settings.proxy->user.empty()) return;
    set(CURLOPT_PROXYUSERNAME, settings.proxy->user.c_str());
    set(CURLOPT_PROXYPASSWORD, settings.proxy->password.c_str());
  } else if (url.starts_with("http:")) {
    // The library reads the other variables itself, but this one in lower case only.
    if (const char* proxy = variable("http_proxy", "HTTP_PROXY")) set(CURLOPT_PROXY, proxy);
  }
}

// In a tunnel the answer is the server's. Without one it is the proxy's, since nobody else asks for
// such a login.
bool is_refused_by_proxy(CURL* easy) {
  constexpr long kRefused = 407;
  long answer_to_tunnel = 0, answer = 0;
  const char* scheme = nullptr;
  curl_easy_getinfo(easy, CURLINFO_HTTP_CONNECTCODE, &answer_to_tunnel);
  curl_easy_getinfo(easy, CURLINFO_RESPONSE_CODE, &answer);
  curl_easy_getinfo(easy, CURLINFO_SCHEME, &scheme);
  return answer_to_tunnel == kRefused ||
         (answer == kRefused && scheme && equal_ignoring_case(scheme, "http"));
}

HttpError http_error_of(CURL* easy, const HttpSettings& settings, CURLcode code,
                        std::string_view text) {
  // The library quotes the whole address, and the password in it.
  if (text.starts_with("Unsupported proxy")) {
    return {HttpError::Kind::invalid_request, "the address of the proxy is invalid"};
  }
  if (is_refused_by_proxy(easy)) {
    note_refused_proxy_login(settings);
    return {HttpError::Kind::invalid_request, "The proxy refuses the login"};
  }
  long system_error = 0;
  curl_easy_getinfo(easy, CURLINFO_OS_ERRNO, &system_error);
  std::string why(text.empty() ? curl_easy_strerror(code) : text);
  // So the library calls an answer without encryption.
  if (contains_any(why, {"wrong version number"})) {
    why += R"( (the server speaks no HTTPS there: does its address begin with "http://"?))";
  }
  return {kind_of(code, system_error), why};
}

}  // namespace brask
