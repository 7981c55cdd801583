// persona_prompt: what an assistant is told about itself.
#pragma once

#include <filesystem>
#include <optional>
#include <string>

namespace brask {

// The persona files of an assistant's workspace as a section of its system prompt; nothing when
// none can be read. Missing ones are made first. As long as the user and the assistant haven't
// introduced themselves, "BOOTSTRAP.md" tells it to see to that; it deletes the file then. That is
// left out where nobody is there to talk to, or the files are elsewhere. Throws Failure when a file
// can't be made.
std::optional<std::string> persona_prompt(const std::filesystem::path& root, bool may_introduce);

}  // namespace brask
