/*
 * Instantiates the record code of Manifest and builds ids: generation 42 gives
 * "manifest-0000000000000042".
 */
#include "search/index/manifest.h"

#include "base/json/record_code.h"
#include "base/text/fill_in.h"

template struct brask::RecordCode<brask::search::Manifest>;

namespace brask::search {

ManifestId manifest_id_of(std::uint64_t generation) { return "manifest-" + padded(generation, 16); }

}  // namespace brask::search
