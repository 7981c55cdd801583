#include "search/workspace/watch_files.h"
namespace brask::search {
struct WatchFiles::Impl {};
WatchFiles::WatchFiles(const GitWorkspace&, const std::filesystem::path&) {}
WatchFiles::~WatchFiles() = default;
FileChanges WatchFiles::take() { return {.all = true}; }
void WatchFiles::wait(std::chrono::steady_clock::time_point until) { sleep_until(until); }
bool WatchFiles::is_complete() const { return false; }
}  // namespace brask::search
