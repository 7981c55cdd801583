/*
 * Works out before a turn which skills the agent has in its mode, adds a listing of them to the
 * turn's context when the conversation lacks it, and offers a tool that loads one by name.
 * on_mount has to come first, because the search and the switches use the project that it sets.
 * The last listing is kept between turns: before_turn compares the new one with it, and
 * after_compaction hands it out again if the shortened conversation has lost it.
 */
#include "extensions/skills/skills_extension.h"

#include <algorithm>
#include <optional>
#include <ranges>
#include <utility>

#include "base/json/schema.h"
#include "base/text/ascii.h"
#include "base/text/fill_in.h"
#include "base/text/joined.h"
#include "base/text/shortened.h"
#include "extensions/skills/skill_folder.h"
#include "extensions/skills/skill_switches.h"
#include "models/engine_settings.h"
#include "workspaces/catalog/project.h"

namespace brask {

namespace {

using Skills = std::vector<SkillInfo>;

// One for each skill. Anybody may have written them, so none takes the room of the conversation.
std::string lines_of(const Skills& skills) {
  constexpr std::size_t kLongestName = 128, kLongestDescription = 1024;
  constexpr std::size_t kMostOfProject = 32 * 1024;
  std::string lines;
  std::size_t of_project = 0, left_out = 0;
  for (const SkillInfo& skill : skills) {
    const std::string line = fill_in("- {}: {}\n", shortened(skill.name, kLongestName, "..."),
                                     shortened(skill.description, kLongestDescription, "..."));
    // The sum grows for project skills alone, and also by lines that are then left out. So after
    // the first that doesn't fit, the project's later ones are left out too, even short ones. With
    // lines of 1,040 bytes, 31 make 32,240 and fit; the 32nd would make 33,280, over the 32,768.
    if (skill.level == SkillLocation::project && (of_project += line.size()) > kMostOfProject) {
      ++left_out;
    } else {
      lines += line;
    }
  }
  if (left_out > 0) lines += fill_in("The project has {} more that don't fit here.\n", left_out);
  return lines;
}

class LoadSkillTool final : public KernelTool {
 public:
  explicit LoadSkillTool(Skills skills) : skills_(std::move(skills)) {}

  std::string name() const override { return "LoadSkill"; }
  std::string description() const override {
    return "Load the full `SKILL.md` instructions for a discovered skill by exact name.";
  }
  Json input_schema() const override {
    using namespace schema;
    return members({{"name", described(kText, "Exact skill name from the available skills list.")}},
                   {"name"});
  }
  bool is_deferred() const override { return true; }
  bool concurrency_safe(const Json&, const EngineSettings&) const override { return true; }

  ToolOutput execute(const Json& arguments, const ToolCtx& context) const override {
    const std::string name(trim(arguments["name"].text().value_or("")));
    if (name.empty()) {
      throw ToolError(ToolError::Kind::invalid_arguments, "LoadSkill requires non-empty `name`");
    }
    // The match is exact, case included. An unknown name is answered with the names that exist, so
    // the agent can try again.
    const auto skill = std::ranges::find(skills_, name, &SkillInfo::name);
    if (skill == skills_.end()) {
      const auto known = joined(std::views::transform(skills_, &SkillInfo::name), ", ");
      return ToolOutput::error(fill_in("Unknown skill `{}`. Available: {}", name, known));
    }
    const std::filesystem::path path = std::filesystem::path(skill->path) / "SKILL.md";
    // Without permissions the test is empty, and the check below skips it. `this->` is needed
    // because the local `name` hides the method.
    const auto is_kept = context.permissions
                             ? context.permissions->kept_files(this->name(), ".", context.agent)
                             : PermissionPort::FileTest();
    if (is_kept && is_kept(path)) {
      return ToolOutput::error(
          fill_in("A permission rule keeps {} from being read without a question. `Read` may ask.",
                  path.string()));
    }
    try {
      return {.text = fill_in("The skill's directory, which its paths are relative to: {}\n\n{}",
                              skill->path, read_regular_text(path, kLargestSkillDocument)),
              .structured = Json{{"name", name}, {"path", path.string()}}};
    } catch (const Failure& failure) {
      throw ToolError(ToolError::Kind::failed,
                      fill_in("failed to read {}: {}", path.string(), failure.what()));
    }
  }

 private:
  const Skills skills_;
};

class SkillsExtension final : public KernelExtension {
 public:
  SkillsExtension(ConfigStore& settings, const UserPlaces& places)
      : settings_(settings), places_(places) {}

  std::string_view id() const override { return "brask-skills"; }

  void on_mount(ExtensionMountCtx& session) override {
    project_ = session.config.workdir.here();
    // What the user has added and switched off holds in all working trees.
    if (project_) project_ = main_directory(*project_);
  }

  // Telling once is enough, as long as the conversation holds it and the skills are the same.
  void before_turn(BeforeTurnCtx& turn) override {
    const Skills managed = find_skills(places_, project_).skills;
    const JsonArray states = SkillSwitches(settings_, project_).states(turn.mode_id, managed);
    Skills skills;
    // Relies on states having one entry for each managed skill, in the same order.
    for (std::size_t at = 0; at < managed.size(); ++at) {
      if (states[at]["selectedForRuntime"] == true) skills.push_back(managed[at]);
    }
    for (SkillInfo& skill : find_unmanaged_skills(places_)) {
      // One that is switched off doesn't come back from another directory.
      const auto is_same = [&](const SkillInfo& it) {
        return equal_ignoring_case(it.name, skill.name);
      };
      if (std::ranges::none_of(managed, is_same)) skills.push_back(std::move(skill));
    }
    // Starts an empty list, so a second call for the same turn replaces the tool instead of adding
    // another.
    turn.tools.emplace();
    const bool is_allowed = !turn.all_tools || !turn.all_tools->leaves_out("LoadSkill");
    if (skills.empty() || !is_allowed) {
      // Forgotten, so that after_compaction doesn't bring back skills that the agent can't load.
      told_.reset();
      return;
    }
    std::string listing =
        "Available skills (call `LoadSkill` via `CallDeferredTool` before following a matching "
        "skill):\n";
    listing += lines_of(skills);
    const bool is_held = turn.holds ? turn.holds(listing) : told_.has_value();
    // Being held isn't enough. If skills go from A to B and back to A, the conversation still
    // holds A, but B was told last, so A is told again. On the first turn told_ is empty and
    // is_held alone decides.
    if (!is_held || told_.value_or(listing) != listing) turn.extra_context.push_back(listing);
    told_ = std::move(listing);
    turn.tools->push_back(std::make_shared<LoadSkillTool>(std::move(skills)));
  }
  std::string after_compaction(const HoldsText& holds) override {
    return told_ && !holds(*told_) ? *told_ : "";
  }

 private:
  ConfigStore& settings_;
  const UserPlaces& places_;
  std::optional<std::filesystem::path> project_;
  // The listing of the latest turn, even if that turn didn't need to repeat it.
  std::optional<std::string> told_;
};

}  // namespace

std::shared_ptr<KernelExtension> skills_extension(ConfigStore& settings, const UserPlaces& places) {
  return std::make_shared<SkillsExtension>(settings, places);
}

}  // namespace brask
