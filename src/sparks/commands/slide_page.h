// Slides of a presentation as images, for the application to show and export.
#pragma once

#include <string_view>

#include "base/rpc/router.h"

namespace brask {

// Throws Failure unless the HTML can stand within an SVG image without running anything or leaving
// its place.
void check_slide_html(std::string_view html);

void add_slide_page_command(Router& router);

}  // namespace brask
