// extract_readable_html: a page of the web as Markdown, without what surrounds its content.
#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "base/json/record.h"

namespace brask {

struct ExtractedFigure {
  std::size_t index = 0;  // from 1
  std::string src;
  std::string alt;
  std::string caption;
  std::optional<std::uint32_t> width;
  std::optional<std::uint32_t> height;

  static void fields(auto& f, auto& it) {
    f("index", it.index);
    f("src", it.src);
    f("alt", it.alt, omit_if(it.alt.empty()));
    f("caption", it.caption, omit_if(it.caption.empty()));
    f("width", it.width);
    f("height", it.height);
  }
};

struct ReadableHtml {
  std::string markdown;
  std::vector<ExtractedFigure> figures;  // the first twelve that look like content
  std::optional<std::string> title;
  std::optional<std::string> description;
  bool js_only = false;  // hardly any text: only scripts would fill the page
};

// A body as UTF-8, from the character set that its content type names or, in HTML, the page itself.
std::string decode_page(const std::string& body, std::string_view content_type);

// Works by patterns, in time that grows with the page alone. `url` is that of the page.
ReadableHtml extract_readable_html(std::string_view page, const std::string& url);

}  // namespace brask
