#include "base/net/http_driver.h"

#include <openssl/crypto.h>

#include <algorithm>
#include <map>
#include <system_error>

#include "base/async/task.h"
#include "base/net/http_exchange.h"

namespace brask {

namespace {

// The driver may be busy when the process ends. OpenSSL would clean up under it,
// and it can be told so only before anybody uses it.
[[maybe_unused]] const int kLeaveOpenSslAlone =
    OPENSSL_init_crypto(OPENSSL_INIT_NO_ATEXIT, nullptr);

using Exchanges = std::map<const HttpTransfer*, std::unique_ptr<HttpExchange>>;

void end_finished(CURLM* multi, Exchanges& exchanges) {
  int left = 0;
  while (const CURLMsg* message = curl_multi_info_read(multi, &left)) {
    if (message->msg != CURLMSG_DONE) continue;
    const CURLcode result = message->data.result;
    const auto ended = std::ranges::find_if(
        exchanges, [&](const auto& entry) { return entry.second->is(message->easy_handle); });
    ended->second->end(result);
    exchanges.erase(ended);
  }
  std::erase_if(exchanges, [now = Clock::now()](const auto& entry) {
    return entry.second->drained_at() <= now;
  });
}

}  // namespace

HttpDriver& HttpDriver::shared() {
  static HttpDriver& driver = *new HttpDriver;
  return driver;
}

HttpDriver::HttpDriver() {
  if (curl_global_init(CURL_GLOBAL_DEFAULT) != CURLE_OK) {
    throw Failure("The HTTP client can't start");
  }
}

void HttpDriver::order(Order order, std::shared_ptr<HttpTransfer> transfer) {
  auto inbox = inbox_.lock();
  if (!inbox->multi) {
    if (order != Order::start) return;  // it has ended by itself
    std::unique_ptr<CURLM, decltype(&curl_multi_cleanup)> multi(curl_multi_init(),
                                                                curl_multi_cleanup);
    if (!multi) throw Failure("The HTTP client can't start");
    CURLM* const started = multi.get();
    // It serves others than whoever happens to need it first.
    const CancelShield shield;
    try {
      spawn([this, multi = std::move(multi)] { drive(multi.get()); }).abandon();
    } catch (const std::system_error& error) {  // there may be a thread for it a moment later
      throw HttpError(HttpError::Kind::connection,
                      std::string("The HTTP client can't start: ") + error.what());
    }
    inbox->multi = started;
  }
  inbox->orders.emplace_back(order, std::move(transfer));
  curl_multi_wakeup(inbox->multi);
}

void HttpDriver::drive(CURLM* multi) noexcept {
  Exchanges exchanges;
  Deadline idle_until = after(kKeepIdle);
  for (;;) {
    const Orders orders = std::exchange(inbox_.lock()->orders, {});
    for (const auto& [order, transfer] : orders) {
      const auto found = exchanges.find(transfer.get());
      if (order == Order::start) {
        exchanges.emplace(transfer.get(), std::make_unique<HttpExchange>(multi, transfer));
      } else if (found == exchanges.end()) {
        continue;  // it has ended by itself
      } else if (order == Order::resume) {
        found->second->resume();
      } else if (order == Order::drain) {
        found->second->drain();
      } else {
        exchanges.erase(found);
      }
    }
    int running = 0;
    curl_multi_perform(multi, &running);
    end_finished(multi, exchanges);

    if (!orders.empty() || !exchanges.empty()) idle_until = after(kKeepIdle);
    if (Clock::now() >= idle_until && retire()) return;
    Deadline next = idle_until;
    for (const auto& [transfer, exchange] : exchanges)
      next = std::min(next, exchange->drained_at());
    const auto wait = std::chrono::ceil<std::chrono::milliseconds>(next - Clock::now()).count();
    curl_multi_poll(multi, nullptr, 0, static_cast<int>(std::max<long>(0, wait)), nullptr);
  }
}

// Lets the next transfer start a task of its own, unless one has just come.
bool HttpDriver::retire() {
  auto inbox = inbox_.lock();
  if (!inbox->orders.empty()) return false;
  inbox->multi = nullptr;
  return true;
}

}  // namespace brask
