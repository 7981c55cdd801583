/*
 * Finds the texts that a service refuses by halving: a refused batch is split, each half is asked
 * for on its own, and a single text that is still refused gets an empty vector.
 */
#include "memory/embeddings/embed_each.h"

#include <algorithm>
#include <iterator>

#include "base/log/log.h"

namespace brask {

std::vector<std::vector<float>> embed_each(const EmbeddingClient& client,
                                           std::span<const std::string> texts) try {
  return client.embed({texts.begin(), texts.end()});
} catch (const EmbeddingRejected& rejected) {
  // Only these statuses can be the fault of a text; with any other, smaller batches would fail
  // too.
  const bool about_texts =
      rejected.status == 400 || rejected.status == 413 || rejected.status == 422;
  if (!about_texts) throw;
  if (texts.size() == 1) {
    log_warning("memory", std::string("A text has no vector: ") + rejected.what());
    return {{}};
  }
  // Of 4 texts with the third refused, the requests hold 4, 2, 2, 1 and 1 texts.
  const std::size_t half = texts.size() / 2;
  auto vectors = embed_each(client, texts.first(half));
  std::ranges::move(embed_each(client, texts.subspan(half)), std::back_inserter(vectors));
  return vectors;
}

}  // namespace brask
