#include "settings/config/global_config.h"

#include <algorithm>

#include "settings/config/config_code.h"

namespace brask {

template struct RecordCode<GlobalConfig>;

const ImageServiceConfig* MediaConfig::enabled_image_service(std::string_view id) const {
  const auto found = std::ranges::find_if(
      image_services, [&](const auto& service) { return service.enabled && service.id == id; });
  return found == image_services.end() ? nullptr : &*found;
}

}  // namespace brask
