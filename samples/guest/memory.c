// The compiler calls these by itself.

typedef __SIZE_TYPE__ size_t;

void* memcpy(void* dest, const void* source, size_t size) {
  char* to = dest;
  for (const char* from = source; size != 0; --size) *to++ = *from++;
  return dest;
}

void* memmove(void* dest, const void* source, size_t size) {
  // The difference wraps to a large number if dest lies below source, so a forward copy also
  // serves that overlap. With dest 2 bytes above source and a size of 4, copying must start at the
  // end. This relies on memcpy going forward.
  if ((size_t)dest - (size_t)source >= size) return memcpy(dest, source, size);
  while (size-- != 0) ((char*)dest)[size] = ((const char*)source)[size];
  return dest;
}

void* memset(void* dest, int value, size_t size) {
  for (char* to = dest; size != 0; --size) *to++ = (char)value;
  return dest;
}

int memcmp(const void* a, const void* b, size_t size) {
  const unsigned char* left = a;
  const unsigned char* right = b;
  for (; size != 0; --size, ++left, ++right) {
    if (*left != *right) return *left - *right;
  }
  return 0;
}
