/*
 * Several daemons in one process share a temporary directory and are watched through the answers
 * to "end" and the names of the events that arrive. The tests cover commands carried out
 * elsewhere, events that are passed on once, and what follows when a daemon goes. For one that is
 * stopped or killed a second process is started, which runs a disabled test of this same file.
 */
#include "base/rpc/other_daemons.h"

#include <gtest/gtest.h>
#include <signal.h>

#include "base/files/other_process.h"
#include "base/files/temporary_directory.h"
#include "base/rpc/answer_of.h"

namespace brask {
namespace {

using namespace std::chrono_literals;

// Has some jobs, which one of all daemons can end.
struct Daemon {
  Daemon(const std::filesystem::path& directory, std::set<std::string> jobs)
      : jobs(std::move(jobs)), others(directory, events, [this](const HostEvent& event) {
          // Holds up the task that passes events on while busy is set. Heard events don't get this
          // far, since pass_on() drops them before it asks.
          wait_for(busy.until(false));
          return event.name.starts_with("shared://");
        }) {
    router.add("end", [this](Call& call) -> Json {
      const std::string job = call.text("job");
      if (job == "stuck") throw Failure("It doesn't end");
      call.events().emit("shared://ended", job);
      // The number erased: "1" says that the job was here, "0" that it wasn't.
      return this->jobs.lock()->erase(job);
    });
    others.share(router, "end", [this](const Call& call) {
      return this->jobs.lock()->contains(call.text("job"));
    });
    others.expect_end([](const HostEvent& told) -> std::vector<HostEvent> {
      if (told.name != "shared://begun") return {};
      return {{"shared://ended", told.payload}, {"own://look", told.payload}};
    });
    others.start();
  }
  std::string end(const std::string& job) const {
    return answer_of(router, "end", R"({"job": ")" + job + "\"}", events);
  }

  // The order of the members matters: others is destroyed first, and its close() still passes on
  // events, which needs events and busy.
  const EventBus events{32};
  Guarded<std::set<std::string>> jobs;
  Watched<bool> busy{false};  // with an event that it passes on
  Router router;
  OtherDaemons others;
};

// Gives "nothing" when no event comes in time, so a missing one fails the comparison instead of
// hanging the test.
std::string name_of_next(EventBus::Receiver& events) {
  std::string name = "nothing";
  within(30s, [&] { name = std::get<0>(wait_for(events))->name; });
  return name;
}

TEST(OtherDaemons, CarryOutWhatOnlyTheyCan) {
  const TemporaryDirectory directory;
  const auto place = directory / "daemons";
  Daemon first(place, {"a", "stuck"}), second(place, {"b"});
  std::optional<Daemon> third(std::in_place, place, std::set<std::string>{"c"});
  EXPECT_EQ(second.end("a"), "1");
  EXPECT_EQ(second.end("a"), "0") << "nobody has it any more, so it is asked here";
  EXPECT_EQ(second.end("stuck"), "It doesn't end");
  EXPECT_EQ(first.end("b"), "1");
  third.reset();
  EXPECT_EQ(first.end("c"), "0") << "gone with its daemon";
}

// As on another machine with the same home: its file is locked, and nobody here hears it.
TEST(OtherDaemons, KnowWhetherOneLivesWhomTheyCannotAsk) {
  const TemporaryDirectory directory;
  Daemon here(directory.path(), {}), other(directory.path(), {});
  EXPECT_FALSE(here.others.has_strangers());
  std::optional<FileLock> stranger = FileLock::acquire(directory / "1-stranger");
  // The name is in the directory, nobody listens at its address, and it is still listed when
  // looked up again.
  EXPECT_TRUE(here.others.has_strangers());
  stranger.reset();
  EXPECT_FALSE(here.others.has_strangers());
}

// As when a window closes, or its daemon dies, while an agent is at work there.
TEST(OtherDaemons, HearOfTheEndOfWhatADaemonHadBegun) {
  const TemporaryDirectory directory;
  Daemon here(directory.path(), {});
  std::optional<Daemon> other(std::in_place, directory.path(), std::set<std::string>{"job"});
  auto events = here.events.subscribe();
  for (const char* name : {"shared://begun", "shared://ended", "shared://begun"}) {
    other->events.emit(name, "a");
    EXPECT_EQ(name_of_next(events), name);
  }
  Daemon late(directory.path(), {});
  auto events_there = late.events.subscribe();
  EXPECT_EQ(late.end("job"), "1");
  EXPECT_EQ(name_of_next(events_there), "shared://begun");
  other.reset();
  for (auto* heard : {&events, &events_there}) {
    EXPECT_EQ(name_of_next(*heard), "shared://ended");  // the job
    // This one has the payload "a". The job's end had "job", which is another key, and so didn't
    // cancel it.
    EXPECT_EQ(name_of_next(*heard), "shared://ended");
    EXPECT_EQ(name_of_next(*heard), "own://look");
  }
}

TEST(OtherDaemons, HearOnceOfWhatConcernsAll) {
  const TemporaryDirectory directory;
  Daemon first(directory.path(), {}), second(directory.path(), {}), third(directory.path(), {});
  auto at_first = first.events.subscribe(), at_third = third.events.subscribe();
  second.events.emit("own://thing", 1);
  for (const char* name : {"shared://a", "shared://b"}) second.events.emit(name, 1);
  for (auto* events : {&at_first, &at_third}) {
    EXPECT_EQ(name_of_next(*events), "shared://a");
    EXPECT_EQ(name_of_next(*events), "shared://b");
  }
  third.events.emit("shared://c", 1);
  EXPECT_EQ(name_of_next(at_first), "shared://c") << "nobody passes on what he has heard";
}

TEST(OtherDaemons, HearNothingAgainOfWhatTheyHaveToldInABurst) {
  const TemporaryDirectory directory;
  Daemon first(directory.path(), {}), second(directory.path(), {});
  auto at_first = first.events.subscribe();
  first.busy.set(true);
  for (int i = 0; i < 100; ++i) {  // more than the first can keep
    second.events.emit("shared://told", i);
    EXPECT_EQ(name_of_next(at_first), "shared://told");
  }
  auto at_second = second.events.subscribe();
  first.events.emit("shared://own", 1);
  first.busy.set(false);
  EXPECT_EQ(name_of_next(at_second), "shared://own");
}

// The prefix keeps GoogleTest from running this with the others; it is the body of the second
// process.
TEST(OtherProcess, DISABLED_HasAJob) {
  const Daemon daemon(OtherProcess::argument(), {"far"});
  // Reported once the daemon has started, so whoever reads it can find the daemon.
  OtherProcess::report(std::to_string(::getpid()));
  sleep_for(1min);
}

TEST(OtherDaemons, AreNotWaitedForWhenTheyHaveStoppedOrDied) {
  const TemporaryDirectory directory;
  OtherProcess other("OtherProcess.DISABLED_HasAJob", directory.path());
  const pid_t process = std::stoi(other.next_report());
  Daemon daemon(directory.path(), {});
  ::kill(process, SIGSTOP);
  // The stopped process can still be connected to but doesn't answer "has", so after two seconds
  // the command runs here and erases nothing.
  EXPECT_EQ(daemon.end("far"), "0");
  EXPECT_TRUE(daemon.others.has_strangers()) << "who asked can't know who has it";
  ::kill(process, SIGCONT);
  EXPECT_EQ(daemon.end("far"), "1");
  other.kill();
  EXPECT_EQ(daemon.end("far"), "0");
  const auto known = [&] {
    const std::filesystem::directory_iterator all(directory.path());
    return std::distance(begin(all), end(all));
  };
  EXPECT_TRUE(within(30s, [&] {
    // With each command the daemon looks through the directory again, until its own entry is the
    // last.
    for (; known() > 1; sleep_for(10ms)) daemon.end("far");
  })) << "what the dead one has left goes when somebody looks";
}

}  // namespace
}  // namespace brask
