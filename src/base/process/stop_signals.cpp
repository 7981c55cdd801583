/*
 * Turns the first signal of each kind that isn't ignored into a count on one eventfd, shared by
 * the whole process. The constructor empties it, then installs the handlers; the destructor puts
 * the former ones back.
 */
#include "base/process/stop_signals.h"

#include <sys/eventfd.h>

#include <cerrno>
#include <system_error>

namespace brask {

namespace {

// An eventfd. Never closed: a signal may come at any moment.
int bell = -1;

void ring(int) {
  // The interrupted code may still need its errno.
  const int error = errno;
  ::eventfd_write(bell, 1);
  errno = error;
}

}  // namespace

StopSignals::StopSignals() {
  if (bell < 0) bell = ::eventfd(0, EFD_CLOEXEC | EFD_NONBLOCK);
  if (bell < 0) throw std::system_error(errno, std::generic_category(), "eventfd");
  eventfd_t rung;
  ::eventfd_read(bell, &rung);  // for the one before this
  struct sigaction action {};
  action.sa_handler = ring;
  // The handler is reset as it starts, so a second SIGTERM meets the default action.
  action.sa_flags = SA_RESTART | static_cast<int>(SA_RESETHAND);
  for (std::size_t i = 0; i < kSignals.size(); ++i) {
    ::sigaction(kSignals[i], nullptr, &before_[i]);
    if (before_[i].sa_handler != SIG_IGN) ::sigaction(kSignals[i], &action, nullptr);
  }
}

StopSignals::~StopSignals() {
  for (std::size_t i = 0; i < kSignals.size(); ++i) {
    ::sigaction(kSignals[i], &before_[i], nullptr);
  }
}

std::optional<std::monostate> StopSignals::try_take() const {
  return ready::to_read(bell).try_take();
}

Wake StopSignals::wake() const { return ready::to_read(bell).wake(); }

}  // namespace brask
