#include "sparks/records/source.h"

#include <algorithm>

#include "base/crypto/encoding.h"
#include "base/crypto/hash.h"
#include "base/json/record_code.h"
#include "base/text/joined.h"

template struct brask::RecordCode<brask::NpmDep>;
template struct brask::RecordCode<brask::EsmDep>;
template struct brask::RecordCode<brask::SparkSource>;

namespace brask {

std::vector<NpmDep> npm_packages(const SparkSource& source) {
  std::vector<NpmDep> packages;
  for (const Json& entry : source.npm_dependencies) {
    try {
      packages.push_back(from_json<NpmDep>(entry));
    } catch (const JsonError&) {
      // Whoever wrote that knows of more than we do.
    }
  }
  return packages;
}

std::string source_hash(const SparkSource& source) { return to_hex(sha256(write_record(source))); }

std::string packages_revision(const SparkSource& source) {
  std::vector<std::string> names;
  for (const NpmDep& package : npm_packages(source)) {
    names.push_back(package.name + "@" + package.version);
  }
  std::ranges::stable_sort(names);
  return joined(names, "|");
}

}  // namespace brask
