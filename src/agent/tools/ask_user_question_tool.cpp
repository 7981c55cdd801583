/*
 * Puts questions with optional choices to the user and gives the answers back to the model. The
 * arguments are read into question items first, and only when all of them hold does
 * `context.user_input` get to ask. Its response then becomes the output. A missing user and a
 * cancelled prompt come back as error outputs, while other failures while asking are thrown on as
 * ToolError.
 */
#include <algorithm>

#include "agent/nobody_to_ask.h"
#include "agent/tools/builtin_tools.h"
#include "agent/tools/tool_arguments.h"
#include "base/json/schema.h"

namespace brask {

namespace {

std::vector<UserQuestionOption> read_options(const Json& options) {
  std::vector<UserQuestionOption> read;
  if (!options.array()) return read;
  for (const Json& option : *options.array()) {
    // An option may be a bare string instead of an object: "Yes" and {"label": "Yes"} give the
    // same label.
    const auto label = trimmed_text(option.text() ? option : option["label"]);
    // An option without a usable label is dropped, not refused, so the list may end up shorter
    // than it was sent, or empty.
    if (!label) continue;
    read.push_back({*label, std::optional<std::string>(option["description"].text())});
  }
  return read;
}

UserQuestionItem read_question(const Json& value) {
  const auto question = trimmed_text(value["question"]);
  // `question` is dereferenced right below, so refuse must not return.
  if (!question) refuse("each question must have non-empty `question`");
  // Both spellings are taken, though the schema names only `multi_select`. Without either, one
  // choice is allowed.
  return {.question = *question,
          .options = read_options(value["options"]),
          .multi_select =
              first_member(value, {"multi_select", "multiSelect"}).boolean().value_or(false)};
}

class AskUserQuestionTool final : public KernelTool {
 public:
  std::string name() const override { return "AskUserQuestion"; }
  std::string description() const override {
    return "Ask the user one or more structured questions (with optional choices) and wait for "
           "their reply.";
  }
  Json input_schema() const override {
    using namespace schema;
    return members(
        {{"questions",
          filled_list_of(Json{
              {"type", "object"},
              {"properties",
               {{"question", kText},
                {"multi_select", kYesOrNo},
                {"options", list_of(Json{{"type", "object"},
                                         {"properties", {{"label", kText}, {"description", kText}}},
                                         {"required", JsonArray{"label"}}})}}},
              {"required", JsonArray{"question"}}})}},
        {"questions"});
  }
  std::string display_description(const Json&) const override {
    return "Ask user for clarification";
  }

  ToolOutput execute(const Json& arguments, const ToolCtx& context) const override {
    // Comes before the arguments are looked at, so that even a malformed call learns that nobody
    // is there.
    if (!context.user_input) return ToolOutput::error(NobodyToAsk().what());
    const JsonArray* questions = arguments["questions"].array();
    if (!questions || questions->empty()) refuse("AskUserQuestion requires non-empty `questions`");
    std::vector<UserQuestionItem> items;
    // Reads every question before the user sees one; a single bad item ends the whole call.
    std::ranges::transform(*questions, std::back_inserter(items), read_question);

    UserQuestionResponse response;
    try {
      response = context.user_input->ask_user(context.call_id, items);
    } catch (const NobodyToAsk& nobody) {
      // That nobody is there may also turn out only on asking. The model gets an error to read, as
      // above.
      return ToolOutput::error(nobody.what());
    } catch (const Failure& failure) {
      throw ToolError(ToolError::Kind::failed, failure.what());
    }
    if (response.cancelled) return ToolOutput::error("User cancelled the question prompt.");
    // The model's text holds just the answers; the whole response goes along as structured data.
    const Json structured = to_json(response);
    return {.text = write_json_pretty(structured["answers"]), .structured = structured};
  }
};

}  // namespace

std::shared_ptr<const KernelTool> ask_user_question_tool() {
  return std::make_shared<AskUserQuestionTool>();
}

}  // namespace brask
