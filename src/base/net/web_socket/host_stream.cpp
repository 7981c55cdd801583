/*
 * Lets libcurl open a connection and then uses it as a raw byte stream. The constructor sets up an
 * easy handle, drives it within a multi handle until the connection stands, and keeps the socket
 * number for those who wait. From then on bytes go through curl_easy_recv and curl_easy_send,
 * whose codes result_of() sorts into success, nothing yet and HttpError.
 */
#include "base/net/web_socket/host_stream.h"

#include <curl/curl.h>

#include <algorithm>
#include <array>
#include <new>

#include "base/net/http_connection.h"
#include "base/net/user_proxy.h"

namespace brask {

namespace {

// Has to stay where it was made, since the easy handle holds the address of error_; the const
// members rule out a move.
class HostStream : public ByteStream {
 public:
  HostStream(const std::string& url, const HttpSettings& settings)
      : settings_(with_user_proxy(settings)),
        multi_(curl_multi_init(), curl_multi_cleanup),
        easy_(curl_easy_init(), curl_easy_cleanup) {
    if (!multi_ || !easy_) throw std::bad_alloc();
    set_up_connection(easy_.get(), settings_, url);
    set(CURLOPT_URL, url.c_str());
    set(CURLOPT_CONNECT_ONLY, 1L);
    set(CURLOPT_HTTPPROXYTUNNEL, 1L);
    set(CURLOPT_SSL_ENABLE_ALPN, 0L);  // the server might choose HTTP/2
    set(CURLOPT_ERRORBUFFER, error_.data());
    // The connection belongs to the multi handle, so the two stay together.
    curl_multi_add_handle(multi_.get(), easy_.get());
    connect();
  }

  std::optional<std::size_t> read(std::span<char> into) override {
    std::size_t size = 0;
    return result_of(curl_easy_recv(easy_.get(), into.data(), into.size(), &size), size);
  }

  std::optional<std::size_t> write(std::string_view bytes) override {
    // TLS says nothing of its progress until all is written: one record at a time.
    constexpr std::size_t kRecord = 16 * 1024;
    // Of 40000 bytes at most 16384 are offered in one call; the caller comes back with the rest.
    std::size_t size = 0;
    return result_of(
        curl_easy_send(easy_.get(), bytes.data(), std::min(bytes.size(), kRecord), &size), size);
  }

  int descriptor() const override { return socket_; }

 private:
  template <class Value>
  void set(CURLoption option, Value value) {
    curl_easy_setopt(easy_.get(), option, value);
  }

  void connect() {
    for (int running = 1; running > 0;) {
      curl_multi_perform(multi_.get(), &running);
      // The library waits for several things at once, but not for a cancel.
      constexpr int kMilliseconds = 50;
      // Returns after 50 ms at the latest, so that the check for a cancel below gets its turn.
      if (running > 0) curl_multi_poll(multi_.get(), nullptr, 0, kMilliseconds, nullptr);
      throw_if_cancelled();
    }
    int left = 0;
    const CURLMsg* const message = curl_multi_info_read(multi_.get(), &left);
    // A transfer that ended without a message counts as failed.
    const CURLcode result = message ? message->data.result : CURLE_FAILED_INIT;
    if (result != CURLE_OK) throw http_error_of(easy_.get(), settings_, result, error_.data());
    curl_socket_t socket = CURL_SOCKET_BAD;
    // Only for waiting: the socket still belongs to libcurl, which closes it with the handles.
    curl_easy_getinfo(easy_.get(), CURLINFO_ACTIVESOCKET, &socket);
    socket_ = socket;
  }

  std::optional<std::size_t> result_of(CURLcode result, std::size_t size) const {
    if (result == CURLE_AGAIN) return std::nullopt;
    if (result != CURLE_OK) throw http_error_of(easy_.get(), settings_, result, error_.data());
    return size;
  }

  const HttpSettings settings_;
  // Declared before easy_, so it outlives the handle that writes to it.
  std::array<char, CURL_ERROR_SIZE> error_ = {};
  const std::unique_ptr<CURLM, decltype(&curl_multi_cleanup)> multi_;
  const std::unique_ptr<CURL, decltype(&curl_easy_cleanup)> easy_;
  int socket_ = -1;
};

}  // namespace

std::unique_ptr<ByteStream> connect_to_host(const std::string& url, const HttpSettings& settings) {
  return std::make_unique<HostStream>(url, settings);
}

}  // namespace brask
