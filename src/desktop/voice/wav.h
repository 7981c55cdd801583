// Recordings as the application sends them: WAV files with 16 bits a sample.
#pragma once

#include <cstdint>
#include <string>
#include <string_view>
#include <vector>

namespace brask {

inline constexpr std::size_t kLargestRecording = 12 << 20;
inline constexpr std::uint32_t kLongestRecording = 300;  // seconds

// Belongs to the file that it was found in: recordings are large.
struct Recording {
  std::string_view data;  // the samples of all channels in turn
  std::uint32_t sample_rate = 0;
  std::uint16_t channels = 1;

  std::size_t size() const { return data.size() / 2; }
  std::int16_t operator[](std::size_t at) const;
  double seconds() const;
};

// Throws Failure for what is no such recording, or is too long.
Recording parse_wav(std::string_view bytes);

// A WAV file with one channel.
std::string encode_wav(const std::int16_t* samples, std::size_t count, std::uint32_t sample_rate);

// WAV files of at most that length, cut where it is quiet. Several channels become one.
std::vector<std::string> split_recording(const Recording& recording, double longest);

}  // namespace brask
