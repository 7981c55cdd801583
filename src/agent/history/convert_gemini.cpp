// Conversations from and to the generateContent format.
#include <algorithm>
#include <deque>
#include <map>

#include "agent/history/common_items.h"
#include "base/json/elements.h"
#include "base/json/first_member.h"
#include "models/wire/image_part.h"
#include "models/wire/own_call_ids.h"

namespace brask {

namespace {

// What one side says in one go is one content.
void add_parts(WireItems& contents, std::string_view role, JsonArray parts) {
  // Without this check an empty text would leave a content with no parts, and could also split
  // what one side says.
  if (parts.empty()) return;
  JsonArray* before = nullptr;
  if (!contents.empty() && std::as_const(contents.back())["role"].text() == role) {
    before = contents.back().array("parts");
  }
  // Here both sides join, so two results in a row become two parts of one user content. A new
  // content starts when the role changes or the last one has no array of parts.
  if (before) {
    std::ranges::move(parts, std::back_inserter(*before));
  } else {
    contents.push_back({{"role", role}, {"parts", std::move(parts)}});
  }
}

JsonArray text_parts(const std::string& text) {
  return text.empty() ? JsonArray() : JsonArray{{{"text", text}}};
}

// String content gives its part in the first line, an array in the loop. Parts from common_parts
// are texts or images, so what isn't text is tried as an inline image and otherwise replaced by a
// note.
JsonArray user_parts(const Json& content) {
  JsonArray parts = text_parts(text_or(content));
  for (const Json& part : common_parts(content)) {
    if (part["type"] == "input_text") {
      parts.push_back({{"text", part["text"]}});
    } else if (const auto image = inline_image(part)) {
      parts.push_back({{"inlineData", {{"mimeType", image->media_type}, {"data", image->data}}}});
    } else {
      parts.push_back({{"text", kImageLeftOut}});
    }
  }
  return parts;
}

// An empty id is left out altogether instead of being sent as "".
Json with_id(Json call, const std::string& id) {
  if (!id.empty()) call.set("id", id);
  return call;
}

// The plain text is preferred where there is one: {"result":"one"} gives "one". If the member
// found isn't a string, the whole response is written as JSON, so {"output":2} stays {"output":2}
// and nothing is lost.
std::string output_text(const Json& response) {
  if (response.is_null()) return "";
  if (const auto text = response.text()) return std::string(*text);
  const auto text = first_member(response, {"output", "result"}).text();
  return text ? std::string(*text) : write_json(response);
}

// The ids of calls and results, which not every service gives. Results come in the order of
// the calls of their tool.
class CallIds {
 public:
  // Ids that were given wait in the queue as well as made ones, so a result that comes without an
  // id can still find its call. Two calls of Read without ids become gemini_call_1 and
  // gemini_call_2.
  std::string of_call(const std::string& name, std::string id) {
    if (id.empty()) id = "gemini_call_" + std::to_string(++made_);
    waiting_[name].push_back(id);
    return id;
  }
  std::string of_result(const std::string& name, const std::string& id) {
    if (!id.empty()) return id;
    auto& waiting = waiting_[name];
    // No call of this tool is waiting, but the item still needs an id, so one is formed from the
    // name.
    if (waiting.empty()) return "gemini_resp_" + name;
    std::string first = std::move(waiting.front());
    // Taken off the queue, so that the next result of the same tool gets the next call.
    waiting.pop_front();
    return first;
  }

 private:
  std::map<std::string, std::deque<std::string>> waiting_;
  std::uint64_t made_ = 0;
};

// Results stand as items in front of all else that the content says.
void add_user_content(WireItems& items, std::span<const Json> parts, CallIds& ids) {
  JsonArray said;
  for (const Json& part : parts) {
    const Json& response = part["functionResponse"];
    const auto text = part["text"].text();
    if (response.object()) {
      items.push_back(
          common_result(ids.of_result(text_or(response["name"]), text_or(response["id"])),
                        output_text(response["response"])));
    } else if (text) {
      if (!text->empty()) said.push_back(text_part(*text));
    } else if (const auto image = inline_image(part); image && !image->data.empty()) {
      // A data address needs a media type, so image/png stands in where none is given.
      const std::string type(image->media_type.empty() ? "image/png" : image->media_type);
      said.push_back({{"type", "input_image"},
                      {"image_url", "data:" + type + ";base64," + std::string(image->data)},
                      {"detail", "auto"}});
    }
  }
  if (!said.empty()) items.push_back(common_message("user", std::move(said)));
}

void add_model_content(WireItems& items, std::span<const Json> parts, CallIds& ids) {
  JsonArray said;
  const auto end_message = [&] {
    if (!said.empty()) items.push_back(common_message("assistant", std::exchange(said, {})));
  };
  for (const Json& part : parts) {
    // This has to come before the look at the text, as a thought carries its words in "text" too
    // and would pass for an answer.
    if (part["thought"] == true) continue;
    const Json& call = part["functionCall"];
    if (const auto text = part["text"].text()) {
      if (!text->empty()) said.push_back({{"type", "output_text"}, {"text", *text}});
    } else if (call.object()) {
      // Closes the text so far, so that it stands in front of the call as the model said it.
      end_message();
      const std::string name = text_or(call["name"]);
      const Json* arguments = call.find("args");
      items.push_back(common_call(ids.of_call(name, text_or(call["id"])), name,
                                  arguments ? write_json(*arguments) : "{}"));
    }
  }
  end_message();
}

}  // namespace

WireItems common_from_gemini(const WireItems& contents) {
  WireItems items;
  // One object serves the whole conversation, because calls come in model contents and their
  // results in later user contents.
  CallIds ids;
  for (const Json& content : contents) {
    const auto parts = elements(content["parts"]);
    if (content["role"] == "user") add_user_content(items, parts, ids);
    if (content["role"] == "model") add_model_content(items, parts, ids);
  }
  return items;
}

WireItems common_to_gemini(const WireItems& items) {
  WireItems contents;
  OwnCallIds ids;
  std::map<std::string, std::string> names;  // of the tools, by the ids of calls
  for (const Json& item : items) {
    // The id is handed to made or answered, which may change it, and read back only afterwards.
    // With two calls that share the id "c", the second becomes "c_2", and so does the second
    // result. This depends on going through the items in their order.
    Json own_id = text_or(item["call_id"]);
    if (kind_of(item) == CommonKind::call) ids.made(own_id);
    if (kind_of(item) == CommonKind::result) ids.answered(own_id);
    const std::string id = text_or(own_id);
    switch (kind_of(item)) {
      case CommonKind::call: {
        const std::string name = text_or(item["name"]);
        // A common result has no tool name, but functionResponse asks for one, so it is kept here
        // under the id as changed above.
        if (!id.empty() && !name.empty()) names[id] = name;
        const Json call = with_id({{"name", name}, {"args", arguments_of(item)}}, id);
        add_parts(contents, "model", {{{"functionCall", call}}});
        break;
      }
      case CommonKind::result: {
        // A result whose call wasn't seen before it, or had no name, is sent under the name
        // "tool".
        const auto name = names.find(id);
        const Json response = with_id({{"name", name == names.end() ? "tool" : name->second},
                                       {"response", {{"output", text_of_content(item["output"])}}}},
                                      id);
        add_parts(contents, "user", {{{"functionResponse", response}}});
        break;
      }
      case CommonKind::user:
        add_parts(contents, "user", user_parts(item["content"]));
        break;
      case CommonKind::system:
        // Instructions become text of the user side and join the user content next to them, if
        // there is one.
        add_parts(contents, "user", text_parts(text_of_content(item["content"])));
        break;
      case CommonKind::assistant:
        add_parts(contents, "model", text_parts(text_of_content(item["content"])));
        break;
      default:
        break;
    }
  }
  return contents;
}

}  // namespace brask
