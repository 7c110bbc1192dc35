/*
 * Passes guest frames through three slots: one being written, one published and one that consumers
 * have taken. A refresh fills the writable slot, publishes it and then triggers painting. A
 * consumer moves to the newest published slot under a mutex. The consumed and published indices
 * sit in one atomic value, so publishing itself needs no lock.
 */
#include <qel/ui/presenter.h>

// Handing frames from the guest output thread to painters and captures.

namespace qel::ui {

bool Presenter::RefreshGuestOutput(u32 frontbuffer_width, u32 frontbuffer_height, u32 screen_width,
                                   u32 screen_height, const GuestOutputRefresher& refresher) {
  const u32 slot = guest_output_mailbox_writable_;
  GuestOutputProperties& properties = guest_output_properties_[slot];
  properties = {frontbuffer_width, frontbuffer_height, screen_width, screen_height};
  const bool is_active = properties.IsActive();
  if (is_active) {
    if (!RefreshGuestOutputImpl(slot, frontbuffer_width, frontbuffer_height, refresher,
                                properties.is_8bpc)) {
      return false;
    }
  } else if (!guest_output_active_last_refresh_) {
    return false;
  }
  // Turning inactive is published once, so that consumers get an output without a slot.
  guest_output_active_last_refresh_ = is_active;
  PublishWritableSlot();
  ReportHostGpuLoss(PaintOrRequestFromGuestOutputThread(), false);
  return is_active;
}

void Presenter::PublishWritableSlot() {
  const u16 written = guest_output_mailbox_writable_;
  Mailbox mailbox = guest_output_mailbox_.load();
  // A failed exchange reloads the mailbox, so a consumer's move is not overwritten. With 0
  // consumed and 2 written, slot 1 is next.
  while (!guest_output_mailbox_.compare_exchange_weak(mailbox, {mailbox.consumed, written})) {
  }
  // Consumers only ever move to the published slot, so the third one is free. Slots sum to 0+1+2.
  guest_output_mailbox_writable_ = static_cast<u16>(3 - mailbox.consumed - written);
}

Presenter::ConsumedGuestOutput Presenter::ConsumeGuestOutput() {
  // The caller keeps the lock with the result. Until it is released, no other consumer can move on
  // and free this slot for writing.
  ConsumedGuestOutput output = {.lock = std::unique_lock(guest_output_consumer_mutex_)};
  Mailbox mailbox = guest_output_mailbox_.load();
  while (mailbox.consumed != mailbox.published &&
         !guest_output_mailbox_.compare_exchange_weak(mailbox,
                                                      {mailbox.published, mailbox.published})) {
  }
  output.properties = guest_output_properties_[mailbox.published];
  if (output.properties.IsActive()) output.slot = mailbox.published;
  return output;
}

u32 Presenter::Packed10bpcRGBTo8bpcBytes(u32 packed) {
  const auto channel = [packed](u32 index) {
    // 512 becomes 128: 127.6 plus 0.5, cut to an integer.
    const auto value = static_cast<float>(packed >> (10 * index) & 0x3FF);
    return static_cast<u32>(value * (255.0f / 1023.0f) + 0.5f) << (8 * index);
  };
  return channel(0) | channel(1) | channel(2) | 0xFF000000;
}

}  // namespace qel::ui
