#include "chat/live/apply_settings.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "models/engine_settings.h"

namespace brask {
namespace {

// The settings are read with every turn, so a fault in them is told once; but again when somebody
// has mended it and it comes back.
TEST(ApplySettings, TellsOfHooksThatWouldNeverRun) {
  const auto said_of = [](const char* moment) {
    ChosenSettings chosen;
    chosen.shell_hooks = {{moment, JsonArray{"true"}}};
    EngineSettings config;
    testing::internal::CaptureStderr();
    apply_hooks(chosen, config);
    return testing::internal::GetCapturedStderr();
  };
  for (int time = 0; time < 2; ++time) {
    EXPECT_THAT(said_of("pre_edit"), testing::HasSubstr("pre_edit"));
    EXPECT_EQ(said_of("pre_edit"), "");
    EXPECT_EQ(said_of("pre_bash"), "");
  }
}

}  // namespace
}  // namespace brask
