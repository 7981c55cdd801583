/*
 * Offers the entries of chief_calls() to an agent as tools. Mounting notes whether the session has
 * a working directory here, and gives a Chief his context. Before a turn the set of tools is made
 * anew if the mode has changed between reading only and not. A tool holds just references to the
 * desk and its call; it runs the call and translates failures into tool errors.
 */
#include "work/chief/chief_tools.h"

#include "agent/tool_effects.h"
#include "base/json/first_member.h"
#include "base/text/utf8.h"
#include "work/chief/chief_calls.h"
#include "work/chief/chief_context.h"
#include "work/chief/records/chief_failure.h"

namespace brask {

namespace {

class ChiefTool final : public KernelTool {
 public:
  ChiefTool(const ChiefDesk& desk, const ChiefCall& definition) : desk_(desk), it_(definition) {}

  std::string name() const override { return it_.name; }
  std::string description() const override { return it_.description; }
  Json input_schema() const override { return it_.schema; }
  bool is_deferred() const override { return true; }
  bool concurrency_safe(const Json&, const CorvaleConfig&) const override { return true; }

  std::vector<PermissionIntent> permission_intents(const Json& arguments,
                                                   const CorvaleConfig&) const override {
    constexpr std::size_t kLongest = 120;
    // What changes no files needs no permission.
    if (changes_no_files(effect_of(it_.name))) return {};
    // Names the subject for whoever is asked, cut to 120 characters. Without any of these members
    // it is empty, and the name of the tool has to do.
    const auto about = first_text(arguments, {"title", "missionId", "workerId"});
    return {CustomIntent{it_.name, std::string(first_characters(about.value_or(""), kLongest))}};
  }

  ToolOutput execute(const Json& arguments, const ToolCtx& context) const override {
    try {
      // The directory is dereferenced unchecked: before_turn() hands out tools only where there
      // was one at mounting.
      Json answer = it_.run(desk_, arguments, {*context.config.workdir.here(), context.session_id});
      // Members in braces are initialised from left to right, so the text is written before the
      // answer is moved away.
      return {.text = write_json_pretty(answer), .structured = std::move(answer)};
    } catch (const ChiefFailure& failure) {
      // Only a fault in the arguments is reported as such; a draft that isn't found, for example,
      // is a plain failure.
      const bool is_invalid = failure.fault == ChiefFault::invalid;
      throw ToolError(is_invalid ? ToolError::Kind::invalid_arguments : ToolError::Kind::failed,
                      failure.what());
    } catch (const Failure& failure) {
      throw ToolError(ToolError::Kind::failed, failure.what());
    }
  }

 private:
  const ChiefDesk& desk_;
  // Refers to the entry in chief_calls(), which has to last as long as the tool.
  const ChiefCall& it_;
};

class ChiefTools final : public KernelExtension {
 public:
  explicit ChiefTools(const ChiefDesk& desk) : desk_(desk) {}

  std::string_view id() const override { return "brask-super-agent"; }

  void on_mount(ExtensionMountCtx& session) override {
    is_here_ = session.config.workdir.here().has_value();
    if (session.config.place.is_chief) session.append_system_prompt(chief_context(desk_));
  }

  void before_turn(BeforeTurnCtx& turn) override {
    // `only_reads_` is empty before the first turn and so equals neither mode: the tools are
    // always set once. Later turns in the same mode leave `turn.tools` untouched.
    if (!is_here_ || only_reads_ == turn.only_reads) return;
    only_reads_ = turn.only_reads;
    turn.tools.emplace();
    for (const ChiefCall& each : chief_calls()) {
      // A mode that only reads gets just the calls that change no files.
      if (!turn.only_reads || changes_no_files(effect_of(each.name))) {
        turn.tools->push_back(std::make_shared<ChiefTool>(desk_, each));
      }
    }
  }

 private:
  const ChiefDesk& desk_;
  bool is_here_ = false;
  std::optional<bool> only_reads_;  // of the tools that the session has
};

}  // namespace

std::shared_ptr<KernelExtension> chief_tools(const ChiefDesk& desk) {
  return std::make_shared<ChiefTools>(desk);
}

}  // namespace brask
