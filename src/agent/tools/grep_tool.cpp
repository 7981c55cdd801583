/*
 * Searches file contents by a regular expression and gives the matching lines. The workspace finds
 * the matches; those in files that the user keeps back, or that look like secrets nobody named,
 * are taken out before anything is counted or shown. What remains is cut to the number asked for
 * and then to a budget of bytes. Each loss on the way sets `truncated`, and most add a note for
 * the model.
 */
#include <algorithm>
#include <set>

#include "agent/permission/unnamed_secrets.h"
#include "agent/tools/builtin_tools.h"
#include "agent/tools/tool_arguments.h"
#include "base/json/schema.h"
#include "base/text/first_bytes.h"
#include "models/engine_settings.h"

namespace brask {

namespace {

// At most so many bytes, with a note when there were more.
std::string cut(std::string_view text, std::size_t most) {
  constexpr std::string_view kCut = "… [truncated]";
  if (text.size() <= most) return std::string(text);
  // The note counts towards the limit. It takes 15 bytes, so a limit of 512 leaves at most 497 for
  // the text; a limit below 15 would wrap around.
  return std::string(first_bytes(text, most - kCut.size())).append(kCut);
}

constexpr std::size_t kMostShownPattern = 512;

class GrepTool final : public KernelTool {
 public:
  std::string name() const override { return "Grep"; }
  std::string description() const override {
    return "Search text across workspace files using a regular expression. Returns `path:line: "
           "content` matches.";
  }
  Json input_schema() const override {
    using namespace schema;
    return members(
        {{"pattern", described(kText, "Regular expression to search for.")},
         {"path", described(kText, "Optional subdirectory or file path to restrict the search.")},
         {"max_matches", described(number(1, 500), "Maximum matches to return (default 100).")}},
        {"pattern"});
  }
  bool concurrency_safe(const Json&, const EngineSettings&) const override { return true; }
  std::vector<std::string> paths_read(const Json& arguments) const override {
    return {trimmed_text(arguments["path"]).value_or(".")};
  }
  std::string display_description(const Json& arguments) const override {
    return "Search for `" + cut(arguments["pattern"].text().value_or(""), kMostShownPattern) + "`";
  }

  ToolOutput execute(const Json& arguments, const ToolCtx& context) const override {
    const std::string pattern(arguments["pattern"].text().value_or(""));
    if (pattern.empty()) refuse("Grep requires a non-empty `pattern`");
    const std::string shown_pattern = cut(pattern, kMostShownPattern);
    const std::size_t most = count_argument(arguments, "max_matches", 100, 500);
    PermissionPort::FileTest is_kept;
    if (context.permissions) {
      is_kept = context.permissions->kept_files(name(), paths_read(arguments)[0], context.agent);
    }
    // Sorted, so the file named in the note doesn't depend on the order of the matches.
    std::set<std::string> secret;
    const std::filesystem::path root = context.workspace.root().text;
    const std::filesystem::path asked = root / trimmed_text(arguments["path"]).value_or("");
    // Matches in kept files vanish without a trace, and this test comes first so that such a file
    // is never named as a secret either.
    const auto is_passed_over = [&](const GrepMatch& match) {
      if (is_kept && is_kept(match.path)) return true;
      if (!is_unnamed_secret(asked, root / match.path)) return false;
      secret.insert(match.path);
      return true;
    };
    GrepResult found;
    try {
      // One more tells whether there are more. Nothing that is told depends on what stands in files
      // that the user keeps back: it could be guessed, letter by letter.
      for (std::size_t limit = most + 1;; limit *= 4) {
        // Dropped matches can leave too few, so the search is repeated with a larger limit: for
        // 100 matches it asks for 101, then 404, then 1616. It ends when enough are left or the
        // workspace has no more.
        found = context.workspace.grep(pattern, trimmed_text(arguments["path"]), limit);
        // Must be determined before matches are dropped, or a full result would look like the end
        // of the search.
        const bool is_all = found.matches.size() < limit;
        std::erase_if(found.matches, is_passed_over);
        if (is_all || found.matches.size() > most) break;
      }
      // The number of these files and the name of the first are told below, so kept ones have to
      // go here too.
      if (is_kept) std::erase_if(found.passed_over, is_kept);
    } catch (const WorkspaceError& error) {
      throw ToolError(ToolError::Kind::failed,
                      "Grep `" + shown_pattern + "`: " + cut(error.what(), kMostShownPattern));
    }
    const bool has_more = found.matches.size() > most;
    found.matches.resize(std::min(found.matches.size(), most));
    bool truncated = has_more || found.line_truncated || shown_pattern != pattern;

    std::string text;
    std::set<std::string_view> files;
    // The views point into `found.matches`, which must not change from here on. Files count even
    // if their matches don't fit into the budget.
    for (const GrepMatch& match : found.matches) files.insert(match.path);
    JsonArray shown;
    // Every match counts twice, since it also stands among the details.
    for (std::size_t budget = 84'992; GrepMatch match : found.matches) {
      std::string line = GrepMatch::preview(match.line_text);
      truncated |= line != match.line_text;
      match.line_text = std::move(line);
      Json value = to_json(match);
      const std::size_t size = write_json(value).size();
      // A match of 200 bytes as JSON takes 402 from the budget, 2 of them for separators. The
      // first that doesn't fit ends the list, so what is shown is always the beginning without
      // gaps.
      if (size >= budget / 2) break;
      budget -= 2 * size + 2;
      if (!text.empty()) text += '\n';
      text += match.path + ":" + std::to_string(match.line_number) + ": " + match.line_text;
      shown.push_back(std::move(value));
    }
    const auto add_note = [&](const std::string& note) {
      text += (text.empty() ? "... (" : "\n... (") + note + ")";
      truncated = true;
    };
    if (found.matches.empty()) text = "No matches for `" + shown_pattern + "`.";
    if (shown.size() < found.matches.size()) {
      add_note("output byte limit; showing " + std::to_string(shown.size()) + " of " +
               std::to_string(found.matches.size()) + " matches");
    }
    // Said whenever there is such a test, whether or not it dropped a match, because the
    // difference would reveal something about those files.
    if (is_kept) add_note("files that the user keeps back aren't searched");
    if (!secret.empty()) {
      add_note(said_of_secret_matches(*secret.begin()));
    }
    if (has_more) add_note("capped at " + std::to_string(most) + " matches");
    if (!has_more && !found.passed_over.empty()) {
      add_note(std::to_string(found.passed_over.size()) +
               " files weren't searched, since they are larger than 8 MB or no UTF-8 text, such as "
               "PDFs and office documents: the first is " +
               found.passed_over.front());
    }
    if (found.has_given_up) add_note(std::string(kSearchGaveUp));

    // A short form for the details, made before the text is moved into the answer. There,
    // `shown_matches` has to stand before `matches`, which empties the array.
    const std::string result = cut(text, 1024);
    truncated |= result != text;
    return {.text = std::move(text),
            .structured = Json{{"pattern", shown_pattern},
                               {"file_count", files.size()},
                               {"total_matches", found.matches.size()},
                               {"shown_matches", shown.size()},
                               {"matches", std::move(shown)},
                               {"result", result},
                               {"truncated", truncated}}};
  }
};

}  // namespace

std::shared_ptr<const KernelTool> grep_tool() { return std::make_shared<GrepTool>(); }

}  // namespace brask
