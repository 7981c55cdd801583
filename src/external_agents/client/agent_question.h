// AgentQuestion: what Antigravity's agent wants to know of the user, be it a form or a choice that
// comes as a request for a permission.
#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <vector>

#include "base/json/json.h"

namespace brask {

// The member of a "_meta" that warns the user.
inline constexpr std::string_view kWarning = "agy.security.warning";
// What the agent warns of in the "_meta" of something.
std::optional<std::string> security_warning(const Json& holder);

// All that can't be read or answered throws JsonRpcError, which is for the agent.
class AgentQuestion {
 public:
  // The parameters of "elicitation/create".
  static AgentQuestion of_form(const Json& params);
  // Nothing when it's an ordinary request. The only answer is the id of an option, as "selection".
  static std::optional<AgentQuestion> in(const Json& permission_request);

  // As the application shows it, and how its answers come back: by the numbers of the questions.
  Json shown() const;
  // What the agent gets, by the names of its fields.
  JsonObject answers(const Json& given) const;

 private:
  enum class Kind { single, multi, boolean, text };
  struct Choice {
    std::string label;
    std::string id;  // empty for "skip"
    std::optional<std::string> warning = {};
  };
  struct Field {
    std::string key;
    std::string title;
    std::optional<std::string> description = {};
    Kind kind = Kind::single;
    std::vector<Choice> choices = {};
    std::uint64_t least = 1;
    std::optional<std::uint64_t> most = 1;
  };

  static Field read_field(const std::string& name, const Json& schema);
  static std::vector<Choice> read_choices(const Json& schema);
  static void check_choices(Field& field);
  static void add_skip(Field& field);
  static Json answer(const Field& field, const Json& given);

  std::vector<Field> fields_;
};

}  // namespace brask
