/*
 * Wraps the host's tools as kernel tools and gives a session's turns either the full list or the
 * list of those that change no files. Both lists are built once, when session_tools() runs, and
 * shared by the extensions that its function makes. on_mount() has to come before before_turn():
 * until it has found a workspace on this machine, the turn's tools are left as they are. A call
 * goes straight to ToolHost::call(), which checks the arguments.
 */
#include "orchestration/session_tools.h"

#include "agent/tool_effects.h"
#include "base/net/url.h"
#include "base/text/fill_in.h"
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
    // question_about() gives the bare name back for a tool without a question of its own; the
    // kernel's usual text serves then.
    return question == it_.name ? KernelTool::display_description(arguments) : question;
  }
  bool concurrency_safe(const Json&, const EngineSettings&) const override { return true; }

  Intents permission_intents(const Json& given, const EngineSettings&) const override {
    // As the tool will understand them, or what the user has said would hold for one spelling only.
    Json arguments = given;
    // This caller has no session, so a completion that takes its value from one, as that of the
    // job tools, adds nothing here.
    if (it_.complete) it_.complete(ToolCaller(), arguments);
    return it_.intents_for(ToolCaller(), arguments);
  }

  ToolOutput execute(const Json& arguments, const ToolCtx& context) const override {
    const auto workspace = context.config.workdir.here();
    const auto root = workspace ? canonical_root(workspace->native()) : std::nullopt;
    if (!root) throw ToolError(ToolError::Kind::failed, "The workspace isn't on this machine");
    try {
      ToolCaller caller{*root, context.session_id};
      // Only a model behind a loopback address is named to the tools; worker_start hands it on as
      // the new worker's local_model.
      if (is_loopback_url(context.config.address())) caller.model = context.config.catalog_model_id;
      // The caller gets no allows function, so the host asks nobody on this path. Null arguments
      // become {} for the schema check.
      Json answer =
          host_.call(caller, it_.name, arguments.is_null() ? Json(JsonObject()) : arguments);
      const auto text = answer.text();
      // The text is copied before the answer is moved from, since a braced list is initialised in
      // order.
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
    // only_reads_ is empty at first and then equals neither value, so the first turn sets the
    // tools. After that only a change does: of the turns false, false, true, the first and the
    // third set them.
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
