/*
 * Checks how images_in_doubt reads branches in which a refusal has an empty payload, and so names
 * no provider or model. The branches are put together from the same few entries in different
 * orders, since what an answer or a refusal means depends on the model switch before it. The
 * configured model is "two" throughout.
 */
#include "agent/history/refused_images.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "models/engine_settings.h"

namespace brask {
namespace {

using testing::ElementsAre;
using testing::IsEmpty;

// Else the service would refuse every later request, and nothing could be left out.
TEST(RefusedImages, CanBeToldInHistoriesOfEarlierVersions) {
  constexpr auto kChat = ProviderKind::openai_chat;
  const Json picture = {{"type", "image_url"},
                        {"image_url", {{"url", "data:image/png;base64,AA"}}}};
  const SessionEntry photo{
      .id = "photo",
      .kind = WireItem{kChat, {{"role", "user"}, {"content", JsonArray{picture}}}, {}}};
  const SessionEntry answer{
      .id = "answer", .kind = WireItem{kChat, {{"role", "assistant"}, {"content", "Hm"}}, {}}};
  const SessionEntry refusal{.id = "refusal",
                             .kind = ExtensionState{"brask.refused_images", JsonObject()}};
  const SessionEntry one{.id = "one", .kind = ModelSwitch{kChat, "one"}};
  const SessionEntry two{.id = "two", .kind = ModelSwitch{kChat, "two"}};
  EngineSettings config = EngineSettings::fresh();
  config.provider = kChat;
  config.model = "two";
  const auto look = [&](const std::vector<const SessionEntry*>& branch) {
    return images_in_doubt(branch, config);
  };

  // Another model may have answered.
  EXPECT_THAT(look({&photo, &answer, &two}).not_taken, ElementsAre("photo"));
  // The second answer follows the switch, so it is that of "two", which has thus taken the photo.
  EXPECT_THAT(look({&photo, &answer, &two, &answer}).not_taken, IsEmpty());
  // They didn't say who has refused.
  EXPECT_THAT(look({&photo, &refusal, &answer, &two}).refused, ElementsAre("photo"));
  EXPECT_THAT(look({&photo, &answer, &two, &refusal, &answer}).refused, ElementsAre("photo"));
  // The switch before the refusal lays it to "one", so the photo still waits for an answer of
  // "two".
  EXPECT_THAT(look({&one, &photo, &refusal, &answer, &two}).refused, IsEmpty());
}

}  // namespace
}  // namespace brask
