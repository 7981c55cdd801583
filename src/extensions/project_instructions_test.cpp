#include "extensions/project_instructions.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "base/files/replace_file.h"
#include "base/files/temporary_directory.h"
#include "models/engine_settings.h"

namespace brask {
namespace {

using testing::HasSubstr;
using testing::Not;

TEST(ProjectInstructions, AreToldWhileTheConversationLacksThem) {
  const TemporaryDirectory project;
  const std::string id = "s";
  EngineSettings config;
  config.workdir = project.path();
  const KernelPorts ports;
  ExtensionMountCtx session{id, project.path(), config, ports};
  const auto extension = project_instructions();
  extension->on_mount(session);
  std::string conversation;
  const auto told = [&] {
    BeforeTurnCtx turn{id, id, id, id};
    turn.holds = [&](std::string_view text) {
      return conversation.find(text) != std::string::npos;
    };
    extension->before_turn(turn);
    std::string all;
    for (const std::string& text : turn.extra_context) all += text;
    conversation += all;
    return all;
  };
  EXPECT_EQ(told(), "");

  const auto file = project / "AGENTS.md";
  replace_file(file, "Use tabs.\n");
  EXPECT_THAT(told(), HasSubstr("Use tabs."));
  EXPECT_EQ(told(), "");

  conversation.clear();  // as when it was summed up
  std::string lines;
  for (int i = 0; i < 10'000; ++i) lines += "Rule " + std::to_string(i) + "\n";
  replace_file(file, lines);
  const std::string beginning = told();
  EXPECT_LT(beginning.size(), 34'000u);
  EXPECT_THAT(beginning, HasSubstr("Read " + file.native() + " for the rest"));

  conversation.clear();
  std::filesystem::remove(file);
  std::filesystem::create_symlink("/dev/zero", file);
  EXPECT_EQ(told(), "");
}

}  // namespace
}  // namespace brask
