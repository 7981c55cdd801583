/*
 * Keeps the latest host events in a bounded queue, numbers them, and hands them out in pages.
 * append() adds an event and raises the revision; take_news() then gives a notice with the newest
 * number and the epoch for the devices that hold a lease, and read() delivers the events
 * themselves. A reader that was too slow for the queue is made to notice by a new epoch. One lock
 * guards queue, epoch and leases, and the revision changes after it is let go.
 */
#include "remote/host/catalog_stream.h"

#include <algorithm>

#include "base/crypto/random.h"
#include "base/failure.h"
#include "base/time/wall_clock.h"

namespace brask {

namespace {

constexpr std::size_t kMostEvents = 512;
constexpr std::uint64_t kUsualPage = 200;
constexpr std::uint64_t kLargestPage = 500;
constexpr std::size_t kMostSubscriptions = 64;  // of one device
constexpr std::size_t kMostDevices = 64;
constexpr std::size_t kLongestName = 128;
constexpr auto kLease = std::chrono::minutes(10);
constexpr std::uint64_t kMostExact = (std::uint64_t{1} << 53) - 1;  // of numbers in JavaScript

// Differs from that of every other process that may have been here before.
std::uint64_t new_epoch() {
  // A clock set before 1970 gives a negative time, which would become a huge number when cast; 1
  // is used instead.
  const auto now = static_cast<std::uint64_t>(std::max<std::int64_t>(unix_milliseconds(), 1));
  // The random value alters the lowest 16 bits only. Should both cancel out to 0, the clamp makes
  // it 1.
  return std::clamp<std::uint64_t>(now ^ random_value<std::uint16_t>(), 1, kMostExact);
}

}  // namespace

HostCatalogStream::State::State() : epoch(new_epoch()) {}

void HostCatalogStream::changed() {
  revision_.update([](std::uint64_t& revision) { ++revision; });
}

void HostCatalogStream::append(std::string event, Json payload) {
  {
    const auto state = state_.lock();
    state->events.push_back({state->next_seq++, std::move(event), std::move(payload)});
    // With events 1 to 513 in the queue, 1 is dropped and evicted_through becomes 1. The number
    // has to be read before the event is popped.
    if (state->events.size() > kMostEvents) {
      state->evicted_through = state->events.front().seq;
      state->events.pop_front();
    }
    state->has_news = true;
  }
  changed();
}

void HostCatalogStream::drop_expired(State& state) {
  const Deadline now = Clock::now();
  for (auto& [device, leases] : state.subscriptions) {
    std::erase_if(leases, [&](const auto& lease) { return lease.second <= now; });
  }
  // Devices without leases must go as well, since subscribe() counts the entries against its
  // limit.
  std::erase_if(state.subscriptions, [](const auto& device) { return device.second.empty(); });
}

void HostCatalogStream::subscribe(State& state, const std::string& device_id,
                                  const std::optional<std::string>& subscription) {
  if (subscription && (subscription->empty() || subscription->size() > kLongestName)) {
    throw Failure("Invalid stream subscription identity");
  }
  // Comes before the counting, so that leases that have run out don't keep new readers away.
  drop_expired(state);
  const auto known = state.subscriptions.find(device_id);
  // At the limit a device can still renew a subscription it has, but not add another. A request
  // without a name has a place of its own, one for each device.
  const bool is_crowded =
      known == state.subscriptions.end()
          ? state.subscriptions.size() >= kMostDevices
          : known->second.size() >= kMostSubscriptions && !known->second.contains(subscription);
  if (is_crowded) throw Failure("Too many concurrent readers for this device stream");
  // Sets the lease anew at each subscribing read, so a reader stays subscribed by reading at least
  // every ten minutes.
  state.subscriptions[device_id][subscription] = after(kLease);
}

StreamPage HostCatalogStream::read(const std::string& device_id, const StreamReadRequest& request) {
  if (request.stream_id.empty()) throw Failure("stream id is required");
  if (request.after && request.before) {
    throw Failure("read_stream accepts either after or before, not both");
  }
  const std::uint64_t limit =
      std::clamp<std::uint64_t>(request.limit.value_or(kUsualPage), 1, kLargestPage);
  bool is_fenced = false;
  StreamPage page{.stream_id = request.stream_id};
  {
    const auto state = state_.lock();
    page.epoch = state->epoch;
    page.oldest_seq = 1;
    page.evicted_through = 0;
    // Any other stream is answered with an empty page rather than a failure, and without a
    // subscription.
    if (request.stream_id != kHostCatalog) return page;

    if (request.subscribe) subscribe(*state, device_id, request.subscription_id);
    // Who has missed something may only notice by another epoch, and so do all the others.
    is_fenced = request.after && *request.after < state->evicted_through &&
                request.epoch.value_or(state->epoch) == state->epoch;
    // If 40 was the last one dropped, a reader after 39 has missed it, while one after 40 has
    // missed nothing. A reader that names an older epoch will see the difference anyway, so it
    // causes no new one.
    if (is_fenced) {
      const std::uint64_t epoch = new_epoch();
      state->epoch = epoch == state->epoch ? (epoch + 1) & kMostExact : epoch;
      state->has_news = true;
    }
    const auto& events = state->events;
    const auto at = [&](std::uint64_t seq) {
      return std::ranges::lower_bound(events, seq, {}, &HostStreamEvent::seq);
    };
    // The min keeps the + 1 from overflowing when a reader sends the largest number there is.
    auto first = request.after ? at(std::min(*request.after, state->next_seq) + 1) : events.begin();
    auto last = request.before ? at(*request.before) : events.end();
    const auto count = static_cast<std::uint64_t>(last - first);
    page.has_more = count > limit;
    if (page.has_more) {
      const auto most = static_cast<std::ptrdiff_t>(limit);
      // After a number the page takes the oldest events, otherwise the newest. With events 1 to
      // 300 and a limit of 200, after 0 gives 1 to 200, before 251 gives 51 to 250, and neither
      // gives 101 to 300.
      request.after ? last = first + most : first = last - most;
    }
    page.epoch = state->epoch;
    page.events.assign(first, last);
    // The newest number of the whole stream, which is beyond the last event of this page when a
    // reader after some number has more to fetch.
    page.cursor = state->next_seq - 1;
    page.oldest_seq = events.empty() ? state->next_seq : events.front().seq;
    page.evicted_through = state->evicted_through;
  }
  if (is_fenced) changed();
  return page;
}

void HostCatalogStream::unsubscribe(const std::string& device_id,
                                    const std::optional<std::string>& subscription) {
  const auto state = state_.lock();
  const auto device = state->subscriptions.find(device_id);
  if (device == state->subscriptions.end()) return;
  device->second.erase(subscription);
  if (device->second.empty()) state->subscriptions.erase(device);
}

void HostCatalogStream::retain_online(const std::vector<std::string>& device_ids) {
  const auto state = state_.lock();
  // Some read without ever being listed, such as phones.
  std::erase_if(state->subscriptions, [&](const auto& device) {
    // Only a device that was listed earlier and is missing now loses its leases. One that was
    // never listed keeps them until they run out or it unsubscribes.
    return state->known_devices.contains(device.first) &&
           std::ranges::count(device_ids, device.first) == 0;
  });
  state->known_devices.insert(device_ids.begin(), device_ids.end());
}

HostCatalogStream::News HostCatalogStream::take_news() {
  const auto state = state_.lock();
  News news;
  // Reading the flag clears it, so several changes between two calls make one notice.
  if (!std::exchange(state->has_news, false)) return news;
  // Without this, devices whose leases have run out would still be notified.
  drop_expired(*state);
  for (const auto& [device, leases] : state->subscriptions) news.device_ids.push_back(device);
  news.notice = {
      {"cursor", state->next_seq - 1}, {"epoch", state->epoch}, {"stream_id", kHostCatalog}};
  return news;
}

}  // namespace brask
