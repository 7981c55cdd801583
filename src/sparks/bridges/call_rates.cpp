#include "sparks/bridges/call_rates.h"

#include "base/failure.h"
#include "base/text/fill_in.h"
#include "base/time/wall_clock.h"

namespace brask {

void CallRates::count(const std::string& spark, std::uint32_t limit, std::string_view what) {
  if (limit == 0) return;
  const std::int64_t now = unix_milliseconds();
  const auto windows = windows_.lock();
  Window* window = windows->find(spark);
  if (!window || now - window->begin >= 60'000 || now < window->begin) {
    window = &windows->put(spark, {now, 0});
  }
  if (window->calls >= limit) throw Failure(fill_in(what, limit));
  ++window->calls;
}

}  // namespace brask
