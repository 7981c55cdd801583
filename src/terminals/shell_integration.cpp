#include "terminals/shell_integration.h"

#include <utility>

#include "base/crypto/random.h"
#include "base/text/ascii.h"
#include "base/text/numbers.h"
#include "base/text/percent_decoded.h"
#include "base/text/trim.h"
#include "base/text/utf8.h"

namespace brask {

namespace {

// Programs may begin a sequence and never end it.
constexpr std::size_t kLongestPayload = 16384;

constexpr char kEscape = '\x1B';
constexpr char kBell = '\x07';

// What is before and after a separator; nothing after it when there is none.
std::pair<std::string_view, std::optional<std::string_view>> split(std::string_view text,
                                                                   char separator) {
  const std::size_t at = text.find(separator);
  if (at == text.npos) return {text, std::nullopt};
  return {text.substr(0, at), text.substr(at + 1)};
}

// "\x41" is an A, and "\\" a backslash.
std::string unescape(std::string_view value) {
  std::string text;
  while (!value.empty()) {
    const bool is_code = value.starts_with("\\x");
    if (is_code || value.starts_with("\\\\")) {
      value.remove_prefix(2);
      if (!is_code) {
        text += '\\';
        continue;
      }
      const std::string_view digits = first_characters(value, 2);
      if (const auto code = parse_number<unsigned char>(digits, 16)) append_utf8(text, *code);
      value.remove_prefix(digits.size());
    } else {
      text += value.front();
      value.remove_prefix(1);
    }
  }
  return text;
}

// Of "file://host/path", whatever the host.
std::string path_of_url(std::string_view url) {
  constexpr std::string_view kScheme = "file://";
  url = trim(url);
  if (!equal_ignoring_case(url.substr(0, kScheme.size()), kScheme)) return "";
  const std::size_t slash = url.find('/', kScheme.size());
  if (slash == url.npos) return "";
  std::string path = to_utf8(percent_decoded(url.substr(slash)));
  const bool has_drive =
      path.size() > 2 && path[2] == ':' && to_lower(path[1]) >= 'a' && to_lower(path[1]) <= 'z';
  return has_drive ? path.substr(1) : path;
}

}  // namespace

std::vector<ShellIntegration::Event> ShellIntegration::feed(std::string_view output) {
  std::vector<Event> events;
  while (!output.empty()) {
    if (!inside_ && !escape_) {
      // Most output has none for long.
      const std::size_t next = output.find(kEscape);
      if (next == output.npos) break;
      output.remove_prefix(next);
    }
    const char c = output.front();
    output.remove_prefix(1);
    const bool after_escape = std::exchange(escape_, c == kEscape);
    if (escape_) continue;
    if (!inside_) {
      inside_ = after_escape && c == ']';
    } else if (c == kBell || (after_escape && c == '\\')) {
      const std::string payload = std::exchange(payload_, {});
      inside_ = false;
      dispatch(payload, events);
    } else if (after_escape || payload_.size() == kLongestPayload) {
      payload_.clear();
      inside_ = false;
    } else {
      payload_ += c;
    }
  }
  return events;
}

void ShellIntegration::dispatch(std::string_view payload, std::vector<Event>& events) {
  const auto [code, rest] = split(payload, ';');
  if (!rest) return;
  if (code == "0" || code == "2") {
    if (const auto title = trim(*rest); !title.empty())
      events.push_back({"TitleChanged", {{"title", title}}});
  } else if (code == "7") {
    if (auto path = path_of_url(*rest); !path.empty())
      events.push_back({"CwdChanged", {{"cwd", path}}});
  } else if (code == "633") {
    events.emplace_back();
    dispatch_shell(*rest, events);
  }
}

void ShellIntegration::dispatch_shell(std::string_view words, std::vector<Event>& events) {
  const auto [kind, more] = split(words, ';');
  const std::string_view value = split(more.value_or(""), ';').first;
  if (kind == "E") {
    next_command_ = unescape(value);
  } else if (kind == "C") {
    running_ = new_uuid();
    if (!next_command_.empty()) {
      events.push_back(
          {"CommandStarted",
           {{"command", std::exchange(next_command_, {})}, {"command_id", *running_}}});
    }
  } else if (kind == "D") {
    if (const auto id = std::exchange(running_, std::nullopt)) {
      const std::int32_t exit_code = parse_number<std::int32_t>(value).value_or(0);
      events.push_back({"CommandFinished", {{"command_id", *id}, {"exit_code", exit_code}}});
    }
  } else if (kind == "P") {
    const auto [key, text] = split(value, '=');
    std::string path = key == "Cwd" ? unescape(text.value_or("")) : "";
    if (!path.empty()) events.push_back({"CwdChanged", {{"cwd", path}}});
  }
}

}  // namespace brask
