/*
 * Tries the forms in a fixed order, and the first that fits wins: an array in 'bytes', then base64
 * under three names, then 'content' taken as it stands.
 */
#include "workspaces/transfers/transfer_content.h"

#include "base/crypto/lenient_base64.h"
#include "base/failure.h"
#include "base/json/first_member.h"

namespace brask {

std::string read_content_bytes(const Json& params) {
  if (const JsonArray* numbers = params["bytes"].array()) {
    std::string bytes;
    bytes.reserve(numbers->size());
    for (const Json& number : *numbers) {
      const auto byte = number.natural();
      if (!byte || *byte > 255) throw Failure("All elements of 'bytes' must be integers 0..=255");
      bytes += static_cast<char>(*byte);
    }
    return bytes;
  }
  for (const char* name : {"contentBase64", "content_base64", "base64"}) {
    const auto text = params[name].text();
    // A base64 member of blanks alone counts as absent, so that the next name or 'content' still
    // gets its turn.
    if (text && !trim(*text).empty()) return from_lenient_base64(*text);
  }
  if (const auto text = params["content"].text()) return std::string(*text);
  throw Failure("Missing 'bytes', 'contentBase64', or 'content' parameter");
}

}  // namespace brask
