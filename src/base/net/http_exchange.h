// HttpExchange: one transfer as libcurl sees it. For the driver alone, and on its
// thread only.
#pragma once

#include <curl/curl.h>

#include <array>
#include <memory>
#include <string>
#include <string_view>

#include "base/net/http_transfer.h"

namespace brask {

class HttpExchange {
 public:
  HttpExchange(CURLM* multi, std::shared_ptr<HttpTransfer> transfer);
  HttpExchange(const HttpExchange&) = delete;
  HttpExchange& operator=(const HttpExchange&) = delete;
  ~HttpExchange();

  bool is(const CURL* easy) const { return easy == easy_; }

  // The reader has room again.
  void resume() { curl_easy_pause(easy_, CURLPAUSE_CONT); }

  // Nobody wants the rest: it is read only if it is short, so that the connection
  // can serve again. Not beyond drained_at().
  void drain();
  Deadline drained_at() const { return drained_at_; }

  // Tells the reader how the transfer ended.
  void end(CURLcode result);

 private:
  template <class Value>
  void set(CURLoption option, Value value) {
    curl_easy_setopt(easy_, option, value);
  }
  void set_up_request();
  void add_header(const std::string& line);

  bool follows_redirects() const {
    return transfer_->request.follow_redirects && transfer_->request.address.empty();
  }
  void take_header(std::string_view line);
  bool leads_on() const;
  void publish_head();
  std::size_t take_piece(std::string_view piece);

  CURLM* const multi_;
  const std::shared_ptr<HttpTransfer> transfer_;
  CURL* const easy_;
  curl_slist* headers_ = nullptr;
  curl_slist* way_ = nullptr;  // to an address that the request names
  std::array<char, CURL_ERROR_SIZE> error_ = {};
  HttpHead head_;
  Deadline drained_at_ = kNever;
  std::size_t tail_ = 0;
};

}  // namespace brask
