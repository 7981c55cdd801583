#include "agent/web/pdf_text.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <map>
#include <pugixml.hpp>
#include <set>

#include "agent/truncate_middle.h"
#include "base/files/read_file.h"
#include "base/files/replace_file.h"
#include "base/files/temporary_directory.h"
#include "base/process/managed_runtimes.h"
#include "base/process/run.h"
#include "base/process/tools.h"
#include "base/text/lines.h"
#include "base/text/numbers.h"
#include "base/text/trim.h"
#include "base/text/utf8.h"
#include "settings/storage_roots.h"

namespace brask {

namespace {

constexpr std::size_t kMostPages = 20;
constexpr std::uint32_t kLongDocument = 13;
constexpr std::uint32_t kPreview = 3;

// The document as a file, for programs to read.
class StagedPdf {
 public:
  explicit StagedPdf(std::string_view document) { create_file(path(), document, kOwnerOnly); }
  std::string path() const { return directory_ / "input.pdf"; }
  std::string path(const std::string& name) const { return directory_ / name; }

  // What it writes, or why that isn't to be had.
  std::string run(const std::string& program, std::vector<std::string> arguments) const {
    // Those of the user, or those that the application has installed for itself.
    const auto installed = ManagedRuntimes(runtimes_root(StorageRoots::from_env())).find(program);
    Command command = tool(find_tool(program) ? program : installed.value_or(program).string(),
                           std::move(arguments));
    command.pipe_output = command.pipe_errors = true;
    Output output;
    try {
      output = brask::run(command, {.time = std::chrono::seconds(60)});
    } catch (const std::system_error& error) {
      if (error.code() == std::errc::no_such_file_or_directory) {
        throw Failure(program + " is missing: install poppler (\"poppler-utils\")");
      }
      throw Failure(program + " can't be run: " + error.code().message());
    }
    if (output.status.success()) return to_utf8(output.text);
    const std::string complaint = to_utf8(output.errors);
    throw Failure(is_blank(complaint) ? program + " failed" : std::string(trim(complaint)));
  }

 private:
  const TemporaryDirectory directory_;
};

struct TextLine {
  std::string text;
  double size = 0;  // of its letters
  int top = 0;
  int height = 0;
  int right = 0;
  bool is_bold = false;  // as a whole
};

struct PdfPage {
  std::vector<TextLine> lines;
  std::optional<std::string> flaw;  // why somebody should look at it
};

std::string text_in(const pugi::xml_node& node) {
  std::string text = node.value();
  for (const auto& child : node.children()) text += text_in(child);
  return text;
}

PdfPage read_page(const pugi::xml_node& node, std::map<int, double>& sizes) {
  PdfPage page;
  for (const auto& child : node.children()) {
    if (std::string_view(child.name()) == "fontspec") {
      sizes[child.attribute("id").as_int()] = child.attribute("size").as_double();
    }
    if (std::string_view(child.name()) != "text") continue;
    const std::string text = text_in(child);
    if (is_blank(text)) continue;
    const int top = child.attribute("top").as_int(), left = child.attribute("left").as_int();
    const int height = std::max(child.attribute("height").as_int(), 1);
    const int right = left + child.attribute("width").as_int();
    const bool is_bold = child.first_child() == child.last_child() && child.child("b");
    if (!page.lines.empty()) {
      TextLine& last = page.lines.back();
      if (std::abs(top - last.top) * 2 < height && left >= last.right - height / 2) {
        // The columns of tables stay apart.
        last.text += left - last.right > height ? " | " : " ";
        last.text += trim(text);
        last.right = right;
        last.is_bold = false;  // a heading is in one piece
        continue;
      }
    }
    page.lines.push_back({std::string(trim(text)), sizes[child.attribute("font").as_int()], top,
                          height, right, is_bold});
  }

  std::size_t characters = 0, unreadable = 0;
  for (const TextLine& line : page.lines) {
    for (const char32_t c : characters_of(line.text)) {
      ++characters;
      unreadable += c == 0xFFFD || (c >= 0xE000 && c < 0xF900) || c < 0x20;
    }
  }
  if (characters < 8) {
    page.flaw = "no text layer";
  } else if (unreadable * 5 > characters) {
    page.flaw = "garbled text";
  }
  return page;
}

std::vector<PdfPage> read_pages(const StagedPdf& pdf) {
  const std::string xml = pdf.run("pdftohtml", {"-xml", "-i", "-q", "-stdout", pdf.path()});
  pugi::xml_document document;
  // Where it isn't sound it is read up to there.
  document.load_buffer(xml.data(), xml.size(), pugi::parse_default | pugi::parse_ws_pcdata);
  std::vector<PdfPage> pages;
  std::map<int, double> sizes;
  for (const auto& page : document.child("pdf2xml").children("page")) {
    pages.push_back(read_page(page, sizes));
  }
  return pages;
}

struct Letters {
  double size = 0;
  bool is_bold = false;

  auto operator<=>(const Letters&) const = default;
};

// Those that most of the text has.
Letters usual_letters(const std::vector<PdfPage>& pages) {
  std::map<Letters, std::size_t> characters;
  for (const auto& page : pages) {
    for (const auto& line : page.lines) {
      characters[{line.size, line.is_bold}] += line.text.size();
    }
  }
  const auto most =
      std::ranges::max_element(characters, {}, [](const auto& entry) { return entry.second; });
  return most == characters.end() ? Letters() : most->first;
}

// Many papers have no larger letters for them.
bool is_bold_heading(const TextLine& line, const Letters& usual) {
  return line.is_bold && !usual.is_bold && line.size >= usual.size &&
         count_characters(line.text) <= 80 &&
         line.text.find_last_of(".:,;") != line.text.size() - 1;
}

std::string markdown_of(const PdfPage& page, const Letters& usual) {
  std::string text;
  const TextLine* before = nullptr;
  for (const TextLine& line : page.lines) {
    const double larger = usual.size > 0 ? line.size / usual.size : 1;
    const bool is_heading =
        (larger >= 1.15 && count_characters(line.text) <= 140) || is_bold_heading(line, usual);
    if (before) {
      const bool is_apart = line.top - before->top > 2 * line.height || line.top < before->top;
      text += is_apart || is_heading || before->size != line.size ? "\n\n" : "\n";
    }
    if (is_heading) text += larger >= 1.7 ? "# " : larger >= 1.35 ? "## " : "### ";
    text += line.text;
    before = &line;
  }
  return text;
}

// Sorted, and no more than are extracted at once.
PageNumbers select_pages(std::string_view text, std::uint32_t count) {
  std::set<std::uint32_t> selected;
  if (count == 0) return {};
  while (!text.empty() && selected.size() < kMostPages) {
    const std::size_t end = std::min(text.find_first_of(",;"), text.size());
    const std::string part(trim(text.substr(0, end)));
    text.remove_prefix(std::min(end + 1, text.size()));
    if (part.empty()) continue;
    const auto number = [&](std::string_view digits, const std::string& what) {
      const auto parsed = parse_number<std::uint32_t>(trim(digits));
      if (!parsed) throw Failure("invalid page " + what + " `" + part + "`");
      return *parsed;
    };
    const std::size_t dash = part.find('-');
    if (dash == part.npos) {
      const std::uint32_t page = number(part, "number");
      if (page == 0) throw Failure("PDF pages are 1-indexed (page 0 is invalid)");
      if (page <= count) selected.insert(page);
      continue;
    }
    const std::uint32_t first = number(std::string_view(part).substr(0, dash), "range start in");
    const std::uint32_t last = number(std::string_view(part).substr(dash + 1), "range end in");
    if (first == 0 || first > last) {
      throw Failure("invalid 1-indexed page range `" + part + "` (must satisfy 1 <= start <= end)");
    }
    for (std::uint32_t page = first; page <= std::min(last, count) && selected.size() < kMostPages;
         ++page) {
      selected.insert(page);
    }
  }
  return {selected.begin(), selected.end()};
}

std::string list_of(const PageNumbers& numbers) {
  std::string list;
  for (const std::uint32_t number : numbers) {
    list += (list.empty() ? "" : ", ") + std::to_string(number);
  }
  return "[" + list + "]";
}

void add_headings(PdfReport& report, std::uint32_t number, std::string_view text) {
  int found = 0;
  for (std::string_view line : split_lines(text)) {
    line = trim(line);
    if (!line.starts_with('#')) continue;
    line = trim(line.substr(std::min(line.find_first_not_of('#'), line.size())));
    if (line.empty() || count_characters(line) > 140) continue;
    report.headings.emplace_back(number, line);
    if (++found == 6) return;
  }
}

// What is known without reading the text.
void describe(const StagedPdf& pdf, PdfReport& report) {
  const std::string info = pdf.run("pdfinfo", {pdf.path()});
  for (const std::string_view line : split_lines(info)) {
    if (line.starts_with("Title:")) report.title = trim(line.substr(6));
    if (line.starts_with("Pages:")) {
      report.page_count = parse_number<std::uint32_t>(trim(line.substr(6))).value_or(0);
    }
  }
  if (report.title && report.title->empty()) report.title.reset();
}

std::string type_of(const StagedPdf& pdf, const PdfReport& report) {
  if (report.needs_ocr.empty()) return "TextBased";
  if (report.needs_ocr.size() < report.page_count) return "Mixed";
  // Two lines are the head of the list.
  return split_lines(pdf.run("pdfimages", {"-list", pdf.path()})).size() > 2 ? "Scanned"
                                                                             : "ImageBased";
}

}  // namespace

PdfReport extract_pdf(std::string_view document, const PdfRequest& request) {
  PdfReport report;
  const StagedPdf pdf(document);
  std::vector<PdfPage> pages;
  try {
    describe(pdf, report);
    pages = read_pages(pdf);
    pages.resize(report.page_count);
    for (std::uint32_t number = 1; number <= report.page_count; ++number) {
      const auto& flaw = pages[number - 1].flaw;
      if (!flaw) continue;
      report.needs_ocr.push_back(number);
      report.ocr_reasons.push_back(*flaw);
      report.has_encoding_issues |= *flaw == "garbled text";
    }
    report.pdf_type = type_of(pdf, report);
  } catch (const Failure& failure) {
    throw Failure(std::string("PDF inspection failed: ") + failure.what());
  }

  const bool is_preview = report.page_count >= kLongDocument || request.outline_only;
  if (request.pages && !is_blank(*request.pages)) {
    report.extracted = select_pages(*request.pages, report.page_count);
  } else {
    const std::uint32_t last =
        is_preview ? std::min(kPreview, report.page_count) : report.page_count;
    for (std::uint32_t number = 1; number <= last; ++number) report.extracted.push_back(number);
  }

  const std::string count = std::to_string(report.page_count);
  const Letters usual = usual_letters(pages);
  std::string sections;
  for (const std::uint32_t number : report.extracted) {
    const std::string text = markdown_of(pages[number - 1], usual);
    add_headings(report, number, text);
    const bool is_flagged = pages[number - 1].flaw.has_value();
    if (!sections.empty()) sections += "\n\n";
    sections += "--- [Page " + std::to_string(number) + "/" + count +
                (is_flagged ? " | VISUAL/OCR RECOMMENDED] ---\n" : "] ---\n");
    sections += !text.empty() ? text
                              : "[No extractable text layer on this page; likely scanned image or "
                                "vector diagram. Call `ReadPdf` with `pages: \"" +
                                    std::to_string(number) +
                                    "\"` and `render_pages: true` to inspect visually.]";
  }

  std::string text;
  if (report.title) text += "# PDF: " + *report.title + "\n";
  text += "Pages: " + count + " | Type: " + report.pdf_type +
          " | Extracted pages: " + list_of(report.extracted) + "\n";
  if (!report.needs_ocr.empty()) {
    text +=
        "Pages needing visual inspection (scanned/vector/garbled): " + list_of(report.needs_ocr) +
        "\n";
  }
  if (!request.pages && is_preview) {
    text += "Note: Long PDF (" + count + " pages) opened in outline/preview mode (pages " +
            list_of(report.extracted) +
            "). Pass `pages` (e.g. `\"4-10\"`) to read specific sections, or `render_pages: true` "
            "on scanned/chart pages.\n";
  }
  if (!report.headings.empty()) text += "\nDetected Headings:\n";
  for (const auto& [number, heading] : report.headings) {
    text += "- [p." + std::to_string(number) + "] " + heading + "\n";
  }
  report.text = truncate_middle(text + "\n" + sections, request.most_characters);
  return report;
}

RenderedPages render_pdf_pages(std::string_view document, const PageNumbers& pages) {
  constexpr std::size_t kLargestImage = 4 << 20;
  RenderedPages rendered;
  if (pages.empty()) return rendered;
  std::string rasterizer = "rasterizer";
  const StagedPdf pdf(document);
  for (const std::uint32_t number : pages) {
    const std::string page = std::to_string(number), prefix = pdf.path("page_" + page);
    const std::string image = prefix + ".png";
    const std::pair<std::string, std::vector<std::string>> programs[] = {
        {"pdftoppm",
         {"-png", "-r", "144", "-f", page, "-l", page, "-singlefile", pdf.path(), prefix}},
        {"mutool", {"draw", "-F", "png", "-r", "144", "-o", image, pdf.path(), page}}};
    for (const auto& [program, arguments] : programs) {
      try {
        pdf.run(program, arguments);
      } catch (const Failure&) {
        continue;  // the other one may do
      }
      auto bytes = read_file(image);
      if (!bytes) continue;
      rasterizer = program;
      if (!bytes->empty() && bytes->size() <= kLargestImage) {
        rendered.images.push_back(*std::move(bytes));
      }
      break;
    }
  }
  rendered.note = rendered.images.empty()
                      ? "No local PDF rasterizer (`pdftoppm` or `mutool`) available; returned text "
                        "layer and OCR diagnostics only."
                      : "Rendered " + std::to_string(rendered.images.size()) + " page(s) via " +
                            rasterizer + " and attached directly for visual inspection.";
  return rendered;
}

}  // namespace brask
