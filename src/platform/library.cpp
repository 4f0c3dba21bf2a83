#include "platform/library.h"

#include <dlfcn.h>

#include <filesystem>
#include <string_view>
#include <system_error>

namespace tessel {
namespace {

struct SiblingName {
  std::string_view name;
  const char* file;
};
constexpr SiblingName kSiblings[] = {
    {"Tarnel.dll", "libtarnel.so"},        // hardware decoding
    {"TQ_Render.dll", "libtq_render.so"},  // fisheye views
    {"TQ_VIE.dll", "libtq_vie.so"},        // picture enhancement
    {"Pixmend.dll", "libpixmend.so"},      // drawing into pictures
};

}  // namespace

int LoadSiblingLibrary(void** slot, const char* name) {
  if (!slot || !name) return 0;
  if (*slot) return 1;
  Dl_info ours;
  if (dladdr(reinterpret_cast<void*>(&LoadSiblingLibrary), &ours) == 0) return 0;
  // A whole path: a bare name would be searched for in other folders.
  std::error_code error;
  const std::filesystem::path our_file = std::filesystem::canonical(ours.dli_fname, error);
  if (error) return 0;
  for (const SiblingName& sibling : kSiblings) {
    if (sibling.name == name) *slot = dlopen((our_file.parent_path() / sibling.file).c_str(), RTLD_NOW | RTLD_LOCAL);
  }
  return *slot ? 1 : 0;
}

int FreeSiblingLibrary(void* module) {
  if (module) dlclose(module);
  return 1;
}

void* GetProcAddress(void* module, const char* name) { return module && name ? dlsym(module, name) : nullptr; }

}  // namespace tessel
