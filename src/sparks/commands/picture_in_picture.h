// The one small window in which the application shows a Spark above all others.
#pragma once

#include "base/async/guarded.h"
#include "base/json/json.h"
#include "base/rpc/router.h"

namespace brask {

// As the application is told of it; null when there is none.
using OpenSparkWindow = Guarded<Json>;

void add_picture_in_picture_commands(Router& router, OpenSparkWindow& window);

}  // namespace brask
