/*
 * Checks when ToolWatches opens and drops a watch, which start time it hands to the port, and
 * which edits it reports at the end. The tests feed started and completed steps through see() and
 * take or drop pauses. A fake port notes the living watches, start times and told edits, which are
 * then compared.
 */
#include "external_agents/turns/tool_watches.h"

#include <gtest/gtest.h>

#include "base/files/change_time.h"

namespace brask {
namespace {

// Tells who is watched.
struct WatchingPort final : FileMutationPort {
  // The constructor appends the tool's name to `now` and the destructor takes out its first
  // occurrence, so the port must outlive its watches.
  struct One final : Watch {
    One(WatchingPort& port, std::string tool) : port(port), tool(std::move(tool)) {
      port.now += this->tool;
    }
    ~One() override { port.now.erase(port.now.find(tool), tool.size()); }
    std::optional<std::string> end(const std::vector<ToldEdit>& told) override {
      for (const ToldEdit& it : told) {
        port.told += it.path + ": " + it.old_text.value_or("-") + " > " + it.new_text + "\n";
      }
      return std::nullopt;
    }
    WatchingPort& port;
    const std::string tool;
  };
  void record(const TurnOfTool&, FileMutation) override {}
  std::unique_ptr<Watch> watch(const TurnOfTool& by) override {
    begun.push_back(by.begun_at_ms);
    return std::make_unique<One>(*this, by.tool);
  }
  std::string now, told;
  std::vector<std::uint64_t> begun;
};

// What the user saves while he is asked is no agent's doing.
TEST(ToolWatches, WatchOnlyWhatIsAtWork) {
  const auto port = std::make_shared<WatchingPort>();
  ToolWatches watches(port, {});
  const auto begin = [&](const std::string& name) {
    ToolStep step{ToolStep::Kind::started, name, name};
    watches.see(step);
  };
  const auto end = [&](const std::string& name) {
    ToolStep step{ToolStep::Kind::completed, name, name};
    watches.see(step);
  };
  begin("Read");
  watches.pause("Read");
  EXPECT_EQ(port->now, "");
  EXPECT_TRUE(port->begun.empty());
  begin("Edit");
  begin("ExecCommand");
  EXPECT_EQ(port->now, "EditExecCommand");
  end("Edit");
  {
    // Pausing drops the watch at once, and the late start finds the entry paused and opens none.
    // Leaving the scope drops `pause`, which watches again.
    const auto pause = watches.pause("ExecCommand");
    begin("ExecCommand");  // the agent may tell late
    EXPECT_EQ(port->now, "");
  }
  EXPECT_EQ(port->now, "ExecCommand");
  end("ExecCommand");
  EXPECT_EQ(port->now, "");
  begin("ExecCommand");
  watches.end();
  EXPECT_EQ(port->now, "");
}

// An agent that asks no more has written the next file before we have dealt with the last one.
TEST(ToolWatches, CountFromWhenTheLastStepHasCome) {
  const auto port = std::make_shared<WatchingPort>();
  const std::uint64_t turn = change_time_from_now(), now = turn + 100;
  ToolWatches watches(port, {});
  const auto edit = [&](const char* file, Json arguments, std::uint64_t came, bool is_asked) {
    arguments.set("file_path", file);
    ToolStep step{ToolStep::Kind::started, file, "Edit", std::move(arguments)};
    watches.see(step, {.came_at_ms = came});
    if (is_asked) watches.pause(file);
    step = {ToolStep::Kind::completed, file, "Edit"};
    watches.see(step, {.came_at_ms = came + 1});
  };
  // The completed steps bring no content, so the edits come from the arguments: an empty
  // old_string gives no old text, shown as "-", and "c" without strings gets the unknown mark. "a"
  // ends at now + 1, so "b" counts from there.
  edit("a", {{"old_string", "1"}, {"new_string", "2"}}, now, false);
  edit("b", {{"old_string", ""}, {"new_string", "2"}}, now + 2, false);
  edit("c", JsonObject(), now + 4, false);
  EXPECT_EQ(port->begun[1], now + 1);
  EXPECT_EQ(port->begun[2], now + 3);
  EXPECT_EQ(port->told, "a: 1 > 2\nb: - > 2\nc: \uFFFD > \n");
  port->told.clear();
  edit("d", {{"old_string", "1"}, {"new_string", "2"}}, now + 6, true);
  EXPECT_EQ(port->told, "");

  // What was saved long before a command, or before its turn, is nobody's but the user's.
  ToolStep command{ToolStep::Kind::started, "e", "ExecCommand"};
  // A command reaches back 200 ms at most: now + 1000 - 200. For "f" that would be turn - 100, so
  // the beginning of the turn wins.
  watches.see(command, {.came_at_ms = now + 1000});
  EXPECT_EQ(port->begun.back(), now + 800);
  command.id = "f";
  watches.see(command, {.came_at_ms = now});
  EXPECT_GE(port->begun.back(), turn);
}

}  // namespace
}  // namespace brask
