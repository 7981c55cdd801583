// read_pdf_pages: the text of a document's pages, made of where the letters stand on them.
#pragma once

#include <optional>
#include <string>
#include <string_view>
#include <vector>

namespace brask {

struct PdfPage {
  std::string text;                 // as Markdown, with headings and the rows of tables
  std::optional<std::string> flaw;  // why somebody should look at the page
  double square_inches = 0;
};

// From what "pdftohtml -xml" writes.
std::vector<PdfPage> read_pdf_pages(std::string_view xml);

}  // namespace brask
