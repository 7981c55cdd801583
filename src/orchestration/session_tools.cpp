#include "orchestration/session_tools.h"

#include "agent/tool_effects.h"
#include "base/json/first_member.h"
#include "base/text/fill_in.h"
#include "base/text/joined.h"
#include "base/text/utf8.h"
#include "models/engine_settings.h"
#include "orchestration/loopback_access.h"

namespace brask {

namespace {

using Tools = std::vector<ToolSet::Tool>;

class SessionTool final : public KernelTool {
 public:
  SessionTool(const ToolHost& host, const ServerTool& tool) : host_(host), it_(tool) {}

  std::string name() const override { return it_.name; }
  std::string description() const override { return it_.description; }
  Json input_schema() const override { return it_.input_schema; }
  bool is_deferred() const override { return true; }
  std::string display_description(const Json& arguments) const override {
    const std::string question = question_about(it_.name);
    return question == it_.name ? KernelTool::display_description(arguments) : question;
  }
  bool concurrency_safe(const Json&, const EngineSettings&) const override { return true; }

  std::vector<PermissionIntent> permission_intents(const Json& given,
                                                   const EngineSettings&) const override {
    constexpr std::size_t kLongest = 120;
    if (changes_no_files(effect_of(it_.name))) return {};
    // As the tool will understand them, or what the user has said would hold for one spelling only.
    Json completed = given;
    if (it_.complete) it_.complete(ToolCaller(), completed);
    const Json& arguments = completed;
    const Json& about = first_member(
        arguments, {"title", "prompt", "tool", "jobId", "missionId", "workerId", "profileId"});
    const std::string shown(first_characters(about.text().value_or(""), kLongest));
    std::vector<PermissionIntent> intents{CustomIntent{it_.name, shown}};
    // Another agent may be free to do what it's told: so the user sees all of that, and who has
    // allowed one task hasn't allowed the next of the same title.
    std::vector<std::string> told;
    for (const char* name : {"prompt", "content", "summary", "doneMeans"}) {
      const auto text = arguments[name].text();
      if (text && !text->empty()) told.emplace_back(*text);
    }
    if (const std::string all = joined(told, "\n\n"); !all.empty() && all != shown) {
      intents.push_back(CustomIntent{"tell_agent", all});
    }
    // Sessions have another tool for this, and what the user has said of a Spark holds for both.
    if (it_.name == "spark_invoke_tool") {
      const auto spark = trimmed_text(arguments["sparkId"]),
                 tool = trimmed_text(arguments["toolName"]);
      intents.push_back(
          CustomIntent{"invoke_spark_tool", spark.value_or("") + ":" + tool.value_or("")});
    }
    return intents;
  }

  ToolOutput execute(const Json& arguments, const ToolCtx& context) const override {
    const auto workspace = context.config.workdir.here();
    const auto root = workspace ? canonical_root(workspace->native()) : std::nullopt;
    if (!root) throw ToolError(ToolError::Kind::failed, "The workspace isn't on this machine");
    try {
      Json answer = host_.call({*root, context.session_id}, it_.name,
                               arguments.is_null() ? Json(JsonObject()) : arguments);
      const auto text = answer.text();
      return {.text = text ? std::string(*text) : write_json_pretty(answer),
              .structured = std::move(answer)};
    } catch (const JsonRpcError& error) {
      throw ToolError(ToolError::Kind::failed,
                      fill_in("MCP error {}: {}", error.code, error.what()));
    }
  }

 private:
  const ToolHost& host_;
  const ServerTool& it_;
};

struct Offered {
  Tools all;
  Tools reading;
};

class SessionTools final : public KernelExtension {
 public:
  explicit SessionTools(std::shared_ptr<const Offered> offered) : offered_(std::move(offered)) {}

  std::string_view id() const override { return "brask-orchestration"; }

  void on_mount(ExtensionMountCtx& session) override {
    is_here_ = session.config.workdir.here().has_value();
  }

  void before_turn(BeforeTurnCtx& turn) override {
    if (!is_here_ || only_reads_ == turn.only_reads) return;
    only_reads_ = turn.only_reads;
    turn.tools = turn.only_reads ? offered_->reading : offered_->all;
  }

 private:
  const std::shared_ptr<const Offered> offered_;
  bool is_here_ = false;
  std::optional<bool> only_reads_;  // of the tools that the session has
};

}  // namespace

std::function<std::shared_ptr<KernelExtension>()> session_tools(const ToolHost& host) {
  const auto offered = std::make_shared<Offered>();
  for (const ServerTool& tool : host.tools()) {
    offered->all.push_back(std::make_shared<SessionTool>(host, tool));
    if (changes_no_files(effect_of(tool.name))) offered->reading.push_back(offered->all.back());
  }
  return [offered] { return std::make_shared<SessionTools>(offered); };
}

}  // namespace brask
