// The browser that the Pellwick bundle is connected to, as the bundle notes it in a file.
#pragma once

#include <filesystem>
#include <optional>
#include <string>
#include <string_view>

namespace brask {

// The name of the connection that we make.
inline constexpr std::string_view kPellwickSession = "agent-desktop-web";

struct PellwickRoute {
  std::string session;
  std::optional<std::string> cdp_url;
  std::optional<std::string> bidi_url;
};

// Beside the bundle's directory for data.
std::filesystem::path pellwick_route_file(const std::filesystem::path& data);
std::optional<PellwickRoute> read_pellwick_route(const std::filesystem::path& data);

// The address of a browser on this machine, as it was written. Throws Failure for any other.
std::string validate_loopback_cdp_url(std::string_view url);

bool is_safe_pellwick_session_id(std::string_view id);

}  // namespace brask
