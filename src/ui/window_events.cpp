/*
 * Walks the listener lists for each event while letting listeners add or remove others, send
 * further events, or close or delete the window. Each walk is a context on the call stack, linked
 * to the walk outside it, and list changes adjust the indices of the running walks. Closing an
 * open window goes through kClosingNotifying, kClosing and kClosedIterating to kClosed, and the
 * last step waits for the walks to end. After sending an event, callers must ask the receiver
 * whether the window still exists before touching it.
 */
#include <qel/ui/presenter.h>
#include <qel/ui/window.h>

#include <algorithm>
#include <utility>

// Everything in Window that calls listeners: opening, closing and events.

namespace qel::ui {

void Window::AddListener(WindowListener* listener) {
  if (std::ranges::find(listeners_, listener) == listeners_.end()) listeners_.push_back(listener);
}

void Window::RemoveListener(WindowListener* listener) {
  const auto found = std::ranges::find(listeners_, listener);
  if (found == listeners_.end()) return;
  const auto index = static_cast<size_t>(found - listeners_.begin());
  // After the first of three listeners was called, next_index is 1. If that listener removes
  // itself, the index drops to 0, where the second one now stands. Otherwise the second one would
  // be skipped.
  for (auto* walk = innermost_listener_walk_; walk; walk = walk->outer) {
    if (walk->next_index > index) --walk->next_index;
  }
  listeners_.erase(found);
}

void Window::AddInputListener(WindowInputListener* listener, size_t z_order) {
  const auto existing =
      std::ranges::find(input_listeners_, listener, &InputListenerEntry::listener);
  if (existing != input_listeners_.end() && existing->z_order == z_order) return;
  RemoveInputListener(listener);
  // An event being dispatched reaches the new listener only if it has not got to that z-order yet.
  for (auto* walk = innermost_input_walk_; walk; walk = walk->outer) {
    // The list runs from high to low z-order. With 30, 20 and 10, and 20 being called, next_index
    // is 2. Adding 25 shifts the rest, so the index becomes 3 and 10 is still next. Adding 15 puts
    // it at index 2, next in turn.
    if (z_order >= walk->current_z_order) ++walk->next_index;
  }
  // A newcomer goes before others of the same z-order, so it gets events ahead of them.
  const auto position = std::ranges::find_if(
      input_listeners_, [&](const InputListenerEntry& entry) { return entry.z_order <= z_order; });
  input_listeners_.insert(position, {listener, z_order});
}

void Window::RemoveInputListener(WindowInputListener* listener) {
  const auto found = std::ranges::find(input_listeners_, listener, &InputListenerEntry::listener);
  if (found == input_listeners_.end()) return;
  const auto index = static_cast<size_t>(found - input_listeners_.begin());
  for (auto* walk = innermost_input_walk_; walk; walk = walk->outer) {
    if (walk->next_index > index) --walk->next_index;
  }
  input_listeners_.erase(found);
}

template <typename Event>
void Window::SendEventToListeners(void (WindowListener::*handler)(Event&), Event& event,
                                  Receiver& receiver) {
  ListenerIterationContext walk = {.outer = innermost_listener_walk_};
  innermost_listener_walk_ = &walk;
  // The size is read on every round, so a listener added meanwhile, at the end of the list, can
  // get this event too.
  while (CanSendEventsToListeners() && walk.next_index < listeners_.size()) {
    (listeners_[walk.next_index++]->*handler)(event);
    // The window's members are gone, so the walk must not be unlinked.
    if (receiver.IsWindowDestroyed()) return;
  }
  innermost_listener_walk_ = walk.outer;
  FinishClosingIfNotIterating();
}

template <typename Event>
void Window::PropagateEventThroughInputListeners(void (WindowInputListener::*handler)(Event&),
                                                 Event& event, Receiver& receiver) {
  InputListenerIterationContext walk = {.outer = innermost_input_walk_};
  innermost_input_walk_ = &walk;
  while (CanSendEventsToListeners() && !event.is_handled() &&
         walk.next_index < input_listeners_.size()) {
    // Copied, because the handler may change the list and move its entries.
    const InputListenerEntry entry = input_listeners_[walk.next_index++];
    walk.current_z_order = entry.z_order;
    (entry.listener->*handler)(event);
    if (receiver.IsWindowDestroyed()) return;
  }
  innermost_input_walk_ = walk.outer;
  FinishClosingIfNotIterating();
}

bool Window::Open() {
  // True here means only that the phase is not kClosed: a window that is still closing is not
  // reopened.
  if (phase_ != Phase::kClosed) return true;
  actual_physical_width_ = actual_physical_height_ = 0;
  has_focus_ = false;
  phase_ = Phase::kOpening;
  Receiver receiver(this);
  if (!OpenImpl()) {
    phase_ = Phase::kClosed;
    return false;
  }
  if (phase_ != Phase::kOpening) return true;
  phase_ = Phase::kOpen;

  UISetupEvent event(this, true);
  const auto notify = [&](void (WindowListener::*handler)(UISetupEvent&)) {
    SendEventToListeners(handler, event, receiver);
    return !receiver.IsWindowDestroyedOrListenersUncallable();
  };
  // The chain ends at the first event that leaves the window destroyed or its listeners
  // uncallable, and then no surface is made. Focus is read after the other events, which may have
  // changed it.
  if (notify(&WindowListener::OnOpened) && notify(&WindowListener::OnDpiChanged) &&
      notify(&WindowListener::OnResize) && (!has_focus_ || notify(&WindowListener::OnGotFocus))) {
    OnSurfaceChanged(true);
  }
  return true;
}

void Window::RequestClose() {
  if (phase_ == Phase::kOpening || phase_ == Phase::kOpen) RequestCloseImpl();
}

bool Window::SendCloseRequestToListeners(Receiver& receiver) {
  if (!CanSendEventsToListeners()) return true;
  UIEvent event(this);
  for (WindowListener* listener : std::vector(listeners_)) {
    // An earlier listener may have removed and deleted this one.
    if (std::ranges::find(listeners_, listener) == listeners_.end()) continue;
    // False means refused or deleted, and the receiver tells which.
    if (!listener->OnCloseRequested(event) || receiver.IsWindowDestroyed()) return false;
  }
  return true;
}

void Window::OnBeforeClose(Receiver& receiver) {
  if (phase_ == Phase::kOpen) {
    // From here on, RequestClose and a second OnBeforeClose do nothing.
    phase_ = Phase::kClosingNotifying;
    OnFocusUpdate(false, receiver);
    if (receiver.IsWindowDestroyed()) return;
    UIEvent event(this);
    SendEventToListeners(&WindowListener::OnClosing, event, receiver);
    if (receiver.IsWindowDestroyed()) return;
    OnSurfaceChanged(false);
  } else if (phase_ != Phase::kOpening) {
    return;
  }
  // A window closed while opening comes straight here without OnClosing, as its listeners have not
  // been told that it opened.
  phase_ = Phase::kClosing;
}

void Window::OnAfterClose() {
  if (phase_ != Phase::kClosing) return;
  phase_ = Phase::kClosedIterating;
  FinishClosingIfNotIterating();
}

void Window::FinishClosingIfNotIterating() {
  // Setting kClosed earlier would let a listener reopen the window while an outer walk is still
  // running.
  if (phase_ == Phase::kClosedIterating && !innermost_listener_walk_ && !innermost_input_walk_) {
    phase_ = Phase::kClosed;
  }
}

bool Window::OnActualSizeUpdate(u32 width, u32 height, Receiver& receiver) {
  // Open sets the stored size to zero, so the first real size is reported as a change.
  if (width == actual_physical_width_ && height == actual_physical_height_) return false;
  actual_physical_width_ = width;
  actual_physical_height_ = height;
  if (surface_) presenter_->OnSurfaceResizeFromUIThread();
  UISetupEvent event(this);
  SendEventToListeners(&WindowListener::OnResize, event, receiver);
  return true;
}

void Window::OnFocusUpdate(bool has_focus, Receiver& receiver) {
  // The new state is stored before listeners run, so a repeated report sends nothing.
  if (std::exchange(has_focus_, has_focus) == has_focus) return;
  UISetupEvent event(this);
  SendEventToListeners(has_focus ? &WindowListener::OnGotFocus : &WindowListener::OnLostFocus,
                       event, receiver);
}

void Window::OnMinimized(Receiver& receiver) {
  UIEvent event(this);
  SendEventToListeners(&WindowListener::OnMinimized, event, receiver);
}

void Window::OnRestored(Receiver& receiver) {
  UIEvent event(this);
  SendEventToListeners(&WindowListener::OnRestored, event, receiver);
}

void Window::OnDpiChanged(UISetupEvent& event, Receiver& receiver) {
  SendEventToListeners(&WindowListener::OnDpiChanged, event, receiver);
}

void Window::OnFileDrop(FileDropEvent& event, Receiver& receiver) {
  SendEventToListeners(&WindowListener::OnFileDrop, event, receiver);
}

void Window::OnKeyDown(KeyEvent& event, Receiver& receiver) {
  // The event is passed by reference, so the caller can see afterwards whether it was handled.
  PropagateEventThroughInputListeners(&WindowInputListener::OnKeyDown, event, receiver);
}

void Window::OnKeyUp(KeyEvent& event, Receiver& receiver) {
  PropagateEventThroughInputListeners(&WindowInputListener::OnKeyUp, event, receiver);
}

void Window::OnKeyChar(KeyEvent& event, Receiver& receiver) {
  PropagateEventThroughInputListeners(&WindowInputListener::OnKeyChar, event, receiver);
}

void Window::OnMouseDown(MouseEvent& event, Receiver& receiver) {
  PropagateEventThroughInputListeners(&WindowInputListener::OnMouseDown, event, receiver);
}

void Window::OnMouseMove(MouseEvent& event, Receiver& receiver) {
  PropagateEventThroughInputListeners(&WindowInputListener::OnMouseMove, event, receiver);
}

void Window::OnMouseUp(MouseEvent& event, Receiver& receiver) {
  PropagateEventThroughInputListeners(&WindowInputListener::OnMouseUp, event, receiver);
}

void Window::OnMouseWheel(MouseEvent& event, Receiver& receiver) {
  PropagateEventThroughInputListeners(&WindowInputListener::OnMouseWheel, event, receiver);
}

void Window::OnTouchEvent(TouchEvent& event, Receiver& receiver) {
  // Touches stop at the first listener that handles them, as key and mouse events do.
  PropagateEventThroughInputListeners(&WindowInputListener::OnTouchEvent, event, receiver);
}

}  // namespace qel::ui
