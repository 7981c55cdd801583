#include "base/net/http_client.h"

#include <algorithm>

#include "base/net/http_driver.h"
#include "base/net/url.h"
#include "base/net/user_proxy.h"

namespace brask {

namespace {

// With a text of its own: copies of an error share theirs, and the driver has the first.
HttpError copy_of(const HttpError& error) { return {error.kind, error.what()}; }

// Throws when the server has been silent for too long.
void check_patience(const HttpTransfer& transfer, const HttpTransfer::State& state) {
  const Duration limit = transfer.settings->read_timeout;
  if (limit != Duration::max() && Clock::now() - state.silent_since >= limit) {
    throw HttpError(HttpError::Kind::timeout, "the server sent nothing for too long (timed out)");
  }
}

Wake wake_of(HttpTransfer& transfer) {
  const Duration limit = transfer.settings->read_timeout;
  const Deadline since = transfer.state.lock()->silent_since;
  return {.signal = &transfer.changed, .at = limit > kNever - since ? kNever : since + limit};
}

// What is wrong with a request, and its URL in the form that is sent.
std::optional<std::string> prepare(HttpRequest& request) {
  auto url = is_one_line(request.url) ? encode_url(request.url) : std::nullopt;
  if (!url || !(url->starts_with("http://") || url->starts_with("https://"))) {
    const bool has_scheme = request.url.find("://") != std::string::npos;
    return has_scheme ? "the URL is invalid"
                      : R"(the URL is invalid: it has to begin with "https://" or "http://")";
  }
  request.url = *std::move(url);
  if (request.method.empty() || request.method.find(' ') != std::string::npos ||
      !is_one_line(request.method)) {
    return "the method of the request is invalid";
  }
  if (!std::ranges::all_of(request.headers, is_header)) {
    return "the request holds an invalid header";
  }
  return std::nullopt;
}

void leave(std::shared_ptr<HttpTransfer> transfer, HttpDriver::Order order) {
  if (transfer && !transfer->state.lock()->ended) {
    HttpDriver::shared().order(order, std::move(transfer));
  }
}

}  // namespace

HttpReply::~HttpReply() { leave(std::move(transfer_), HttpDriver::Order::drop); }

std::optional<HttpHead> HttpReply::Head::try_take() const {
  const auto state = transfer.state.lock();
  if (state->head) return state->head;
  if (state->error) throw copy_of(*state->error);
  check_patience(transfer, *state);
  return std::nullopt;
}

Wake HttpReply::Head::wake() const { return wake_of(transfer); }

std::optional<std::optional<std::string>> HttpReply::Body::try_take() const {
  std::string piece;
  bool resume = false;
  {
    auto state = transfer->state.lock();
    if (state->body.empty()) {
      if (state->error) throw copy_of(*state->error);
      if (state->ended) return std::make_optional<std::optional<std::string>>(std::nullopt);
      check_patience(*transfer, *state);
      return std::nullopt;
    }
    piece = std::exchange(state->body, {});
    // The time the reader took is not the server's.
    state->silent_since = Clock::now();
    resume = std::exchange(state->paused, false);
  }
  if (resume) HttpDriver::shared().order(HttpDriver::Order::resume, transfer);
  return std::make_optional(std::move(piece));
}

Wake HttpReply::Body::wake() const { return wake_of(*transfer); }

std::string HttpReply::read_all(std::size_t limit) const {
  std::string all;
  while (const auto piece = wait_for(body())) {
    if (piece->size() > limit - all.size()) {
      throw HttpError(HttpError::Kind::too_large,
                      "the reply is larger than " + std::to_string(limit) + " bytes");
    }
    all += *piece;
  }
  return all;
}

void HttpReply::finish() { leave(std::exchange(transfer_, nullptr), HttpDriver::Order::drain); }

HttpClient::HttpClient(HttpSettings settings)
    : settings_(std::make_shared<const HttpSettings>(std::move(settings))) {}

HttpReply HttpClient::send(HttpRequest request) const {
  const auto transfer = std::make_shared<HttpTransfer>();
  const auto fault = prepare(request);
  transfer->request = std::move(request);
  transfer->settings = settings_->proxy
                           ? settings_
                           : std::make_shared<const HttpSettings>(with_user_proxy(*settings_));
  if (fault) {
    auto state = transfer->state.lock();
    state->error.emplace(HttpError::Kind::invalid_request, *fault);
    state->ended = true;
  } else {
    HttpDriver::shared().order(HttpDriver::Order::start, transfer);
  }
  return HttpReply(transfer);
}

}  // namespace brask
