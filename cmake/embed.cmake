# Makes a header of a text: cmake -D TEXT=page.js -D HEADER=page.js.h -P embed.cmake
file(READ ${TEXT} text)
cmake_path(GET TEXT FILENAME name)
string(MAKE_C_IDENTIFIER ${name} name)
file(WRITE ${HEADER} "#pragma once

#include <string_view>

namespace brask {

inline constexpr std::string_view ${name} = R\"embedded(${text})embedded\";

}  // namespace brask
")
