/*
 * Checks parse_wav and split_recording on sound that noise makes and encode_wav puts into a file.
 * Bad input comes from changing single bytes of a good file or cutting it short, and the message
 * of the failure is compared. For cutting, the parts are parsed again and their lengths in seconds
 * compared, as each part has to be a whole WAV file.
 */
#include "desktop/voice/wav.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "base/failure_of.h"

namespace brask {
namespace {

// A file with `seconds` of noise, and silence from one second to another.
std::string noise(std::uint32_t rate, double seconds, double quiet_from, double quiet_to) {
  std::vector<std::int16_t> samples;
  const auto count = static_cast<std::size_t>(seconds * rate);
  for (std::size_t at = 0; at < count; ++at) {
    const double second = static_cast<double>(at) / rate;
    // The end is exclusive, so equal bounds, as in noise(8000, 1, 0, 0), leave no silence at all.
    const bool is_quiet = second >= quiet_from && second < quiet_to;
    samples.push_back(is_quiet ? 0 : static_cast<std::int16_t>(at % 2 ? 9000 : -9000));
  }
  return encode_wav(samples.data(), samples.size(), rate);
}

TEST(Wav, KnowsWhatItCanRead) {
  const std::string sound = noise(8000, 1, 0, 0);
  EXPECT_EQ(parse_wav(sound).size(), 8000u);
  EXPECT_EQ(parse_wav(sound).seconds(), 1.0);
  EXPECT_EQ(parse_wav(sound.substr(0, 44)).size(), 0u);
  // Other chunks may stand before the format; one of an odd size has a byte behind it.
  std::string longer = sound;
  // Goes in behind "WAVE": a name, the size 3 in little-endian, three bytes, and one more that
  // makes their count even.
  longer.insert(12, std::string("LIST\x03\0\0\0abc\0", 12));
  EXPECT_EQ(parse_wav(longer).data, parse_wav(sound).data);

  const auto changed = [&](std::size_t at, char byte) {
    std::string bytes = sound;
    bytes[at] = byte;
    return failure_of([&] { parse_wav(bytes); });
  };
  // Offsets in the 44-byte header: chunk names begin at 12 and 36, the format is at 20, the
  // channels at 22, the bits of a sample at 34.
  EXPECT_EQ(changed(0, 'X'), "Audio payload is not a RIFF/WAVE container");
  EXPECT_EQ(changed(12, 'X'), "Only uncompressed PCM WAV audio is supported");
  EXPECT_EQ(changed(20, 3), "Only uncompressed PCM WAV audio is supported");
  EXPECT_EQ(changed(34, 8), "Only 16-bit PCM WAV audio is supported");
  EXPECT_EQ(changed(22, 0), "WAV file has invalid audio parameters");
  EXPECT_EQ(changed(36, 'X'), "WAV file missing data chunk");
  EXPECT_EQ(failure_of([&] { parse_wav(sound.substr(0, 43)); }),
            "Audio payload is too short to be a valid WAV file");
  EXPECT_EQ(failure_of([&] { parse_wav(noise(8000, 300.01, 0, 0)); }),
            "Audio duration exceeds maximum limit of 300 seconds");
}

TEST(Wav, IsCutWhereItIsQuiet) {
  const auto lengths = [](const std::string& file, double longest) {
    std::vector<double> seconds;
    for (const std::string& part : split_recording(parse_wav(file), longest)) {
      seconds.push_back(parse_wav(part).seconds());
    }
    return seconds;
  };
  using testing::DoubleNear;
  using testing::ElementsAre;
  EXPECT_THAT(lengths(noise(16000, 10, 0, 0), 18), ElementsAre(10));
  // A later cut would be allowed, but the silence has to draw it to 16.05, which leaves 20 - 16.05
  // = 3.95.
  EXPECT_THAT(lengths(noise(16000, 20, 16, 16.1), 18),
              ElementsAre(DoubleNear(16.05, 0.06), DoubleNear(3.95, 0.06)));
  EXPECT_THAT(lengths(noise(8000, 0.5, 0, 0), 0.05).size(), 4u) << "no part gets too short";

  std::string stereo = noise(8000, 4, 0, 0);
  // The 32000 samples now make 16000 frames, so 2 seconds; parts marked as mono would add up to 4.
  stereo[22] = 2;
  EXPECT_THAT(lengths(stereo, 18), ElementsAre(2)) << "it must not play at half the speed";
}

}  // namespace
}  // namespace brask
