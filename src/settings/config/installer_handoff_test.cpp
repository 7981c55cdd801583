#include "settings/config/installer_handoff.h"

#include <gtest/gtest.h>

#include <fstream>

#include "base/files/temporary_directory.h"
#include "settings/config/global_config.h"

namespace brask {
namespace {

TEST(InstallerHandoff, IsTakenOnceOrLeftForTheNextStart) {
  const TemporaryDirectory files;
  const auto handoff = files / "installer-config-handoff.json";
  ConfigStore store(files / "app.json");
  take_installer_handoff(files.path(), store);
  EXPECT_EQ(*store.document(), Json(JsonObject()));

  std::ofstream(handoff) << R"({"language": "de", "model": {"name": "M"}})";
  take_installer_handoff(files.path(), store);
  EXPECT_TRUE(std::filesystem::exists(handoff));
  EXPECT_EQ(*store.document(), Json(JsonObject()));

  for (const char* name : {"First", "Second"}) {
    std::ofstream(handoff) << R"({"language": "de", "appearance_selection": "dark", "model":
        {"provider": "openai", "model_name": "m", "base_url": "u", "request_url": "r",
         "api_key": "k", "name": ")"
                           << name << "\"}}";
    take_installer_handoff(files.path(), store);
    EXPECT_FALSE(std::filesystem::exists(handoff));
  }
  const auto config = store.config();
  EXPECT_EQ(config->app.language, "de");
  EXPECT_EQ(config->appearance.selection, "dark");
  ASSERT_EQ(config->ai.models.size(), 1u);
  EXPECT_EQ(config->ai.resolve_model("fast")->name, "Second");
  EXPECT_FALSE(config->ai.models[0].inline_think_in_text);
}

}  // namespace
}  // namespace brask
