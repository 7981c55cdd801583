#include "chat/live/user_input.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <fstream>

#include "base/crypto/encoding.h"
#include "base/failure_of.h"
#include "base/files/temporary_directory.h"

namespace brask {
namespace {

TEST(UserInput, IsReadFromEveryForm) {
  for (const auto& [request, text, images] : std::vector<std::array<std::string, 3>>{
           {R"({"message":"hi"})", "hi", "[]"},
           {R"({"userInput":[{"type":"text","text":"a"},{"type":"input_text","text":"b"}]})",
            "a\nb", "[]"},
           {R"({"userInput":{"role":"user","content":"c"}})", "c", "[]"},
           {R"({"userInput":"","images":["data:x",{"dataUrl":" data:y "}]})", "",
            R"([{"image_url":"data:y","type":"input_image"}])"},
           {R"({"text":"t","images":[{"type":"image_url","image_url":{"url":"u"}}]})", "t",
            R"([{"image_url":"u","type":"input_image"}])"},
           {R"({"text":[{"type":"image","source":{"media_type":"image/png","data":"AA=="}}]})", "",
            R"([{"detail":"auto","image_url":"data:image/png;base64,AA==","type":"input_image"}])"},
           {R"({"text":"t","imageContexts":{},"images":[{"dataUrl":"data:y"}]})", "t", "[]"}}) {
    const UserInput input = build_user_input(parse_json(request));
    EXPECT_EQ(input.text, text) << request;
    EXPECT_EQ(write_json(input.images), images) << request;
  }
}

TEST(UserInput, HasToHoldSomething) {
  for (const auto& [request, fault] : std::vector<std::pair<std::string, std::string>>{
           {"{}", "userInput cannot be empty"},
           {R"({"userInput":" ","text":"word"})", "userInput cannot be empty"},
           {R"({"userInput":{"role":"assistant","content":"x"}})", "userInput cannot be empty"},
           {R"({"userInput":[{"type":"audio"}]})", "Unsupported userInput content block"},
           {R"({"userInput":7})", "Unsupported userInput content block"}}) {
    EXPECT_EQ(failure_of([&] { build_user_input(parse_json(request)); }), fault) << request;
  }
}

TEST(UserInput, TakesImagesFromFilesAndNothingElse) {
  const TemporaryDirectory directory;
  std::ofstream(directory / "photo.txt") << "\xFF\xD8\xFF";
  std::ofstream(directory / "drawing.SVG") << "<svg/>";
  const auto images = [&](const std::filesystem::path& path) {
    return write_json(extract_image_parts({{"images", JsonArray{{{"imagePath", path.string()}}}}}));
  };
  EXPECT_NE(images(directory / "photo.txt").find("data:image/jpeg;base64,/9j/"), std::string::npos);
  EXPECT_NE(images(directory / "drawing.SVG").find("data:image/svg+xml;"), std::string::npos);
  std::ofstream(directory / "key") << "-----BEGIN OPENSSH PRIVATE KEY-----";
  for (const auto& [name, target] :
       {std::pair("key.png", "key"), {"photo.png", "photo.txt"}, {"drawing.png", "drawing.SVG"}}) {
    std::filesystem::create_symlink(target, directory / name);
  }
  EXPECT_THAT(failure_of([&] { images(directory / "key.png"); }),
              testing::HasSubstr("is a link to something else"));
  EXPECT_NE(images(directory / "photo.png").find("data:image/jpeg;"), std::string::npos);
  EXPECT_NE(images(directory / "drawing.png").find("data:image/"), std::string::npos);
  for (const char* gone : {"/dev/zero", "/lost/zero"}) {
    EXPECT_EQ(failure_of([&] { images(gone); }),
              "The picture zero isn't there any more. Add it again, or leave it out");
  }
  using std::string_view_literals::operator""sv;
  for (const auto& [bytes, format] : {std::pair("\0\0\0\x18"
                                                "ftypheic"sv,
                                                "HEIC"),
                                      {"II*\0"sv, "TIFF"},
                                      {"BM6"sv, "BMP"}}) {
    std::ofstream(directory / "scan.png") << bytes;
    const std::string why =
        std::string(" is in the format ") + format + ", which models can't read";
    EXPECT_THAT(failure_of([&] { images(directory / "scan.png"); }),
                testing::StartsWith("The picture scan.png" + why));
    const Json pasted = {{"dataUrl", "data:image/png;base64," + to_base64(bytes)}};
    EXPECT_THAT(failure_of([&] {
                  extract_image_parts({{"images", JsonArray{pasted}}});
                }),
                testing::StartsWith("A picture of this message" + why));
  }
}

}  // namespace
}  // namespace brask
