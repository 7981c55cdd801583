// take_inotify_events: what the kernel has to tell those who watch files.
#pragma once

#include <sys/inotify.h>
#include <unistd.h>

#include <array>

namespace brask {

// Calls back with each event that is there, as many as one read gives. Gives the number of bytes
// that they took; none or fewer when there was nothing to read.
ssize_t take_inotify_events(int inotify, const auto& hear) {
  alignas(inotify_event) std::array<char, 65536> buffer;
  const ssize_t size = ::read(inotify, buffer.data(), buffer.size());
  for (const char* at = buffer.data(); at < buffer.data() + size;) {
    const auto& event = *reinterpret_cast<const inotify_event*>(at);
    hear(event);
    at += sizeof event + event.len;
  }
  return size;
}

}  // namespace brask
