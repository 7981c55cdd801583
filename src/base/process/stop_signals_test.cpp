/*
 * Raises real signals in the test process and checks the source and the handlers during and after
 * its life.
 */
#include "base/process/stop_signals.h"

#include <gtest/gtest.h>

namespace brask {
namespace {

auto handler_of(int signal) {
  struct sigaction action {};
  ::sigaction(signal, nullptr, &action);
  return action.sa_handler;
}

TEST(StopSignals, TakeTheFirstOfEachKind) {
  const auto before = ::signal(SIGHUP, SIG_IGN);
  {
    const StopSignals stop;
    ::raise(SIGHUP);  // as under nohup
    EXPECT_FALSE(stop.try_take());
    ::raise(SIGTERM);
    wait_for(stop);
    EXPECT_EQ(handler_of(SIGTERM), SIG_DFL);
    EXPECT_NE(handler_of(SIGINT), SIG_DFL);
  }
  EXPECT_EQ(handler_of(SIGINT), SIG_DFL);
  // The SIGTERM from above is still counted in the shared eventfd until this constructor empties
  // it.
  EXPECT_FALSE(StopSignals().try_take());
  ::signal(SIGHUP, before);
}

}  // namespace
}  // namespace brask
