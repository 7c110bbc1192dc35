/*
 * Unpacks the ZIP archive with the port's source and records its version in a marker file. The
 * marker is written last, after the entries are extracted and on the disk, so an update that stops
 * midway still shows the old version and the next call starts over. Each entry's name goes through
 * safe_entry_path before anything is created for it.
 */
#include "source_archive.h"

#include <zip.h>

#include <memory>

#include "error.h"
#include "file.h"
#include "repository.h"
#include "unfinished_build.h"
#include "xdvdfs.h"

namespace orrun {
namespace {

using Archive = std::unique_ptr<zip_t, decltype(&zip_discard)>;

Archive open_archive(const fs::path& path) {
  File::open(path);  // for the system's own text when the file is missing or unreadable
  int code = 0;
  Archive archive(zip_open(path.c_str(), ZIP_RDONLY, &code), zip_discard);
  if (archive) return archive;
  zip_error_t error;
  zip_error_init_with_code(&error, code);
  // Copied into a string because zip_error_fini frees the text.
  const std::string text = zip_error_strerror(&error);
  zip_error_fini(&error);
  throw Error(text);
}

fs::path safe_entry_path(const fs::path& destination, std::string_view name) {
  try {
    return safe_disc_path(destination, name);
  } catch (const Error&) {
    // The check for disc paths serves here as well, but its message is replaced by one that speaks
    // of the archive.
    throw Error("Unsafe file name in the archive: " + std::string(name));
  }
}

// Creates only folders and plain files, never a link that a later entry could be written through.
void extract_entry(zip_t* archive, zip_uint64_t index, const fs::path& destination) {
  const char* stored_name = zip_get_name(archive, index, 0);
  if (!stored_name) throw Error(zip_strerror(archive));
  const std::string_view name = stored_name;
  if (name.ends_with('/')) {
    // A trailing slash marks a folder in a ZIP. It is cut off before the check, so "port/src/" is
    // tested as "port/src".
    create_folders(safe_entry_path(destination, name.substr(0, name.size() - 1)));
    return;
  }
  const fs::path target = safe_entry_path(destination, name);
  const std::unique_ptr<zip_file_t, decltype(&zip_fclose)> entry(zip_fopen_index(archive, index, 0),
                                                                 zip_fclose);
  if (!entry) throw Error(zip_strerror(archive));
  // An archive need not have an entry for a folder, nor list it before the files in it.
  create_folders(target.parent_path());
  File out = File::create(target);
  char buffer[64 << 10];
  // The count is 0 at the end of the entry and negative on failure. A negative count also enters
  // the loop, so the error is thrown there before the count is converted to an unsigned size.
  while (const zip_int64_t count = zip_fread(entry.get(), buffer, sizeof(buffer))) {
    if (count < 0) throw Error(zip_file_strerror(entry.get()));
    out.write_all({buffer, static_cast<std::size_t>(count)});
  }
  out.close();
}

}  // namespace

void unpack_source(const fs::path& archive_path, const fs::path& destination,
                   std::string_view version, const std::function<void()>& on_unpacked) {
  const fs::path marker = destination / ".launcher-version";
  // The marker alone does not suffice: if a script or the port folder has been deleted since,
  // everything is unpacked again.
  if (try_read_file(marker) == version && is_repo(destination)) return on_unpacked();
  create_folders(destination);
  const Archive archive = open_archive(archive_path);
  // Comes before the first entry is written, so it has already happened if the extraction fails
  // halfway.
  UnfinishedBuild::distrust(default_build_folder(destination));
  const zip_int64_t count = zip_get_num_entries(archive.get(), 0);
  for (zip_int64_t index = 0; index < count; ++index) {
    extract_entry(archive.get(), index, destination);
  }
  on_unpacked();
  // Or a power cut could leave empty files that are never unpacked again.
  write_to_disk(destination);
  replace_file(marker, version);
}

}  // namespace orrun
