// The title bar that the application draws for a Spark's window.
#pragma once

#include <map>
#include <optional>
#include <string>
#include <vector>

#include "base/json/record.h"

namespace brask {

// All three keep what newer versions have added.
struct SparkChromeAction {
  static constexpr bool object_only = true;
  std::string id;
  std::string label;
  // Any text can stand in here; only validate holds it to the known icons.
  std::string icon;
  std::map<std::string, std::string> labels;
  bool enabled = true;
  JsonObject extra;

  // Ties the members to their JSON names. As the type of the record is left open, one list can
  // serve constant and changeable records alike.
  static void fields(auto& f, auto& it) {
    f("id", it.id, required);
    f("label", it.label, required);
    f("icon", it.icon, required);
    f("labels", it.labels);
    f("enabled", it.enabled);
    f.others(it.extra);
  }
};

struct SparkTitlebar {
  static constexpr bool object_only = true;
  // Having no title is something other than having an empty one.
  std::optional<std::string> title;
  bool show_title = true;
  bool show_icon = false;
  // This default and those down to the border are words that validate accepts, so a title bar with
  // no settings passes. Change one only together with the table in chrome.cpp.
  std::string title_alignment = "start";
  std::string density = "comfortable";
  std::string button_shape = "rounded";
  std::string controls_position = "end";
  std::string surface = "surface-scene";
  std::string foreground = "content-primary";
  std::string border = "border-subtle";
  std::vector<SparkChromeAction> actions;
  JsonObject extra;

  static void fields(auto& f, auto& it) {
    f("title", it.title, null_when_absent);
    f("showTitle", it.show_title);
    f("showIcon", it.show_icon);
    // This name and the six after it also stand in the table of validate, whose messages use them.
    f("titleAlignment", it.title_alignment);
    f("density", it.density);
    f("buttonShape", it.button_shape);
    f("controlsPosition", it.controls_position);
    f("surface", it.surface);
    f("foreground", it.foreground);
    f("border", it.border);
    f("actions", it.actions);
    f.others(it.extra);
  }
};

struct SparkChrome {
  static constexpr bool object_only = true;
  SparkTitlebar titlebar;
  JsonObject extra;

  static void fields(auto& f, auto& it) {
    f("titlebar", it.titlebar);
    f.others(it.extra);
  }

  // Throws Failure with the first thing that is wrong.
  void validate() const;
};

}  // namespace brask
