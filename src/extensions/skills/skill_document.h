// What a "SKILL.md" says of its skill. The rest of it is for the agent that follows it.
#pragma once

#include <optional>
#include <string>
#include <string_view>

namespace brask {

struct SkillDocument {
  std::string name;
  std::string description;
  bool allow_user_invocation = true;
  std::optional<std::string> argument_hint;
};

// Throws Failure when it doesn't say what it has to.
SkillDocument parse_skill_markdown(std::string_view text);

}  // namespace brask
