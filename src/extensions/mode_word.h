// mode_word: what the application calls a mode of the engine, also where it keeps settings for it.
#pragma once

#include <string>

namespace brask {

inline std::string mode_word(const std::string& mode) {
  return mode == "standard" ? "Standard" : mode;
}

}  // namespace brask
