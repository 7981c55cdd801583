// The line server: reads requests, runs each as a task, and answers every one
// exactly once.
#pragma once

#include <chrono>
#include <cstddef>
#include <functional>

#include "base/async/watched.h"
#include "base/rpc/line_reader.h"
#include "base/rpc/router.h"
#include "daemon/line_output.h"

namespace brask {

// Announced to the shell: the most bytes of one request line.
inline constexpr std::size_t kMostRequestBytes = 64 * 1024 * 1024;
inline constexpr int kMostRequests = 32;
// Places kept for urgent requests, which may have the others as well.
inline constexpr int kMostUrgentRequests = 4;
// Of the places for all, those that Sparks may have at once, and each of them. The rest of what
// they ask waits in line: all that many open pages can have asked.
struct SparkPlaces {
  int all;
  int each;
};
inline constexpr SparkPlaces kForSparks{16, 8};
inline constexpr SparkPlaces kQuickForSparks{8, 4};
inline constexpr std::size_t kMostWaiting = 8192;

struct ServeOptions {
  std::function<void()> ended = nullptr;
  Duration last_requests = std::chrono::minutes(3);
  // Returns when the shell can read all events so far. A page hears first how far its worker has
  // come, and then that it is done.
  std::function<void()> write_events = nullptr;
};

// Serves until the input ends, says so to `ended`, and then lets running requests finish, for as
// long as `last_requests`, while what Sparks want done and nobody has begun is dropped; or until
// `ending` turns true. What still runs is then answered in place of its handler, which is
// cancelled. All answers are written when it returns. A shell that reads them slowly or late
// doesn't keep others from being given.
//
// How a request is taken, the router knows.
//
// False when a handler was stuck beyond cancelling, or nobody read the answers, and
// something had to be left behind: the process must then end without destroying what
// it may use. Throws std::system_error when the input or the output fails; running
// requests then get no answer.
bool serve_requests(LineReader& input, LineOutput& output, const Router& router,
                    const EventBus& events, Watched<bool>& ending, const ServeOptions& options);

}  // namespace brask
