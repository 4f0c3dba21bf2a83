// Encrypts with the openssl tool, to be independent of our own code.
#pragma once

#include <unistd.h>

#include <cstdio>
#include <string>
#include <vector>

#include "base/bytes/byte_reader.h"
#include "support/media_files.h"

namespace tessel::test {

// Encrypts complete blocks with AES-128 in ECB mode.
inline std::vector<uint8_t> EncryptAes(const std::vector<uint8_t>& clear, ByteSpan key) {
  std::string digits;
  for (const uint8_t byte : key) {
    char two[3];
    snprintf(two, sizeof two, "%02x", byte);
    digits += two;
  }
  // The name must be unique, because other test programs may run at the same time.
  const auto file = StreamFolder() / (std::to_string(getpid()) + "clear.bin");
  WriteAll(file, clear);
  const std::string encrypted = Output("openssl enc -aes-128-ecb -nopad -K " + digits + " -in " + Quoted(file));
  std::filesystem::remove(file);
  return {encrypted.begin(), encrypted.end()};
}

}  // namespace tessel::test
