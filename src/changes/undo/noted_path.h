// NotedPath: a path as JSON has it that isn't only UTF-8: "file:///home/J%F6rg".
#pragma once

#include <filesystem>
#include <string_view>

#include "base/json/record_code.h"
#include "base/text/percent_decoded.h"
#include "base/text/percent_encoded.h"
#include "base/text/utf8.h"

namespace brask {

struct NotedPath : std::filesystem::path {
  NotedPath(std::filesystem::path path = {}) : std::filesystem::path(std::move(path)) {}
};

template <>
struct JsonForm<NotedPath> {
  static NotedPath read(JsonInput& in) {
    const auto path = JsonForm<std::filesystem::path>::read(in);
    constexpr std::string_view kUrl = "file://";
    if (!path.native().starts_with(kUrl)) return path;
    return std::filesystem::path(
        percent_decoded(std::string_view(path.native()).substr(kUrl.size())));
  }
  static void write(JsonOutput& out, const NotedPath& path) {
    // JSON text has to be UTF-8, so just a path that isn't goes out as a URL.
    out.text(is_utf8(path.native()) ? path.native() : file_url(path));
  }
};

}  // namespace brask
