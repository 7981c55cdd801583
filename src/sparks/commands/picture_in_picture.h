// The one small window in which the application shows a Spark above all others.
#pragma once

#include <cstdint>
#include <optional>
#include <string>

#include "base/async/guarded.h"
#include "base/json/record.h"
#include "base/rpc/router.h"

namespace brask {

struct SparkWindow {
  std::string app_id;
  std::string title;
  std::string url;
  std::string corner = "br";
  std::optional<std::uint32_t> width;
  std::optional<std::uint32_t> height;
  bool visible = true;

  static void fields(auto& f, auto& it) {
    f("appId", it.app_id);
    f("title", it.title);
    f("url", it.url);
    f("corner", it.corner);
    f("width", it.width, null_when_absent);
    f("height", it.height, null_when_absent);
    f("visible", it.visible);
  }
};
using OpenSparkWindow = Guarded<std::optional<SparkWindow>>;

void add_picture_in_picture_commands(Router& router, OpenSparkWindow& window);

}  // namespace brask
