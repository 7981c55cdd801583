// What bringing a large file into a workspace costs the daemon.
#include <benchmark/benchmark.h>
#include <malloc.h>

#include "base/crypto/encoding.h"
#include "base/crypto/hash.h"
#include "base/files/temporary_directory.h"
#include "base/rpc/answer_of.h"
#include "workspaces/catalog/opened_workspaces.h"
#include "workspaces/transfers/transfer_commands.h"

namespace brask {
namespace {

// With the line that each piece comes in.
void upload_of_300_mb(benchmark::State& state) {
  // As the program does.
  ::mallopt(M_MMAP_THRESHOLD, 16 << 20);
  ::mallopt(M_TRIM_THRESHOLD, 32 << 20);
  const TemporaryDirectory files;
  const StorageRoots roots = StorageRoots::from_user_root(files / "user");
  std::filesystem::create_directories(files / "w");
  WorkspaceStore workspaces(roots);
  const WorkspaceExtState remote(workspace_ext_state_path(roots));
  const FileRouting routing(workspaces, remote);
  Transfers transfers;
  Router router;
  const EventBus events(64);
  add_transfer_commands(router, transfers, workspaces, routing);

  // 100 pieces of 3'000'000 bytes make 300'000'000, and a piece stays below the 3 << 20 =
  // 3'145'728 bytes that one append accepts.
  const std::string piece(3'000'000, 'x');
  constexpr int kPieces = 100;
  Sha256 digest;
  for (int at = 0; at < kPieces; ++at) digest.add(piece);
  Json request = {{"workspaceId", open_workspace_path(workspaces, files / "w").id},
                  {"transferId", std::string(64, 'a')},
                  {"path", "file"},
                  {"totalBytes", kPieces * piece.size()},
                  {"sha256", to_hex(digest.digest())}};
  // The answer is text even when the command fails, so a failed step doesn't stop the round; the
  // check after finish notices it.
  const auto ask = [&](const char* action) {
    request.set("action", action);
    return answer_of(router, "workspace_file_upload", write_json(request), events);
  };
  for (auto _ : state) {
    ask("begin");
    // Encoded once for a round, so the sender's base64 weighs little in the measured time.
    request.set("contentBase64", to_base64(piece));
    for (int at = 0; at < kPieces; ++at) {
      request.set("offset", at * piece.size());
      benchmark::DoNotOptimize(ask("append"));
    }
    // Finish needs no content, and the 4'000'000 characters of base64 would only be parsed again.
    request.object()->erase("contentBase64");
    if (ask("finish").find("\"completed\":true") == std::string::npos) {
      state.SkipWithError("The file didn't arrive");
    }
    // A completed transfer stays known by its id, and begin would merely report it as complete.
    // Forgetting it and removing the file lets the next round start anew with the same request.
    ask("cancel");
    std::filesystem::remove(files / "w/file");
  }
  state.SetBytesProcessed(state.iterations() * kPieces * static_cast<std::int64_t>(piece.size()));
}
BENCHMARK(upload_of_300_mb)->Unit(benchmark::kMillisecond);

}  // namespace
}  // namespace brask
