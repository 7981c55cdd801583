// Slides of a presentation as images, for the application to show and export.
#pragma once

#include <string>
#include <string_view>

#include "base/rpc/router.h"

namespace brask {

// Throws Failure unless the HTML can stand within an SVG image without running anything or leaving
// its place.
void check_slide_html(std::string_view html);

// HTML as XML: what browsers read in spite of its faults, in the form that SVG images need. Closes
// elements, quotes values, and writes entities as numbers. What is well-formed stays as it is, but
// for comments. Throws Failure for what no XML can say.
std::string html_as_xml(std::string_view html);

void add_slide_page_command(Router& router);

}  // namespace brask
