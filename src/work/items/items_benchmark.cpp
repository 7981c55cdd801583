/*
 * Measures how long ItemLedger takes to list 5000 items, each with a description of 500 characters
 * and one link. The rows are written before the timed loop, so their cost doesn't count.
 */
#include <benchmark/benchmark.h>

#include "base/files/temporary_directory.h"
#include "work/items/item_ledger.h"

namespace brask {
namespace {

// As the application shows them when it starts.
void ListItems(benchmark::State& state) {
  const TemporaryDirectory files;
  const ItemLedger items(files / "items.db");
  {
    ItemsDatabase database(files / "items.db");
    // One transaction for all rows; otherwise SQLite would commit after every statement, and the
    // preparation would take far longer.
    Transaction change(database);
    for (int number = 0; number < state.range(0); ++number) {
      const std::string id = std::to_string(number);
      database.insert({.id = id,
                       .title = "Item " + id,
                       .description = std::string(500, 'x'),
                       .workspace_path = files.path(),
                       .created_at = item_time(),
                       .updated_at = item_time(),
                       .made_by = Json({{"kind", "owner"}})});
      database.add_link(id, {.kind = LinkKind::pr, .target = "x/" + id}, item_time());
    }
    change.commit();
  }
  for (auto _ : state) benchmark::DoNotOptimize(items.list(true));
}
BENCHMARK(ListItems)->Arg(5000)->Unit(benchmark::kMillisecond);

}  // namespace
}  // namespace brask
