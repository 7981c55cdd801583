// How libcurl reaches a host, as the settings say. For those who use the library themselves.
#pragma once

#include <curl/curl.h>

#include <string_view>

#include "base/net/http_client.h"

namespace brask {

// Proxies, certificates and time limits of a transfer to that URL, which is in the form that is
// sent.
void set_up_connection(CURL* easy, const HttpSettings& settings, std::string_view url);

// Whether the proxy wants another login before it passes anything on.
bool is_refused_by_proxy(CURL* easy);

// What went wrong in a transfer with these settings. `text` is what the library has written into
// its error buffer.
HttpError http_error_of(CURL* easy, const HttpSettings& settings, CURLcode code,
                        std::string_view text);

}  // namespace brask
