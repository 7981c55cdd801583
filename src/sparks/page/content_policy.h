// What the page of a Spark may load and reach, as a Content-Security-Policy.
#pragma once

#include <string>

#include "sparks/records/permissions.h"

namespace brask {

// Where pages get the modules that they import by their bare names.
inline constexpr std::string_view kModuleOrigin = "https://esm.sh";

// The page of a reviewed Spark reaches nothing at all.
inline constexpr std::string_view kClosedPolicy =
    "default-src 'none'; script-src 'unsafe-inline'; style-src 'unsafe-inline'; connect-src "
    "'none'; img-src data: blob:; font-src data:; media-src 'none'; frame-src 'none'; child-src "
    "'none'; worker-src 'none'; object-src 'none'; base-uri 'none'; form-action 'none';";

std::string build_csp_content(const SparkPermissions& permissions);

}  // namespace brask
