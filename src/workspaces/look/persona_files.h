// The files that say who an assistant is: "SOUL.md", "IDENTITY.md", "USER.md" and "MEMORY.md" in
// the root of its workspace.
#pragma once

#include <filesystem>

namespace brask {

// Gives the first two their first content again, and deletes the others. Throws Failure.
void reset_persona_templates(const std::filesystem::path& root);

}  // namespace brask
