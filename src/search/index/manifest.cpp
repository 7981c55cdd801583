#include "search/index/manifest.h"

#include "base/json/record_code.h"
#include "search/index/artifacts.h"

template struct brask::RecordCode<brask::search::Manifest>;

namespace brask::search {

ManifestId manifest_id_of(std::uint64_t generation) {
  return "manifest-" + sixteen_digits(generation);
}

}  // namespace brask::search
