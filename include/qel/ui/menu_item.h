#pragma once

#include <functional>
#include <memory>
#include <string>
#include <vector>

namespace qel::ui {

// A node of a window's main menu. It holds the tree and the callbacks, and draws nothing.
class MenuItem {
 public:
  enum class Type { kMenuBar, kPopup, kString, kSeparator };
  using ChildPointer = std::unique_ptr<MenuItem, void (*)(MenuItem*)>;

  static std::unique_ptr<MenuItem> Create(Type type, const std::string& text = {},
                                          std::function<void()> callback = {});
  static std::unique_ptr<MenuItem> Create(Type type, const std::string& text,
                                          const std::string& hotkey,
                                          std::function<void()> callback);
  virtual ~MenuItem() = default;

  Type type() const { return type_; }
  const std::string& text() const { return text_; }
  const std::string& hotkey() const { return hotkey_; }
  size_t child_count() const { return children_.size(); }
  MenuItem* child(size_t index) const { return children_[index].get(); }

  void AddChild(ChildPointer child);
  void AddChild(std::unique_ptr<MenuItem> child);
  // The caller keeps ownership.
  void AddChild(MenuItem* child);
  // Removes the first occurrence, and destroys the child if it is owned.
  void RemoveChild(MenuItem* child);

  virtual void SetEnabled(bool /*enabled*/) {}

 protected:
  MenuItem(Type type, std::string text, std::string hotkey, std::function<void()> callback);

  virtual void OnChildAdded(MenuItem* /*child*/) {}
  // The child may have been destroyed already.
  virtual void OnChildRemoved(MenuItem* /*child*/) {}
  void OnSelected();

 private:
  Type type_;
  std::vector<ChildPointer> children_;
  std::string text_;
  std::string hotkey_;
  std::function<void()> callback_;
};

}  // namespace qel::ui
