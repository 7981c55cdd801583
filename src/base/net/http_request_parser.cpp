/*
 * Makes one HttpCall out of a connection's bytes with Beast's parser. read() is called again when
 * more bytes have come, and take_head() and wants_go_ahead() have something to tell only between
 * the end of the head and that of the request. take() moves the message out, so keep_alive() and
 * knows_chunks() have to be asked before it.
 */
#include "base/net/http_request_parser.h"

#include <boost/asio/buffer.hpp>
#include <boost/beast/http/parser.hpp>
#include <boost/beast/http/string_body.hpp>

#include "base/text/ascii.h"

namespace brask {

namespace http = boost::beast::http;

struct HttpRequestParser::Impl {
  http::request_parser<http::string_body> parser;
  bool went_ahead = false;
  bool gave_head = false;
};

namespace {

HttpCall head_of(const http::request<http::string_body>& message) {
  HttpCall call{.method = std::string(message.method_string()),
                .target = std::string(message.target()),
                .headers = {},
                .body = {}};
  // A name that was sent twice gives two entries.
  for (const auto& field : message) {
    call.headers.emplace_back(std::string(field.name_string()), std::string(field.value()));
  }
  return call;
}

}  // namespace

HttpRequestParser::HttpRequestParser(std::size_t most_body) : impl_(std::make_unique<Impl>()) {
  constexpr std::uint32_t kMostHeaderBytes = 64 * 1024;
  impl_->parser.header_limit(kMostHeaderBytes);
  impl_->parser.body_limit(most_body);
  // One put() may go on from the head into the body.
  impl_->parser.eager(true);
}

HttpRequestParser::~HttpRequestParser() = default;

void HttpRequestParser::read(std::string& bytes) {
  auto& parser = impl_->parser;
  // Stops at the end of the request: of two that came together, the second stays in the bytes for
  // the next parser.
  while (!bytes.empty() && !parser.is_done()) {
    boost::system::error_code error;
    const std::size_t used = parser.put(boost::asio::buffer(bytes), error);
    bytes.erase(0, used);
    // The used bytes are off by now. The others, such as half a head, stay and are parsed again
    // with what the caller appends.
    if (error == http::error::need_more) return;
    if (error == http::error::header_limit) throw HttpRefusal{431, "The headers are too large"};
    if (error == http::error::body_limit) throw HttpRefusal{413, "The body is too large"};
    if (error) throw HttpRefusal{400, "This is no HTTP request: " + error.message()};
  }
}

bool HttpRequestParser::is_done() const { return impl_->parser.is_done(); }

bool HttpRequestParser::has_head() const { return impl_->parser.is_header_done(); }

std::optional<HttpCall> HttpRequestParser::take_head() {
  const auto& parser = impl_->parser;
  // A request that came whole gives nothing here, since take() has it with its body.
  if (impl_->gave_head || !parser.is_header_done() || parser.is_done()) return std::nullopt;
  impl_->gave_head = true;
  return head_of(parser.get());
}

bool HttpRequestParser::wants_go_ahead() {
  const auto& parser = impl_->parser;
  if (impl_->went_ahead || !parser.is_header_done() || parser.is_done()) return false;
  // Set whatever the header says, so that it is looked at once.
  impl_->went_ahead = true;
  const auto expected = parser.get()[http::field::expect];
  return equal_ignoring_case({expected.data(), expected.size()}, "100-continue");
}

bool HttpRequestParser::keep_alive() const { return impl_->parser.get().keep_alive(); }

bool HttpRequestParser::knows_chunks() const { return impl_->parser.get().version() >= 11; }

HttpCall HttpRequestParser::take() {
  auto message = impl_->parser.release();
  HttpCall call = head_of(message);
  call.body = std::move(message.body());
  return call;
}

}  // namespace brask
