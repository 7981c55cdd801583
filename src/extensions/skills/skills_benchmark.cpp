/*
 * Times two operations over the same 300 generated skill folders: searching them on disk, and
 * counting how many are on for a list of twenty modes. Each benchmark makes its folders before the
 * timed loop, so writing them isn't part of the result.
 */
#include <benchmark/benchmark.h>

#include "base/files/replace_file.h"
#include "base/files/temporary_directory.h"
#include "extensions/skills/find_skills.h"
#include "extensions/skills/skill_switches.h"

namespace brask {
namespace {

struct ManySkills {
  // Has to stay the first member: the two below take their paths from it while they are built.
  const TemporaryDirectory files;
  UserPlaces places{StorageRoots::from_user_root(files / "user")};
  ConfigStore settings{files / "app.json"};

  ManySkills() {
    // Replaces the directory taken from HOME, so the skills of whoever runs this don't count.
    places.home = files.path();
    for (int i = 0; i < 300; ++i) {
      const std::string name = "skill-" + std::to_string(i);
      const auto folder = files / ".claude/skills" / name;
      std::filesystem::create_directories(folder);
      replace_file(
          folder / "SKILL.md",
          "---\nname: " + name + "\ndescription: Does something.\n---\n" + std::string(4000, 'x'));
    }
  }
};

void BM_FindSkills(benchmark::State& state) {
  const ManySkills many;
  for (auto _ : state) benchmark::DoNotOptimize(find_skills(many.places, std::nullopt));
}
BENCHMARK(BM_FindSkills)->Unit(benchmark::kMillisecond);

void BM_CountEnabledSkills(benchmark::State& state) {
  ManySkills many;
  const SkillSwitches switches(many.settings, std::nullopt);
  const auto skills = find_skills(many.places, std::nullopt).skills;
  const std::vector<std::string> modes(20, "Standard");
  for (auto _ : state) benchmark::DoNotOptimize(switches.count_enabled(modes, skills));
}
BENCHMARK(BM_CountEnabledSkills)->Unit(benchmark::kMillisecond);

}  // namespace
}  // namespace brask
