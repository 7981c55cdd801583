/*
 * Reads an absolute URL into normalized parts and joins them again. parse_web_url() cleans the
 * text, cuts off scheme, fragment and query in that order, and leaves the rest to read_authority()
 * and read_path(); read_host() tells IPv6, IPv4 and names apart. The parts are cut as views of one
 * cleaned string, which has to outlive them. Whether the scheme is in kSpecial decides which
 * slashes count, whether a host is needed and how it is read. A bad scheme, host or port gives
 * nothing, while odd signs in path, query and fragment are encoded.
 */
#include "base/net/web_url.h"

#include <arpa/inet.h>
#include <idn2.h>

#include <algorithm>
#include <array>
#include <memory>
#include <vector>

#include "base/crypto/encoding.h"
#include "base/text/ascii.h"
#include "base/text/numbers.h"
#include "base/text/percent_encoded.h"
#include "base/text/utf8.h"

namespace brask {

namespace {

// The port is the one left out of a URL. The 0 of "file" is never compared, as such URLs don't go
// through read_authority().
struct Scheme {
  std::string_view name;
  std::uint16_t port;
};
// URLs of these schemes always have a host, but for files, and take a backslash for a slash.
constexpr std::array<Scheme, 6> kSpecial = {
    {{"http", 80}, {"https", 443}, {"ws", 80}, {"wss", 443}, {"ftp", 21}, {"file", 0}}};

// The result points into kSpecial and stays valid; null means that the scheme is not special.
const Scheme* find_special(std::string_view scheme) {
  const auto found = std::ranges::find(kSpecial, scheme, &Scheme::name);
  return found == kSpecial.end() ? nullptr : &*found;
}

// Which signs are encoded depends on the part.
constexpr std::string_view kInQuery = " \"#<>";
constexpr std::string_view kInSpecialQuery = " \"#<>'";
constexpr std::string_view kInFragment = " \"<>`";
constexpr std::string_view kInPath = " \"#<>?`{}";
constexpr std::string_view kInLogin = " \"#<>?^`{}/:;=@[\\]|";

std::string encode(std::string_view text, std::string_view signs = "") {
  // The function tells which signs stay as they are. Bytes outside of ' ' to '~' are encoded
  // whatever the part, so "ü" becomes "%C3%BC". A percent sign is in none of the lists, so "%20"
  // is not encoded twice.
  return percent_encoded(
      text, [&](char c) { return c >= ' ' && c <= '~' && signs.find(c) == signs.npos; });
}

std::string decode(std::string_view text) {
  std::string decoded;
  for (; !text.empty(); text.remove_prefix(1)) {
    // A percent sign without two hex digits behind it stays: "%41" becomes "A", but "%4" and "%zz"
    // are kept.
    const auto byte =
        text[0] == '%' && text.size() > 2 ? from_hex(text.substr(1, 2)) : std::nullopt;
    decoded += byte ? byte->front() : text[0];
    if (byte) text.remove_prefix(2);
  }
  return decoded;
}

// Cuts off what stands before the first of the signs.
std::string_view cut(std::string_view& text, std::string_view signs) {
  // Without a sign the whole text is cut off and nothing is left. Otherwise the rest begins with
  // the sign, which is how callers tell "a?" from "a".
  const std::string_view before = text.substr(0, text.find_first_of(signs));
  text.remove_prefix(before.size());
  return before;
}

std::vector<std::string_view> split(std::string_view text, std::string_view signs) {
  // There is at least one part, even for an empty text, so callers may use front() and back().
  std::vector<std::string_view> parts = {cut(text, signs)};
  while (!text.empty()) {
    text.remove_prefix(1);
    parts.push_back(cut(text, signs));
  }
  return parts;
}

// "10", "0x1F" and "017".
std::optional<std::uint64_t> read_address_part(std::string_view text) {
  if (text.empty() || text.starts_with('+')) return std::nullopt;
  int base = 10;
  if (text.starts_with("0x") || text.starts_with("0X")) {
    text.remove_prefix(2);
    base = 16;
  } else if (text.size() > 1 && text.starts_with('0')) {
    text.remove_prefix(1);
    base = 8;
  }
  // "0x" alone is zero.
  if (text.empty()) return 0;
  const auto digits =
      std::string_view("0123456789abcdef").substr(0, static_cast<std::size_t>(base));
  if (to_lower(text).find_first_not_of(digits) != std::string::npos) return std::nullopt;
  // A number too large for 64 bits is still a number. Giving nothing would let the host pass for a
  // name; this value makes read_ipv4() refuse it.
  return parse_number<std::uint64_t>(text, base).value_or(UINT64_MAX);
}

// The parts of a host, without the nothing behind a dot at its end.
std::vector<std::string_view> parts_of(std::string_view host) {
  auto parts = split(host, ".");
  if (parts.size() > 1 && parts.back().empty()) parts.pop_back();
  return parts;
}

// Such a host has to be an address of IPv4.
bool ends_in_number(std::string_view host) {
  const std::string_view last = parts_of(host).back();
  // The first test catches "09", which is no octal number: the host "h.09" is then refused and not
  // taken for a name.
  return (!last.empty() && last.find_first_not_of("0123456789") == last.npos) ||
         read_address_part(last);
}

std::optional<std::string> read_ipv4(std::string_view host) {
  const auto parts = parts_of(host);
  // This also keeps 4 - i below from going under zero.
  if (parts.size() > 4) return std::nullopt;
  std::uint64_t address = 0;
  for (std::size_t i = 0; i < parts.size(); ++i) {
    const auto number = read_address_part(parts[i]);
    const bool is_last = i + 1 == parts.size();
    // The last stands for all bytes that are left.
    const std::size_t bits = is_last ? 8 * (4 - i) : 8;
    if (!number || *number >> bits != 0) return std::nullopt;
    address = address << bits | *number;
  }
  std::string text;
  for (const int shift : {24, 16, 8, 0}) {
    text += std::to_string(address >> shift & 255) + (shift ? "." : "");
  }
  return text;
}

std::optional<std::string> read_ipv6(std::string_view text) {
  in6_addr address;
  if (::inet_pton(AF_INET6, std::string(text).c_str(), &address) != 1) return std::nullopt;
  std::array<unsigned, 8> parts;
  for (std::size_t i = 0; i < 8; ++i) {
    parts[i] = address.s6_addr[2 * i] * 256u + address.s6_addr[2 * i + 1];
  }
  // The first of the longest rows of zeros is left out.
  std::size_t gap = 8, gap_size = 1;
  // gap_size starts at 1, so a single zero is written out, and a gap of 8 means none. In
  // 1:0:0:2:0:0:0:3 the row of two at 1 is found first, then beaten by the three at 4. A later row
  // of the same length doesn't replace the first.
  for (std::size_t i = 0; i < 8; ++i) {
    const auto end = std::find_if(parts.begin() + static_cast<long>(i), parts.end(),
                                  [](unsigned part) { return part != 0; });
    const auto size = static_cast<std::size_t>(end - parts.begin()) - i;
    if (size > gap_size) gap = i, gap_size = size;
  }
  std::string host = "[";
  for (std::size_t i = 0; i < 8; ++i) {
    if (i == gap) {
      // Behind another part one colon is already there, so one more makes "::". At the start both
      // are needed.
      host += i == 0 ? "::" : ":";
      // One less than the row, as the loop adds the last step itself.
      i += gap_size - 1;
      continue;
    }
    std::array<char, 8> digits;
    host.append(digits.data(),
                std::to_chars(digits.data(), digits.data() + digits.size(), parts[i], 16).ptr);
    if (i < 7) host += ':';
  }
  return host + "]";
}

std::optional<std::string> read_host(std::string_view text, bool is_special) {
  if (text.starts_with('[')) {
    if (!text.ends_with(']')) return std::nullopt;
    return read_ipv6(text.substr(1, text.size() - 2));
  }
  // The length has to be given, because the text starts with a zero byte and would otherwise end
  // there.
  constexpr std::string_view kForbidden("\0\t\n\r #/:<>?@[\\]^|", 17);
  if (!is_special) {
    if (text.find_first_of(kForbidden) != text.npos) return std::nullopt;
    // Such a host is no domain to us: it keeps its case, and isn't read as an IPv4 address.
    return encode(text);
  }
  // Decoding comes first, so that "%31%32%37.1" is seen as the address 127.0.0.1.
  std::string host = to_utf8(decode(text));
  const bool is_ascii = std::ranges::all_of(host, [](char c) { return c >= 0; });
  host = to_lower(host);
  // The dot in front lets the first label match as well. Other plain ASCII names don't go through
  // the IDN library.
  if (!is_ascii || ("." + host).find(".xn--") != host.npos) {
    char* found = nullptr;
    const int result = ::idn2_lookup_u8(reinterpret_cast<const unsigned char*>(host.c_str()),
                                        reinterpret_cast<unsigned char**>(&found),
                                        IDN2_NFC_INPUT | IDN2_NONTRANSITIONAL);
    // Owned before the result is looked at, so that it is freed on both ways out.
    const std::unique_ptr<char, decltype(&::idn2_free)> owned(found, ::idn2_free);
    if (result != IDN2_OK) return std::nullopt;
    host = found;
  }
  // Checked after decoding and conversion, since these can bring such signs in: "a%20b" is "a b"
  // by now. A percent sign still here didn't belong to a valid code.
  const bool is_forbidden = std::ranges::any_of(host, [&](char c) {
    return c < ' ' || c == '%' || c == '\x7F' || kForbidden.find(c) != kForbidden.npos;
  });
  if (host.empty() || is_forbidden) return std::nullopt;
  return ends_in_number(host) ? read_ipv4(host) : host;
}

// Login, host and port.
bool read_authority(std::string_view text, WebUrl& url, const Scheme* special) {
  // The last "@" ends the login and the first ":" in it ends the name. "a@b:c d@h" gives the name
  // "a%40b", the password "c%20d" and the host "h".
  if (const auto at = text.rfind('@'); at != text.npos) {
    std::string_view login = text.substr(0, at);
    url.username = encode(cut(login, ":"), kInLogin);
    if (!login.empty()) url.password = encode(login.substr(1), kInLogin);
    text.remove_prefix(at + 1);
    if (text.empty()) return false;
  }
  // Colons inside the brackets of an IPv6 address don't start a port. Without the closing bracket
  // no port is looked for, and read_host() refuses the text.
  const std::size_t end_of_address = text.starts_with('[') ? text.find(']') : 0;
  const std::size_t colon =
      end_of_address == text.npos ? text.npos : text.find(':', end_of_address);
  if (colon != text.npos) {
    const std::string_view port = text.substr(colon + 1);
    if (colon == 0 || port.find_first_not_of("0123456789") != port.npos) return false;
    if (!port.empty()) url.port = parse_number<std::uint16_t>(port);
    // Tells a port that doesn't fit, such as 65536, from an empty one, which is allowed and left
    // out.
    if (!port.empty() && !url.port) return false;
    if (special && url.port == special->port) url.port.reset();
    text = text.substr(0, colon);
  }
  // A special scheme goes on to read_host(), which refuses an empty host.
  if (text.empty() && !special) {
    url.host = "";
    return true;
  }
  url.host = read_host(text, special != nullptr);
  return url.host.has_value();
}

std::string read_path(std::string_view text, bool is_special) {
  std::vector<std::string> path;
  auto parts = split(text, is_special ? "/\\" : "/");
  // What stands before the first slash is nothing.
  if (parts.size() > 1 && parts.front().empty()) parts.erase(parts.begin());
  for (std::size_t i = 0; i < parts.size(); ++i) {
    const bool is_last = i + 1 == parts.size();
    // Decoded only for the comparison, so that "%2e" counts as "."; what is stored keeps its
    // codes, and "%2F" doesn't become a slash.
    const std::string plain = decode(parts[i]);
    if (plain == "..") {
      // At the top there is nothing to leave, and ".." is ignored.
      if (!path.empty()) path.pop_back();
      // A dot part at the end leaves a slash behind: "/a/../b/%2e/c/.." becomes "/b/".
      if (is_last) path.emplace_back();
    } else if (plain == ".") {
      if (is_last) path.emplace_back();
    } else {
      path.push_back(encode(parts[i], kInPath));
    }
  }
  std::string joined;
  for (const std::string& part : path) joined += "/" + part;
  return joined;
}

}  // namespace

std::optional<WebUrl> parse_web_url(std::string_view given) {
  std::string clean = to_utf8(given);
  const auto is_blank = [](char c) { return c >= 0 && c <= ' '; };
  clean.erase(clean.begin(), std::ranges::find_if_not(clean, is_blank));
  while (!clean.empty() && is_blank(clean.back())) clean.pop_back();
  std::erase_if(clean, [](char c) { return c == '\t' || c == '\n' || c == '\r'; });

  WebUrl url;
  std::string_view text = clean;
  // Without a colon, text is empty after this and the URL is refused below.
  url.scheme = to_lower(cut(text, ":"));
  const auto in_scheme = [](char c) {
    return (c >= 'a' && c <= 'z') || (c >= '0' && c <= '9') || c == '+' || c == '-' || c == '.';
  };
  if (text.empty() || url.scheme.empty() || !(url.scheme[0] >= 'a' && url.scheme[0] <= 'z') ||
      !std::ranges::all_of(url.scheme, in_scheme)) {
    return std::nullopt;
  }
  text.remove_prefix(1);

  // The fragment goes first, because a question mark behind "#" belongs to it.
  std::string_view before = cut(text, "#");
  if (!text.empty()) url.fragment = encode(text.substr(1), kInFragment);
  text = cut(before, "?");
  const Scheme* const special = find_special(url.scheme);
  if (!before.empty()) {
    url.query = encode(before.substr(1), special ? kInSpecialQuery : kInQuery);
  }

  const std::string_view slashes = special ? "/\\" : "/";
  const auto slash_at = [&](std::size_t at) {
    return at < text.size() && slashes.find(text[at]) != slashes.npos;
  };
  if (url.scheme == "file") {
    url.host = "";
    if (slash_at(0) && slash_at(1)) {
      text.remove_prefix(2);
      const std::string_view host = cut(text, slashes);
      if (!host.empty() && !(url.host = read_host(host, true))) return std::nullopt;
      if (url.host == "localhost") url.host = "";
    }
  } else if (special || (slash_at(0) && slash_at(1))) {
    // Special schemes take any number of slashes here, even none: "ws:host" has the host "host".
    // Others have a host only behind exactly two, so a third slash already begins the path.
    if (special) {
      while (slash_at(0)) text.remove_prefix(1);
    } else {
      text.remove_prefix(2);
    }
    if (!read_authority(cut(text, slashes), url, special)) return std::nullopt;
  } else if (!slash_at(0)) {
    url.path = encode(text);  // such as "a@example.org" behind "mailto:"
    return url;
  }
  // An empty path becomes "/" for special schemes and stays empty for others.
  if (special || !text.empty()) url.path = read_path(text, special != nullptr);
  return url;
}

std::string WebUrl::text() const {
  std::string all = scheme + ":";
  if (host) {
    all += "//";
    if (!username.empty() || !password.empty()) {
      all += username + (password.empty() ? "" : ":" + password) + "@";
    }
    all += *host + (port ? ":" + std::to_string(*port) : "");
  } else if (path.starts_with("//")) {
    // "foo:/..//b" has the path "//b", and without this "b" would be read back as the host. The
    // "." vanishes again in read_path().
    all += "/.";  // or the path would begin with a host
  }
  all += path;
  // An empty query still writes its question mark; only a missing one is left out. The fragment is
  // treated alike.
  if (query) all += "?" + *query;
  if (fragment) all += "#" + *fragment;
  return all;
}

}  // namespace brask
