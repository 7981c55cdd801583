/*
 * Lets an agent read and search a fixed set of texts held in memory, without touching the file
 * system. One class serves as both tools: `searches_` decides whether a pattern is required, and
 * reading is a search for the empty text, which is found in every line. Both tools share the same
 * constant texts and keep them alive through their pointers.
 */
#include "agent/tool.h"
#include "base/text/fill_in.h"
#include "base/text/first_bytes.h"
#include "base/text/lines.h"
#include "sparks/agents/run_inputs.h"

namespace brask {

namespace {

constexpr std::size_t kMostLines = 200;
constexpr std::size_t kMostBytes = 16 * 1024;

class ContextTool final : public KernelTool {
 public:
  ContextTool(std::string name, bool searches, std::shared_ptr<const ContextFiles> files)
      : name_(std::move(name)), searches_(searches), files_(std::move(files)) {}

  std::string name() const override { return name_; }
  std::string description() const override {
    return fill_in("{} the current Spark turn's named context files only", name_);
  }
  Json input_schema() const override {
    const Json text = {{"type", "string"}};
    return {
        {"type", "object"},
        {"properties",
         {{"path", text}, {"pattern", text}, {"offset", {{"type", "integer"}, {"minimum", 0}}}}},
        {"required", searches_ ? JsonArray{"path", "pattern"} : JsonArray{"path"}}};
  }

  ToolOutput execute(const Json& arguments, const ToolCtx&) const override {
    // The path is no more than a key of the map and has to match exactly. One that is missing or
    // no text is looked up as "".
    const auto file = files_->find(std::string(arguments["path"].text().value_or("")));
    if (file == files_->end()) fail("Unknown turn context file");
    const auto pattern = searches_ ? arguments["pattern"].text() : "";
    if (!pattern) fail("Missing search pattern");
    // Counts lines of the text, not matches: with an offset of 10, a search begins at the eleventh
    // line.
    std::uint64_t skipped = arguments["offset"].natural().value_or(0);
    std::string found;
    std::size_t count = 0;
    for (const std::string_view line : split_lines(file->second)) {
      if (skipped > 0) {
        --skipped;
      } else if (line.find(*pattern) != line.npos) {
        // The loop ends once the limit is reached, so this subtraction cannot wrap. A line that is
        // too long for the rest is cut, and its newline can bring the result to one byte over the
        // limit.
        found += first_bytes(line, kMostBytes - found.size());
        found += '\n';
        if (++count == kMostLines || found.size() >= kMostBytes) break;
      }
    }
    return {.text = std::move(found)};
  }

 private:
  [[noreturn]] static void fail(const char* why) { throw ToolError(ToolError::Kind::failed, why); }

  const std::string name_;
  const bool searches_;
  const std::shared_ptr<const ContextFiles> files_;
};

}  // namespace

std::vector<ToolSet::Tool> context_tools(std::shared_ptr<const ContextFiles> files) {
  return {std::make_shared<ContextTool>("Read", false, files),
          std::make_shared<ContextTool>("Grep", true, files)};
}

}  // namespace brask
