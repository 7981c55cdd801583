#include "base/net/http_driver.h"

#include <curl/curl.h>

#include <algorithm>
#include <array>
#include <cerrno>
#include <cstdlib>
#include <new>

#include "base/net/url.h"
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
    case CURLE_UNSUPPORTED_PROTOCOL:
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

// The library reads the other variables itself, but this one in lower case only.
const char* proxy_for_http(const std::string& url) {
  if (!url.starts_with("http:") || std::getenv("http_proxy")) return nullptr;
  return std::getenv("HTTP_PROXY");
}

}  // namespace

// One transfer as the library sees it.
class HttpDriver::Exchange {
 public:
  Exchange(void* multi, std::shared_ptr<HttpTransfer> transfer)
      : multi_(multi), transfer_(std::move(transfer)), easy_(curl_easy_init()) {
    if (!easy_) throw std::bad_alloc();
    set_up();
    curl_multi_add_handle(multi_, easy_);
  }
  Exchange(const Exchange&) = delete;
  Exchange& operator=(const Exchange&) = delete;
  ~Exchange() {
    curl_multi_remove_handle(multi_, easy_);
    curl_easy_cleanup(easy_);
    curl_slist_free_all(headers_);
  }

  bool is(const CURL* easy) const { return easy == easy_; }

  void resume() { curl_easy_pause(easy_, CURLPAUSE_CONT); }

  void drain() {
    drained_at_ = after(kTailTime);
    resume();
  }
  Deadline drained_at() const { return drained_at_; }

  void end(CURLcode result) {
    publish_head();
    {
      auto state = transfer_->state.lock();
      state->ended = true;
      if (result != CURLE_OK) {
        long system_error = 0;
        curl_easy_getinfo(easy_, CURLINFO_OS_ERRNO, &system_error);
        const char* text = error_[0] ? error_.data() : curl_easy_strerror(result);
        state->error.emplace(kind_of(result, system_error), text);
      }
    }
    transfer_->changed.notify();
  }

 private:
  template <class Value>
  void set(CURLoption option, Value value) {
    curl_easy_setopt(easy_, option, value);
  }

  void set_up() {
    const HttpRequest& request = transfer_->request;
    const HttpSettings& settings = *transfer_->settings;
    set(CURLOPT_ERRORBUFFER, error_.data());
    set(CURLOPT_URL, request.url.c_str());
    set(CURLOPT_PROTOCOLS_STR, "http,https");
    set(CURLOPT_REDIR_PROTOCOLS_STR, "http,https");
    // One connection a transfer, so that a paused one holds up no other.
    set(CURLOPT_HTTP_VERSION, static_cast<long>(CURL_HTTP_VERSION_1_1));
    set(CURLOPT_NOSIGNAL, 1L);
    set(CURLOPT_QUICK_EXIT, 1L);  // never waits for a name look-up it has given up
    set(CURLOPT_SUPPRESS_CONNECT_HEADERS, 1L);
    set(CURLOPT_TCP_KEEPALIVE, 1L);
    set(CURLOPT_TCP_KEEPIDLE, 15L);
    set(CURLOPT_MAXAGE_CONN, 35L);
    set(CURLOPT_CONNECTTIMEOUT_MS,
        static_cast<long>(settings.connect_timeout / std::chrono::milliseconds(1)));
    set(CURLOPT_FOLLOWLOCATION, request.follow_redirects ? 1L : 0L);
    set(CURLOPT_MAXREDIRS, 10L);
    if (request.accept_compressed) set(CURLOPT_ACCEPT_ENCODING, "");
    if (!settings.check_certificates) {
      set(CURLOPT_SSL_VERIFYPEER, 0L);
      set(CURLOPT_SSL_VERIFYHOST, 0L);
    }
    set_proxy(request, settings);
    set_method(request);
    if (!settings.user_agent.empty()) set(CURLOPT_USERAGENT, settings.user_agent.c_str());
    // What the library would add by itself: waiting for permission to send a body,
    // and a type for one that has none.
    add_header("Expect:");
    add_header("Content-Type:");
    for (const auto& [name, value] : request.headers) {
      // An empty value needs its own spelling, or it would remove the header.
      add_header(value.empty() ? name + ";" : name + ": " + value);
    }
    set(CURLOPT_HTTPHEADER, headers_);
    set(CURLOPT_HEADERFUNCTION, &Exchange::receive_header);
    set(CURLOPT_HEADERDATA, this);
    set(CURLOPT_WRITEFUNCTION, &Exchange::receive_piece);
    set(CURLOPT_WRITEDATA, this);
  }

  void set_proxy(const HttpRequest& request, const HttpSettings& settings) {
    if (is_loopback_url(request.url)) {
      set(CURLOPT_PROXY, "");
    } else if (settings.proxy) {
      set(CURLOPT_PROXY, settings.proxy->url.c_str());
      if (settings.proxy->user.empty()) return;
      set(CURLOPT_PROXYUSERNAME, settings.proxy->user.c_str());
      set(CURLOPT_PROXYPASSWORD, settings.proxy->password.c_str());
    } else if (const char* proxy = proxy_for_http(request.url)) {
      set(CURLOPT_PROXY, proxy);
    }
  }

  void set_method(const HttpRequest& request) {
    if (request.method == "HEAD") {
      set(CURLOPT_NOBODY, 1L);
    } else if (!request.body.empty() || request.method == "POST") {
      set(CURLOPT_POSTFIELDSIZE_LARGE, static_cast<curl_off_t>(request.body.size()));
      set(CURLOPT_POSTFIELDS, request.body.data());
    }
    // A redirect may turn a POST into a GET, unless the method is named here.
    if (request.method != "GET" && request.method != "HEAD" && request.method != "POST") {
      set(CURLOPT_CUSTOMREQUEST, request.method.c_str());
    }
  }

  void add_header(const std::string& line) { headers_ = curl_slist_append(headers_, line.c_str()); }

  static std::size_t receive_header(char* data, std::size_t, std::size_t size, void* self) {
    static_cast<Exchange*>(self)->take_header({data, size});
    return size;
  }

  void take_header(std::string_view line) {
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
  bool leads_on() const {
    return transfer_->request.follow_redirects && head_.status / 100 == 3 &&
           head_.header("location").has_value();
  }

  void publish_head() {
    {
      auto state = transfer_->state.lock();
      if (state->head || head_.status == 0) return;
      state->head = std::move(head_);
      state->silent_since = Clock::now();
    }
    transfer_->changed.notify();
  }

  static std::size_t receive_piece(char* data, std::size_t, std::size_t size, void* self) {
    return static_cast<Exchange*>(self)->take_piece({data, size});
  }

  std::size_t take_piece(std::string_view piece) {
    if (drained_at_ != kNever) {
      tail_ += piece.size();
      return tail_ < kLongestTail ? piece.size() : CURL_WRITEFUNC_ERROR;
    }
    {
      auto state = transfer_->state.lock();
      state->paused = state->size >= kMostWaiting;
      if (state->paused) return CURL_WRITEFUNC_PAUSE;
      state->pieces.emplace_back(piece);
      state->size += piece.size();
      state->silent_since = Clock::now();
    }
    transfer_->changed.notify();
    return piece.size();
  }

  void* const multi_;
  const std::shared_ptr<HttpTransfer> transfer_;
  CURL* const easy_;
  curl_slist* headers_ = nullptr;
  std::array<char, CURL_ERROR_SIZE> error_ = {};
  HttpHead head_;
  Deadline drained_at_ = kNever;
  std::size_t tail_ = 0;
};

HttpDriver& HttpDriver::shared() {
  static HttpDriver& driver = *new HttpDriver;
  return driver;
}

HttpDriver::HttpDriver()
    : multi_([] {
        // Once for the process, and before any other use.
        static const CURLcode ready = curl_global_init(CURL_GLOBAL_DEFAULT);
        void* const multi = ready == CURLE_OK ? curl_multi_init() : nullptr;
        if (!multi) throw Failure("The HTTP client can't start");
        return multi;
      }()) {
  // It serves others than whoever happens to need it first.
  const CancelShield shield;
  spawn([this] { drive(); }).abandon();
}

void HttpDriver::order(Order order, std::shared_ptr<HttpTransfer> transfer) {
  orders_.lock()->emplace_back(order, std::move(transfer));
  curl_multi_wakeup(multi_);
}

void HttpDriver::drive() {
  for (;;) {
    carry_out_orders();
    int running = 0;
    curl_multi_perform(multi_, &running);
    end_finished();
    Deadline next = after(std::chrono::minutes(1));
    for (const auto& [transfer, exchange] : exchanges_)
      next = std::min(next, exchange->drained_at());
    const auto wait = std::chrono::ceil<std::chrono::milliseconds>(next - Clock::now()).count();
    curl_multi_poll(multi_, nullptr, 0, static_cast<int>(std::max<long>(0, wait)), nullptr);
  }
}

void HttpDriver::carry_out_orders() {
  const auto orders = std::exchange(*orders_.lock(), {});
  for (const auto& [order, transfer] : orders) {
    const auto found = exchanges_.find(transfer.get());
    if (order == Order::start) {
      exchanges_.emplace(transfer.get(), std::make_unique<Exchange>(multi_, transfer));
    } else if (found == exchanges_.end()) {
      continue;  // it has ended by itself
    } else if (order == Order::resume) {
      found->second->resume();
    } else if (order == Order::drain) {
      found->second->drain();
    } else {
      exchanges_.erase(found);
    }
  }
}

void HttpDriver::end_finished() {
  int left = 0;
  while (const CURLMsg* message = curl_multi_info_read(multi_, &left)) {
    if (message->msg != CURLMSG_DONE) continue;
    const auto result = message->data.result;
    const auto ended = std::ranges::find_if(
        exchanges_, [&](const auto& entry) { return entry.second->is(message->easy_handle); });
    ended->second->end(result);
    exchanges_.erase(ended);
  }
  std::erase_if(exchanges_, [now = Clock::now()](const auto& entry) {
    return entry.second->drained_at() <= now;
  });
}

}  // namespace brask
