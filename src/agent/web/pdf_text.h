// extract_pdf: the text of a PDF document, page by page, with its headings.
//
// poppler's programs read the document, since a hostile one can bring its reader down.
#pragma once

#include <cstddef>
#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

#include "base/failure.h"

namespace brask {

struct PdfRequest {
  std::optional<std::string> pages = {};  // "1-4, 9"
  bool outline_only = false;
  std::size_t most_characters = 42'000;
};

using PageNumbers = std::vector<std::uint32_t>;  // from 1

struct PdfReport {
  std::string pdf_type;  // "TextBased", "Scanned", "ImageBased" or "Mixed"
  std::optional<std::string> title;
  std::uint32_t page_count = 0;
  PageNumbers extracted;
  PageNumbers needs_ocr;                 // of the whole document
  std::vector<std::string> ocr_reasons;  // one for each of those
  std::vector<std::pair<std::uint32_t, std::string>> headings;
  bool has_encoding_issues = false;
  std::string text;
};

// Throws Failure for a document that can't be read, and for pages that can't be understood.
PdfReport extract_pdf(std::string_view document, const PdfRequest& request = {});

// Pictures of pages, as PNG, and what to say about them.
struct RenderedPages {
  std::vector<std::string> images;
  std::string note;
};
RenderedPages render_pdf_pages(std::string_view document, const PageNumbers& pages);

}  // namespace brask
