/*
 * Turns the paths of workspaces into keys in two steps. First a path is brought into one form, on
 * disk for a local workspace and as text for a remote one; then that form is hashed together with
 * a prefix for its kind. The key functions don't normalize a root themselves, so a root that
 * skipped the first step gets another key.
 */
#include "settings/workspace_keys.h"

#include <algorithm>
#include <system_error>

#include "base/crypto/hash.h"
#include "base/text/ascii.h"
#include "base/text/letters.h"
#include "base/text/trim.h"
#include "base/text/utf8.h"

namespace brask {

using namespace std::string_literals;

namespace {

std::string runtime_key(std::string_view text) { return sha256_hex(text, 24); }

}  // namespace

std::string canonical_workspace_root_norm(const std::filesystem::path& root) {
  std::error_code error;
  const auto canonical = std::filesystem::canonical(root, error);
  // A path that can't be resolved keeps its dots and a slash at its end, so "/gone/app/" and
  // "/gone/app" get different keys.
  std::string text = to_utf8((error ? root : canonical).native());
  // In what is there it is a letter, and "work\\bank" isn't the project "work/bank" beside it.
  if (error) std::ranges::replace(text, '\\', '/');
  return text;
}

std::string normalize_remote_workspace_path(std::string_view path) {
  std::string normal;
  for (char c : trim(path)) {
    if (c == '\\') c = '/';
    if (c != '/' || !normal.ends_with('/')) normal += c;
  }
  // The length is checked so that "/" itself stays. Parts such as ".." are kept as they are.
  if (normal.size() > 1 && normal.ends_with('/')) normal.pop_back();
  return normal;
}

std::string local_workspace_runtime_key(std::string_view root) {
  // The suffix s keeps the zero byte in the string; a plain literal would end before it.
  return runtime_key("runtime-local\0"s.append(root));
}

std::string remote_workspace_runtime_key(std::string_view host, std::string_view root) {
  // The zero byte between host and root keeps pairs apart that would otherwise read the same, such
  // as "ab", "c" and "a", "bc".
  return runtime_key("runtime-remote\0"s.append(to_lower(trim(host))).append("\0"s).append(root));
}

std::string readable_key(std::string_view text) {
  constexpr std::size_t kMostCharacters = 24;
  std::string name;
  for (const char c : text) {
    const bool is_plain = is_letter_or_digit(c) || c == '_' || c == '-';
    // Other characters are left out, not replaced, so "my app" begins with "myapp". The sum covers
    // the whole text and tells apart names that look alike.
    if (is_plain && name.size() < kMostCharacters) name += c;
  }
  return (name.empty() ? "ws" : name) + "-" + fnv1a_hex(text);
}

std::string local_workspace_stable_storage_id(std::string_view root) {
  return "local_" + sha256_hex("localhost\n" + std::string(root), 32);
}

}  // namespace brask
