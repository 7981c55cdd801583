// Notes in the global scope about what was said and remembered. They stay when all is forgotten: it
// would be learnt anew.
#pragma once

namespace brask {

// How far conversations were read for facts, a mark that all that was said before it counts as
// read, and what holds no longer.
inline constexpr const char* kReadSoFar = ".index/auto-digest-state.json";
inline constexpr const char* kForgotten = ".index/forgotten";
inline constexpr const char* kWithdrawn = ".index/withdrawn.json";
// In which turns of chats entries were remembered.
inline constexpr const char* kOrigins = ".index/origins.json";

}  // namespace brask
