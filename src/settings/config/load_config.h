// From the settings document, as it is stored, to what the daemon works with.
#pragma once

#include <optional>
#include <string>
#include <vector>

#include "settings/config/config_diagnostic.h"
#include "settings/config/global_config.h"

namespace brask {

struct LoadedConfig {
  GlobalConfig config;
  std::vector<ConfigDiagnostic> diagnostics;  // what had to be mended for it
};

// Why the document is none of ours, if so: another product's, or one of a version
// we don't know. An ordinary write must not touch such a file.
std::optional<std::string> why_foreign(const Json& document);

// What is missing takes its default, down to an empty document. Throws Failure when
// the document is foreign or broken beyond repair.
LoadedConfig load_config(const Json& document);

// The same for those who only use settings: what can't be read takes its default too, and the log
// tells of it. Throws Failure only when the document is foreign.
GlobalConfig readable_config(const Json& document);

// Settings without the members that are null: those aren't set.
Json without_unset(Json settings);

}  // namespace brask
