// The line server: reads requests, runs each as a task, and answers every one
// exactly once.
#pragma once

#include <chrono>
#include <cstddef>
#include <string_view>

#include "base/async/watched.h"
#include "base/rpc/line_reader.h"
#include "base/rpc/router.h"
#include "daemon/line_output.h"

namespace brask {

// Announced to the shell: the most bytes of one request line.
inline constexpr std::size_t kMostRequestBytes = 64 * 1024 * 1024;
inline constexpr int kMostRequests = 32;
// Places kept for requests that stop or confirm something, so that they get
// through while everything else is busy.
inline constexpr int kMostControlRequests = 4;

bool is_control_request(std::string_view method);

// Serves until the input ends, and then lets running requests finish; or until
// `ending` turns true, and then answers the running ones in place of their
// handlers, which are cancelled. All answers are written when it returns. A shell
// that reads them slowly or late doesn't keep others from being given.
//
// What saves or sets the same thing goes one after the other. One that has waited for `patience`
// is refused, since the older one would win if they ran side by side.
//
// False when a handler was stuck beyond cancelling, or nobody read the answers, and
// something had to be left behind: the process must then end without destroying what
// it may use. Throws std::system_error when the input or the output fails; running
// requests then get no answer.
bool serve_requests(LineReader& input, LineOutput& output, const Router& router,
                    const EventBus& events, Watched<bool>& ending,
                    Duration patience = std::chrono::seconds(10));

}  // namespace brask
