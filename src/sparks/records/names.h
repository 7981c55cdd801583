// Which ids Sparks may have, and what their files may be called.
#pragma once

#include <string>
#include <string_view>

namespace brask {

// Letters, digits, "-", "_" and single "." inside: such an id is a directory's name as it stands.
bool is_valid_spark_id(std::string_view id);

// "My App 2" gives "my-app-2-3f2c8a4e".
std::string new_spark_id(std::string_view name);

// A path below a Spark's directory that every system can hold, and that leads nowhere else.
bool is_safe_spark_relative_path(std::string_view path);

// Whether such a path holds what the user has in the Spark, or secrets: that never leaves it.
bool is_user_data_path(std::string_view path);

// One name of a file, whatever the text.
std::string sanitize_path_component(std::string_view text);

}  // namespace brask
