/*
 * Resets a persona by writing two files from a fixed table and only then removing two others, so a
 * failed write leaves those others in place.
 */
#include "workspaces/look/persona_files.h"

#include <string_view>

#include "base/files/replace_file.h"
#include "base/text/fill_in.h"
#include "base/text/or_os_error.h"

namespace brask {

namespace {

struct Template {
  const char* name;
  std::string_view text;
};
constexpr Template kTemplates[] = {
    {"SOUL.md", "# SOUL\n\nYou are Brask, a helpful, concise, and reliable personal assistant.\n"},
    {"IDENTITY.md", "# IDENTITY\n\n- Name: Brask Assistant\n- Role: Personal Assistant\n"},
};

}  // namespace

void reset_persona_templates(const std::filesystem::path& root) {
  std::error_code ignored;
  if (!std::filesystem::is_directory(root, ignored)) {
    throw Failure(fill_in("Workspace directory does not exist: '{}'", root.string()));
  }
  for (const Template& file : kTemplates) {
    or_os_error(std::string("Failed to reset ") + file.name,
                [&] { replace_file(root / file.name, file.text); });
  }
  // Unlike the writes above, a removal that fails goes unnoticed, and a missing file is fine. A
  // directory of that name is left alone, because `remove` would delete an empty one.
  for (const char* name : {"USER.md", "MEMORY.md"}) {
    if (!std::filesystem::is_directory(root / name, ignored)) {
      std::filesystem::remove(root / name, ignored);
    }
  }
}

}  // namespace brask
