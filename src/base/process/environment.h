// The variables that a program is started with.
#pragma once

#include <map>
#include <string>

namespace brask {

using Environment = std::map<std::string, std::string>;

// Ours, as it is now. Programs and libraries are found in whole places alone, as
// only_whole_places() has them.
Environment own_environment();

// Has programs take texts for UTF-8 where nothing says in which language they are, as when no
// desktop has started us: an "é" would be two odd bytes to them. For a whole environment.
void speak_utf8(Environment& environment);

}  // namespace brask
