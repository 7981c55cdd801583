// What stands in the items of a conversation, whatever kind of service it was held with. This
// is the one place that knows how each of them writes calls of tools, results and images.
#pragma once

#include <string>
#include <string_view>
#include <vector>

#include "models/wire/model_call.h"

namespace brask {

// The ids of the calls that an item makes, and of those whose results it holds. A result that names
// no call has a blank one.
struct ItemCalls {
  explicit ItemCalls(const Json& item);

  std::vector<std::string> made;
  std::vector<std::string> answered;
};

// The id of a call to a service that tells calls apart by their names, too.
std::string named_call_id(std::string_view name, std::string_view id);

// Whether the model itself has said it.
bool is_of_model(const Json& item);

// The text of a message, from its "content": one text, or several parts.
std::string text_of_content(const Json& content);
// The text of an item of any service, without what the model thought.
std::string text_of_item(const Json& item);

// Adds what stands in the content of another message, a text or several parts.
void append_content(Json& message, Json content);

// Where the item holds results of tools. None is null.
std::vector<Json*> tool_outputs_in(Json& item);

// Where the item holds images, also within results.
std::vector<Json*> images_in(Json& item);
std::size_t count_images(const Json& item);

// For each item the calls that it makes and that nothing answers. Some services begin anew
// with their ids in every reply, so a result belongs to the last call before it.
std::vector<std::vector<std::string>> unanswered_calls(const WireItems& items);

// Puts behind each item with such calls what `answer` makes of their ids. Says how many there
// were.
std::size_t answer_calls(WireItems& items,
                         const std::function<WireItems(const std::vector<std::string>&)>& answer);

// A text in what a user says, as every service takes it from us.
inline Json text_part(std::string_view text) { return {{"type", "input_text"}, {"text", text}}; }

// What the model is told that it has said.
Json assistant_message(ProviderKind provider, const std::string& text);

}  // namespace brask
