#include "models/providers/probe_proxy.h"

#include "base/json/record_code.h"
#include "base/text/trim.h"
#include "settings/config/ai_config.h"

namespace brask {

template struct RecordCode<ProxyConfig>;

ParsedProxy probe_proxy(const Json& settings, const std::string& fault) {
  const Json& written = settings["ai"]["proxy"];
  if (written.is_null()) return {};
  try {
    const auto proxy = from_json<ProxyConfig>(written);
    if (!proxy.enabled || is_blank(proxy.url)) return {};
    return {std::string(trim(proxy.url)), proxy.username, proxy.password};
  } catch (const JsonError&) {
    throw Failure(fault);
  }
}

}  // namespace brask
