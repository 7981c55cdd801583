// KernelTool: something that a model can call.
#pragma once

#include <filesystem>
#include <functional>
#include <map>
#include <memory>
#include <optional>
#include <string>
#include <variant>
#include <vector>

#include "agent/permission.h"
#include "agent/workspace_port.h"
#include "base/failure.h"
#include "base/json/json.h"

namespace brask {

struct EngineSettings;

struct ToolOutput {
  std::string text;                             // what the model gets
  std::vector<Json> images = {};                // {"type": "input_image", "image_url"}
  std::optional<std::string> full_output_path;  // where the whole text is, when this is a part
  std::optional<Json> structured = {};          // the same for programs
  bool is_error = false;
  bool looked_in_vain = false;  // a command could only look, and may have failed for that

  static ToolOutput error(std::string message) {
    return {.text = std::move(message), .is_error = true};
  }
};

// A call that gave no output. The text goes to the model.
struct ToolError : Failure {
  enum class Kind { invalid_arguments, permission_denied, failed };

  ToolError(Kind kind, const std::string& message) : Failure(prefix(kind) + message), kind(kind) {}

  const Kind kind;

 private:
  static std::string prefix(Kind kind);
};

struct ToolProgress {
  std::string message;
  std::optional<float> percentage;
};
// What a tool tells while it runs.
using ToolUpdate = std::variant<ToolProgress, Json>;

// The questions of one ask, and what the user says to them.
struct UserQuestionOption {
  std::string label;
  std::optional<std::string> description;
  static void fields(auto& f, auto& it) {
    f("label", it.label);
    f("description", it.description);
  }
};
struct UserQuestionItem {
  std::string question;
  std::vector<UserQuestionOption> options;
  bool multi_select = false;
  static void fields(auto& f, auto& it) {
    f("question", it.question);
    f("options", it.options);
    f("multiSelect", it.multi_select);
  }
};
struct UserQuestionResponse {
  std::map<std::string, Json> answers;
  bool cancelled = false;
  static void fields(auto& f, auto& it) {
    f("answers", it.answers);
    f("cancelled", it.cancelled);
  }
};

class UserInputPort {
 public:
  virtual ~UserInputPort() = default;
  // Waits for the answer. Throws Failure when there can't be one.
  virtual UserQuestionResponse ask_user(const std::string& call_id,
                                        const std::vector<UserQuestionItem>& questions) = 0;
};

// Whoever keeps copies of a workspace as it was between turns.
class CheckpointPort {
 public:
  virtual ~CheckpointPort() = default;

  enum class Boundary { before_turn, after_turn };
  // The id of the checkpoint, if one was made.
  virtual std::optional<std::string> capture_boundary(const std::string& session_id,
                                                      const std::string& turn_id,
                                                      std::uint64_t turn, Boundary boundary) = 0;
  // One is about to be made, though the session has nothing more to do. Until this is dropped,
  // whoever wants the checkpoints of the session waits.
  virtual std::shared_ptr<void> announce(const std::string& /*session_id*/) { return nullptr; }
};

// What stands at a path at one moment.
struct FileState {
  bool exists = false;
  std::optional<std::uint32_t> mode = {};   // its permissions, if anybody knows them
  std::optional<std::string> content = {};  // nothing when it can't be read, or is too large
  std::optional<std::string> link = {};     // where it leads, if it is itself a link
  std::uint64_t changed_at_ms = 0;          // when somebody last did that, if it's known
  std::filesystem::path stored_at = {};     // a file that has this content, however large it is
};

struct FileMutation {
  std::string path;  // as tools name it: from the root of the workspace, or absolute
  FileState before;
  FileState after;
};

// Whose doing something is.
struct TurnOfTool {
  std::string session_id;
  std::string turn_id;
  std::uint64_t turn_number = 0;  // from 1
  std::string tool;
  std::uint64_t begun_at_ms = 0;  // when the tool began at the earliest, if nobody heard of that
};

// Lines of a file that a tool says it has replaced. Without old ones it has made the file.
struct ToldEdit {
  std::string path;
  std::optional<std::string> old_text;
  std::string new_text;
};

// What the user has to know before a file changes that can't be kept.
std::string lost_for_good(const std::string& path, const std::exception& why);

// Whoever keeps what agents change, so that the user can look at it and take it back.
class FileMutationPort {
 public:
  virtual ~FileMutationPort() = default;
  // Right after the change. Calls of one turn may come at once.
  virtual void record(const TurnOfTool& by, FileMutation mutation) = 0;

  // Right before a file changes: keeps what it holds, for as long as the result is there. Null
  // where there is nothing to lose. `content` is what it is about to hold, nothing when it is
  // removed; `read` gives what a file holds that isn't on this machine. Throws Failure or
  // std::system_error when it can't be kept.
  using Kept = std::shared_ptr<const std::filesystem::path>;
  virtual Kept keep(const TurnOfTool& /*by*/, const std::string& /*path*/,
                    const std::optional<std::string_view>& /*content*/,
                    const std::function<std::string()>& /*read*/) {
    return nullptr;
  }

  // A tool runs that may change files without a word, such as a command, until this is dropped.
  class Watch {
   public:
    virtual ~Watch() = default;
    // The tool is about this file, and changes it by itself. Nobody else records that.
    virtual void name(const std::string& /*path*/) {}
    // It has to wait for leave, and has done nothing yet to the files named so far.
    virtual void unname() {}
    // Why what such a file holds can't come back, if so. From any thread.
    virtual std::string lost() const { return {}; }
    // The tool is done, and may have said what it did. Gives the first file named that it has
    // changed.
    virtual std::optional<std::string> end(const std::vector<ToldEdit>& /*told*/ = {}) {
      return std::nullopt;
    }
  };
  virtual std::unique_ptr<Watch> watch(const TurnOfTool& /*by*/) { return nullptr; }
  // A command is about to run. What it destroys by its own words, and nobody else keeps, is kept
  // where there is room; lost() tells of the rest. When the result is dropped, what has become of
  // that is on record. Throws Failure or std::system_error when there was room, and it can't be
  // kept all the same.
  virtual std::unique_ptr<Watch> keep_lost_by(const TurnOfTool& /*by*/,
                                              const ExecShellIntent& /*command*/) {
    return nullptr;
  }
};

// What a call has to work with.
struct ToolCtx {
  std::string session_id;
  std::filesystem::path session_directory;
  std::string turn_id;
  std::uint64_t turn_number = 0;  // from 1
  std::string call_id;
  std::string agent;  // the id of the mode
  const EngineSettings& config;
  WorkspacePort& workspace;
  // Has to hear of every file that the call has changed.
  std::function<void(FileMutation)> changed_file = [](const auto&) {};
  UserInputPort* user_input = nullptr;            // may be missing
  std::function<void(const ToolUpdate&)> update;  // from any thread
  PermissionPort* permissions = nullptr;          // may be missing
  bool unasked = false;                           // as ApprovalDecision has it
};

// Whose tool it is, when somebody else's program offers it.
struct ToolOrigin {
  std::string source;      // who brings such tools to us
  std::string name_space;  // the program, as the model reads it
  std::string local_name;  // what the program itself calls the tool

  bool operator==(const ToolOrigin&) const = default;
};

// Shared by all sessions and threads. `arguments` is what the model sent: any JSON.
class KernelTool {
 public:
  virtual ~KernelTool() = default;

  virtual std::string name() const = 0;
  virtual std::optional<ToolOrigin> origin() const { return std::nullopt; }
  virtual std::string description() const = 0;
  // A line for catalogues: the beginning of the description.
  std::string short_description() const;
  virtual Json input_schema() const = 0;

  // Not told to the model at once; it finds such tools in a catalogue.
  virtual bool is_deferred() const { return false; }
  // Whether the call may run beside others.
  virtual bool concurrency_safe(const Json& /*arguments*/, const EngineSettings& /*config*/) const {
    return false;
  }

  using Intents = std::vector<PermissionIntent>;
  virtual Intents permission_intents(const Json& /*arguments*/,
                                     const EngineSettings& /*config*/) const {
    return {};
  }
  // The files and directories that it reads without permission.
  virtual std::vector<std::string> paths_read(const Json& /*arguments*/) const { return {}; }
  // A line for the user about this call.
  virtual std::string display_description(const Json& arguments) const;

  // Throws ToolError, and Cancelled when the turn is cancelled: nothing else interrupts it.
  virtual ToolOutput execute(const Json& arguments, const ToolCtx& context) const = 0;
};

}  // namespace brask
