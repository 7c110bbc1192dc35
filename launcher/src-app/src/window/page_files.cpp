/*
 * Embeds the page's Brotli-compressed files in the program and serves them under the "launcher"
 * scheme. EMBED links in the bytes, kPageFiles gives them a path and a content type, and serve
 * unpacks the matching file anew for each request. A further file needs both an EMBED line and a
 * table entry.
 */
#include "window/page_files.h"

#include <brotli/decode.h>

#include <cstdint>
#include <span>
#include <string_view>

// The build compresses the files into ORRUN_PAGE_FOLDER.
#define EMBED(symbol, file)                                                                        \
  asm(".pushsection .rodata\n" #symbol ": .incbin \"" ORRUN_PAGE_FOLDER "/" file ".br\"\n" #symbol \
      "_end:\n.popsection");                                                                       \
  extern "C" [[gnu::visibility("hidden")]] const std::uint8_t symbol[], symbol##_end[]

// Defines orrun_index_html and orrun_index_html_end, whose distance is the compressed size.
EMBED(orrun_index_html, "index.html");
EMBED(orrun_app_js, "app.js");
EMBED(orrun_style_css, "style.css");

namespace orrun {
namespace {

const struct {
  std::string_view path;
  const char* content_type;
  std::span<const std::uint8_t> compressed;
} kPageFiles[] = {
    {"/index.html", "text/html", {orrun_index_html, orrun_index_html_end}},
    {"/app.js", "text/javascript", {orrun_app_js, orrun_app_js_end}},
    {"/style.css", "text/css", {orrun_style_css, orrun_style_css_end}},
};

GBytes* decompress(std::span<const std::uint8_t> compressed) {
  BrotliDecoderState* decoder = BrotliDecoderCreateInstance(nullptr, nullptr, nullptr);
  GByteArray* bytes = g_byte_array_new();
  const std::uint8_t* input = compressed.data();
  std::size_t input_size = compressed.size();
  BrotliDecoderResult result;
  // The decoder moves input and input_size forward itself. Each round empties the buffer, so 40
  // KiB of output takes three rounds: 16, 16 and 8.
  do {
    std::uint8_t buffer[16 << 10];
    std::uint8_t* output = buffer;
    std::size_t room = sizeof(buffer);
    result = BrotliDecoderDecompressStream(decoder, &input_size, &input, &room, &output, nullptr);
    g_byte_array_append(bytes, buffer, output - buffer);
  } while (result == BROTLI_DECODER_RESULT_NEEDS_MORE_OUTPUT);
  BrotliDecoderDestroyInstance(decoder);
  // Turns the array into GBytes without copying. The caller must release them.
  return g_byte_array_free_to_bytes(bytes);
}

void serve(WebKitURISchemeRequest* request, gpointer) {
  const char* path = webkit_uri_scheme_request_get_path(request);
  for (const auto& file : kPageFiles) {
    if (file.path != path) continue;
    g_autoptr(GBytes) bytes = decompress(file.compressed);
    g_autoptr(GInputStream) stream = g_memory_input_stream_new_from_bytes(bytes);
    // The stream and the request hold references of their own, so ours can end with this function.
    webkit_uri_scheme_request_finish(request, stream, g_bytes_get_size(bytes), file.content_type);
    return;
  }
  g_autoptr(GError) error = g_error_new(G_IO_ERROR, G_IO_ERROR_NOT_FOUND, "No file %s", path);
  webkit_uri_scheme_request_finish_error(request, error);
}

}  // namespace

void serve_page_files(WebKitWebContext* context) {
  // The name must stay the same as the scheme in kPageAddress.
  webkit_web_context_register_uri_scheme(context, "launcher", serve, nullptr, nullptr);
}

}  // namespace orrun
