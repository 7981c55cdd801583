// Services that speak the format of OpenAI differ in the optional members that they
// take. What one of them refuses is left out from then on.
#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>

namespace brask {

// The optional member of a request that an error message complains about, if it is one
// that the request can do without, or that the message itself names another for.
std::optional<std::string> rejected_optional_member(std::string_view error);

// How long an answer may be, after this refusal of one that may have `asked` tokens. Where the
// service doesn't say, it's worth trying half of that. Nothing when the error is about another
// matter.
std::optional<std::uint64_t> shorter_answer(std::string_view error, std::uint64_t asked);

// The limit of an answer has two names, and models that think take only the newer one. Null for any
// other member.
const char* other_limit_name(std::string_view name);

}  // namespace brask
