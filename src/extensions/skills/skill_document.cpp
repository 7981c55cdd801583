/*
 * Takes a skill's name, description and two optional settings from its text, and throws Failure
 * when the name or the description is missing.
 */
#include "extensions/skills/skill_document.h"

#include "base/failure.h"
#include "base/text/definition_file.h"

namespace brask {

SkillDocument parse_skill_markdown(std::string_view text) {
  const DefinitionFile file = read_definition(text);
  const auto needed = [&](const char* name) {
    const auto value = file.text({name});
    if (!value) {
      throw Failure("Missing required field '" + std::string(name) + "' in SKILL.md");
    }
    return *value;
  };
  std::string name = needed("name");
  // Compared with false because the flag may be missing: then, as with true, the user may invoke
  // the skill.
  return {.name = std::move(name),
          .description = needed("description"),
          .allow_user_invocation = file.flag({"user-invocable", "allow_user_invocation",
                                              "allowUserInvocation"}) != false,
          .argument_hint = file.text({"argument-hint", "argumentHint"})};
}

}  // namespace brask
