/*
 * Puts a small valid delivery into metadata, adds one member at a time and checks whether
 * from_metadata() still accepts it.
 */
#include "sessions/records/background_delivery.h"

#include <gtest/gtest.h>

namespace brask {
namespace {

TEST(BackgroundDelivery, IsFoundInTheMetadataOfItsRunAlone) {
  const auto found = [](const std::string& more) {
    const Json metadata = parse_json(
        R"({"backgroundDelivery": {"schemaVersion": 1, "source": "scheduled_job", "taskId": " t ",
            "runId": "r")" +
        more + "}}");
    return BackgroundDelivery::from_metadata(metadata, "r");
  };
  // Absent members are written with their defaults, and the optional ones are left out.
  EXPECT_EQ(write_json(to_json(found("").value())),
            R"({"decisionSource":"","disposition":"report","executionGeneration":0,)"
            R"("policy":"inherit","reason":"","runId":"r","schemaVersion":1,)"
            R"("source":"scheduled_job","taskId":" t "})");
  EXPECT_TRUE(found(R"(, "disposition": {"quiet": null})")
                  ->disposition.is(BackgroundReportDisposition::quiet));
  // With a capital it is none of the known words, so it stays as text.
  EXPECT_EQ(*found(R"(, "disposition": "Report")")->disposition.as<std::string>(), "Report");
  EXPECT_FALSE(found(R"(, "policy": 7)"));
  // totalTokens is required, so incomplete usage costs the whole delivery.
  EXPECT_FALSE(found(R"(, "decisionUsage": {"inputTokens": 1, "outputTokens": 1})"));
  EXPECT_FALSE(BackgroundDelivery::from_metadata(parse_json("[]"), "r"));
}

}  // namespace
}  // namespace brask
