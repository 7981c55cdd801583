// kLocalModel: the member of a session's custom metadata that names the model on this machine which
// has answered last. Whatever becomes of that model, no other service hears the chat before the
// user chooses one for it.
#pragma once

#include <string_view>

namespace brask {

inline constexpr std::string_view kLocalModel = "localModel";

}  // namespace brask
