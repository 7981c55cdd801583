/*
 * Shows the agent a range of numbered lines from a text file, or, for a file named like an image,
 * only its format, size and dimensions. The name alone decides between the two before anything is
 * read, and the line arguments play no part for an image. For text they become a window with both
 * ends included, which the workspace reads up to a limit of length. Numbers and a heading then
 * make the text longer, so it is measured again and, if need be, cut in the middle. A start beyond
 * the last line is returned as an error, while failures of the workspace are thrown.
 */
#include <algorithm>
#include <cerrno>
#include <filesystem>
#include <limits>

#include "agent/tools/builtin_tools.h"
#include "agent/tools/file_mutation.h"
#include "agent/tools/tool_arguments.h"
#include "base/json/schema.h"
#include "base/text/ascii.h"
#include "base/text/image_header.h"
#include "base/text/lines.h"
#include "base/text/utf8.h"
#include "models/engine_settings.h"

namespace brask {

namespace {

constexpr std::size_t kMostCharacters = 48'000;
constexpr std::uint64_t kMostImageBytes = 1024 * 1024;

// The format that the name of a file promises; nothing when it is no image.
std::optional<std::string_view> image_format(const std::string& path) {
  constexpr std::pair<std::string_view, std::string_view> kFormats[] = {
      {".png", "png"}, {".jpg", "jpeg"},  {".jpeg", "jpeg"},
      {".gif", "gif"}, {".webp", "webp"}, {".bmp", "bmp"}};
  // The case of the extension doesn't matter: `a.JPG` gives `.jpg` and so `jpeg`.
  const std::string extension = to_lower(std::filesystem::path(path).extension().string());
  for (const auto& [name, format] : kFormats) {
    if (name == extension) return format;
  }
  return std::nullopt;
}

// What the bytes say goes before what the name says: a PNG called `a.JPG` is reported as `png
// (from header)`. The name's format serves only when no header could be read.
ToolOutput describe_image(const std::string& path, std::string_view format,
                          WorkspacePort& workspace) {
  const std::string about = "Read " + path;
  const auto stat = in_workspace(about, [&] { return workspace.stat(path); });
  if (!stat.exists) throw ToolError(ToolError::Kind::failed, about + ": file does not exist");
  if (!stat.is_file) throw ToolError(ToolError::Kind::failed, about + ": not a regular file");

  Json size = stat.size_bytes;  // null when nobody knows
  std::optional<ImageHeader> header;
  // Only images of 1 byte to 1 MiB are loaded. A larger one keeps the size from `stat` and is
  // described by its name.
  if (stat.size_bytes > 0 && stat.size_bytes <= kMostImageBytes) {
    const std::string bytes = in_workspace(about, [&] { return workspace.read_file(path); });
    // The count of the bytes just read replaces the one from `stat`, so size and header describe
    // the same contents.
    size = bytes.size();
    header = read_image_header(bytes);
  } else if (stat.size_bytes == 0 && workspace.is_remote()) {
    size = nullptr;  // not every server says it
  }
  // Must come before the next line, after which `header` is set in either case.
  const std::string_view source = header ? "header" : "extension";
  if (!header) header = {.format = format};
  // A width of 0 stands for unknown dimensions, as in the header made up from the name; the text
  // then says so and the structured width and height are null.
  const bool measured = header->width > 0;

  std::string text = about + ": ";
  text.append(header->format).append(" (from ").append(source).append("), ");
  text += size.is_null() ? "size unreported, " : write_json(size) + " bytes, ";
  text += measured ? std::to_string(header->width) + "x" + std::to_string(header->height) + " px"
                   : "dimensions unavailable";
  text +=
      ". Metadata only; no pixels were attached. Use `InspectImage` with this path if available, "
      "or "
      "attach the image to the conversation.";
  return {.text = std::move(text),
          .structured = Json{{"kind", "image"},
                             {"path", path},
                             {"format", header->format},
                             {"format_source", source},
                             {"size_bytes", size},
                             {"width", measured ? Json(header->width) : Json()},
                             {"height", measured ? Json(header->height) : Json()},
                             {"suggested_tool", "InspectImage"}}};
}

LineWindow window_of(const Json& arguments) {
  // The first name that is present wins, even with a useless value: `start_line` 2.5 with `offset`
  // 7 starts at 1, not at 7. A start of 0 is raised to 1.
  const Json& start = first_member(arguments, {"start_line", "offset"});
  const std::uint64_t first = std::max<std::uint64_t>(start.natural().value_or(1), 1);
  // An end line makes `limit` meaningless: end 2500 with limit 5 shows 1 to 2500. An end before
  // the start gives one line, so 10 to 5 becomes 10 to 10.
  if (const auto last = arguments["end_line"].natural()) return {first, std::max(*last, first)};
  const std::uint64_t more = count_argument(arguments, "limit", 800, 2000) - 1;
  // Bounded so that the sum can't wrap round: from the largest 64-bit number 0 more lines are
  // left, and the window is that one line.
  return {first, first + std::min(more, std::numeric_limits<std::uint64_t>::max() - first)};
}

// Whether there was anything to cut.
bool cut_middle(std::string& text) {
  constexpr std::string_view kCut = "\n… [output truncated] …\n";
  // 24 is the length of `kCut` in characters and must change with it: 2 × 23,988 + 24 = 48,000,
  // exactly the limit.
  constexpr std::size_t kKept = (kMostCharacters - 24) / 2;
  if (count_characters(text) <= kMostCharacters) return false;
  // Copied before `text` shrinks, since a view would point at characters that the appending
  // overwrites.
  const std::string end(last_characters(text, kKept));
  text.resize(first_characters(text, kKept).size());
  text.append(kCut).append(end);
  return true;
}

ToolOutput read_text(const std::string& path, LineWindow window, const ToolCtx& context) {
  WorkspaceLineRead read;
  try {
    read = context.workspace.read_lines(path, window, kMostCharacters);
    const bool is_whole = window.first == 1 && read.total_lines && *read.total_lines <= window.last;
    note_read(
        context, path,
        is_whole && !read.truncated ? std::optional<std::string_view>(read.content) : std::nullopt);
  } catch (const WorkspaceError& error) {
    // EILSEQ marks contents that are no valid UTF-8. Only then is a PDF reader worth suggesting; a
    // missing `.pdf` gets the plain error.
    const bool is_no_text = error.system_error == EILSEQ;
    const bool is_pdf = is_no_text && to_lower(path).ends_with(".pdf");
    throw ToolError(ToolError::Kind::failed, "Read " + path + ": " +
                                                 (is_no_text ? error.detail : error.what()) +
                                                 (is_pdf ? ". Use `ReadPdf` if available." : ""));
  }
  const auto details = [&](std::uint64_t first, std::uint64_t last, bool truncated) {
    Json details{{"path", path},
                 {"start_line", first},
                 {"end_line", last},
                 {"total_lines", read.total_lines}};
    if (truncated) details.set("truncated", true);
    return details;
  };
  if (read.total_lines == 0) {
    return {.text = "File " + path + " is empty (0 lines).", .structured = details(0, 0, false)};
  }
  if (read.total_lines && window.first > *read.total_lines) {
    return ToolOutput::error("Read " + path + ": start_line " + std::to_string(window.first) +
                             " exceeds total lines (" + std::to_string(*read.total_lines) + ").");
  }
  const auto lines = split_lines(read.content);
  // Counted from the lines that came, not from the window: a file of 2 lines shows 1-2 although
  // 800 were allowed. At least one is counted, or the range would end before its start.
  const std::uint64_t last = window.first + std::max<std::uint64_t>(lines.size(), 1) - 1;
  std::string text =
      "Showing lines " + std::to_string(window.first) + "-" + std::to_string(last) +
      (read.total_lines ? " of " + std::to_string(*read.total_lines) + " (" + path + "):\n"
                        : " (" + path + "; total lines unknown):\n");
  for (std::uint64_t number = window.first; const std::string_view line : lines) {
    text.append(std::to_string(number++)).append(": ").append(line).append("\n");
  }
  // Added before the cutting, so that this mark lies in the end that is kept.
  if (read.truncated) text += "… [range truncated]\n";
  const bool cut = cut_middle(text);
  return {.text = std::move(text),
          .structured = details(window.first, last, read.truncated || cut)};
}

class ReadTool final : public KernelTool {
 public:
  std::string name() const override { return "Read"; }
  std::string description() const override {
    return "Read a UTF-8 text file from the workspace with optional 1-based line range "
           "(`start_line`, `end_line` or `offset`/`limit`). Returns line-numbered content for "
           "text, or metadata and viewing guidance for PNG, JPEG, GIF, WebP and BMP images.";
  }
  Json input_schema() const override {
    using namespace schema;
    return members({{"path", described(kText, "Workspace-relative or absolute file path.")},
                    {"start_line", described(kCount, "Optional 1-based start line (inclusive).")},
                    {"offset", described(kCount, "1-based alias for start_line.")},
                    {"end_line", described(kCount, "Optional 1-based end line (inclusive).")},
                    {"limit", described(kCount, "Optional max lines to read (default 800).")}},
                   {"path"});
  }
  bool concurrency_safe(const Json&, const EngineSettings&) const override { return true; }
  std::vector<std::string> paths_read(const Json& arguments) const override {
    return {std::string(path_argument(arguments).value_or(""))};
  }
  std::string display_description(const Json& arguments) const override {
    return "Read " + std::string(path_argument(arguments).value_or("file"));
  }

  ToolOutput execute(const Json& arguments, const ToolCtx& context) const override {
    const std::string path = required_path(arguments, name(), context);
    if (const auto format = image_format(path)) {
      return describe_image(path, *format, context.workspace);
    }
    return read_text(path, window_of(arguments), context);
  }
};

}  // namespace

std::shared_ptr<const KernelTool> read_tool() { return std::make_shared<ReadTool>(); }

}  // namespace brask
