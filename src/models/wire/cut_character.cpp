#include "models/wire/cut_character.h"

#include <re2/re2.h>

namespace brask {

namespace {

// The half before the quote that ends a text. A backslash in front would only be a character.
std::string_view first_half(std::string_view event) {
  static const RE2 kFirstHalf(R"re((?i)[^\\](?:\\\\)*(\\ud[89ab][0-9a-f]{2})")re");
  re2::StringPiece half;
  const bool has_escapes = event.find("\\u") != event.npos;
  if (!has_escapes || !RE2::PartialMatch(event, kFirstHalf, &half)) return {};
  return {half.data(), half.size()};
}

}  // namespace

bool ends_in_character(std::string_view event) { return !first_half(event).empty(); }

void join_character(std::string& event, std::string& next) {
  // Within a text there is a backslash before each quote.
  static const RE2 kSecondHalf(R"re((?i)[\s:,\[]"(\\ud[c-f][0-9a-f]{2}))re");
  const std::string_view first = first_half(event);
  re2::StringPiece second;
  if (first.empty() || !RE2::PartialMatch(next, kSecondHalf, &second)) return;
  next.insert(static_cast<std::size_t>(second.data() - next.data()), first);
  event.erase(static_cast<std::size_t>(first.data() - event.data()), first.size());
}

}  // namespace brask
