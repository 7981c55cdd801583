// What a Spark keeps for itself by keys: "storage.json" in its directory, or in that of a draft.
#pragma once

#include <filesystem>
#include <optional>
#include <string_view>

#include "base/json/json.h"

namespace brask {

// Empty when there is none yet. Throws Failure when it can't be read.
JsonObject load_app_storage(const std::filesystem::path& directory);

// Sets one key, or removes it. Others who do the same take turns, also in other processes. Throws
// Failure for what would make the file larger than load_app_storage() reads.
void save_app_storage(const std::filesystem::path& directory, std::string_view key,
                      std::optional<Json> value);

// Pages and workers ask for it by "storage.get" and "storage.set".
bool is_storage_method(std::string_view method);
Json call_app_storage(const std::filesystem::path& directory, std::string_view method,
                      const Json& params);

}  // namespace brask
