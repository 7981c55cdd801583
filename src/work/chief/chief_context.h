// chief_context: what the Chief has to know when a conversation with him begins.
#pragma once

#include <string>

#include "work/chief/chief_desk.h"

namespace brask {

// Never fails: what can't be read is left out.
std::string chief_context(const ChiefDesk& desk);

}  // namespace brask
