/*
 * Reads 16-bit PCM WAV files, writes them with one channel, and cuts long recordings into parts.
 * parse_wav checks the header and returns a Recording that merely points into the bytes it was
 * given. split_recording mixes that down to one channel, looks for a quiet place near the end of
 * each stretch with find_quiet, and has encode_wav make a complete file of each part. It relies on
 * parse_wav having refused zero channels.
 */
#include "desktop/voice/wav.h"

#include <algorithm>
#include <cstring>
#include <limits>
#include <optional>

#include "base/failure.h"
#include "base/text/fill_in.h"

namespace brask {

namespace {

// The numbers of these files have their lowest byte first, and so have those of the machines that
// this program is for.
template <class Number>
Number read(std::string_view bytes, std::size_t at) {
  Number number;
  // Copies because the number may lie at an address that isn't aligned for its type. Nothing is
  // checked here: the caller makes sure that the bytes are there.
  std::memcpy(&number, bytes.data() + at, sizeof number);
  return number;
}

template <class Number>
void append(std::string& bytes, Number number) {
  bytes.append(reinterpret_cast<const char*>(&number), sizeof number);
}

// The part of a "fmt " chunk that matters here; what it says about bytes per second and per block
// is skipped.
struct Format {
  std::uint16_t encoding;
  std::uint16_t channels;
  std::uint32_t sample_rate;
  std::uint16_t bits;
};

// One channel, as the mean of all.
std::vector<std::int16_t> mix_down(const Recording& recording) {
  // Rounds down, so an incomplete last group is dropped: 7 samples in 2 channels give 3.
  std::vector<std::int16_t> mono(recording.size() / recording.channels);
  for (std::size_t at = 0; at < mono.size(); ++at) {
    // Can't overflow: 65535 channels of -32768 come to -2147450880, which still fits.
    int sum = 0;
    for (std::size_t channel = 0; channel < recording.channels; ++channel) {
      sum += recording[at * recording.channels + channel];
    }
    mono[at] = static_cast<std::int16_t>(sum / recording.channels);
  }
  return mono;
}

// The middle of the quietest moment in a stretch; its end when it is too short to tell.
std::size_t find_quiet(const std::vector<std::int16_t>& samples, std::size_t begin, std::size_t end,
                       std::size_t frame) {
  std::size_t quietest = end;
  double least = std::numeric_limits<double>::max();
  // The windows overlap by half. Their sums can be compared as they are, since the windows have
  // the same length; of equal ones the first wins.
  for (std::size_t at = begin; at + frame <= end; at += frame / 2) {
    double power = 0;
    for (std::size_t i = at; i < at + frame; ++i) {
      power += static_cast<double>(samples[i]) * samples[i];
    }
    if (power >= least) continue;
    least = power;
    quietest = at + frame / 2;
  }
  return quietest;
}

}  // namespace

std::int16_t Recording::operator[](std::size_t at) const {
  return read<std::int16_t>(data, at * 2);
}

double Recording::seconds() const {
  // size() counts the samples of all channels, so 96000 samples in 2 channels at 48000 Hz last one
  // second.
  const double each_second = static_cast<double>(channels) * sample_rate;
  return each_second == 0 ? 0 : static_cast<double>(size()) / each_second;
}

Recording parse_wav(std::string_view bytes) {
  // The size of the header that encode_wav writes. It also makes sure that the fixed positions
  // read below exist.
  if (bytes.size() < 44) throw Failure("Audio payload is too short to be a valid WAV file");
  if (bytes.size() > kLargestRecording) {
    throw Failure(fill_in("Audio payload exceeds maximum size ({} bytes)", kLargestRecording));
  }
  if (!bytes.starts_with("RIFF") || bytes.substr(8, 4) != "WAVE") {
    throw Failure("Audio payload is not a RIFF/WAVE container");
  }
  std::optional<Format> format;
  std::optional<std::string_view> data;
  // Goes from chunk to chunk, starting after "RIFF", the size and "WAVE", and stops at the
  // samples. The format therefore has to come before them.
  for (std::size_t at = 12; at + 8 <= bytes.size() && !data;) {
    const std::string_view name = bytes.substr(at, 4);
    // substr stops at the end of the file, so a chunk that claims more than there is gets just the
    // rest.
    const std::string_view body = bytes.substr(at + 8, read<std::uint32_t>(bytes, at + 4));
    if (name == "data") data = body;
    if (name == "fmt " && body.size() >= 16) {
      format = {read<std::uint16_t>(body, 0), read<std::uint16_t>(body, 2),
                read<std::uint32_t>(body, 4), read<std::uint16_t>(body, 14)};
    }
    // Chunks are padded to an even length: a body of 17 bytes moves this on by 8 + 17 + 1 = 26.
    at += 8 + body.size() + body.size() % 2;
  }
  if (!format || format->encoding != 1) {
    throw Failure("Only uncompressed PCM WAV audio is supported");
  }
  if (format->bits != 16) throw Failure("Only 16-bit PCM WAV audio is supported");
  if (format->channels == 0 || format->sample_rate == 0) {
    throw Failure("WAV file has invalid audio parameters");
  }
  if (!data) throw Failure("WAV file missing data chunk");
  const Recording recording{
      .data = *data, .sample_rate = format->sample_rate, .channels = format->channels};
  if (recording.seconds() > kLongestRecording) {
    throw Failure(fill_in("Audio duration exceeds maximum limit of {} seconds", kLongestRecording));
  }
  return recording;
}

std::string encode_wav(const std::int16_t* samples, std::size_t count, std::uint32_t sample_rate) {
  const auto size = static_cast<std::uint32_t>(count * 2);
  std::string bytes;
  bytes.reserve(44 + size);
  bytes += "RIFF";
  // The size that RIFF wants leaves out the first 8 of the 44 header bytes.
  append<std::uint32_t>(bytes, 36 + size);
  bytes += "WAVEfmt ";
  append<std::uint32_t>(bytes, 16);
  append<std::uint16_t>(bytes, 1);
  append<std::uint16_t>(bytes, 1);
  append<std::uint32_t>(bytes, sample_rate);
  // Bytes per second, then bytes per sample group: 2 each time for one channel of 16 bits.
  append<std::uint32_t>(bytes, sample_rate * 2);
  append<std::uint16_t>(bytes, 2);
  append<std::uint16_t>(bytes, 16);
  bytes += "data";
  append<std::uint32_t>(bytes, size);
  return bytes.append(reinterpret_cast<const char*>(samples), size);
}

std::vector<std::string> split_recording(const Recording& recording, double longest) {
  const std::vector<std::int16_t> samples = mix_down(recording);
  const std::size_t rate = recording.sample_rate;
  // At least 1600 samples, whatever length is asked for, so that a zero or negative one still
  // gives usable parts.
  const auto most = std::max<std::size_t>(
      1600, static_cast<std::size_t>(static_cast<double>(rate) * std::max(longest, 0.0)));
  // At 16000 Hz and 30 seconds, a part has at most 480000 samples, the last 48000 are searched,
  // and a window has 800. Searching no more than half keeps parts from getting very short.
  const std::size_t searched = std::min(3 * rate, most / 2);
  const std::size_t frame = std::max<std::size_t>(160, rate / 20);
  std::vector<std::string> parts;
  std::size_t start = 0;
  // A cut lies after `start` and not beyond `end`, so the loop moves on and the subtraction can't
  // go below zero.
  while (samples.size() - start > most) {
    const std::size_t end = start + most;
    const std::size_t cut =
        find_quiet(samples, std::max(end - searched, start + frame), end, frame);
    parts.push_back(encode_wav(samples.data() + start, cut - start, recording.sample_rate));
    start = cut;
  }
  // The rest, or the whole when it was short enough. An empty recording gives one file without
  // samples.
  parts.push_back(
      encode_wav(samples.data() + start, samples.size() - start, recording.sample_rate));
  return parts;
}

}  // namespace brask
