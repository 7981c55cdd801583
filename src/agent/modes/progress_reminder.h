// Keeps the user from being left alone while an agent works.
#pragma once

#include <memory>

#include "agent/turn/kernel_extension.h"

namespace brask {

// Asks the model to tell what it does, and reminds it when it has been silent for a while. Does
// nothing unless the session's settings want progress updates.
std::shared_ptr<KernelExtension> progress_reminder();

}  // namespace brask
