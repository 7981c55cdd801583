#include "base/net/http_exchange.h"

#include <algorithm>
#include <new>

#include "base/net/http_connection.h"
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

}  // namespace

HttpExchange::HttpExchange(CURLM* multi, std::shared_ptr<HttpTransfer> transfer)
    : multi_(multi), transfer_(std::move(transfer)), easy_(curl_easy_init()) {
  if (!easy_) throw std::bad_alloc();
  set_up_connection(easy_, *transfer_->settings, transfer_->request.url);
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
  curl_slist_free_all(way_);
}

void HttpExchange::drain() {
  drained_at_ = after(kTailTime);
  resume();
}

void HttpExchange::end(CURLcode result) {
  // Without an error there was nothing to follow in a reply that seemed to lead on.
  const bool is_refused = is_refused_by_proxy(easy_);
  if (result == CURLE_OK && !is_refused) publish_head();
  {
    auto state = transfer_->state.lock();
    state->ended = true;
    if (result != CURLE_OK || is_refused) {
      state->error.emplace(http_error_of(easy_, *transfer_->settings, result, error_.data()));
    }
  }
  transfer_->changed.notify();
}

void HttpExchange::set_up_request() {
  const HttpRequest& request = transfer_->request;
  set(CURLOPT_PROTOCOLS_STR, "http,https");
  // One connection a transfer, so that a paused one holds up no other.
  set(CURLOPT_HTTP_VERSION, static_cast<long>(CURL_HTTP_VERSION_1_1));
  set(CURLOPT_MAXAGE_CONN, static_cast<long>(kKeepIdle / std::chrono::seconds(1)));
  if (const std::string& address = request.address; !address.empty()) {
    const bool is_v6 = address.find(':') != std::string::npos;
    way_ =
        curl_slist_append(nullptr, ("::" + (is_v6 ? "[" + address + "]" : address) + ":").c_str());
    set(CURLOPT_CONNECT_TO, way_);
    set(CURLOPT_PROXY, "");
  }
  set(CURLOPT_URL, request.url.c_str());
  set(CURLOPT_FOLLOWLOCATION, follows_redirects() ? 1L : 0L);
  const bool only_https = request.stay_encrypted && request.url.starts_with("https:");
  set(CURLOPT_REDIR_PROTOCOLS_STR, only_https ? "https" : "http,https");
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
  // Not every server hangs up when it's told that the connection won't be used again.
  if (equal_ignoring_case(find_header(request.headers, "Connection").value_or(""), "close")) {
    set(CURLOPT_FORBID_REUSE, 1L);
  }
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
  } else if (line.empty() && head_.status >= 200 && !leads_on() && !is_refused_by_proxy(easy_)) {
    publish_head();
  }
}

// Whether the library will go where this reply points instead of giving it to us.
bool HttpExchange::leads_on() const {
  return follows_redirects() && head_.status / 100 == 3 && head_.header("location").has_value();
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
  if (is_refused_by_proxy(easy_)) return CURL_WRITEFUNC_ERROR;  // nobody reads its explanation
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
