// Activity: what this daemon has done since it started, for whoever asks how it is.
#pragma once

#include <atomic>
#include <cstdint>

#include "base/async/deadline.h"

namespace brask {

struct Activity {
  const Deadline start = Clock::now();
  std::atomic<bool> models_in_use = false;  // the application has asked for them
  std::atomic<std::uint64_t> client_refreshes = 0;
  std::atomic<std::uint64_t> sessions_created = 0;    // beside those that are stored
  std::atomic<std::uint64_t> messages_processed = 0;  // outside of conversations
  std::atomic<std::uint64_t> tools_executed = 0;      // outside of conversations
  std::atomic<std::uint64_t> images_uploaded = 0;
  std::atomic<bool> has_drop_target = false;  // the application shows where files may be dropped
};

}  // namespace brask
