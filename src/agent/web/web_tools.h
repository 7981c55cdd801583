// The tools for what lies on the web, and for documents and images. A model finds them in the
// catalogue, as it seldom needs them.
#pragma once

#include <memory>
#include <vector>

#include "agent/tool.h"
#include "base/async/deadline.h"

namespace brask {

// A server that goes on sending, as those of live streams do, would hold an agent up for hours.
inline constexpr Duration kLongestLoad = std::chrono::minutes(5);

// Modes that live by these tell the model of them at once.
std::shared_ptr<const KernelTool> web_search_tool(bool deferred = true);
std::shared_ptr<const KernelTool> web_fetch_tool(bool deferred = true,
                                                 Duration limit = kLongestLoad);
std::shared_ptr<const KernelTool> read_pdf_tool(bool deferred = true);
std::shared_ptr<const KernelTool> inspect_image_tool(bool deferred = true);

std::vector<std::shared_ptr<const KernelTool>> web_tools();

}  // namespace brask
