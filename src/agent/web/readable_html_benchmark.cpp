/*
 * Times extract_readable_html on a synthetic article of just over 20 MiB that repeats headings,
 * links, lists, tables, images and scripts.
 */
#include <benchmark/benchmark.h>

#include "agent/web/readable_html.h"

namespace brask {
namespace {

// As large as a page may be.
void BM_ReadPage(benchmark::State& state) {
  const std::string paragraph =
      "<h2>Tea &amp; time</h2><p>Let it <a href=\"/cool?a=1&amp;b=2\">cool <b>down</b></a> first."
      "</p><ul><li>Green</li><li>Black</li></ul><table><tr><td>80</td><td>95</td></tr></table>"
      "<img src=\"/cup.jpg\" width=640 alt=\"A cup\"><script>ads.push({slot:\"<p>\"})</script>\n";
  // The page is built before the timed loop, so its cost stays out of the result.
  std::string page = "<html><body><article>";
  while (page.size() < 20 << 20) page += paragraph;
  page += "</article></body></html>";
  for (auto _ : state) {
    benchmark::DoNotOptimize(extract_readable_html(page, "https://tea.example/"));
  }
}
BENCHMARK(BM_ReadPage)->Unit(benchmark::kMillisecond);

}  // namespace
}  // namespace brask
