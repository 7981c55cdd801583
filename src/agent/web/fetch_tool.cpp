/*
 * Fetches one URL and turns the reply into text for the agent. `execute` settles the address and
 * the budget, `get` makes the request and repeats it after passing failures, and `show` chooses
 * the form by status, content type and first bytes: PDF text, a notice about a binary file, an
 * excerpt of an error page, plain text or Markdown. The order of the tests in `show` matters, as
 * PDFs and binary files have to be sorted out before `decode_page` treats the body as text.
 */
#include <algorithm>
#include <array>

#include "agent/tools/tool_arguments.h"
#include "agent/truncate_middle.h"
#include "agent/web/download.h"
#include "agent/web/pdf_text.h"
#include "agent/web/readable_html.h"
#include "agent/web/web_tools.h"
#include "base/json/schema.h"
#include "base/net/http_status.h"
#include "base/text/ascii.h"
#include "base/text/contains_any.h"
#include "base/text/fill_in.h"
#include "base/text/image_header.h"
#include "base/text/numbers.h"
#include "base/text/trim.h"
#include "models/engine_settings.h"

namespace brask {

namespace {

using std::chrono::milliseconds;

// 20 times 1,048,576 bytes. The message in `execute` names the 20 MiB in words, so both have to
// change together.
constexpr std::size_t kLargestPage = 20 << 20;
constexpr int kMostRetries = 2;
// Caps each wait, also one the server asked for: a Retry-After of 5 gives 5000 ms, and then 2500
// ms are slept.
constexpr milliseconds kLongestPause{2500};

// Feeds and the like: they would be a heap of words as a page, without their links.
bool is_other_xml(std::string_view text) {
  // XHTML may begin with an XML declaration too, so a sign of HTML in the first 512 bytes decides
  // before the roots are compared. These are tried at the very start, so the caller has to remove
  // leading spaces first.
  const std::string begin = to_lower(text.substr(0, 512));
  if (begin.find("<html") != begin.npos || begin.find("<!doctype html") != begin.npos) return false;
  constexpr std::array<std::string_view, 6> kRoots = {"<?xml", "<feed", "<rss",
                                                      "<rdf",  "<svg",  "<urlset"};
  return std::ranges::any_of(kRoots,
                             [&](std::string_view root) { return begin.starts_with(root); });
}

// What `get` hands to `show`. `content_type` is in lower case, which the searches in `show` rely
// on. `retries` is 0 when the first attempt served.
struct Page {
  HttpHead head;
  std::string content_type;
  std::string body;
  int retries = 0;
};

// An invalid request, a bad certificate or too large a body would come out the same again. Every
// other kind counts as worth repeating, also one that is added to the enum later.
bool is_transient(const HttpError& error) {
  using enum HttpError::Kind;
  return error.kind != invalid_request && error.kind != certificate && error.kind != too_large;
}

// How long the server wants us to wait, in whole seconds.
milliseconds asked_pause(const HttpHead& head) {
  // A missing header counts as 0, and so does a value that is no number; then the pause of `get`
  // stands. Limiting to 10 before multiplying keeps a huge number from overflowing.
  const auto seconds =
      parse_number<std::uint64_t>(trim(head.header("Retry-After").value_or(""))).value_or(0);
  return milliseconds(std::min<std::uint64_t>(seconds, 10) * 1000);
}

// Makes at most three requests, each from the original `url`, so redirects are followed and judged
// anew. A reply with a status in `kPassing` is dropped and asked for again, but the last one is
// returned with its body, so that `show` can report it. HttpError gets out on the last attempt or
// when it isn't transient. A ToolError, as for a refused redirect, isn't caught here and ends the
// attempts at once.
Page get(const std::string& url, const KernelTool& tool, const ToolCtx& context, Duration limit) {
  constexpr std::string_view kAccept =
      "text/html,application/xhtml+xml,application/pdf,application/json,text/plain;q=0.9,*/*;q=0.8";
  constexpr int kPassing[] = {408, 429, 500, 502, 503, 504};
  const HttpClient client = research_client(context.config, std::chrono::seconds(30));
  for (Page page;; ++page.retries) {
    // Doubles with each repeat: 350 ms before the second request, 700 ms before the third.
    milliseconds pause = milliseconds(350) * (1 << page.retries);
    try {
      const HttpReply reply = fetch(client,
                                    {.url = url,
                                     .headers = {{"User-Agent", std::string(kResearchUserAgent)},
                                                 {"Accept", std::string(kAccept)}},
                                     .accept_compressed = true},
                                    tool, context);
      page.head = wait_for(reply.head());
      const bool passes = std::ranges::find(kPassing, page.head.status) != std::end(kPassing);
      if (!passes || page.retries == kMostRetries) {
        page.content_type = to_lower(page.head.header("Content-Type").value_or(""));
        // An HttpError in the middle of the body also leads to another attempt, except
        // `too_large`, which goes up to `execute`. Running out of `limit` throws a ToolError
        // instead and isn't repeated.
        page.body = load_within(limit, url, [&] { return reply.read_all(kLargestPage); });
        return page;
      }
      pause = std::max(pause, asked_pause(page.head));
    } catch (const HttpError& error) {
      if (page.retries == kMostRetries || !is_transient(error)) throw;
    }
    sleep_for(std::min(pause, kLongestPause));
  }
}

// The phrases have to be in lower case, as the text is lowered before the search. For the HTML
// pages in `show` the status is 2xx, so there the phrases alone decide.
bool looks_like_bot_wall(int status, std::string_view text) {
  constexpr int kWalls[] = {401, 403, 429, 451};
  return std::ranges::find(kWalls, status) != std::end(kWalls) ||
         contains_any(to_lower(text), {"cf-browser-verification", "just a moment...",
                                       "enable javascript and cookies to continue",
                                       "attention required! | cloudflare", "verify you are human",
                                       "access denied"});
}

// `extract_pdf` gets the budget itself, so its text isn't cut again here. The details go along
// only with a success; a Failure becomes an error result with nothing but the message.
ToolOutput pdf_output(const std::string& url, const Page& page, std::size_t budget, Json details) {
  try {
    PdfReport report = extract_pdf(page.body, {.most_characters = budget});
    details.set("content_type", "application/pdf");
    details.set("pageCount", report.page_count);
    details.set("pagesExtracted", JsonArray(report.extracted.begin(), report.extracted.end()));
    details.set("pagesNeedingOcr", JsonArray(report.needs_ocr.begin(), report.needs_ocr.end()));
    return {.text = std::move(report.text), .structured = std::move(details)};
  } catch (const Failure& failure) {
    return ToolOutput::error("WebFetch " + url +
                             " returned PDF but extraction failed: " + failure.what());
  }
}

// Such as a Word document, an archive or a picture.
bool is_no_text(const Page& page) {
  constexpr std::size_t kBeginning = 8192;
  const std::string_view begin = std::string_view(page.body).substr(0, kBeginning);
  // In UTF-16 each ASCII letter carries a zero byte: "A" is 41 00 in little-endian order. So a
  // zero byte tells of a binary file only if neither a byte order mark nor the type speaks of
  // UTF-16.
  const bool is_wide = begin.starts_with("\xFF\xFE") || begin.starts_with("\xFE\xFF") ||
                       page.content_type.find("utf-16") != std::string::npos;
  return (!is_wide && begin.find('\0') != begin.npos) || begin.starts_with("PK\x03\x04") ||
         read_image_header(begin);
}

ToolOutput show(const std::string& url, const Page& page, std::size_t budget) {
  const int status = page.head.status;
  Json details{{"url", url},
               {"status", status},
               {"content_type", page.content_type},
               {"retries", page.retries}};
  // Either sign is enough, since a server may send a PDF under a general type. With an error
  // status it isn't extracted, but reported as an error below.
  const bool is_pdf = page.content_type.find("application/pdf") != std::string::npos ||
                      page.body.starts_with("%PDF");
  if (status / 100 == 2 && is_pdf) return pdf_output(url, page, budget, std::move(details));

  if (status / 100 == 2 && is_no_text(page)) {
    const auto image = read_image_header(page.body);
    return {
        .text = fill_in(
            "WebFetch {}: this is {} ({}, {} bytes), not a page. {}", url,
            image ? "an image" : "a file without text",
            page.content_type.empty() ? "no type told" : page.content_type, page.body.size(),
            image ? "Look at it with `InspectImage`." : "Download it with a command to read it."),
        .structured = std::move(details),
        .is_error = true};
  }
  const std::string text = decode_page(page.body, page.content_type);
  if (status / 100 != 2) {
    const bool needs_browser = looks_like_bot_wall(status, text);
    details.set("needs_browser", needs_browser);
    constexpr std::string_view kHint =
        "\n[Gleed Fallback Hint] Target blocked plain HTTP or requires login/anti-bot clearance. "
        "Use Brask's built-in Gleed/Pellwick browser read-only tool (`workflow_read_url` if "
        "mounted) to inspect this URL.";
    // An error page is cut at 2000 whatever the budget is, and the hint stands before it, out of
    // reach of the cut.
    return {.text = "WebFetch " + url + ": HTTP " + status_text(status) +
                    std::string(needs_browser ? kHint : "") + "\n" + truncate_middle(text, 2000),
            .structured = std::move(details),
            .is_error = true};
  }
  // "html" is also found in application/xhtml+xml. Under another type, text that begins with a tag
  // is taken for a page unless it is a feed or the like: an RSS feed sent as application/xml stays
  // as it is.
  const bool is_html = page.content_type.find("html") != std::string::npos ||
                       (trim_start(text).starts_with('<') && !is_other_xml(trim_start(text)));
  if (!is_html) {
    details.set("needs_browser", false);
    return {.text = truncate_middle(text, budget), .structured = std::move(details)};
  }
  const ReadableHtml readable = extract_readable_html(text, url);
  const bool needs_browser = readable.js_only || looks_like_bot_wall(status, text);
  details.set("title", readable.title);
  details.set("description", readable.description);
  details.set("figures", to_json(readable.figures));
  details.set("needs_browser", needs_browser);
  constexpr std::string_view kHint =
      "\n\n[Gleed Fallback Hint] Page appears JS-rendered or anti-bot protected. Use Brask's "
      "built-in Gleed/Pellwick read-only browser tool (`workflow_read_url` if mounted) to fetch "
      "the rendered DOM.";
  // The hint is added after cutting, so it is never lost, but the result may be longer than the
  // budget by its length.
  return {
      .text = truncate_middle(readable.markdown, budget) + std::string(needs_browser ? kHint : ""),
      .structured = std::move(details)};
}

// The only state it adds is a constant limit for reading a body, so calls that run side by side
// share nothing here that changes.
class WebFetchTool final : public ResearchTool {
 public:
  WebFetchTool(bool deferred, Duration limit) : ResearchTool(deferred), limit_(limit) {}

  std::string name() const override { return "WebFetch"; }
  std::string description() const override {
    return "Fetch a public HTTP/HTTPS URL and extract clean Readability-style Markdown (headings, "
           "resolved links, filtered figures), auto-extracting PDFs with page numbers and flagging "
           "anti-bot/JS-only pages for Brask's Gleed browser fallback.";
  }
  Json input_schema() const override {
    using namespace schema;
    return members({{"url", described(kText, "HTTP or HTTPS URL to fetch.")},
                    {"max_chars", number(500, 100000)}},
                   {"url"});
  }
  Intents permission_intents(const Json& arguments, const EngineSettings&) const override {
    // Goes through the same `required_url` as `execute`, so the address that is judged is the one
    // that is requested. Redirects from there are judged in `fetch`.
    return {NetworkIntent{required_url(arguments)}};
  }
  std::string display_description(const Json& arguments) const override {
    return "Fetch " + std::string(arguments["url"].text().value_or("URL"));
  }

  ToolOutput execute(const Json& arguments, const ToolCtx& context) const override {
    const std::string url = required_url(arguments);
    // Keeps to the range in the schema even if the arguments don't: 200 becomes 500, and 200,000
    // becomes 100,000. Without a natural number it is 32,000.
    const std::size_t budget =
        std::clamp<std::uint64_t>(arguments["max_chars"].natural().value_or(32'000), 500, 100'000);
    try {
      return show(url, get(url, *this, context, limit_), budget);
    } catch (const HttpError& error) {
      if (error.kind == HttpError::Kind::too_large) {
        return ToolOutput::error("WebFetch " + url + ": response exceeded 20 MiB safety limit");
      }
      throw ToolError(ToolError::Kind::failed, error.what());
    }
  }

 private:
  static std::string required_url(const Json& arguments) {
    std::string url(trim(arguments["url"].text().value_or("")));
    if (!is_web_url(url) || url.ends_with("://")) {
      refuse("WebFetch requires an http:// or https:// `url`");
    }
    return url;
  }

  const Duration limit_;
};

}  // namespace

std::shared_ptr<const KernelTool> web_fetch_tool(bool deferred, Duration limit) {
  return std::make_shared<WebFetchTool>(deferred, limit);
}

}  // namespace brask
