#include "models/providers/probe_proxy.h"

#include "base/json/record_code.h"
#include "settings/config/ai_config.h"

namespace brask {

template struct RecordCode<ProxyConfig>;

ParsedProxy probe_proxy(const Json& settings, const std::string& fault) {
  const Json& written = settings["ai"]["proxy"];
  if (written.is_null()) return {};
  try {
    from_json<ProxyConfig>(written);  // says whether all of it can be read
  } catch (const JsonError&) {
    throw Failure(fault);
  }
  return parse_proxy(written);
}

}  // namespace brask
