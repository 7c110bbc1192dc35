/*
 * Carries out a title's requests for content packages through the content manager. The create
 * exports lead to plXamContentCreate(), which copies the arguments into a CreateRequest and runs
 * it at once or, with an overlapped record, on the dispatch thread. The other operations do their
 * work on the calling thread and hand the finished result to Complete(). Whether the title is
 * ending is asked when a create request runs, not when it is made, so one that was already waiting
 * can still be refused.
 */
#include <qel/logging.h>
#include <qel/ppc/export.h>
#include <qel/system/xam/content_manager.h>

#include <algorithm>
#include <string>
#include <vector>

#include "kernel/guest_access.h"
#include "kernel/xam/results.h"
#include "kernel/xam/title_end.h"
#include "kernel/xam/users.h"

// Creating, opening and deleting content. The user index is ignored: there is one user.

namespace qel::kernel::xam {
namespace {

using system::XContentType;
using system::xam::XCONTENT_AGGREGATE_DATA;
using system::xam::XCONTENT_DATA;

// The low four bits of the flags.
enum class CreateMode : u32 {
  kCreateNew = 1,
  kCreateAlways = 2,
  kOpenExisting = 3,
  kOpenAlways = 4,
  // Like kCreateAlways, but fails with kPathNotFound if there is nothing to replace.
  kTruncateExisting = 5,
};

// What was attempted, whether or not it succeeded.
enum Disposition : u32 { kNothing, kCreated, kOpened };

system::xam::ContentManager& Content() { return *system::kernel_state()->content_manager(); }

// A title that is ending may have no time to write a new save, so the old one must stay. Its open
// dialogs close only then, because the player has not answered those.
X_RESULT Delete(const XCONTENT_AGGREGATE_DATA& data) {
  return IsTitleEnding() ? error::kOperationAborted
                         : Content().DeleteContent(Profile().xuid(), data);
}

// Holds copies of the guest's arguments, because it may run later on the dispatch thread.
struct CreateRequest {
  struct Outcome {
    X_RESULT result;
    // Stays kNothing where only an error is given, as for kCreateNew when the content already
    // exists.
    Disposition disposition = kNothing;
  };

  // Asks once whether the content exists, then chooses by mode. The mode comes straight from the
  // guest's flags and may be none of the five: flags of 0x10 give mode 0, which passes the switch
  // and ends in kInvalidParameter.
  Outcome Run() const {
    const bool exists = Content().ContentExists(owner, data);
    switch (mode) {
      case CreateMode::kCreateNew:
        return exists ? Outcome{error::kAlreadyExists} : Create();
      case CreateMode::kCreateAlways:
        return Replace(exists);
      case CreateMode::kOpenExisting:
        return exists ? Open() : Outcome{error::kPathNotFound};
      case CreateMode::kOpenAlways:
        return exists ? Open() : Create();
      case CreateMode::kTruncateExisting:
        return exists ? Replace(exists) : Outcome{error::kPathNotFound};
    }
    return {error::kInvalidParameter};
  }

  // The title may ignore the result and write, which must not reach the save that it had open under
  // this name.
  Outcome Refuse() const {
    // Only these two modes can lead to Replace(), which would have closed the root name. For the
    // other modes, whatever is open under it stays open.
    if (mode == CreateMode::kCreateAlways || mode == CreateMode::kTruncateExisting) {
      Content().CloseContent(root_name);
    }
    return {error::kOperationAborted};
  }

  // The disposition is kOpened even if opening fails, so the result has to be checked as well.
  Outcome Open() const { return {Content().OpenContent(root_name, owner, data), kOpened}; }

  Outcome Create() const {
    const X_RESULT result = Content().CreateContent(root_name, owner, data);
    // A package works without its header, so a failure to write that is only logged.
    if (!error::Failed(result)) Content().WriteContentHeaderFile(owner, data);
    return {result, kCreated};
  }

  Outcome Replace(bool exists) const {
    // The title may still have the old content open under this name, so it is closed before
    // anything is replaced or created. The result of closing does not stop the request.
    Content().CloseContent(root_name);
    if (!exists) return Create();
    const X_RESULT result = Content().ReplaceContent(root_name, owner, data);
    // Unlike Create(), which keeps kCreated after a failure, a failed replacement reports
    // kNothing.
    return {result, error::Failed(result) ? kNothing : kCreated};
  }

  std::string root_name;
  u64 owner;
  XCONTENT_AGGREGATE_DATA data;
  CreateMode mode;
};

X_RESULT plXamContentCreate(std::string_view root_name, const XCONTENT_AGGREGATE_DATA& data,
                            u32 flags, MappedPtr<be_u32> disposition_out,
                            OverlappedPtr overlapped) {
  // Marketplace content is kept for all users; every other type is looked up and stored under the
  // profile's xuid.
  const bool is_shared = data.content_type == XContentType::kMarketplaceContent;
  // Only the low four bits choose the mode: flags of 0x12 give 2, which is kCreateAlways.
  const CreateRequest request = {
      .root_name = std::string(root_name),
      .owner = is_shared ? system::xam::kAllUsers : Profile().xuid(),
      .data = data,
      .mode = CreateMode{flags & 0xF},
  };
  // The disposition goes out twice, through disposition_out and as the length. The first is
  // written when the request runs, so with an overlapped record the guest's variable must stay
  // valid until completion.
  const auto run = [request, disposition_out](u32& extended_error, u32& length) {
    const auto [result, disposition] = IsTitleEnding() ? request.Refuse() : request.Run();
    StoreResult(disposition_out, disposition);
    extended_error = hresult::FromError(result);
    length = disposition;
    return result;
  };
  // Without an overlapped record these two values go nowhere; the title gets the result and
  // disposition_out.
  if (!overlapped) {
    u32 extended_error, length;
    return run(extended_error, length);
  }
  // This must come before the request is queued. Otherwise the dispatch thread could store the
  // real disposition first, and this line would overwrite it with kNothing.
  StoreResult(disposition_out, kNothing);
  system::kernel_state()->CompleteOverlappedDeferredEx(run, overlapped);
  return error::kIoPending;
}

}  // namespace

X_RESULT XamContentCreate_entry(u32 user_index, MappedPtr<const char> root_name,
                                const XCONTENT_DATA* data, u32 flags,
                                MappedPtr<be_u32> disposition_out, u32, OverlappedPtr overlapped) {
  // A missing argument is reported by the return value alone, even with an overlapped record,
  // which is then not completed.
  if (!data) return error::kInvalidParameter;
  return plXamContentCreate(root_name.value(), XCONTENT_AGGREGATE_DATA(*data), flags,
                            disposition_out, overlapped);
}
QEL_EXPORT(XamContentCreate)

X_RESULT XamContentCreateEx_entry(u32 user_index, MappedPtr<const char> root_name,
                                  const XCONTENT_DATA* data, u32 flags,
                                  MappedPtr<be_u32> disposition_out, u32, u32 cache_size,
                                  u64 content_size, OverlappedPtr overlapped) {
  return XamContentCreate_entry(user_index, root_name, data, flags, disposition_out, 0, overlapped);
}
QEL_EXPORT(XamContentCreateEx)

X_RESULT XamContentCreateInternal_entry(MappedPtr<const char> root_name,
                                        const XCONTENT_AGGREGATE_DATA* data, u32 flags,
                                        MappedPtr<be_u32> disposition_out, u32, u32 cache_size,
                                        u64 content_size, OverlappedPtr overlapped) {
  if (!data) return error::kInvalidParameter;
  return plXamContentCreate(root_name.value(), *data, flags, disposition_out, overlapped);
}
QEL_EXPORT(XamContentCreateInternal)

X_RESULT XamContentOpenFile_entry() { return error::kFileNotFound; }
QEL_EXPORT(XamContentOpenFile)

X_RESULT XamContentFlush_entry(MappedPtr<const char> root_name, OverlappedPtr overlapped) {
  return Complete(overlapped, Content().FlushContent(std::string(root_name.value())));
}
QEL_EXPORT(XamContentFlush)

X_RESULT XamContentClose_entry(MappedPtr<const char> root_name, OverlappedPtr overlapped) {
  return Complete(overlapped, Content().CloseContent(std::string(root_name.value())));
}
QEL_EXPORT(XamContentClose)

X_RESULT XamContentDelete_entry(u32 user_index, const XCONTENT_DATA* data,
                                OverlappedPtr overlapped) {
  if (!data) return error::kInvalidParameter;
  return Complete(overlapped, Delete(XCONTENT_AGGREGATE_DATA(*data)));
}
QEL_EXPORT(XamContentDelete)

X_RESULT XamContentDeleteInternal_entry(const XCONTENT_AGGREGATE_DATA* data,
                                        OverlappedPtr overlapped) {
  if (!data) return error::kInvalidParameter;
  return Complete(overlapped, Delete(XCONTENT_AGGREGATE_DATA(*data)));
}
QEL_EXPORT(XamContentDeleteInternal)

X_RESULT XamContentGetCreator_entry(u32 user_index, const XCONTENT_DATA* data,
                                    MappedPtr<be_u32> is_creator_out,
                                    MappedPtr<be_u64> creator_xuid_out, OverlappedPtr overlapped) {
  if (!data || !is_creator_out) return error::kInvalidParameter;
  // Both outputs keep their old values if the content does not exist.
  if (!Content().ContentExists(Profile().xuid(), XCONTENT_AGGREGATE_DATA(*data))) {
    return Complete(overlapped, error::kPathNotFound);
  }
  // The user counts as the creator of saved games only. For any other type the answer is no, and
  // the creator's xuid is 0.
  const bool is_creator = data->content_type == XContentType::kSavedGame;
  *is_creator_out = is_creator;
  StoreResult(creator_xuid_out, is_creator ? Profile().xuid() : 0);
  return Complete(overlapped, error::kSuccess);
}
QEL_EXPORT(XamContentGetCreator)

// Without a buffer it only reports the size.
X_RESULT XamContentGetThumbnail_entry(u32 user_index, const XCONTENT_DATA* data, u8* buffer,
                                      MappedPtr<be_u32> buffer_size_ptr, OverlappedPtr overlapped) {
  if (!data || !buffer_size_ptr) return error::kInvalidParameter;
  // Has to be read first, because the variable is overwritten with the real size below.
  const u32 buffer_size = *buffer_size_ptr;
  std::vector<u8> bytes;
  const X_RESULT result =
      Content().GetContentThumbnail(Profile().xuid(), XCONTENT_AGGREGATE_DATA(*data), &bytes);
  *buffer_size_ptr = static_cast<u32>(bytes.size());
  // The real size is already stored, so a title whose buffer is too small knows what to provide:
  // with 4096 bytes for a thumbnail of 5000, it reads back 5000 and nothing is copied.
  if (buffer) {
    if (buffer_size < bytes.size()) return Complete(overlapped, error::kInsufficientBuffer);
    std::ranges::copy(bytes, buffer);
  }
  return Complete(overlapped, result);
}
QEL_EXPORT(XamContentGetThumbnail)

X_RESULT XamContentSetThumbnail_entry(u32 user_index, const XCONTENT_DATA* data, const u8* buffer,
                                      u32 buffer_size, OverlappedPtr overlapped) {
  // A null buffer is accepted with a size of 0 and passes on an empty thumbnail.
  if (!data || (!buffer && buffer_size != 0)) return error::kInvalidParameter;
  const std::vector<u8> bytes(buffer, buffer + buffer_size);
  return Complete(overlapped, Content().SetContentThumbnail(Profile().xuid(),
                                                            XCONTENT_AGGREGATE_DATA(*data), bytes));
}
QEL_EXPORT(XamContentSetThumbnail)

X_RESULT XamContentResolve_entry() {
  QEL_LOG_WARN(log::krnl, "XamContentResolve unimplemented!");
  return error::kNotFound;
}
QEL_EXPORT(XamContentResolve)

}  // namespace qel::kernel::xam
