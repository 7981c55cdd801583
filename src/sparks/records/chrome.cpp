/*
 * Holds a Spark's title bar to fixed words. One table ties the JSON name of a setting to its
 * member and the words it may have, so validate checks these settings in one loop and then goes
 * through the actions. The first mismatch throws, and the order of the table decides which one
 * that is.
 */
#include "sparks/records/chrome.h"

#include <algorithm>
#include <set>

#include "base/json/record_code.h"
#include "base/text/fill_in.h"
#include "base/text/trim.h"

template struct brask::RecordCode<brask::SparkChromeAction>;
template struct brask::RecordCode<brask::SparkTitlebar>;
template struct brask::RecordCode<brask::SparkChrome>;

namespace brask {

namespace {

struct Token {
  std::string_view name;
  // A pointer to a member, so that one table serves any title bar.
  std::string SparkTitlebar::*value;
  std::vector<std::string_view> allowed;
};

const std::vector<Token>& tokens() {
  static const std::vector<Token> all = {
      {"titleAlignment", &SparkTitlebar::title_alignment, {"start", "center"}},
      {"density", &SparkTitlebar::density, {"compact", "comfortable"}},
      {"buttonShape", &SparkTitlebar::button_shape, {"square", "rounded"}},
      {"controlsPosition", &SparkTitlebar::controls_position, {"start", "end"}},
      {"surface",
       &SparkTitlebar::surface,
       {"surface-scene", "surface-canvas", "surface-raised", "surface-subtle"}},
      {"foreground",
       &SparkTitlebar::foreground,
       {"content-primary", "content-secondary", "content-muted"}},
      {"border", &SparkTitlebar::border, {"border-subtle", "border-default", "border-strong"}},
  };
  return all;
}

constexpr auto kIcons =
    std::to_array<std::string_view>({"download", "save", "search", "settings", "refresh", "plus",
                                     "play", "stop", "check", "share", "help"});

}  // namespace

void SparkChrome::validate() const {
  for (const Token& token : tokens()) {
    const std::string& value = titlebar.*token.value;
    // An empty word fails too, as no list has one.
    if (std::ranges::find(token.allowed, value) == token.allowed.end()) {
      throw Failure(fill_in("Unsupported Spark chrome {}: {}", token.name, value));
    }
  }
  // Holds views of the ids, which stay put in the record while this runs.
  std::set<std::string_view> seen;
  for (const SparkChromeAction& action : titlebar.actions) {
    // insert gives false for an id that was there already, so of two actions named "run" the
    // second throws.
    if (is_blank(action.id) || !seen.insert(action.id).second) {
      throw Failure("Spark chrome action IDs must be non-empty and unique");
    }
    if (is_blank(action.label)) {
      throw Failure("Spark chrome actions require an accessible label");
    }
    if (std::ranges::find(kIcons, action.icon) == kIcons.end()) {
      throw Failure(fill_in("Unsupported Spark chrome action icon: {}", action.icon));
    }
  }
}

}  // namespace brask
