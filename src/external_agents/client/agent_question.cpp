/*
 * Translates between an agent's questions and the ones the application can show. A form or a
 * permission request is read into fields with choices, shown gives them out as JSON, and answers
 * turns the labels that the user picked back into the ids or values the agent expects. Labels are
 * the only link between the two, so they are made distinct when the fields are read. What can't be
 * represented or doesn't fit is refused with a JSON-RPC error.
 */
#include "external_agents/client/agent_question.h"

#include <algorithm>
#include <set>

#include "base/json/elements.h"
#include "base/json/text_of.h"
#include "base/rpc/json_rpc.h"
#include "base/text/fill_in.h"
#include "base/text/trim.h"
#include "base/text/utf8.h"

namespace brask {

namespace {

constexpr std::string_view kSkip = "Skip this question";
constexpr const char* kNoChoices = "Antigravity question offered no choices";
constexpr const char* kMisfit =
    "Answer does not match an offered Antigravity choice or form constraint";

[[noreturn]] void refuse(const char* why) {
  throw JsonRpcError(JsonRpcError::kInvalidParams, "Invalid params", Json(why));
}

void add_line(std::optional<std::string>& to, const std::string& line) {
  to = to ? *to + "\n" + line : line;
}

// Such as "Run interaction_ask".
bool asks_user(const Json& name) {
  std::string_view text = trim_start(name.text().value_or(""));
  // At most one prefix is taken off, and the name has to follow directly.
  for (const std::string_view prefix : {"Run ", "Running "}) {
    if (!text.starts_with(prefix)) continue;
    text.remove_prefix(prefix.size());
    break;
  }
  return text.starts_with("interaction_") || text == "elicitation/create" || text == "elicitation";
}

// A question can show itself in the id or title of the call, in metadata, or in one of several
// members of the input that name the tool. One sign is enough.
bool is_question(const Json& request) {
  const Json& call = request["toolCall"];
  const Json& input = call["rawInput"];
  if (asks_user(call["toolCallId"]) || asks_user(call["title"]) ||
      request["_meta"].find("elicitation") || call["_meta"].find("elicitation") ||
      input.find("elicitation")) {
    return true;
  }
  constexpr std::array kNames = {"tool",     "toolName", "tool_name",
                                 "ToolName", "name",     "requestName"};
  return std::ranges::any_of(kNames, [&](const char* name) { return asks_user(input[name]); });
}

}  // namespace

// The warning may be a plain text or an object with a message or title, and the first that isn't
// blank is used. It is cut to 512 characters, not bytes, so no character is split.
std::optional<std::string> security_warning(const Json& holder) {
  constexpr std::size_t kLongest = 512;
  const Json& warning = holder["_meta"][kWarning];
  for (const Json* words : {&warning, &warning["message"], &warning["title"]}) {
    const std::string_view text = trim(words->text().value_or(""));
    if (!text.empty()) return std::string(first_characters(text, kLongest));
  }
  return std::nullopt;
}

std::vector<AgentQuestion::Choice> AgentQuestion::read_choices(const Json& schema) {
  std::vector<Choice> choices;
  // Takes the first of oneOf, anyOf and enum that is an array. An object in it gives const as the
  // id and title as the label; a plain value serves as both.
  const Json* values = &schema["oneOf"];
  for (const char* name : {"anyOf", "enum"}) {
    if (!values->array()) values = &schema[name];
  }
  for (const Json& value : elements(*values)) {
    const bool is_titled = value.object();
    const std::string id = text_or(is_titled ? value["const"] : value);
    choices.push_back({is_titled ? text_or(value["title"]) : id, id});
  }
  return choices;
}

// The user answers with labels, so each has to be there, and once.
void AgentQuestion::check_choices(Field& field) {
  // These views point into the choices, so no label may be changed before the loop below has
  // finished with them.
  std::set<std::string_view> ids;
  std::set<std::string_view> labels = {"Other"};  // the application adds that itself
  bool is_clear = true;
  for (const Choice& it : field.choices) {
    if (it.id.empty() || !ids.insert(it.id).second) {
      refuse("Antigravity question has missing or duplicate option IDs");
    }
    is_clear &= !is_blank(it.label) && labels.insert(it.label).second;
  }
  if (is_clear) return;
  // If one label is blank or taken, all of them get a number, which makes them distinct: "Keep"
  // and "Keep" become "1. Keep" and "2. Keep". An empty label is replaced by its id.
  std::size_t number = 0;
  for (Choice& it : field.choices) {
    it.label = fill_in("{}. {}", ++number, it.label.empty() ? it.id : it.label);
  }
}

// The empty id marks the skip choice. check_choices refuses empty ids, so this must be added after
// it, and no choice of the agent can be mistaken for it. Dots are appended until the label is
// free.
void AgentQuestion::add_skip(Field& field) {
  std::string label(kSkip);
  while (std::ranges::find(field.choices, label, &Choice::label) != field.choices.end()) {
    label += '.';
  }
  field.choices.push_back({label, ""});
}

AgentQuestion::Field AgentQuestion::read_field(const std::string& name, const Json& schema) {
  const auto title = text_of(schema["title"]);
  const auto description = text_of(schema["description"]);
  Field field{.key = name, .title = title ? *title : description.value_or(name)};
  // Without a title the description has already become the title, and keeping it here too would
  // show it twice.
  if (title) field.description = description;
  const auto has = [&](const char* member) { return !schema[member].is_null(); };
  const auto type = schema["type"].text().value_or("");
  if (type == "string") {
    field.choices = read_choices(schema);
    if (!has("oneOf") && !has("enum")) {
      // The answer is checked only for its length, so a pattern or format that couldn't be
      // enforced is refused.
      if (has("pattern") || has("format")) {
        refuse("Unsupported formatted text in Antigravity elicitation");
      }
      field.kind = Kind::text;
      field.least = schema["minLength"].natural().value_or(0);
      field.most = schema["maxLength"].natural();
    }
  } else if (type == "boolean") {
    field.kind = Kind::boolean;
    field.choices = {{"Yes", "true"}, {"No", "false"}};
  } else if (type == "array") {
    field.kind = Kind::multi;
    field.choices = read_choices(schema["items"]);
    field.least = schema["minItems"].natural().value_or(0);
    field.most = schema["maxItems"].natural();
  } else {
    refuse("Unsupported field type in Antigravity elicitation");
  }
  if (field.kind != Kind::text && field.choices.empty()) refuse(kNoChoices);
  check_choices(field);
  return field;
}

AgentQuestion AgentQuestion::of_form(const Json& params) {
  if (params["mode"] == "url") {
    refuse("Brask supports Antigravity form elicitation, not URL elicitation");
  }
  const Json& schema = params["requestedSchema"];
  const auto required = elements(schema["required"]);
  AgentQuestion question;
  const JsonObject* const properties = schema["properties"].object();
  for (const auto& [name, property] : properties ? *properties : JsonObject()) {
    const std::string key{std::string_view(name)};
    question.fields_.push_back(read_field(key, property));
    // Only fields that aren't required can be skipped. Even a text field gets this one choice.
    if (std::ranges::find(required, Json(key)) == required.end()) add_skip(question.fields_.back());
  }
  if (question.fields_.empty()) refuse("Antigravity elicitation has no questions");
  // The reference is taken once all fields are in place, because adding another could move them.
  // The message of the form goes before the first question's own description, and a warning comes
  // last.
  auto& description = question.fields_[0].description;
  const std::string message = text_of(params["message"]).value_or("");
  if (!is_blank(message)) description = message + (description ? "\n" + *description : "");
  if (const auto warning = security_warning(params)) add_line(description, *warning);
  return question;
}

// Gives nothing for an ordinary permission request. Otherwise the options become a single field
// without a skip choice, and a warning on the request comes before one on the call.
std::optional<AgentQuestion> AgentQuestion::in(const Json& request) {
  if (!is_question(request)) return std::nullopt;
  const Json& call = request["toolCall"];
  Field field{.key = "selection",
              .title = text_of(call["title"]).value_or("Choose an option"),
              .description = security_warning(request)};
  if (!field.description) field.description = security_warning(call);
  for (const Json& option : elements(request["options"])) {
    field.choices.push_back(
        {text_or(option["name"]), text_or(option["optionId"]), security_warning(option)});
  }
  if (field.choices.empty()) refuse(kNoChoices);
  check_choices(field);
  AgentQuestion question;
  question.fields_.push_back(std::move(field));
  return question;
}

Json AgentQuestion::shown() const {
  JsonArray questions;
  for (const Field& field : fields_) {
    JsonArray options;
    for (const Choice& it : field.choices) {
      options.push_back(
          {{"label", it.label}, {"description", it.warning.value_or("")}, {"warning", it.warning}});
    }
    questions.push_back(
        {{"header", fill_in("Question {}", questions.size() + 1)},
         {"question", field.title + (field.description ? "\n\n" + *field.description : "")},
         {"multiSelect", field.kind == Kind::multi},
         {"options", std::move(options)}});
  }
  return questions;
}

// A skipped field is left out of the result altogether, whereas one without any answer is refused.
JsonObject AgentQuestion::answers(const Json& given) const {
  JsonObject content;
  for (std::size_t at = 0; at < fields_.size(); ++at) {
    const Field& field = fields_[at];
    const Json* answer_given = given.find(std::to_string(at));
    if (!answer_given) refuse("An Antigravity question was not answered");
    const auto skip = std::ranges::find(field.choices, "", &Choice::id);
    if (skip != field.choices.end()) {
      const JsonArray* const several = answer_given->array();
      // Skipping may come as the bare label or as a list with nothing else in it. Together with
      // other choices it is contradictory and refused below.
      if (*answer_given == skip->label || (several && *several == JsonArray{skip->label})) continue;
      if (several && std::ranges::find(*several, Json(skip->label)) != several->end()) {
        refuse("Skip cannot be combined with Antigravity choices");
      }
    }
    content.set(field.key, answer(field, *answer_given));
  }
  return content;
}

Json AgentQuestion::answer(const Field& field, const Json& given) {
  // The bounds are inclusive, and a missing upper one means no limit. They count characters for
  // text and chosen labels for a list: with least 1 and most 2, three labels are refused.
  const auto is_enough = [&](std::size_t count) {
    return count >= field.least && (!field.most || count <= *field.most);
  };
  const auto id_of = [&](const Json& label) {
    const auto found =
        std::ranges::find_if(field.choices, [&](const Choice& it) { return label == it.label; });
    if (found == field.choices.end()) refuse(kMisfit);
    return found->id;
  };
  switch (field.kind) {
    case Kind::single:
      return id_of(given);
    case Kind::boolean:
      // The agent expects a JSON boolean here, not the id "true" as text.
      return id_of(given) == "true";
    case Kind::text:
      if (!given.text() || !is_enough(count_characters(*given.text()))) refuse(kMisfit);
      return given;
    case Kind::multi:
      break;
  }
  const JsonArray* const several = given.array();
  if (!several || !is_enough(several->size())) refuse(kMisfit);
  JsonArray ids;
  for (const Json& label : *several) {
    Json id = id_of(label);
    // The same label given twice would pass the count, so it is refused here.
    if (std::ranges::find(ids, id) != ids.end()) refuse(kMisfit);
    ids.push_back(std::move(id));
  }
  return ids;
}

}  // namespace brask
