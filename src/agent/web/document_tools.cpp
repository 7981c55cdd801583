/*
 * Provides two tools that load a document from a path or URL: one extracts the text of a PDF and
 * can render its pages, the other attaches an image for the model to look at. Their common base
 * tells from the source whether a call goes to the network or reads a path. execute() then loads
 * the bytes under a size limit, checks what they really are, and returns text, images as data URLs
 * and structured fields. web_tools() lists both beside web search and fetch.
 */
#include <algorithm>

#include "agent/tools/tool_arguments.h"
#include "agent/web/download.h"
#include "agent/web/pdf_text.h"
#include "agent/web/web_tools.h"
#include "base/crypto/encoding.h"
#include "base/json/schema.h"
#include "base/text/image_header.h"
#include "base/text/trim.h"
#include "models/engine_settings.h"

namespace brask {

namespace {

// The model sees it with its own eyes.
Json image_part(std::string_view format, std::string_view bytes) {
  // The bytes travel inside the URL itself: a PNG becomes "data:image/png;base64," and its encoded
  // content.
  return {{"type", "input_image"},
          {"image_url", "data:image/" + std::string(format) + ";base64," + to_base64(bytes)}};
}

// For tools that take a document or an image from anywhere.
class SourceTool : public ResearchTool {
 public:
  using ResearchTool::ResearchTool;

  // Only a web address needs an intent here. Any other source is reported by paths_read() instead;
  // both use the same test, so a source turns up in exactly one of them. Both also trim as
  // required_source() does, so that what they report is what execute() loads.
  Intents permission_intents(const Json& arguments, const EngineSettings&) const override {
    const std::string source(trim(source_argument(arguments)));
    if (is_web_url(source)) return {NetworkIntent{source}};
    return {};
  }
  std::vector<std::string> paths_read(const Json& arguments) const override {
    const std::string source(trim(source_argument(arguments)));
    if (is_web_url(source)) return {};
    return {source};
  }
};

// Trims before the check, so a source of nothing but blanks counts as empty.
std::string required_source(const Json& arguments, const std::string& tool) {
  std::string source(trim(source_argument(arguments)));
  if (source.empty()) refuse(tool + " requires a non-empty `source` (path or URL)");
  return source;
}

class ReadPdfTool final : public SourceTool {
 public:
  using SourceTool::SourceTool;

  std::string name() const override { return "ReadPdf"; }
  std::string description() const override {
    return "Extract text from a local or remote HTTP/HTTPS PDF with preserved 1-indexed page "
           "numbers, TOC/outline preview for long documents, automatic detection of scanned/chart "
           "pages, and optional visual page rendering (`render_pages: true`) attached directly for "
           "the active model.";
  }
  Json input_schema() const override {
    using namespace schema;
    // The bounds of `max_chars` and the 4 pages of `render_pages` are applied again in execute(),
    // so a change has to be made in both places.
    return members(
        {{"source",
          described(kText, "Local workspace path or public http(s):// URL to a PDF file.")},
         {"pages", described(kText,
                             "Optional 1-indexed page range (e.g. \"1-4, 9\"). Omit for "
                             "outline/preview on long PDFs.")},
         {"outline_only", described(kYesOrNo,
                                    "If true, inspect metadata, OCR/scanned flags, and first 3 "
                                    "pages outline without extracting all pages.")},
         {"render_pages", described(kYesOrNo,
                                    "If true, rasterize up to 4 selected (or OCR-flagged) pages to "
                                    "PNG and attach them directly as visual images.")},
         {"max_chars", number(1000, 80000)}},
        {"source"});
  }
  std::string display_description(const Json& arguments) const override {
    const std::string source = source_argument(arguments);
    return "Read PDF " + (source.empty() ? "PDF" : source);
  }

  ToolOutput execute(const Json& arguments, const ToolCtx& context) const override {
    // 30 MiB, or 31,457,280 bytes.
    constexpr std::size_t kLargest = 30 << 20;
    const std::string source = required_source(arguments, name());
    const std::string document = load_source_bytes(source, *this, context, kLargest);
    // The content decides, not the name or the address: a web page served in place of the PDF ends
    // here. The mark has to be the very first bytes.
    if (!document.starts_with("%PDF")) {
      return ToolOutput::error("ReadPdf `" + source +
                               "`: content does not begin with %PDF header (" +
                               std::to_string(document.size()) + " bytes)");
    }
    // A missing `max_chars` gives 42,000; 500 is raised to 1,000 and 100,000 lowered to 80,000. A
    // flag that is missing or no boolean counts as false.
    PdfRequest request{.outline_only = arguments["outline_only"].boolean() == true,
                       .most_characters = std::clamp<std::uint64_t>(
                           arguments["max_chars"].natural().value_or(42'000), 1000, 80'000)};
    // Stays unset when no range was given, which also matters for the choice of pages to render
    // below.
    if (const auto pages = arguments["pages"].text()) request.pages = *pages;
    PdfReport report;
    try {
      report = extract_pdf(document, request);
    } catch (const Failure& failure) {
      // Turns a failure to extract into one of the tool. The rendering further down is outside
      // this try.
      throw ToolError(ToolError::Kind::failed, failure.what());
    }

    // Takes only the text out of the report; its other fields are still read below.
    ToolOutput output{.text = std::move(report.text)};
    if (arguments["render_pages"].boolean() == true) {
      // Pages that were asked for come first, then those that need OCR, then whatever was
      // extracted. Without a range, and with pages 3 and 7 in need of OCR, only 3 and 7 are
      // rendered.
      PageNumbers pages =
          request.pages || report.needs_ocr.empty() ? report.extracted : report.needs_ocr;
      // Only ever shortens: of 1, 2, 3, 4 and 9 the last is dropped. Without the minimum, a
      // shorter list would be filled up with page numbers that nobody chose.
      pages.resize(std::min<std::size_t>(pages.size(), 4));
      const RenderedPages rendered = render_pdf_pages(document, pages);
      for (const auto& image : rendered.images) output.images.push_back(image_part("png", image));
      // The note goes into the text, where the model can read it.
      if (!rendered.note.empty()) output.text += "\n\n[Visual Render] " + rendered.note;
    }
    JsonArray reasons;
    for (std::size_t i = 0; i < report.needs_ocr.size(); ++i) {
      // Both lists are read by the same index, so extract_pdf() has to give one reason for each
      // page that needs OCR.
      reasons.push_back(
          {{"page", report.needs_ocr[i]}, {"reasons", JsonArray{report.ocr_reasons[i]}}});
    }
    output.structured =
        Json{{"source", source},
             {"title", report.title},
             {"pageCount", report.page_count},
             {"pdfType", report.pdf_type},
             {"pagesExtracted", JsonArray(report.extracted.begin(), report.extracted.end())},
             {"pagesNeedingOcr", JsonArray(report.needs_ocr.begin(), report.needs_ocr.end())},
             {"ocrReasons", std::move(reasons)},
             {"hasEncodingIssues", report.has_encoding_issues},
             {"renderedImagesCount", output.images.size()}};
    return output;
  }
};

class InspectImageTool final : public SourceTool {
 public:
  using SourceTool::SourceTool;

  std::string name() const override { return "InspectImage"; }
  std::string description() const override {
    return "Fetch or read an image (local file or public http(s):// figure URL), validate format & "
           "dimensions (filtering out tiny icons/trackers), and attach it directly to the active "
           "conversation model for visual inspection with zero extra vision model required.";
  }
  Json input_schema() const override {
    using namespace schema;
    // The 32 px named for `allow_small` repeat kLeastSide in execute() and have to change with it.
    return members(
        {{"source",
          described(kText,
                    "Local workspace path or public http(s):// image URL (PNG, JPEG, WEBP, GIF).")},
         {"caption",
          described(kText,
                    "Optional figure caption or context label to preserve alongside the image.")},
         {"allow_small", described(kYesOrNo,
                                   "Set true to inspect small images (<32x32 px) that are normally "
                                   "filtered as icons/trackers.")}},
        {"source"});
  }
  std::string display_description(const Json& arguments) const override {
    const std::string source = source_argument(arguments);
    return "Inspect image " + (source.empty() ? "image" : source);
  }

  // Judges the image by its header alone and passes the bytes on unchanged. Each refusal is
  // returned as an error output that names the source.
  ToolOutput execute(const Json& arguments, const ToolCtx& context) const override {
    // 4 MiB before encoding; as base64 in the data URL that grows by a third, to about 5.6 million
    // characters.
    constexpr std::size_t kLargest = 4 << 20;
    constexpr std::uint32_t kLeastSide = 32;
    const std::string source = required_source(arguments, name());
    const std::string bytes = load_source_bytes(source, *this, context, kLargest);
    const auto header = read_image_header(bytes);
    // The header reader also knows BMP, which this tool doesn't offer, so it is refused like an
    // unknown format.
    if (!header || header->format == "bmp") {
      return ToolOutput::error("InspectImage `" + source +
                               "`: unsupported or unrecognized image format (expected PNG, JPEG, "
                               "WEBP, or GIF)");
    }
    // A width of 0 stands for a size that the header didn't tell. Such an image passes the check
    // for tiny ones, and its width and height are null in the structured result.
    const bool is_measured = header->width > 0;
    const std::string size = std::to_string(header->width) + "x" + std::to_string(header->height);
    // The shorter side counts: 400x20 is refused, 32x32 is let through.
    if (is_measured && std::min(header->width, header->height) < kLeastSide &&
        arguments["allow_small"].boolean() != true) {
      return ToolOutput::error("InspectImage `" + source + "`: skipped tiny image (" + size +
                               " px, likely icon/tracker). Pass `allow_small: true` if you "
                               "explicitly need it.");
    }
    const auto caption = trimmed_text(arguments["caption"]);
    std::string text = "Attached image `" + source + "` (";
    text.append(header->format).append(", ");
    text += (is_measured ? size + " px" : "unknown dimensions") + ", " +
            std::to_string(bytes.size()) + " bytes) for direct visual inspection.";
    if (caption) text += "\nCaption: " + *caption;
    // The format in the data URL comes from the header, so it fits the bytes even when the file
    // has a misleading extension.
    return {.text = std::move(text),
            .images = {image_part(header->format, bytes)},
            .structured = Json{{"source", source},
                               {"format", header->format},
                               {"bytes", bytes.size()},
                               {"width", is_measured ? Json(header->width) : Json()},
                               {"height", is_measured ? Json(header->height) : Json()},
                               {"caption", caption},
                               {"attached", true}}};
  }
};

}  // namespace

std::shared_ptr<const KernelTool> read_pdf_tool(bool deferred) {
  return std::make_shared<ReadPdfTool>(deferred);
}
std::shared_ptr<const KernelTool> inspect_image_tool(bool deferred) {
  return std::make_shared<InspectImageTool>(deferred);
}

// Calls each factory without `deferred`, so its default applies to all four.
std::vector<std::shared_ptr<const KernelTool>> web_tools() {
  return {web_search_tool(), web_fetch_tool(), read_pdf_tool(), inspect_image_tool()};
}

}  // namespace brask
