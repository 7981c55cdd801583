/*
 * Fills an outbox that nobody empties, then drains it through a pipe and counts what was kept. It
 * does so three times: before notifications are started, below the limit and beyond it.
 */
#include "search/server/outbox.h"

#include <gmock/gmock.h>

#include "base/async/descriptor.h"
#include "base/async/task.h"

namespace brask::search {
namespace {

using protocol::Framing;
namespace notification = protocol::notification;

// The answer with id 1 marks the end: it is queued last, so what is read before it was there
// already. The outbox isn't closed, so the test can fill it again.
std::vector<std::string> all_of(Outbox& outbox) {
  const Pipe pipe = make_pipe();
  protocol::MessageReader reader(pipe.read.get(), Framing::lines);
  const auto writing = spawn([&] { outbox.write_to(pipe.write.get()); });
  outbox.answer({.id = 1});
  std::vector<std::string> all;
  while (all.empty() || !all.back().starts_with(R"({"jsonrpc":"2.0","id":1)")) {
    all.push_back(std::get<std::string>(wait_for(reader)));
  }
  all.pop_back();
  return all;
}

// First it loses progress, then the connection: it can't fill the memory.
TEST(Outbox, HoldsLittleForAClientThatDoesNotRead) {
  const notification::Progress progress{{{.message = std::string(100, 'p')}}};
  const notification::TaskFinished end{{{.message = std::string(1000, 'e')}}};
  Outbox outbox(Framing::lines);
  outbox.notify(end);
  outbox.set_wishes({.progress = true, .task_notifications = true});
  outbox.notify(end);
  EXPECT_THAT(all_of(outbox), testing::IsEmpty());

  outbox.start_notifications();
  outbox.notify(notification::WorkspaceStatusChanged());
  for (int i = 0; i < 10'000; ++i) outbox.notify(progress);
  for (int i = 0; i < 100; ++i) outbox.notify(end);
  EXPECT_FALSE(outbox.has_overflown().try_take());
  const auto told = all_of(outbox);
  // The 100 ends are among these, so over 100 progress messages got in. Each is longer than 100
  // bytes, so 65,536 bytes stop them before 656.
  EXPECT_GT(told.size(), 200);
  EXPECT_LT(told.size(), 600);
  EXPECT_EQ(std::ranges::count_if(
                told, [](const auto& it) { return it.find("task/finished") != it.npos; }),
            100);

  for (int i = 0; i < 10'000; ++i) outbox.notify(end);
  EXPECT_TRUE(outbox.has_overflown().try_take());
  // Each end is longer than 1,000 bytes, so 4,194,304 bytes are reached after 4,195 at most, and
  // the rest of the 10,000 is dropped.
  EXPECT_LT(all_of(outbox).size(), 5'000);
}

}  // namespace
}  // namespace brask::search
