// Keys, signatures and random values as the texts in which devices send them to each other:
// base64url without padding, and hexadecimal for what lies in files.
#pragma once

#include <cstddef>
#include <string>
#include <string_view>

#include "base/failure.h"

namespace brask {

// What another device sent, or a file holds, is no such text, or not what it should stand for.
class ProtocolError : public Failure {
  using Failure::Failure;
};

// All of them throw ProtocolError. There is one text for each value, and nothing else is read.
std::string b64u_decode(std::string_view text);
// Exactly so many bytes. `label` names the value in the error.
std::string b64u_decode_array(std::string_view text, std::size_t size, std::string_view label);
// 32 bytes, in either case.
std::string hex_decode_array(std::string_view text, std::string_view label);

// So many random bytes as base64url: a salt, or a token that nobody can guess.
std::string random_b64u(std::size_t size);

}  // namespace brask
