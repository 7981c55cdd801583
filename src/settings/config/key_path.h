// Key paths: "app.logging.level" names a value inside the settings document.
#pragma once

#include <string>
#include <string_view>
#include <vector>

#include "base/json/json.h"

namespace brask {

// The names between the dots. White space around the whole path doesn't count.
// Throws Failure when it is empty or a name is missing.
std::vector<std::string> parse_key_path(std::string_view path);

// The value at the path, through objects only; null when there is none, also for a path that
// makes no sense.
const Json* find_at_path(const Json& document, std::string_view path);

// Sets the value, and makes the objects on the way. Throws Failure when the way
// leads through a list: replacing that by an object would lose all its entries.
void set_at_path(Json& document, std::string_view path, Json value);

// Whether there was something to remove.
bool remove_at_path(Json& document, std::string_view path);

}  // namespace brask
