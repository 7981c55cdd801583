#include "agent/web/pdf_text.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <map>
#include <pugixml.hpp>
#include <set>
#include <span>

#include "agent/truncate_middle.h"
#include "base/files/read_file.h"
#include "base/files/replace_file.h"
#include "base/files/temporary_directory.h"
#include "base/process/managed_runtimes.h"
#include "base/process/run.h"
#include "base/process/tools.h"
#include "base/text/ascii.h"
#include "base/text/contains_any.h"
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
constexpr const char* kLocked = "copying the text is forbidden";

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

// Text that stands together in a line, and where.
struct Piece {
  std::string text;
  int left = 0;
  int right = 0;
};

struct TextLine {
  std::vector<Piece> pieces;
  double size = 0;  // of its letters
  int top = 0;
  int height = 0;
  bool is_bold = false;   // as a whole
  bool is_fixed = false;  // its letters are all equally wide, as in code
  std::string text = {};  // all of it
};

struct PdfPage {
  std::vector<TextLine> lines;
  std::optional<std::string> flaw;  // why somebody should look at it
};

struct Font {
  double size = 0;
  bool is_fixed = false;
};

// The tags for bold words and links overlap, so that it would be no XML. Each text says by an
// attribute whether all of it is bold, and has no tags in it any more.
std::string without_inner_tags(std::string_view xml) {
  constexpr std::string_view kBegin = "<text ", kEnd = "</text>", kBold = "<b>", kBoldEnd = "</b>";
  std::string sound;
  while (!xml.empty()) {
    const std::size_t begin = std::min(xml.find(kBegin), xml.size());
    const std::size_t inner = std::min(xml.find('>', begin), xml.size());
    const std::size_t end = xml.find(kEnd, inner);
    if (end == xml.npos) return sound.append(xml);
    std::string_view text = xml.substr(inner + 1, end - inner - 1);
    const bool is_bold = text.starts_with(kBold) && text.find(kBoldEnd) == text.size() - 4;
    sound.append(xml.substr(0, begin)).append(kBegin).append(is_bold ? "bold=\"1\" " : "");
    sound.append(xml.substr(begin + kBegin.size(), inner + 1 - begin - kBegin.size()));
    while (!text.empty()) {
      const std::size_t tag = std::min(text.find('<'), text.size());
      sound.append(text.substr(0, tag));
      text.remove_prefix(std::min(text.find('>', tag), text.size() - 1) + 1);
    }
    sound.append(kEnd);
    xml.remove_prefix(end + kEnd.size());
  }
  return sound;
}

bool is_fixed(std::string_view family) {
  const std::string name = to_lower(family);
  return contains_any(name, {"cour", "mono", "consol", "menlo", "cmtt", "typewriter"});
}

using Lines = std::span<TextLine>;

// Lines of code stand as far to the right as on the page.
void write_code(Lines lines) {
  const int margin =
      std::ranges::min(lines, {}, [](const auto& it) { return it.pieces[0].left; }).pieces[0].left;
  for (TextLine& line : lines) {
    int end = margin;
    for (const Piece& piece : line.pieces) {
      const double width =
          static_cast<double>(piece.right - piece.left) /
          static_cast<double>(std::max<std::size_t>(count_characters(piece.text), 1));
      const double gap = width > 0 ? (piece.left - end) / width : 0;
      line.text.append(static_cast<std::size_t>(std::clamp(std::round(gap), 0.0, 200.0)), ' ');
      line.text += piece.text;
      end = piece.right;
    }
    line.text.resize(trim_end(line.text).size());
  }
}

// Where the columns of a table are, from left to right.
std::vector<Piece> columns_of(Lines rows) {
  std::vector<Piece> cells;
  for (const TextLine& row : rows) cells.insert(cells.end(), row.pieces.begin(), row.pieces.end());
  std::ranges::sort(cells, {}, &Piece::left);
  const auto is_in = [](const Piece& column, const Piece& cell) {
    return cell.left < column.right && cell.right > column.left;
  };
  // A number may stand beside the name of its column, and not below.
  const auto belong_together = [&](const Piece& a, const Piece& b) {
    return b.left - a.right < 3 * rows[0].height &&
           std::ranges::none_of(rows, [&](const TextLine& row) {
             const auto has = [&](const Piece& column) {
               return std::ranges::any_of(row.pieces,
                                          [&](const Piece& cell) { return is_in(column, cell); });
             };
             return has(a) && has(b);
           });
  };
  std::vector<Piece> columns;
  for (const Piece& cell : cells) {
    if (!columns.empty() && cell.left < columns.back().right) {
      columns.back().right = std::max(columns.back().right, cell.right);
    } else {
      columns.push_back({"", cell.left, cell.right});
    }
  }
  for (std::size_t at = 1; at < columns.size();) {
    if (belong_together(columns[at - 1], columns[at])) {
      columns[at - 1].right = columns[at].right;
      columns.erase(columns.begin() + static_cast<std::ptrdiff_t>(at));
    } else {
      ++at;
    }
  }
  return columns;
}

// Each cell keeps its column, also behind an empty one.
void write_table(Lines rows) {
  const std::vector<Piece> columns = columns_of(rows);
  for (TextLine& row : rows) {
    auto column = columns.begin();
    for (const Piece& cell : row.pieces) {
      if (&cell != &row.pieces.front()) row.text += " | ";
      for (; column != columns.end() && column->right <= cell.left; ++column) row.text += " | ";
      row.text += cell.text;
      if (column != columns.end()) ++column;
    }
    row.text = trim_start(row.text);
  }
}

// Writes the lines that belong together: code, the rows of a table, or one.
void write_lines(std::vector<TextLine>& lines) {
  const auto kind = [](const TextLine& line) {
    return line.is_fixed ? 2 : line.pieces.size() > 1 ? 1 : 0;
  };
  for (auto begin = lines.begin(), end = begin; begin != lines.end(); begin = end) {
    do {
      ++end;
    } while (end != lines.end() && kind(*end) == kind(*begin) &&
             std::abs(end->top - (end - 1)->top) < 4 * end->height);
    if (kind(*begin) == 2) {
      write_code({begin, end});
    } else {
      write_table({begin, end});
    }
  }
}

PdfPage read_page(const pugi::xml_node& node, std::map<int, Font>& fonts) {
  PdfPage page;
  for (const auto& child : node.children()) {
    if (std::string_view(child.name()) == "fontspec") {
      fonts[child.attribute("id").as_int()] = {child.attribute("size").as_double(),
                                               is_fixed(child.attribute("family").value())};
    }
    if (std::string_view(child.name()) != "text") continue;
    const Font& font = fonts[child.attribute("font").as_int()];
    const std::string_view text = child.child_value();
    if (is_blank(text)) continue;
    const int top = child.attribute("top").as_int(), left = child.attribute("left").as_int();
    const int height = std::max(child.attribute("height").as_int(), 1);
    const int right = left + child.attribute("width").as_int();
    Piece piece{std::string(font.is_fixed ? text : trim(text)), left, right};
    if (!page.lines.empty()) {
      TextLine& line = page.lines.back();
      Piece& last = line.pieces.back();
      if (std::abs(top - line.top) * 2 < height && left >= last.right - height / 2) {
        line.is_bold = false;  // a heading is in one piece
        line.is_fixed = line.is_fixed && font.is_fixed;
        if (line.is_fixed || left - last.right > height) {
          line.pieces.push_back(std::move(piece));
        } else {
          last.text += " " + piece.text;
          last.right = right;
        }
        continue;
      }
    }
    page.lines.push_back({.pieces = {std::move(piece)},
                          .size = font.size,
                          .top = top,
                          .height = height,
                          .is_bold = child.attribute("bold").as_bool(),
                          .is_fixed = font.is_fixed});
  }
  write_lines(page.lines);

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
  // Of a scan that was made searchable the text is hidden behind the picture.
  const std::string xml =
      pdf.run("pdftohtml", {"-xml", "-i", "-q", "-hidden", "-stdout", pdf.path()});
  const std::string sound = without_inner_tags(xml);
  pugi::xml_document document;
  // Where it isn't sound it is read up to there.
  document.load_buffer(sound.data(), sound.size(), pugi::parse_default | pugi::parse_ws_pcdata);
  std::vector<PdfPage> pages;
  std::map<int, Font> fonts;
  for (const auto& page : document.child("pdf2xml").children("page")) {
    pages.push_back(read_page(page, fonts));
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
        !line.is_fixed &&
        ((larger >= 1.15 && count_characters(line.text) <= 140) || is_bold_heading(line, usual));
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

// What is known without reading the text. Gives whether it may be read at all.
bool describe(const StagedPdf& pdf, PdfReport& report) {
  bool may_read = true;
  const std::string info = pdf.run("pdfinfo", {pdf.path()});
  for (const std::string_view line : split_lines(info)) {
    if (line.starts_with("Title:")) report.title = trim(line.substr(6));
    if (line.starts_with("Encrypted:")) may_read = line.find("copy:no") == line.npos;
    if (line.starts_with("Pages:")) {
      report.page_count = parse_number<std::uint32_t>(trim(line.substr(6))).value_or(0);
    }
  }
  if (report.title && report.title->empty()) report.title.reset();
  return may_read;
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
  bool may_read = true;
  try {
    may_read = describe(pdf, report);
    if (may_read) pages = read_pages(pdf);
    pages.resize(report.page_count,
                 {.flaw = may_read ? std::nullopt : std::optional<std::string>(kLocked)});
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
    sections +=
        !text.empty()
            ? text
            : (may_read ? "[No extractable text layer on this page; likely scanned image or "
                          "vector diagram."
                        : "[This document forbids copying its text.") +
                  std::string(" Call `ReadPdf` with `pages: \"") + std::to_string(number) +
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
