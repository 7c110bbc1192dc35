/*
 * Keeps the tree of a device's files and folders and changes it in step with the device's own
 * storage. A folder holds its children twice: in children_, which owns them and is sorted by
 * position, and in children_by_name_ for lookups. Listings remember a position instead of an
 * index, so insertions and removals between two steps do not upset them. Creating, deleting and
 * renaming hold the global critical region and call methods that acquire it again, so it has to be
 * recursive.
 */
#include <qel/filesystem/device.h>
#include <qel/filesystem/entry.h>
#include <qel/filesystem/vfs.h>
#include <qel/filesystem/wildcard.h>
#include <qel/path.h>
#include <qel/status.h>
#include <qel/string/string_buffer.h>
#include <qel/string/utf8.h>
#include <qel/thread/mutex.h>

#include <algorithm>
#include <utility>

namespace qel::filesystem {

using thread::global_critical_region;

bool is_entry_name(std::string_view name) {
  // The explicit length of 3 below keeps the zero character in the set of forbidden ones; without
  // it the view would end before that character.
  constexpr std::size_t kMaxLength = 255;
  return !name.empty() && name.size() <= kMaxLength && name != "." && name != ".." &&
         name.find_first_of(std::string_view("\\/\0", 3)) == name.npos;
}

Entry::Entry(Device* device, Entry* parent, std::string_view path)
    : device_(device),
      parent_(parent),
      path_(path),
      absolute_path_(string::utf8_join_paths(device->mount_path(), path, '\\')),
      name_(string::utf8_find_name_from_path(path, '\\')) {}

Entry::~Entry() = default;

bool Entry::is_read_only() const { return device_->is_read_only(); }

std::vector<Entry*> Entry::children() {
  std::vector<Entry*> children;
  // The lock is not held from one step to the next, so the result is no snapshot: children may
  // come or go while it is being collected.
  u64 cursor = 0;
  while (Entry* child = IterateChildren(WildcardEngine(), &cursor)) children.push_back(child);
  return children;
}

bool Entry::HasChildren() {
  u64 cursor = 0;
  return IterateChildren(WildcardEngine(), &cursor) != nullptr;
}

Entry* Entry::GetChild(std::string_view name) {
  const auto lock = global_critical_region::Acquire();
  EnsureListed();
  if (Entry* child = FindExistingChild(name)) return child;
  // Names such as ".." must not reach DiscoverChild. It returns nothing itself, so a second lookup
  // picks up what it may have added.
  if (!is_entry_name(name)) return nullptr;
  DiscoverChild(name);
  return FindExistingChild(name);
}

Entry* Entry::FindKnownChild(std::string_view name) const {
  const auto found = children_by_name_.find(string::string_key_case(name));
  return found == children_by_name_.end() ? nullptr : found->second;
}

Entry* Entry::FindExistingChild(std::string_view name) {
  Entry* const child = FindKnownChild(name);
  // A child that fails Examine is dropped from the tree, which lets GetChild go on to discover a
  // new one under the same name.
  if (!child || child->Examine()) return child;
  ForgetChild(child);
  return nullptr;
}

Entry* Entry::ResolvePath(std::string_view path) {
  Entry* entry = this;
  for (std::string_view name : string::utf8_split_path(path)) {
    entry = entry->GetChild(name);
    if (!entry) return nullptr;
  }
  return entry;
}

Entry* Entry::IterateChildren(const WildcardEngine& engine, u64* cursor) {
  while (Entry* const child = IterateKnownChildren(engine, cursor)) {
    if (child->is_examined_) return child;
    // Examine runs without the lock being taken here, so another thread may rename or remove the
    // child meanwhile. That is why its parent and position are compared again under the lock.
    const bool exists = child->Examine();
    const auto lock = global_critical_region::Acquire();
    const bool has_moved = child->parent_ != this || child->position_ != *cursor - 1;
    if (exists && !has_moved) return child;
    // A file that replaced it meanwhile has taken over its position.
    if (has_moved) --*cursor;
  }
  return nullptr;
}

Entry* Entry::IterateKnownChildren(const WildcardEngine& engine, u64* cursor) {
  const auto lock = global_critical_region::Acquire();
  EnsureListed();
  // The cursor is the lowest position still to be visited. With children at 0, 2 and 5, a cursor
  // of 3 finds the one at 5 and becomes 6. It also moves past names that do not match, so they are
  // not tested again.
  auto child = std::ranges::lower_bound(children_, *cursor, {}, &Entry::Position);
  for (; child != children_.end(); ++child) {
    *cursor = (*child)->position_ + 1;
    if (engine.Match((*child)->name())) return child->get();
  }
  return nullptr;
}

u64 Entry::EndCursor() {
  const auto lock = global_critical_region::Acquire();
  EnsureListed();
  // All present children have lower positions, so a listing that starts here finds only those that
  // get a new position later.
  return next_position_;
}

Entry* Entry::CreateEntry(std::string_view name, u32 attributes) {
  const auto lock = global_critical_region::Acquire();
  if (is_read_only() || !is_directory() || !is_entry_name(name) || GetChild(name)) return nullptr;
  std::unique_ptr<Entry> child = CreateEntryInternal(name, attributes);
  return child ? AddChild(std::move(child)) : nullptr;
}

bool Entry::Delete(Entry* child) {
  const auto lock = global_critical_region::Acquire();
  if (is_read_only() || child->parent_ != this) return false;
  if (child->HasOpenFiles() && !device_->allow_share_delete()) return false;
  // The device goes first: if it refuses, the tree still shows the entry.
  if (!DeleteEntryInternal(child)) return false;
  ForgetChild(child);
  return true;
}

bool Entry::Delete() {
  const auto lock = global_critical_region::Acquire();
  return parent_ && parent_->Delete(this);
}

X_STATUS Entry::Rename(const std::filesystem::path& destination, bool replace) {
  const auto lock = global_critical_region::Acquire();
  if (!parent_ || !device_->file_system()) return status::kAccessDenied;
  const std::string path = string::utf8_canonicalize_path(path_to_utf8(destination), '\\');
  const std::string name = string::utf8_find_name_from_path(path, '\\');
  Entry* folder = device_->file_system()->ResolvePath(string::utf8_find_base_path(path, '\\'));
  if (!folder || !folder->is_directory() || !is_entry_name(name)) return status::kNoSuchFile;
  if (folder->device_ != device_) return status::kNotSameDevice;
  // A folder must not move into itself or anything below it, as that would cut the branch off from
  // the root.
  for (Entry* above = folder; above; above = above->parent_) {
    if (above == this) return status::kAccessDenied;
  }
  Entry* existing = folder->GetChild(name);
  // The new name may lead back to this same entry, which is then not in its own way.
  if (existing == this) existing = nullptr;
  const bool in_the_way = existing && (!replace || is_directory() || existing->is_directory() ||
                                       existing->HasOpenFiles());
  if (in_the_way) return status::kObjectNameCollision;

  // Up to here the tree is unchanged, so a refusal by the device needs nothing undone.
  const X_STATUS result = RenameEntryInternal(folder, name);
  if (result != status::kSuccess) return result;
  // Whoever is listing the folder must not find the entry, or its new name, a second time.
  const u64 position = existing            ? existing->position_
                       : folder == parent_ ? position_
                                           : folder->next_position_++;
  if (existing) folder->ForgetChild(existing);
  // Detaching has to come before the new name is set, because DetachChild finds the map entry by
  // the old one. The new parent and name must in turn be set before UpdatePaths, which builds on
  // both.
  std::unique_ptr<Entry> self = parent_->DetachChild(this);
  parent_ = folder;
  name_ = name;
  UpdatePaths();
  folder->InsertChild(std::move(self), position);
  return status::kSuccess;
}

X_STATUS Entry::RenameEntryInternal(Entry* new_parent, std::string_view new_name) {
  // A device that does not override this cannot rename, and Rename returns the status before it
  // touches the tree.
  return status::kNotSupported;
}

void Entry::Dump(string::StringBuffer* buffer, int indent) {
  buffer->Append(' ', indent);
  buffer->Append(name_);
  buffer->Append('\n');
  for (Entry* child : children()) child->Dump(buffer, indent + 2);
}

Entry* Entry::AddChild(std::unique_ptr<Entry> child) {
  return InsertChild(std::move(child), next_position_++);
}

Entry* Entry::InsertChild(std::unique_ptr<Entry> child, u64 position) {
  // parent_ is not set here: the child must already name this folder as its parent.
  Entry* const added = child.get();
  added->position_ = position;
  // With duplicate names the first child keeps the map entry. The later one is still listed, but
  // cannot be found by name.
  children_by_name_.try_emplace(string::string_key_case(std::string_view(added->name_)), added);
  children_.insert(std::ranges::upper_bound(children_, position, {}, &Entry::Position),
                   std::move(child));
  return added;
}

std::unique_ptr<Entry> Entry::DetachChild(Entry* child) {
  const auto by_name =
      children_by_name_.find(string::string_key_case(std::string_view(child->name_)));
  // The map entry may belong to another child of the same name, which must stay findable.
  if (by_name != children_by_name_.end() && by_name->second == child) {
    children_by_name_.erase(by_name);
  }
  // Positions are unique within a folder, so the first one not below the child's is the child
  // itself. It must be in this folder, since the result is used unchecked.
  const auto place = std::ranges::lower_bound(children_, child->position_, {}, &Entry::Position);
  std::unique_ptr<Entry> detached = std::move(*place);
  children_.erase(place);
  return detached;
}

void Entry::ForgetChild(Entry* child) {
  // The entry is handed to the device instead of being destroyed, because open files and callers
  // may still point to it. A null parent marks it as removed.
  child->parent_ = nullptr;
  device_->removed_entries_.push_back(DetachChild(child));
}

bool Entry::HasOpenFiles() const {
  return open_files_ != 0 ||
         std::ranges::any_of(children_, [](const auto& child) { return child->HasOpenFiles(); });
}

void Entry::UpdatePaths() {
  // The parent's path must be up to date before its children's, so the recursion goes from the top
  // down.
  path_ = string::utf8_join_paths(parent_->path_, name_, '\\');
  absolute_path_ = string::utf8_join_paths(device_->mount_path(), path_, '\\');
  for (const auto& child : children_) child->UpdatePaths();
}

}  // namespace qel::filesystem
