/*
 * Encodes a raw file or one or two tones from the command line. Run turns the source into one
 * sample vector per channel, fades it if asked, encodes and packs it, and writes the bare packets.
 * The helpers rely on the ranges that main checks while parsing, and an exception from Run ends in
 * a message and exit code 1.
 */
#include <CLI/CLI.hpp>
#include <fstream>
#include <iostream>
#include <stdexcept>

#include "mkxma/frame_writer.h"
#include "mkxma/packet_writer.h"

namespace {

using namespace qel::mkxma;

struct Options {
  std::string output;
  std::string raw_file;
  std::vector<double> tones;
  size_t samples = 24000;
  u32 channels = 1;
  u32 rate = 48000;
  int quantizer = 0;
  bool fade_out = false;
};

std::vector<Samples> ReadRaw(const std::string& file, u32 channel_count) {
  std::ifstream in(file, std::ios::binary);
  std::vector<Samples> channels(channel_count);
  // The buffer has room for two values, so channel_count must not exceed 2.
  for (i16 values[2]; in.read(reinterpret_cast<char*>(values), sizeof(i16) * channel_count);) {
    for (u32 i = 0; i < channel_count; ++i) channels[i].push_back(values[i] / 32767.0f);
  }
  // A file that did not open fails without reaching its end and is caught here. Bytes left from
  // the last read mean an incomplete group, as with 6 bytes of stereo.
  if (!in.eof()) throw std::runtime_error("cannot read " + file);
  if (in.gcount() != 0) throw std::runtime_error(file + " ends inside a sample; check --channels");
  return channels;
}

void FadeOut(Samples& samples) {
  // Four samples are scaled by 1, 0.75, 0.5 and 0.25, so the last one does not quite reach 0.
  for (size_t i = 0; i < samples.size(); ++i) samples[i] *= 1 - float(i) / float(samples.size());
}

void Run(const Options& options) {
  std::vector<Samples> channels;
  if (options.tones.empty()) channels = ReadRaw(options.raw_file, options.channels);
  for (const double tone : options.tones)
    channels.push_back(Tone(tone, options.rate, options.samples));
  if (options.fade_out) std::ranges::for_each(channels, FadeOut);

  // Encoding comes before the output is opened, so a failure here leaves an existing file alone.
  const Stream stream = PackFrames(EncodeFrames(channels, options.rate, options.quantizer));
  std::ofstream out(options.output, std::ios::binary);
  out.write(reinterpret_cast<const char*>(stream.packets.data()), std::ssize(stream.packets));
  // Closing flushes the buffer, so a late write error still shows in the stream's state.
  out.close();
  if (!out) throw std::runtime_error("cannot write " + options.output);
}

}  // namespace

int main(int argc, char** argv) {
  Options options;
  CLI::App app("Encodes a sound as bare XMA packets, ready for a context's input buffer.");
  app.add_option("-o,--output", options.output, "The file to write")->required();
  // Exactly one source must be given, which is why Run can take an empty tone list to mean a raw
  // file.
  CLI::App* source = app.add_option_group("source")->require_option(1);
  CLI::Option* raw = source->add_option("--raw", options.raw_file,
                                        "A file of interleaved little-endian 16-bit samples");
  CLI::Option* tone =
      source->add_option("--tone", options.tones, "A sine's frequency in Hz; two make it stereo")
          ->delimiter(',')
          ->expected(1, 2);
  app.add_option("--channels", options.channels, "The raw file's channels")
      ->check(CLI::Range(1, 2))
      ->needs(raw);
  app.add_option("--samples", options.samples, "The tone's length")->needs(tone);
  app.add_option("--rate", options.rate, "The sample rate in Hz")
      ->check(CLI::IsMember({24000, 32000, 44100, 48000}));
  app.add_option("--quantizer", options.quantizer, "Lower is cleaner and larger")
      ->check(CLI::Range(-31, 30));
  app.add_flag("--fade-out", options.fade_out, "Fade linearly to silence");
  CLI11_PARSE(app, argc, argv);
  try {
    Run(options);
  } catch (const std::exception& error) {
    std::cerr << "mkxma: " << error.what() << '\n';
    return 1;
  }
}
