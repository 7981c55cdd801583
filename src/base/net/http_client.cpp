#include "base/net/http_client.h"

#include <algorithm>

#include "base/net/http_driver.h"
#include "base/text/ascii.h"

namespace brask {

namespace {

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

// A line break would begin a header, or a request, of its own.
bool is_one_line(std::string_view text) {
  return text.find_first_of(std::string_view("\r\n\0", 3)) == std::string_view::npos;
}

bool is_well_formed(const HttpRequest& request) {
  const auto good_header = [](const auto& header) {
    const auto& [name, value] = header;
    return !name.empty() && name.find_first_of(": ") == std::string::npos && is_one_line(name) &&
           is_one_line(value);
  };
  return is_one_line(request.url) && is_one_line(request.method) &&
         std::ranges::all_of(request.headers, good_header);
}

}  // namespace

std::optional<std::string_view> HttpHead::header(std::string_view name) const {
  for (const auto& [key, value] : headers) {
    if (equal_ignoring_case(key, name)) return value;
  }
  return std::nullopt;
}

HttpReply::~HttpReply() {
  if (transfer_) HttpDriver::shared().drop(transfer_);
}

std::optional<HttpHead> HttpReply::Head::try_take() const {
  const auto state = transfer.state.lock();
  if (state->head) return state->head;
  if (state->error) throw HttpError(*state->error);
  check_patience(transfer, *state);
  return std::nullopt;
}

Wake HttpReply::Head::wake() const { return wake_of(transfer); }

std::optional<std::optional<std::string>> HttpReply::Body::try_take() const {
  std::optional<std::string> piece;
  bool resume = false;
  {
    auto state = transfer->state.lock();
    if (state->pieces.empty()) {
      if (state->error) throw HttpError(*state->error);
      if (state->ended) return std::make_optional<std::optional<std::string>>(std::nullopt);
      check_patience(*transfer, *state);
      return std::nullopt;
    }
    piece = std::move(state->pieces.front());
    state->pieces.pop_front();
    state->size -= piece->size();
    // The time the reader took is not the server's.
    state->silent_since = Clock::now();
    resume = state->paused && state->pieces.empty();
    if (resume) state->paused = false;
  }
  if (resume) HttpDriver::shared().resume(transfer);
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

void HttpReply::finish() {
  if (transfer_) HttpDriver::shared().drain(std::exchange(transfer_, nullptr));
}

HttpClient::HttpClient(HttpSettings settings)
    : settings_(std::make_shared<const HttpSettings>(std::move(settings))) {}

HttpReply HttpClient::send(HttpRequest request) const {
  const auto transfer = std::make_shared<HttpTransfer>();
  transfer->request = std::move(request);
  transfer->settings = settings_;
  transfer->state.lock()->silent_since = Clock::now();
  if (is_well_formed(transfer->request)) {
    HttpDriver::shared().start(transfer);
  } else {
    transfer->state.lock()->error.emplace(HttpError::Kind::invalid_request,
                                          "the request holds an invalid header");
  }
  return HttpReply(transfer);
}

}  // namespace brask
