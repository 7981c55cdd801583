/*
 * Checks the drawings from outside: the PNG, and the SVG as a browser shows it, are read back by a
 * barcode reader and have to give the text that went in. Texts that don't fit are checked at the
 * exact limit. The first test needs chromium and zbarimg installed.
 */
#include "base/image/qr_code.h"

#include <gtest/gtest.h>

#include "base/failure.h"
#include "base/files/replace_file.h"
#include "base/files/temporary_directory.h"
#include "base/process/run.h"

namespace brask {
namespace {

using namespace std::chrono_literals;

// HOME is the test's own directory, so what the programs store there goes away with it. A failure
// is reported but doesn't stop the test, and whatever was printed is still returned.
std::string run_quietly(const std::string& program, std::vector<std::string> arguments,
                        const std::string& home) {
  const Output output = run({.program = program,
                             .arguments = std::move(arguments),
                             .environment = {{"HOME", home}},
                             .pipe_output = true,
                             .pipe_errors = true},
                            {.time = 60s});
  EXPECT_TRUE(output.status.success()) << output.errors;
  return output.text;
}

// A browser draws it, and another program reads the picture.
TEST(QrCode, IsReadByOthers) {
  const TemporaryDirectory directory;
  const std::string png = directory / "code.png", svg = directory / "code.svg",
                    drawn = directory / "drawn.png";
  for (const std::string& text :
       {std::string("brask://pair/v1?d=eyJ2IjoxfQ"),
        "https://relay.example/relay/?v=1.0#/pair?did=" + std::string(600, 'x')}) {
    const QrCode code(text);
    replace_file(png, to_png(code, 8));
    replace_file(svg, to_svg(code, 8, "#111111", "#ffffff"));
    // The window gets the size of the drawing, so the screenshot shows all of it, margin included.
    const std::string pixels = std::to_string(code.size() * 8);
    run_quietly("chromium",
                {"--headless", "--no-sandbox", "--disable-gpu", "--screenshot=" + drawn,
                 "--window-size=" + pixels + "," + pixels, svg},
                directory.path());
    for (const std::string& picture : {png, drawn}) {
      // zbarimg ends what it has read with a newline.
      EXPECT_EQ(run_quietly("zbarimg", {"--quiet", "--raw", picture}, directory.path()),
                text + "\n");
    }
  }
}

TEST(QrCode, RefusesWhatNoneCanHold) {
  // Empty, one byte too long, and with a zero inside, where the library would stop after the "a".
  for (const std::string& text : {std::string(), std::string(2332, 'x'), std::string("a\0b", 3)}) {
    EXPECT_THROW(QrCode{text}, Failure) << text.size();
  }
  // The largest code has 177 squares on a side and holds 2331 bytes at this level of correction.
  // The 8 are the margin, 4 on both sides.
  EXPECT_EQ(QrCode(std::string(2331, 'x')).size(), 177u + 8);
}

}  // namespace
}  // namespace brask
