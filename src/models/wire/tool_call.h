// Tool calls as the model wrote them, whole or not.
#pragma once

#include "models/wire/model_call.h"

namespace brask {

// Whether a text is one whole JSON object, as the arguments of a call have to be.
bool is_json_object(std::string_view text);

// The arguments in a call of the formats that tell them as JSON text, also where a service tells
// them as they are. Empty when there are none.
std::string arguments_in(const Json& call);

// A call of that reply, whose arguments came as JSON text. `is_part` says that the service has told
// only a part of it. What can't be run gets a refusal, which the model hears as the result, and an
// id for that if it has none. Arguments that no file could hold become "{}".
ExtractedToolCall extract_tool_call(std::string_view id, std::string_view name,
                                    std::string_view arguments, const ModelReply& reply,
                                    bool is_part = false);

// What stands in the conversation for the name of a call. Without one, or with other characters
// than services take, they would refuse all that follows.
std::string shown_tool_name(std::string_view name);

// The same for the calls and results in an item of any service, whenever they were made, and "{}"
// for arguments that are missing.
void make_calls_sendable(Json& item);

}  // namespace brask
