#include "sparks/store/customization.h"

#include <ranges>

#include "base/files/json_file.h"
#include "base/json/record_code.h"
#include "base/text/fill_in.h"
#include "sparks/store/spark_files.h"

template struct brask::RecordCode<brask::SparkCustomization>;

namespace brask {

namespace {

constexpr std::string_view kFile = ".customization.json";
constexpr std::string_view kOldFile = "customization.json";

struct DamagedCustomization : Failure {
  DamagedCustomization(const std::string& why, std::filesystem::path at)
      : Failure(why), file(std::move(at)) {}
  const std::filesystem::path file;
};

}  // namespace

bool SparkCustomization::has_declined(std::string_view source_hash, std::uint32_t app_version,
                                      std::int64_t app_updated_at) const {
  for (const DeclinedBuiltinUpdate& declined : declined_builtin_updates | std::views::reverse) {
    if (declined.source_hash != source_hash) continue;
    if (declined.local_app_version && declined.local_app_updated_at) {
      return declined.local_app_version == app_version &&
             declined.local_app_updated_at == app_updated_at;
    }
    return declined.last_applied_draft_id == last_applied_draft_id;
  }
  return false;
}

std::optional<SparkCustomization> load_customization(const std::filesystem::path& directory) {
  for (const std::string_view name : {kFile, kOldFile}) {
    const auto text = read_spark_file(directory, name);
    if (!text) continue;
    try {
      return parse_record<SparkCustomization>(*text);
    } catch (const JsonError& error) {
      throw DamagedCustomization(fill_in("Corrupt customization metadata: {}", error.what()),
                                 directory / name);
    }
  }
  return std::nullopt;
}

std::optional<SparkCustomization> take_customization(const std::filesystem::path& directory) {
  try {
    return load_customization(directory);
  } catch (const DamagedCustomization& damaged) {
    set_aside(damaged.file, damaged.what());
    return std::nullopt;
  }
}

void save_customization(const std::filesystem::path& directory, const SparkCustomization& state) {
  write_spark_file(directory, kFile, write_record_pretty(state));
}

}  // namespace brask
