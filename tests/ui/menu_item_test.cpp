/*
 * Adds children to a menu both as borrowed pointers and as owned ones, and counts a shared
 * pointer's references to see which children still exist.
 */
#include <qel/ui/menu_item.h>

#include <catch2/catch_test_macros.hpp>

namespace {

using qel::ui::MenuItem;

TEST_CASE("a menu destroys the children that it owns, and only those") {
  // Each child's callback holds one reference.
  const auto alive = std::make_shared<int>();
  const auto make_child = [&] { return MenuItem::Create(MenuItem::Type::kString, "", [alive] {}); };
  const auto referenced = make_child();
  const auto menu = MenuItem::Create(MenuItem::Type::kPopup, "File");
  menu->AddChild(referenced.get());
  menu->AddChild(make_child());
  menu->AddChild(referenced.get());

  menu->RemoveChild(referenced.get());
  REQUIRE(menu->child_count() == 2);
  CHECK(menu->child(1) == referenced.get());
  // Left are alive itself, the child held by referenced and the child that the menu owns.
  CHECK(alive.use_count() == 3);
  menu->RemoveChild(menu->child(0));
  CHECK(alive.use_count() == 2);
}

}  // namespace
