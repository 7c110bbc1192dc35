// Stands in for the debugger's library. RENDERDOC_DOUBLE=refuse makes it refuse every version.

#include <cstdlib>

extern "C" int RENDERDOC_GetAPI(int version, void** table) {
  static void* functions[1];
  if (version != 10000 || std::getenv("RENDERDOC_DOUBLE")) return 0;
  *table = functions;
  return 1;
}
