#include "base/net/http_exchange.h"

#include <algorithm>
#include <cerrno>
#include <cstdlib>
#include <new>

#include "base/net/url.h"
#include "base/text/ascii.h"
#include "base/text/numbers.h"
#include "base/text/trim.h"

namespace brask {

namespace {

// How much of a body waits for its reader before the server has to.
constexpr std::size_t kMostWaiting = 1024 * 1024;

// How much of a reply that nobody wants any more is read to save its connection.
constexpr std::size_t kLongestTail = 16 * 1024;
constexpr auto kTailTime = std::chrono::milliseconds(200);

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

HttpError error_of(CURLcode code, long system_error, std::string_view text) {
  // The library quotes the whole address, and the password in it.
  if (text.starts_with("Unsupported proxy")) {
    return {HttpError::Kind::invalid_request, "the address of the proxy is invalid"};
  }
  return {kind_of(code, system_error), std::string(text.empty() ? curl_easy_strerror(code) : text)};
}

const char* variable(const char* name, const char* other_name) {
  const char* const value = std::getenv(name);
  return value ? value : std::getenv(other_name);
}

// The hosts that no proxy is asked for. This machine always is one, wherever a
// redirect comes from.
std::string hosts_without_proxy(const HttpSettings& settings) {
  const std::string here = "localhost,127.0.0.0/8,0.0.0.0,::1";
  const char* const others = settings.proxy ? nullptr : variable("no_proxy", "NO_PROXY");
  if (!others) return here;
  return trim(others) == "*" ? "*" : here + "," + others;
}

}  // namespace

HttpExchange::HttpExchange(CURLM* multi, std::shared_ptr<HttpTransfer> transfer)
    : multi_(multi), transfer_(std::move(transfer)), easy_(curl_easy_init()) {
  if (!easy_) throw std::bad_alloc();
  set_up_connection();
  set_up_proxy();
  set_up_request();
  set(CURLOPT_ERRORBUFFER, error_.data());
  set(
      CURLOPT_HEADERFUNCTION, +[](char* data, std::size_t, std::size_t size, void* self) {
        static_cast<HttpExchange*>(self)->take_header({data, size});
        return size;
      });
  set(CURLOPT_HEADERDATA, this);
  set(
      CURLOPT_WRITEFUNCTION, +[](char* data, std::size_t, std::size_t size, void* self) {
        return static_cast<HttpExchange*>(self)->take_piece({data, size});
      });
  set(CURLOPT_WRITEDATA, this);
  curl_multi_add_handle(multi_, easy_);
}

HttpExchange::~HttpExchange() {
  curl_multi_remove_handle(multi_, easy_);
  curl_easy_cleanup(easy_);
  curl_slist_free_all(headers_);
}

void HttpExchange::drain() {
  drained_at_ = after(kTailTime);
  resume();
}

void HttpExchange::end(CURLcode result) {
  // Without an error there was nothing to follow in a reply that seemed to lead on.
  if (result == CURLE_OK) publish_head();
  {
    auto state = transfer_->state.lock();
    state->ended = true;
    if (result != CURLE_OK) {
      long system_error = 0;
      curl_easy_getinfo(easy_, CURLINFO_OS_ERRNO, &system_error);
      state->error.emplace(error_of(result, system_error, error_.data()));
    }
  }
  transfer_->changed.notify();
}

void HttpExchange::set_up_connection() {
  const HttpSettings& settings = *transfer_->settings;
  set(CURLOPT_PROTOCOLS_STR, "http,https");
  set(CURLOPT_REDIR_PROTOCOLS_STR, "http,https");
  // One connection a transfer, so that a paused one holds up no other.
  set(CURLOPT_HTTP_VERSION, static_cast<long>(CURL_HTTP_VERSION_1_1));
  set(CURLOPT_NOSIGNAL, 1L);
  set(CURLOPT_QUICK_EXIT, 1L);  // never waits for a name look-up it has given up
  set(CURLOPT_TCP_KEEPALIVE, 1L);
  set(CURLOPT_TCP_KEEPIDLE, 15L);
  set(CURLOPT_MAXAGE_CONN, static_cast<long>(kKeepIdle / std::chrono::seconds(1)));
  set(CURLOPT_CONNECTTIMEOUT_MS,
      static_cast<long>(settings.connect_timeout / std::chrono::milliseconds(1)));
  if (!settings.check_certificates) {
    set(CURLOPT_SSL_VERIFYPEER, 0L);
    set(CURLOPT_SSL_VERIFYHOST, 0L);
  }
}

void HttpExchange::set_up_proxy() {
  const HttpSettings& settings = *transfer_->settings;
  set(CURLOPT_SUPPRESS_CONNECT_HEADERS, 1L);
  set(CURLOPT_NOPROXY, hosts_without_proxy(settings).c_str());
  if (settings.proxy) {
    set(CURLOPT_PROXY, settings.proxy->url.c_str());
    if (settings.proxy->user.empty()) return;
    set(CURLOPT_PROXYUSERNAME, settings.proxy->user.c_str());
    set(CURLOPT_PROXYPASSWORD, settings.proxy->password.c_str());
  } else if (transfer_->request.url.starts_with("http:")) {
    // The library reads the other variables itself, but this one in lower case only.
    if (const char* proxy = variable("http_proxy", "HTTP_PROXY")) set(CURLOPT_PROXY, proxy);
  }
}

void HttpExchange::set_up_request() {
  const HttpRequest& request = transfer_->request;
  set(CURLOPT_URL, request.url.c_str());
  set(CURLOPT_FOLLOWLOCATION, request.follow_redirects ? 1L : 0L);
  set(CURLOPT_MAXREDIRS, 10L);
  if (request.accept_compressed) set(CURLOPT_ACCEPT_ENCODING, "");

  const std::string& method = request.method;
  const bool has_body =
      !request.body.empty() || method == "POST" || method == "PUT" || method == "PATCH";
  if (method == "HEAD") {
    set(CURLOPT_NOBODY, 1L);
  } else if (has_body) {
    set(CURLOPT_POSTFIELDSIZE_LARGE, static_cast<curl_off_t>(request.body.size()));
    set(CURLOPT_POSTFIELDS, request.body.data());
  }
  // A redirect may turn a POST into a GET, but not a method that is named here.
  if (method != "HEAD" && method != (has_body ? "POST" : "GET")) {
    set(CURLOPT_CUSTOMREQUEST, method.c_str());
  }

  const std::string& agent = transfer_->settings->user_agent;
  if (!agent.empty()) set(CURLOPT_USERAGENT, agent.c_str());
  // What the library would add by itself: waiting for permission to send a body,
  // and a type for one that has none.
  add_header("Expect:");
  add_header("Content-Type:");
  for (const auto& [name, value] : request.headers) {
    // An empty value needs its own spelling, or it would remove the header.
    add_header(is_blank(value) ? name + ";" : name + ": " + value);
  }
  set(CURLOPT_HTTPHEADER, headers_);
}

void HttpExchange::add_header(const std::string& line) {
  headers_ = curl_slist_append(headers_, line.c_str());
}

void HttpExchange::take_header(std::string_view line) {
  line = trim(line);
  if (line.starts_with("HTTP/")) {
    head_ = {};
    const auto status = line.substr(std::min(line.size(), line.find(' ') + 1), 3);
    head_.status = parse_number<int>(status).value_or(0);
  } else if (const auto colon = line.find(':'); colon != std::string_view::npos) {
    head_.headers.emplace_back(line.substr(0, colon), trim(line.substr(colon + 1)));
  } else if (line.empty() && head_.status >= 200 && !leads_on()) {
    publish_head();
  }
}

// Whether the library will go where this reply points instead of giving it to us.
bool HttpExchange::leads_on() const {
  return transfer_->request.follow_redirects && head_.status / 100 == 3 &&
         head_.header("location").has_value();
}

void HttpExchange::publish_head() {
  {
    auto state = transfer_->state.lock();
    if (state->head || head_.status == 0) return;
    state->head = std::move(head_);
    state->silent_since = Clock::now();
  }
  transfer_->changed.notify();
}

std::size_t HttpExchange::take_piece(std::string_view piece) {
  if (drained_at_ != kNever) {
    tail_ += piece.size();
    return tail_ < kLongestTail ? piece.size() : CURL_WRITEFUNC_ERROR;
  }
  {
    auto state = transfer_->state.lock();
    state->paused = state->body.size() >= kMostWaiting;
    if (state->paused) return CURL_WRITEFUNC_PAUSE;
    state->body += piece;
    state->silent_since = Clock::now();
  }
  transfer_->changed.notify();
  return piece.size();
}

}  // namespace brask
