/*
 * Stages a PDF in a temporary directory, lets command-line programs read it there, and builds from
 * their output a report with the text that a model reads. The report is filled in passes that lean
 * on one another: the page count fixes how many pages there are, their flaws decide the type, and
 * the headings have to be found before the overview that lists them is written. Pictures of pages
 * take a path of their own, which stages the document again and falls back from one program to
 * another. A program that can't be started or that fails surfaces as a Failure.
 */
#include "agent/web/pdf_text.h"

#include <algorithm>
#include <array>
#include <iterator>
#include <map>
#include <set>
#include <sstream>

#include "agent/truncate_middle.h"
#include "agent/web/pdf_pages.h"
#include "base/crypto/random.h"
#include "base/files/private_directory.h"
#include "base/files/read_file.h"
#include "base/files/replace_file.h"
#include "base/files/unfinished_path.h"
#include "base/process/run.h"
#include "base/process/tools.h"
#include "base/text/lines.h"
#include "base/text/numbers.h"
#include "base/text/trim.h"
#include "base/text/utf8.h"
#include "settings/managed_runtimes.h"
#include "settings/storage_roots.h"

namespace brask {

namespace {

// Bounds only the pages that a request names. Without such a request a document of up to 12 pages
// is taken whole, and a longer one is cut to its preview.
constexpr std::size_t kMostPages = 20;
constexpr std::uint32_t kLongDocument = 13;
constexpr std::uint32_t kPreview = 3;
// Both the reason in the report and the mark by which section_of picks its wording, compared there
// by content.
constexpr const char* kLocked = "copying the text is forbidden";

// The document as a file, for programs to read.
class StagedPdf {
 public:
  // The members are initialized before this body runs, so the directory has its name by now. It
  // has to exist before the file can be created in it.
  explicit StagedPdf(std::string_view document) {
    make_private_directory(directory_.path());
    create_file(path(), document, kOwnerOnly);
  }
  std::string path() const { return path("input.pdf"); }
  std::string path(const std::string& name) const { return directory_.path() / name; }

  // What it writes, or why that isn't to be had.
  std::string run(const std::string& program, std::vector<std::string> arguments) const {
    // Those of the user, or those that the application has installed for itself.
    const auto installed = ManagedRuntimes(runtimes_root(StorageRoots::from_env())).find(program);
    // A tool that find_tool knows goes before an installed one. With neither, the bare name is
    // tried, and its failure to start becomes the advice to install below.
    Command command = tool(find_tool(program) ? program : installed.value_or(program).string(),
                           std::move(arguments));
    // The errors are piped as well, because they become the message of the Failure.
    command.pipe_output = command.pipe_errors = true;
    Output output;
    try {
      // The limit holds for one run of one program, and a document takes several. The qualified
      // name is needed because this method hides the free function.
      output = brask::run(command, {.time = std::chrono::seconds(60)});
    } catch (const std::system_error& error) {
      if (error.code() == std::errc::no_such_file_or_directory) {
        throw Failure(program + " is missing: install poppler (\"poppler-utils\")");
      }
      throw Failure(program + " can't be run: " + error.code().message());
    }
    if (output.status.success()) return to_utf8(output.text);
    const std::string complaint = to_utf8(output.errors);
    // The program's own complaint says more than its name, which stands in only when nothing but
    // blanks was written.
    throw Failure(is_blank(complaint) ? program + " failed" : std::string(trim(complaint)));
  }

 private:
  // What processes that were killed have left goes when the next document is read.
  static std::filesystem::path new_directory() {
    // One prefix both names new directories and finds old ones. If the two came apart, leftovers
    // would stay.
    constexpr std::string_view kPrefix = "brask-pdf-";
    const auto temporary = std::filesystem::temp_directory_path();
    remove_leftovers(temporary, kPrefix);
    return temporary / (std::string(kPrefix) + new_hex_id());
  }

  const UnfinishedPath directory_{new_directory()};
};

// Sorted, and no more than are extracted at once.
PageNumbers select_pages(std::string_view text, std::uint32_t count) {
  // The set sorts and drops duplicates, so "9, 1-3, 2" gives 1, 2, 3, 9.
  std::set<std::uint32_t> selected;
  // Comes before any parsing, so for a document without pages even malformed text gives an empty
  // list and no Failure.
  if (count == 0) return {};
  // Once 20 pages are selected the rest of the text isn't looked at, so a malformed part after
  // them raises nothing.
  while (!text.empty() && selected.size() < kMostPages) {
    const std::size_t end = std::min(text.find_first_of(",;"), text.size());
    const std::string part(trim(text.substr(0, end)));
    // Behind the last part there is no separator to skip, hence the clamp: end + 1 would be past
    // the end and remove_prefix must not go there.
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
      // A page beyond the end is dropped silently, so "7" for a document of 5 pages selects
      // nothing.
      if (page <= count) selected.insert(page);
      continue;
    }
    const std::uint32_t first = number(std::string_view(part).substr(0, dash), "range start in");
    const std::uint32_t last = number(std::string_view(part).substr(dash + 1), "range end in");
    // Checked on the numbers as given, before they are cut to the document: "5-2" throws whatever
    // the page count is.
    if (first == 0 || first > last) {
      throw Failure("invalid 1-indexed page range `" + part + "` (must satisfy 1 <= start <= end)");
    }
    // Cutting the range to the count also bounds the loop for a huge end. In a document of 6 pages
    // "4-10" gives 4, 5 and 6.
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

// Relies on the Markdown of the page: a line that starts with '#' is a heading, and its level
// isn't kept. At most 6 are taken from a page.
void add_headings(PdfReport& report, std::uint32_t number, std::string_view text) {
  int found = 0;
  for (std::string_view line : split_lines(text)) {
    line = trim(line);
    if (!line.starts_with('#')) continue;
    // For a line of nothing but '#' the search gives npos, which is cut to the size and leaves an
    // empty line for the next check to skip.
    line = trim(line.substr(std::min(line.find_first_not_of('#'), line.size())));
    if (line.empty() || count_characters(line) > 140) continue;
    report.headings.emplace_back(number, line);
    if (++found == 6) return;
  }
}

// What is known without reading the text. Gives whether it may be read at all.
bool describe(const StagedPdf& pdf, PdfReport& report) {
  // Stays true when pdfinfo prints no line about encryption. An encrypted document may be read
  // too, unless its permissions contain "copy:no".
  bool may_read = true;
  const std::string info = pdf.run("pdfinfo", {pdf.path()});
  for (const std::string_view line : split_lines(info)) {
    if (line.starts_with("Title:")) report.title = trim(line.substr(6));
    if (line.starts_with("Encrypted:")) may_read = line.find("copy:no") == line.npos;
    if (line.starts_with("Pages:")) {
      // A count that can't be parsed becomes 0, and the report then has no pages at all.
      report.page_count = parse_number<std::uint32_t>(trim(line.substr(6))).value_or(0);
    }
  }
  // overview_of tests only whether there is a title, so an empty one would give a bare "# PDF: "
  // line.
  if (report.title && report.title->empty()) report.title.reset();
  return may_read;
}

// How many square inches pictures take on each page.
std::map<std::uint32_t, double> pictures_in(const StagedPdf& pdf) {
  // Keyed by page from 1. Pages without a measurable picture have no entry.
  std::map<std::uint32_t, double> pages;
  const std::string list = pdf.run("pdfimages", {"-list", pdf.path()});
  for (const std::string_view line : split_lines(list)) {
    // "1 0 image 1700 2200 gray 1 8 jpeg no 8 0 200 200 120K 3.1%": the last four are the
    // resolution both ways, and the size.
    std::istringstream text{std::string(line)};
    const std::vector<std::string> words{std::istream_iterator<std::string>(text), {}};
    // The rule below the column names is too short and falls out here. Masks belong to another
    // picture and would count its area again.
    if (words.size() < 14 || words[2].ends_with("mask")) continue;
    const auto number = [&](std::size_t at) {
      return parse_number<std::uint32_t>(words[at]).value_or(0);
    };
    // Counted from the end, so that a row with fewer words in the middle still gives the right
    // columns.
    const double across = number(words.size() - 4), down = number(words.size() - 3);
    // Pixels over pixels per inch are inches: 1700 / 200 * 2200 / 200 = 8.5 * 11 = 93.5. The check
    // avoids dividing by zero, and it drops the row of column names, whose words parse as 0.
    // Several pictures on a page add up.
    if (across > 0 && down > 0) pages[number(0)] += number(3) / across * number(4) / down;
  }
  return pages;
}

// A scan may have a stamp, a number or the line of a fax beside the picture.
void note_scans(const StagedPdf& pdf, std::vector<PdfPage>& pages) {
  constexpr std::size_t kLittleText = 300;
  constexpr double kCovered = 0.6;
  // A page that already has a flaw is left out, so its first reason is kept.
  const auto has_little_text = [](const PdfPage& page) {
    return !page.flaw && count_characters(page.text) < kLittleText;
  };
  // Saves a run of pdfimages when no page could be marked anyway.
  if (std::ranges::none_of(pages, has_little_text)) return;
  for (const auto& [number, size] : pictures_in(pdf)) {
    if (number == 0 || number > pages.size()) continue;
    PdfPage& page = pages[number - 1];
    // On a letter page of 93.5 square inches pictures must cover at least 56.1.
    if (has_little_text(page) && size >= kCovered * page.square_inches) {
      page.flaw = "a picture with little text beside it";
    }
  }
}

std::string type_of(const StagedPdf& pdf, const PdfReport& report) {
  // Needs the finished list of flawed pages, so inspect calls this last.
  if (report.needs_ocr.empty()) return "TextBased";
  if (report.needs_ocr.size() < report.page_count) return "Mixed";
  // Two lines are the head of the list.
  return split_lines(pdf.run("pdfimages", {"-list", pdf.path()})).size() > 2 ? "Scanned"
                                                                             : "ImageBased";
}

// The pages of the document, and what the report says of it as a whole.
std::vector<PdfPage> inspect(const StagedPdf& pdf, PdfReport& report) {
  // Has to come first, since it sets the page count that everything below goes by.
  const bool may_read = describe(pdf, report);
  std::vector<PdfPage> pages;
  if (may_read) {
    // Of a scan that was made searchable the text is hidden behind the picture.
    pages = read_pdf_pages(
        pdf.run("pdftohtml", {"-xml", "-i", "-q", "-hidden", "-stdout", pdf.path()}));
    note_scans(pdf, pages);
  }
  // The count from pdfinfo decides: surplus pages are cut and absent ones added empty, so each
  // number from 1 to page_count has its element. If copying is forbidden nothing was read, and all
  // of them are added here with that reason.
  pages.resize(report.page_count,
               {.flaw = may_read ? std::nullopt : std::optional<std::string>(kLocked)});
  for (std::uint32_t number = 1; number <= report.page_count; ++number) {
    const auto& flaw = pages[number - 1].flaw;
    if (!flaw) continue;
    // Both lists grow together, so a reason has the same index as its page.
    report.needs_ocr.push_back(number);
    report.ocr_reasons.push_back(*flaw);
    report.has_encoding_issues |= *flaw == "garbled text";
  }
  report.pdf_type = type_of(pdf, report);
  return pages;
}

std::string section_of(std::uint32_t number, const PdfPage& page, std::uint32_t count) {
  const std::string title = "--- [Page " + std::to_string(number) + "/" + std::to_string(count) +
                            (page.flaw ? " | VISUAL/OCR RECOMMENDED] ---\n" : "] ---\n");
  // A flawed page still shows the text it has; the title alone carries the warning. The advice
  // below is for pages with no text.
  if (!page.text.empty()) return title + page.text;
  return title +
         (page.flaw == kLocked
              ? "[This document forbids copying its text."
              : "[No extractable text layer on this page; likely scanned image or vector "
                "diagram.") +
         " Call `ReadPdf` with `pages: \"" + std::to_string(number) +
         "\"` and `render_pages: true` to inspect visually.]";
}

// What the model reads before the pages.
std::string overview_of(const PdfReport& report, bool is_preview) {
  const std::string count = std::to_string(report.page_count);
  std::string text;
  if (report.title) text += "# PDF: " + *report.title + "\n";
  text += "Pages: " + count + " | Type: " + report.pdf_type +
          " | Extracted pages: " + list_of(report.extracted) + "\n";
  if (!report.needs_ocr.empty()) {
    text +=
        "Pages needing visual inspection (scanned/vector/garbled): " + list_of(report.needs_ocr) +
        "\n";
  }
  if (is_preview) {
    text += "Note: Long PDF (" + count + " pages) opened in outline/preview mode (pages " +
            list_of(report.extracted) +
            "). Pass `pages` (e.g. `\"4-10\"`) to read specific sections, or `render_pages: true` "
            "on scanned/chart pages.\n";
  }
  if (!report.headings.empty()) text += "\nDetected Headings:\n";
  for (const auto& [number, heading] : report.headings) {
    text += "- [p." + std::to_string(number) + "] " + heading + "\n";
  }
  return text;
}

}  // namespace

PdfReport extract_pdf(std::string_view document, const PdfRequest& request) {
  PdfReport report;
  std::vector<PdfPage> pages;
  try {
    // The staged file is needed only during this statement, as the pages own their text.
    pages = inspect(StagedPdf(document), report);
  } catch (const Failure& failure) {
    throw Failure(std::string("PDF inspection failed: ") + failure.what());
  }

  const bool is_preview = report.page_count >= kLongDocument || request.outline_only;
  // Outside the try block, so complaints about the request don't read as failures of the
  // inspection.
  if (request.pages && !is_blank(*request.pages)) {
    report.extracted = select_pages(*request.pages, report.page_count);
  } else {
    const std::uint32_t last =
        is_preview ? std::min(kPreview, report.page_count) : report.page_count;
    for (std::uint32_t number = 1; number <= last; ++number) report.extracted.push_back(number);
  }
  std::string sections;
  for (const std::uint32_t number : report.extracted) {
    // In range, because select_pages cuts to the page count and inspect made the vector that long.
    const PdfPage& page = pages[number - 1];
    add_headings(report, number, page.text);
    sections += (sections.empty() ? "" : "\n\n") + section_of(number, page, report.page_count);
  }
  // The overview stands first but is built last, since it lists the headings that the loop has
  // found.
  report.text = truncate_middle(overview_of(report, !request.pages && is_preview) + "\n" + sections,
                                request.most_characters);
  return report;
}

RenderedPages render_pdf_pages(std::string_view document, const PageNumbers& pages) {
  constexpr std::size_t kLargestImage = 4 << 20;
  // In pixels: a letter has 144 of them in an inch then, and a photo for a page isn't larger.
  constexpr std::array kLongerSides = {"1684", "1024"};
  RenderedPages rendered;
  if (pages.empty()) return rendered;
  std::string rasterizer = "rasterizer", reason;
  const StagedPdf pdf(document);
  // Gives the picture from the first program that succeeds, or nothing when both fail.
  const auto render = [&](const std::string& page, const char* side) -> std::optional<std::string> {
    // pdftoppm adds ".png" to the prefix itself, while mutool is given the whole name. Both thus
    // write the same file, and a second try at a smaller size replaces the first.
    const std::string prefix = pdf.path("page_" + page), image = prefix + ".png";
    const std::pair<std::string, std::vector<std::string>> programs[] = {
        {"pdftoppm",
         {"-png", "-scale-to", side, "-f", page, "-l", page, "-singlefile", pdf.path(), prefix}},
        {"mutool", {"draw", "-F", "png", "-w", side, "-h", side, "-o", image, pdf.path(), page}}};
    for (const auto& [program, arguments] : programs) {
      try {
        pdf.run(program, arguments);
      } catch (const Failure& failure) {
        // Keeps the complaint of the program tried first; later ones don't replace it.
        if (reason.empty()) reason = failure.what();
        continue;  // the other one may do
      }
      rasterizer = program;
      return read_file(image);
    }
    return std::nullopt;
  };
  for (const std::uint32_t number : pages) {
    for (const char* side : kLongerSides) {
      auto bytes = render(std::to_string(number), side);
      // A smaller size is no remedy for a failure, so the next page is tried. The smaller side is
      // only for pictures above the limit of 4 MiB.
      if (!bytes || bytes->empty()) break;
      if (bytes->size() <= kLargestImage) {
        rendered.images.push_back(*std::move(bytes));
        break;
      }
      // Compares pointers, which works because side is itself taken from this array.
      if (side == kLongerSides.back()) reason = "the picture is too large";
    }
  }
  rendered.note = rendered.images.empty()
                      ? "No page could be rendered (" + reason +
                            "); returned text layer and OCR diagnostics only."
                      : "Rendered " + std::to_string(rendered.images.size()) + " page(s) via " +
                            rasterizer + " and attached directly for visual inspection.";
  return rendered;
}

}  // namespace brask
