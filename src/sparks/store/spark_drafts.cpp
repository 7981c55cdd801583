/*
 * Keeps each draft of a Spark in a directory of its own under "drafts", with the record in
 * "draft.json" and the sources beside it as files. Making a draft writes the sources first and the
 * record last, and loading goes by the record, so one that broke off halfway counts as not found.
 * Edits in the source files reach a record only through read_sources, which loading doesn't call.
 */
#include "sparks/store/spark_drafts.h"

#include "base/crypto/random.h"
#include "base/json/record_code.h"
#include "base/or_say.h"
#include "base/text/fill_in.h"
#include "base/text/utf8.h"
#include "base/time/wall_clock.h"
#include "sparks/records/names.h"
#include "sparks/store/spark_files.h"

template struct brask::RecordCode<brask::SparkDraftRecord>;

namespace brask {

namespace fs = std::filesystem;

Json SparkDraftRecord::permissions(const SparkRecord& spark) const {
  if (!spark_permissions) return spark.permissions;
  return permissions_after_return(spark.permissions, spark.withdrawn_permissions.value_or(Json()),
                                  app.permissions, *spark_permissions);
}

fs::path draft_directory(const fs::path& spark, std::string_view draft) {
  return spark / "drafts" / sanitize_path_component(draft);
}

SparkDraftRecord create_draft(const fs::path& directory, const SparkRecord& spark) {
  const std::string id = "draft-" + new_hex_id().substr(0, 10);
  const std::int64_t now = unix_milliseconds();
  SparkDraftRecord draft = {.app_id = spark.id,
                            .draft_id = id,
                            .source_version = spark.version,
                            .status = "active",
                            .created_at = now,
                            .updated_at = now,
                            .draft_root = to_utf8(draft_directory(directory, id).string()),
                            .app = spark};
  for (const SourceText& text : kSourceTexts) {
    // The id goes into this path as it is, while draft_directory and save_draft sanitize it, so a
    // new form of id has to come through that unchanged or the parts of a draft end up apart.
    write_spark_file(directory, fill_in("drafts/{}/source/{}", id, text.file),
                     spark.source.*text.text);
  }
  save_draft(directory, draft);
  return draft;
}

SparkDraftRecord load_draft(const fs::path& spark, const std::string& draft) {
  const auto text =
      read_spark_file(spark, fill_in("drafts/{}/draft.json", sanitize_path_component(draft)));
  if (!text) {
    throw Failure(
        fill_in("Draft '{}' not found: {}", draft, "No such file or directory (os error 2)"));
  }
  return or_say(fill_in("Corrupt draft '{}'", draft),
                [&] { return parse_record<SparkDraftRecord>(*text); });
}

// Sets the time in the caller's record too, even when the write then fails. A draft fresh from
// create_draft therefore carries the time that was stored.
void save_draft(const fs::path& spark, SparkDraftRecord& draft) {
  draft.updated_at = unix_milliseconds();
  write_spark_file(spark, fill_in("drafts/{}/draft.json", sanitize_path_component(draft.draft_id)),
                   write_json_pretty(to_json(draft)) + "\n");
}

void remove_draft(const fs::path& spark, std::string_view draft) {
  std::error_code ignored;  // what is left of it hurts nobody
  fs::remove_all(draft_directory(spark, draft), ignored);
}

void read_sources(SparkSource& source, const fs::path& directory) {
  for (const SourceText& text : kSourceTexts) {
    // The present name goes before the old one, which is tried only when no file has the first.
    for (const std::string_view name : {text.file, text.old_file}) {
      const auto found = read_spark_file(directory, fill_in("source/{}", name));
      if (!found) continue;
      if (is_utf8(*found)) source.*text.text = *found;
      // Also reached when the bytes aren't UTF-8: the source then keeps the text it had, and an
      // outdated file under the old name doesn't take its place.
      break;
    }
  }
}

}  // namespace brask
