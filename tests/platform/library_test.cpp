#include "platform/library.h"

#include <dlfcn.h>
#include <gtest/gtest.h>

#include <cstdlib>
#include <filesystem>
#include <string>

namespace tessel {
namespace {

namespace fs = std::filesystem;

TEST(SiblingLibrary, IsMissedQuietly) {
  void* slot = nullptr;
  EXPECT_EQ(LoadSiblingLibrary(&slot, "Tarnel.dll"), 0);
  EXPECT_EQ(LoadSiblingLibrary(&slot, "libc.so.6"), 0) << "not one of ours";
  EXPECT_EQ(slot, nullptr);
  EXPECT_EQ(FreeSiblingLibrary(nullptr), 1);
}

void UseTheSibling() {
  void* slot = nullptr;
  ASSERT_EQ(LoadSiblingLibrary(&slot, "Tarnel.dll"), 1);
  void* const first = slot;
  EXPECT_EQ(LoadSiblingLibrary(&slot, "Tarnel.dll"), 1);
  EXPECT_EQ(slot, first);
  EXPECT_NE(GetProcAddress(slot, "abs"), nullptr);
  EXPECT_EQ(GetProcAddress(slot, "TNL_Nothing"), nullptr);
  EXPECT_EQ(FreeSiblingLibrary(slot), 1);
}

// Runs once more in a folder where the C library plays the sibling: in their common folder other tests expect none.
TEST(SiblingLibrary, IsFoundBesideOurOwn) {
  if (std::getenv("TESSEL_TEST_SIBLING")) return UseTheSibling();
  std::string folder = fs::temp_directory_path() / "tessel-sibling-XXXXXX";
  ASSERT_NE(mkdtemp(folder.data()), nullptr);
  Dl_info c_library;
  ASSERT_NE(dladdr(dlsym(RTLD_DEFAULT, "abs"), &c_library), 0);
  fs::create_symlink(fs::canonical(c_library.dli_fname), folder + "/libtarnel.so");
  fs::copy_file("/proc/self/exe", folder + "/program");
  const std::string command = "TESSEL_TEST_SIBLING=1 " + folder + "/program --gtest_filter=*IsFoundBesideOurOwn";
  EXPECT_EQ(std::system(command.c_str()), 0);
  fs::remove_all(folder);
}

}  // namespace
}  // namespace tessel
