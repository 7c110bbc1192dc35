/*
 * Loads a small generated title into the test kernel, and gives tests the means to call exports
 * and to look at their effects on the host. Loading comes first, because content is stored by
 * title id and the kernel takes that id from the image. Helpers put arguments into guest memory
 * and return pointers that Run passes on, while the paths at the end show where the packages land.
 */
#pragma once

#include <qel/system/guest_records.h>
#include <qel/system/xam/content_manager.h>
#include <qel/system/xevent.h>

#include <algorithm>
#include <filesystem>
#include <initializer_list>
#include <utility>
#include <vector>

#include "kernel/export_fixture.h"
#include "system/image_fixture.h"

namespace qel::test {

// A kernel with a loaded title. Its content root is `game`.
struct XamFixture : ExportFixture {
  static constexpr u32 kTitleId = 0x51454CAB;
  static constexpr u32 kAlternateTitleId = 0x51454CAA;
  static constexpr u64 kXuid = 0xB13EBABEBABEBABE;
  using Overlapped = MappedPtr<system::XAM_OVERLAPPED>;
  using Notifications = std::vector<std::pair<u32, u32>>;

  explicit XamFixture(InputFactory input_factory = {}) : ExportFixture(std::move(input_factory)) {
    Bytes execution_info(24);
    memory::store_and_swap<u32>(&execution_info[12], kTitleId);
    Bytes alternate_titles(8);
    // The first word is the size of the whole record in bytes, itself included: 4 + 4 for one
    // alternate id.
    memory::store_and_swap<u32>(&alternate_titles[0], 8);
    memory::store_and_swap<u32>(&alternate_titles[4], kAlternateTitleId);
    const Bytes file =
        WriteXex(mkxex::MakeProgram(ReadLibrary(), {}),
                 {.records = {{runtime::xex2_header_keys::kExecutionInfo, execution_info},
                              {runtime::xex2_header_keys::kAlternateTitleIds, alternate_titles}}});
    game.Write("default.xex", {reinterpret_cast<const char*>(file.data()), file.size()});
    REQUIRE(runtime.LoadXexImage("game:\\default.xex") == 0);
  }

  // Calls an export on a kernel thread of its own.
  template <typename... Args>
  u32 Run(const std::string& name, const Args&... args) {
    u32 result = 0;
    // The lambda writes to a local variable, so this relies on OnThread returning only after the
    // call is done.
    OnThread([&] { result = static_cast<u32>(Call(name, args...)); });
    return result;
  }

  MappedPtr<be_u32> NewWords(std::initializer_list<u32> words) {
    const auto result = NewArray<be_u32>(static_cast<u32>(words.size()));
    std::ranges::copy(words, result.host_address());
    return result;
  }
  std::u16string WideText(u32 address) {
    return memory::load_and_swap<std::u16string>(memory.TranslateVirtual(address));
  }

  u32 NewEvent() {
    const auto event = system::make_object<system::XEvent>(kernel);
    event->Initialize(true, false);
    return event->handle();
  }
  Overlapped NewOverlapped() { return New<system::XAM_OVERLAPPED>({.event = NewEvent()}); }
  // The last argument makes the call wait until the request is complete.
  u32 Await(Overlapped overlapped) { return Run("XamGetOverlappedResult", overlapped, 0, 1); }

  // Takes the notifications in the order in which they arrive and leaves the listener's queue
  // empty, so a second call returns only newer ones.
  Notifications Drain(u32 listener) {
    Notifications taken;
    const auto id = New<be_u32>(), data = New<be_u32>();
    while (Run("XNotifyGetNext", listener, 0, id, data)) taken.emplace_back(*id, *data);
    return taken;
  }

  static system::xam::XCONTENT_AGGREGATE_DATA Package(std::string_view name, u32 type = 1) {
    // Device 1 is the hard disk. Tests that need another device or title change the returned copy.
    system::xam::XCONTENT_DATA data = {1, system::XContentType{type}};
    data.set_file_name(name);
    data.set_display_name(u"Shown");
    return system::xam::XCONTENT_AGGREGATE_DATA(data);
  }

  system::xam::ContentManager& content = *kernel->content_manager();
  // The folders spell out kXuid, kTitleId and the content type in hexadecimal, and have to change
  // along with those constants.
  const std::filesystem::path saves = game.path() / "B13EBABEBABEBABE/51454CAB/00000001";
  const std::filesystem::path headers = game.path() / "B13EBABEBABEBABE/51454CAB/Headers/00000001";
  const std::filesystem::path downloads = game.path() / "0000000000000000/51454CAB/00000002";
  const std::filesystem::path settings = game.path() / "51454CAB/profile/User";
};

}  // namespace qel::test
