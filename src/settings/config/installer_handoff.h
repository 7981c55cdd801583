// What the user chose while the application was installed.
#pragma once

#include <filesystem>

#include "settings/config/config_store.h"

namespace brask {

// Takes the language, the looks and the model from "installer-config-handoff.json"
// in the directory into the settings, and deletes the file. One that can't be used
// stays for the next start; the log says why.
void take_installer_handoff(const std::filesystem::path& directory, ConfigStore& store);

}  // namespace brask
