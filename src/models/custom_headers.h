// The headers that the user adds to requests for a model. Their names are told apart without regard
// to case. An empty one keeps our own header of that name away.
#pragma once

#include <map>
#include <string>
#include <string_view>

#include "base/json/json.h"
#include "base/net/http_headers.h"

namespace brask {

using CustomHeaders = std::map<std::string, std::string>;

// Adds a header, in the place of one with the same name.
void set_custom_header(CustomHeaders& headers, std::string_view name, std::string_view value);

// Adds the headers that an entry of the settings has for its model.
void add_custom_headers(CustomHeaders& headers, const Json& entry);

// For a user who wants his headers instead of ours: no key is sent that isn't in them.
void keep_our_login_away(CustomHeaders& headers);

// Puts a header into a request, in the place of ours. An empty one leaves none of that name.
void set_header(HttpHeaders& headers, const std::string& name, const std::string& value);

}  // namespace brask
