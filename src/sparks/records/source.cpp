/*
 * Reads the npm entries of a source as typed packages, and condenses a whole source into one hash.
 */
#include "sparks/records/source.h"

#include "base/crypto/encoding.h"
#include "base/crypto/hash.h"
#include "base/json/record_code.h"

template struct brask::RecordCode<brask::NpmDep>;
template struct brask::RecordCode<brask::EsmDep>;
template struct brask::RecordCode<brask::SparkSource>;

namespace brask {

std::vector<NpmDep> npm_packages(const SparkSource& source) {
  std::vector<NpmDep> packages;
  // An entry that can't be read is left out of the result only; the source keeps it, and
  // source_hash still covers it.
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

}  // namespace brask
