// embed_each: what texts mean of which the service may refuse some.
#pragma once

#include <span>

#include "memory/embeddings/embedding_client.h"

namespace brask {

// One vector for each text, in order. One that the service refuses, such as a very long one, gets
// an empty vector and costs no other. Throws Failure when something else is wrong.
std::vector<std::vector<float>> embed_each(const EmbeddingClient& client,
                                           std::span<const std::string> texts);

}  // namespace brask
