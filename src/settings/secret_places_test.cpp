#include "settings/secret_places.h"

#include <gtest/gtest.h>

namespace brask {
namespace {

TEST(SecretPlaces, AreWhereProgramsHideThingsAtHome) {
  for (const auto& [file, is_hidden] : std::initializer_list<std::pair<const char*, bool>>{
           {"/h/.bash_history", true},
           {"/h/snap/browser/common/cookies.sqlite", true},
           {"/h/Library/Application Support/Browser/Cookies", true},
           {"/h/.config/browser/skills/Cookies", true},
           {"/h/.claude/skills/x/SKILL.md", false},
           {"/h/.pi/agent/skills/x", false},
           {"/h/notes/snap/x", false},
           {"/h/.work/project/.env", false},
           {"/etc/.hidden", false}}) {
    EXPECT_EQ(is_hidden_at_home(file, "/h", "/h/.work/project"), is_hidden) << file;
    // With all of the home open nothing hidden is meant.
    const bool is_in_project = std::string_view(file).starts_with("/h/.work/");
    for (const char* workspace : {"/h", "/"}) {
      EXPECT_EQ(is_hidden_at_home(file, "/h", workspace), is_hidden || is_in_project) << file;
    }
  }
}

}  // namespace
}  // namespace brask
