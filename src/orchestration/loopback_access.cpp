#include "orchestration/loopback_access.h"

#include <algorithm>
#include <array>

#include "base/crypto/encoding.h"
#include "base/crypto/mac.h"
#include "base/crypto/random.h"
#include "base/text/trim.h"
#include "base/text/utf8.h"

namespace brask {

namespace {

// What a token begins with. The signature of one kind must never fit the other: that of a workspace
// covers its path alone, which begins with a slash, and the others a text that begins with a
// letter.
constexpr std::string_view kSession = "brkses", kWorkspace = "brkwsp";

std::string random_key() {
  const auto bytes = random_value<std::array<char, 32>>();
  return {bytes.data(), bytes.size()};
}

}  // namespace

LoopbackAccess::LoopbackAccess() : key_(random_key()) {}

std::string LoopbackAccess::signature(std::string_view tag, std::string_view payload) const {
  const std::string signed_text = std::string(tag == kSession ? tag : "").append(payload);
  return hmac_sha256(key_, signed_text);
}

std::optional<std::string> LoopbackAccess::token(std::string_view root,
                                                 const std::optional<std::string>& session) const {
  const auto directory = canonical_root(trim(root));
  if (!directory || (session && is_blank(*session))) return std::nullopt;
  const std::string path = to_utf8(directory->native());
  const std::string payload = session ? write_json(JsonArray{path, *session}) : path;
  const std::string_view tag = session ? kSession : kWorkspace;
  return std::string(tag) + "." + to_hex(payload) + "." + to_hex(signature(tag, payload));
}

std::optional<ToolCaller> LoopbackAccess::caller(std::string_view token) const {
  token = trim(token);
  const std::string_view tag = token.substr(0, token.find('.'));
  if ((tag != kSession && tag != kWorkspace) || tag.size() == token.size()) return std::nullopt;
  token.remove_prefix(tag.size() + 1);
  const std::size_t end = token.find('.');
  if (end == token.npos) return std::nullopt;
  const auto payload = from_hex(token.substr(0, end)), mac = from_hex(token.substr(end + 1));
  if (!payload || !mac || !is_same_secret(signature(tag, *payload), *mac)) return std::nullopt;
  if (tag == kWorkspace) return ToolCaller{*payload, {}};
  const Json pair = parse_json(*payload);
  return ToolCaller{std::string(*pair.array()->at(0).text()),
                    std::string(*pair.array()->at(1).text())};
}

std::optional<std::filesystem::path> canonical_root(std::string_view text) {
  const std::filesystem::path path(text);
  if (!path.is_absolute() || text.find('\0') != text.npos) return std::nullopt;
  if (std::ranges::find(path, "..") != path.end()) return std::nullopt;
  std::error_code error;
  auto resolved = std::filesystem::canonical(path, error);
  return error ? std::nullopt : std::optional(std::move(resolved));
}

}  // namespace brask
