// HostCatalogStream: what has changed on this host, for the user's other devices.
#pragma once

#include <cstdint>
#include <deque>
#include <map>
#include <optional>
#include <set>
#include <string>
#include <vector>

#include "base/async/deadline.h"
#include "base/async/guarded.h"
#include "base/async/watched.h"
#include "remote/protocol/stream_records.h"

namespace brask {

// It keeps the latest events only: a reader who comes too late is told that there were others, and
// reads the lists themselves again. For any number of tasks.
class HostCatalogStream {
 public:
  void append(std::string event, Json payload);

  // Only the stream kHostCatalog has events; any other is empty. A request may subscribe its
  // reader, who is then told of news for ten minutes. Throws Failure for a request that makes no
  // sense.
  StreamPage read(const std::string& device_id, const StreamReadRequest& request);
  void unsubscribe(const std::string& device_id, const std::optional<std::string>& subscription);
  // The devices that are connected now. Those that have left get no news any more.
  void retain_online(const std::vector<std::string>& device_ids);

  // Whom to tell of something new since the last time, and what to tell them all.
  struct News {
    std::vector<std::string> device_ids;
    Json notice;
  };
  News take_news();
  // Changes when take_news() may have some.
  const Watched<std::uint64_t>& revision() const { return revision_; }

 private:
  struct State {
    State();
    std::uint64_t epoch;
    std::uint64_t next_seq = 1;
    std::uint64_t evicted_through = 0;
    std::deque<HostStreamEvent> events;
    bool has_news = false;
    // By device and the name that it gives its reader, until when.
    std::map<std::string, std::map<std::optional<std::string>, Deadline>> subscriptions;
    std::set<std::string> known_devices;
  };
  static void subscribe(State& state, const std::string& device_id,
                        const std::optional<std::string>& subscription);
  static void drop_expired(State& state);
  void changed();

  Guarded<State> state_;
  Watched<std::uint64_t> revision_;
};

}  // namespace brask
