// The user's JavaScript runtime, which runs the workers of Sparks and installs their packages.
#pragma once

#include <filesystem>
#include <optional>
#include <string>

#include "base/json/json.h"

namespace brask {

struct JsRuntime {
  enum class Kind { bun, node };
  std::filesystem::path program;
  std::string version;
  Kind kind;
};

// Bun when it is there, else Node. Nothing when neither works.
std::optional<JsRuntime> find_js_runtime();

// As the application shows it, also when there is none.
Json describe(const std::optional<JsRuntime>& runtime);

struct PackageInstall {
  bool success = true;
  std::string output;
  std::string errors;
};
// Installs what "package.json" in the directory names. Throws Failure when that can't begin, or
// takes too long.
PackageInstall install_packages(const JsRuntime& runtime, const std::filesystem::path& directory);

}  // namespace brask
