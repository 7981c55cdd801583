#include "search/index/manifest.h"

#include "base/json/record_code.h"
#include "search/index/artifacts.h"

template struct brask::RecordCode<brask::Manifest>;

namespace brask {

ManifestId manifest_id_of(std::uint64_t generation) {
  return "manifest-" + sixteen_digits(generation);
}

}  // namespace brask
