// What the personal assistants are called: by their own identity, by what the user has chosen, or
// else "Assistant", "Assistant 2" and so on, in the user's language.
#pragma once

#include <cstdint>
#include <string>
#include <string_view>

#include "workspaces/catalog/workspace_catalog.h"

namespace brask {

// `language` is such as "en-US" or "zh-CN".
std::string default_assistant_name(std::uint64_t number, std::string_view language);

// Gives an assistant of the catalogue the name that it is to have, and a number that no other has
// ever had, if it has none yet.
void name_assistant(WorkspaceCatalog& catalog, WorkspaceInfoDto& record, std::string_view language);

// The user has chosen the name himself. It stays until the assistant gets another identity.
void note_chosen_name(WorkspaceInfoDto& record);

}  // namespace brask
