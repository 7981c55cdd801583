/*
 * Builds links in a temporary directory that lead to /proc directly, in a roundabout way or not at
 * all, and checks which paths count as those of a process.
 */
#include "base/files/leads_through_process.h"

#include <gtest/gtest.h>

#include "base/files/temporary_directory.h"

namespace brask {
namespace {

TEST(LeadsThroughProcess, AlsoByLinks) {
  const TemporaryDirectory directory;
  const std::filesystem::path top = directory.path();
  // Leads back to its own directory, so a path can repeat it at will.
  std::filesystem::create_directory_symlink(".", top / "here");
  std::filesystem::create_directory_symlink("/proc", top / "all");
  std::filesystem::create_directory_symlink("here/all/self", top / "own");
  std::filesystem::path often = top;
  // With "own", "here", "all", "self" and "cwd" in the last case, these 35 make 40 links.
  for (int times = 0; times < 35; ++times) often /= "here";  // as many as the system follows
  const std::pair<std::filesystem::path, bool> cases[] = {
      {"/proc/self/environ", true}, {"/proc/./1/environ", true},  {"/dev/fd/0", true},
      {"/proc/version", false},     {top / "own/environ", true},  {top / "all/1/environ", true},
      {top / "gone/self", false},   {top / "all/version", false}, {often / "file", false},
      {often / "own/cwd", true},
  };
  for (const auto& [place, leads] : cases) {
    EXPECT_EQ(leads_through_process(place), leads) << place;
  }
}

}  // namespace
}  // namespace brask
