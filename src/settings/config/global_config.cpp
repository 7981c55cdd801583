#include "settings/config/global_config.h"

#include "settings/config/config_code.h"

namespace brask {

template struct RecordCode<GlobalConfig>;

}  // namespace brask
