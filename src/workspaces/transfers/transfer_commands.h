// The commands that bring files into a workspace, and out of the application onto this machine.
#pragma once

#include <atomic>
#include <cstdint>
#include <string>

#include "base/rpc/router.h"
#include "workspaces/catalog/workspace_store.h"
#include "workspaces/files/file_routing.h"
#include "workspaces/transfers/open_files.h"
#include "workspaces/transfers/upload_transfers.h"

namespace brask {

// All that is on its way. What isn't complete is gone with it.
struct Transfers {
  UploadTransfers verified;
  OpenFiles<std::string> uploads;
  OpenFiles<std::uint32_t> downloads;
  std::atomic<std::uint64_t> next_upload = 1;
  std::atomic<std::uint32_t> next_download = 1;

  void close() {
    verified.close();
    uploads.close();
    downloads.close();
  }
};

void add_transfer_commands(Router& router, Transfers& transfers, const WorkspaceStore& workspaces,
                           const FileRouting& routing);

}  // namespace brask
