// mkdisc writes a folder as a disc image. It holds all files in memory, which suits the samples.

#include <fmt/core.h>
#include <strings.h>
#include <utf8.h>

#include <CLI/CLI.hpp>
#include <algorithm>
#include <fstream>
#include <stdexcept>

#include "disc_writer.h"

namespace qel::mkdisc {
namespace {

namespace fs = std::filesystem;

// Names on a disc are ISO-8859-1.
std::string DiscName(const fs::path& path) {
  // The first 256 code points have the same numbers in ISO-8859-1, so one byte holds each: U+00E9
  // becomes E9, while U+20AC is refused. Malformed UTF-8 makes utf8to32 throw.
  std::string name;
  for (const char32_t code_point : utf8::utf8to32(path.filename().string())) {
    if (code_point > 0xFF) throw std::runtime_error(path.string() + " has no ISO-8859-1 name");
    name += static_cast<char>(code_point);
  }
  return name;
}

std::string ReadFile(const fs::path& path) {
  const auto size = fs::file_size(path);
  if (size > UINT32_MAX) throw std::runtime_error(path.string() + " is too large for a disc");
  std::string data(size, '\0');
  // read fails if it gets fewer than size bytes, so a file that shrank after file_size was asked
  // is refused, not filled up with zeros. An empty file passes.
  if (!std::ifstream(path, std::ios::binary).read(data.data(), std::ssize(data))) {
    throw std::runtime_error("cannot read " + path.string());
  }
  return data;
}

std::vector<DiscNode> ReadFolder(const fs::path& folder) {
  std::vector<DiscNode> nodes;
  for (const fs::directory_entry& entry : fs::directory_iterator(folder)) {
    // The recursion goes depth first: a folder's children are complete and sorted before the
    // folder itself joins the list.
    nodes.push_back(entry.is_directory() ? DiscFolder(DiscName(entry), ReadFolder(entry))
                                         : DiscNode{DiscName(entry), ReadFile(entry)});
  }
  // A directory is a search tree that ignores case.
  std::ranges::sort(nodes, [](const DiscNode& a, const DiscNode& b) {
    // directory_iterator promises no order, so this sort is what makes the order of names
    // dependable.
    return ::strcasecmp(a.name.c_str(), b.name.c_str()) < 0;
  });
  return nodes;
}

}  // namespace
}  // namespace qel::mkdisc

int main(int argc, char** argv) {
  using namespace qel::mkdisc;
  std::string folder;
  std::string image;
  std::uint64_t offset = 0;
  CLI::App app("Writes a folder as a disc image");
  app.add_option("folder", folder, "the disc's root")->required();
  app.add_option("-o,--output", image, "the image to write")->required();
  app.add_option("--offset", offset, "where the volume begins, e.g. 0xFD90000; the gap is sparse");
  CLI11_PARSE(app, argc, argv);
  try {
    // The whole folder is read and laid out before WriteDisc is called, so an unreadable file ends
    // the run earlier.
    WriteDisc(image, LayDisc(ReadFolder(folder)), offset);
  } catch (const std::exception& error) {
    fmt::print(stderr, "mkdisc: {}\n", error.what());
    return EXIT_FAILURE;
  }
}
