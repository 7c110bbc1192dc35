/*
 * Builds a tree of menu items in which each child pointer carries its own deleter, so one list can
 * hold children that the parent owns next to children that it only refers to. All ways of adding a
 * child end in the same overload, which stores it before it tells the subclass hook.
 */
#include <qel/ui/menu_item.h>

#include <algorithm>
#include <utility>

namespace qel::ui {

MenuItem::MenuItem(Type type, std::string text, std::string hotkey, std::function<void()> callback)
    : type_(type),
      text_(std::move(text)),
      hotkey_(std::move(hotkey)),
      callback_(std::move(callback)) {}

std::unique_ptr<MenuItem> MenuItem::Create(Type type, const std::string& text,
                                           std::function<void()> callback) {
  return Create(type, text, "", std::move(callback));
}

std::unique_ptr<MenuItem> MenuItem::Create(Type type, const std::string& text,
                                           const std::string& hotkey,
                                           std::function<void()> callback) {
  return std::unique_ptr<MenuItem>(new MenuItem(type, text, hotkey, std::move(callback)));
}

void MenuItem::AddChild(ChildPointer child) {
  children_.push_back(std::move(child));
  OnChildAdded(children_.back().get());
}

void MenuItem::AddChild(std::unique_ptr<MenuItem> child) {
  // The parent takes over ownership, and the deleter frees the item.
  AddChild(ChildPointer(child.release(), [](MenuItem* item) { delete item; }));
}

void MenuItem::AddChild(MenuItem* child) {
  // The deleter does nothing, so the caller keeps ownership and must keep the item alive while it
  // is in the list.
  AddChild(ChildPointer(child, [](MenuItem*) {}));
}

void MenuItem::RemoveChild(MenuItem* child) {
  const auto found = std::ranges::find(children_, child, &ChildPointer::get);
  if (found == children_.end()) return;
  children_.erase(found);
  OnChildRemoved(child);
}

void MenuItem::OnSelected() {
  // An item may have no callback, and calling an empty std::function would throw.
  if (callback_) callback_();
}

}  // namespace qel::ui
