// A ByteStream to a host, by libcurl: proxies and certificates are as for all requests.
#pragma once

#include <memory>
#include <string>

#include "base/net/http_client.h"
#include "base/net/web_socket/byte_stream.h"

namespace brask {

// To the host and port of an http or https URL, with TLS for the latter. Throws HttpError.
std::unique_ptr<ByteStream> connect_to_host(const std::string& url, const HttpSettings& settings);

}  // namespace brask
