#include "external_agents/turns/tool_watches.h"

#include <gtest/gtest.h>

namespace brask {
namespace {

// Tells who is watched.
struct WatchingPort final : FileMutationPort {
  struct One final : Watch {
    One(WatchingPort& port, std::string tool) : port(port), tool(std::move(tool)) {
      port.now += this->tool;
    }
    ~One() override { port.now.erase(port.now.find(tool), tool.size()); }
    WatchingPort& port;
    const std::string tool;
  };
  void record(const TurnOfTool&, const FileMutation&) override {}
  std::unique_ptr<Watch> watch(const TurnOfTool& by) override {
    return std::make_unique<One>(*this, by.tool);
  }
  std::string now;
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
  EXPECT_EQ(port->now, "");
  begin("Edit");
  begin("ExecCommand");
  EXPECT_EQ(port->now, "EditExecCommand");
  end("Edit");
  {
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

}  // namespace
}  // namespace brask
