/*
 * Makes ids, checks them and sorts them into kinds by their text alone, without a look at stored
 * sessions. The kinds overlap: rooms and subagents are internal too. The check refuses rooms but
 * lets the ids of subagents and workers pass, so it doesn't tell whether a user may name the
 * session.
 */
#include "sessions/records/session_id.h"

#include <unistd.h>

#include <algorithm>
#include <atomic>
#include <chrono>
#include <climits>

#include "base/failure.h"
#include "base/text/ascii.h"
#include "base/text/letters.h"
#include "base/text/trim.h"
#include "base/text/utf8.h"

namespace brask {

namespace {

constexpr std::string_view kLowerHex = "0123456789abcdef";

bool is_hex(std::string_view text, std::size_t length, std::string_view digits = kLowerHex) {
  return text.size() == length && text.find_first_not_of(digits) == text.npos;
}

// Leaves the text as it is when the prefix is missing, so that callers can try another one.
bool take_prefix(std::string_view& text, std::string_view prefix) {
  if (!text.starts_with(prefix)) return false;
  text.remove_prefix(prefix.size());
  return true;
}

}  // namespace

void validate_session_id(std::string_view id) {
  if (id.empty()) throw Failure("session_id cannot be empty");
  if (id == "." || id == "..") throw Failure("session_id cannot be '.' or '..'");
  if (id.find_first_of("/\\") != id.npos) {
    throw Failure("session_id cannot contain path separators");
  }
  // Both sides count bytes, so a letter that takes three bytes in UTF-8 counts as three.
  if (id.size() > NAME_MAX) throw Failure("session_id is too long");
  if (has_control_character(id)) throw Failure("session_id cannot contain control characters");
  if (id.size() >= 2 && is_letter(id[0]) && id[1] == ':') {
    throw Failure("session_id cannot use a drive-relative path prefix");
  }
  if (is_collab_session_id(id)) throw Failure("Reserved collab session ID");
}

std::string new_session_id() {
  static std::atomic<std::uint64_t> count = 0;
  const auto now = std::chrono::system_clock::now().time_since_epoch();
  std::uint64_t rest = std::chrono::duration_cast<std::chrono::nanoseconds>(now).count();
  std::string hex;
  // Gives the lowest digit first: 26 becomes "a1", which is then reversed to "1a".
  for (; rest != 0; rest /= 16) hex += kLowerHex[rest % 16];
  std::ranges::reverse(hex);
  // The count tells apart calls within one tick of the clock, the process id tells apart
  // processes.
  return "session-" + hex + "-" + std::to_string(::getpid()) + "-" + std::to_string(count++);
}

bool is_collab_session_id(std::string_view id) {
  constexpr std::string_view kPrefix = "collab_";
  // Wider than the plain prefix: " Collab_x" is reserved too.
  return equal_ignoring_case(trim(id).substr(0, kPrefix.size()), kPrefix);
}

bool is_control_session_id(std::string_view id) { return id.starts_with("ctrl-"); }

bool is_subagent_session_id(std::string_view id) {
  if (take_prefix(id, "brask-subagent-")) return is_hex(id, 32);
  // Older versions named the agent: "sub_explore_0f3c9a1e".
  if (!take_prefix(id, "sub_")) return false;
  // The last underscore splits, so the name may have some itself. Without one the name is the
  // whole id, and the size check stops before substr would throw.
  const auto name = id.substr(0, id.rfind('_'));
  return !name.empty() && name.size() < id.size() && is_hex(id.substr(name.size() + 1), 8) &&
         name.find_first_of("/\\") == name.npos &&
         std::ranges::none_of(name, [](char c) { return c >= 'A' && c <= 'Z'; });
}

bool is_internal_session_id(std::string_view id) {
  if (is_collab_session_id(id) || id == "_collab_isolated" || is_subagent_session_id(id)) {
    return true;
  }
  if (take_prefix(id, "brask-worker-wrk_")) return is_hex(id, 32, "0123456789abcdefABCDEF");
  return take_prefix(id, "brask-bg-worker-") && !id.empty();
}

}  // namespace brask
