/*
 * Lays links in a project that lead to another directory of the same user, and checks that
 * before_turn tells nothing from there, while a link that stays inside is followed.
 */
#include "rooms/mentions/room_memory.h"

#include <gmock/gmock.h>

#include <fstream>

#include "base/files/temporary_directory.h"

namespace brask {
namespace {

using testing::HasSubstr;
using testing::Not;

// Anybody in the room may have a say in what the project brings along.
TEST(RoomMemory, HoldsNothingFromOutsideOfTheProject) {
  const std::string kFacts = ".brask/memory/topics";
  // The link takes the place of each level in turn, from the whole .brask down to a single file.
  for (const std::string& link :
       std::vector<std::string>{".brask", ".brask/memory", kFacts, kFacts + "/own.md"}) {
    const TemporaryDirectory files;
    const auto remember = [&](const std::filesystem::path& place, const std::string& text) {
      std::filesystem::create_directories(place.parent_path());
      std::ofstream(place) << "- " + text + " <!-- brask:{\"id\":\"" + text.substr(0, 4) +
                                  "\"} -->\n";
    };
    const auto project = files / "shop";
    remember(project / "open/tea.md", "Open: the shop sells tea");
    // Holds the word that is asked for, so it would be found if the link were followed.
    remember(files / "ann" / kFacts / "own.md", "Mine: Ann drinks no tea");
    std::filesystem::create_directories((project / link).parent_path());
    std::filesystem::create_symlink(files / "ann" / link, project / link);
    // Just in this case is the topics directory the project's own. Three steps up from there is
    // the project, so this link stays inside.
    if (link.ends_with(".md")) {
      std::filesystem::create_symlink("../../../open/tea.md", project / kFacts / "tea.md");
    }
    const auto extension = room_memory_extension(files / "room", project);
    const std::string text = "tea";
    BeforeTurnCtx turn{text, text, text, text, 1};
    // The first turn has a summary and matches, the second matches alone, so both ways are tried.
    for (; turn.turn_number <= 2; ++turn.turn_number) {
      turn.extra_context.clear();
      extension->before_turn(turn);
      std::string told;
      for (const std::string& it : turn.extra_context) told += it;
      EXPECT_THAT(told, Not(HasSubstr("Ann drinks"))) << link;
      EXPECT_EQ(told.find("sells tea") != told.npos, link.ends_with(".md")) << turn.turn_number;
    }
  }
}

}  // namespace
}  // namespace brask
