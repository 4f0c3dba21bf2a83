#include "support/media_files.h"

#include <unistd.h>

#include <array>
#include <cstdio>
#include <cstdlib>
#include <fstream>
#include <memory>
#include <stdexcept>

namespace tessel::test {

namespace fs = std::filesystem;

fs::path StreamFolder() {
  static const fs::path folder = [] {
    // Searches upwards for the build folder that contains this program.
    fs::path above = fs::read_symlink("/proc/self/exe").parent_path();
    while (above.has_relative_path() && !fs::exists(above / "CMakeCache.txt")) above = above.parent_path();
    const fs::path streams = (above.has_relative_path() ? above : fs::temp_directory_path()) / "test_streams";
    fs::create_directories(streams);
    return streams;
  }();
  return folder;
}

static uint64_t Hash(const std::string& text) {  // FNV-1a: the same in every build
  uint64_t hash = 0xCBF29CE484222325;
  for (const char c : text) hash = (hash ^ static_cast<uint8_t>(c)) * 0x100000001B3;
  return hash;
}

std::string Quoted(const fs::path& file) {
  std::string word = "'";
  for (const char c : file.string()) word += c == '\'' ? "'\\''" : std::string(1, c);
  return word += '\'';
}

fs::path MakeFile(const std::string& command, const std::string& extension) {
  char name[32];
  snprintf(name, sizeof name, "%016llx.", static_cast<unsigned long long>(Hash(command)));
  const fs::path file = StreamFolder() / (name + extension);
  if (fs::exists(file)) return file;
  // The command writes a temporary file, because several programs and threads may make the same file at once.
  const fs::path making = StreamFolder() / (std::to_string(gettid()) + name + extension);
  std::string run = command;
  for (size_t at; (at = run.find("{out}")) != std::string::npos;) run.replace(at, 5, Quoted(making));
  if (std::system(run.c_str()) != 0) throw std::runtime_error("failed: " + run);
  fs::rename(making, file);
  return file;
}

std::vector<uint8_t> ReadAll(const fs::path& file) {
  std::vector<uint8_t> bytes(fs::file_size(file));
  std::ifstream(file, std::ios::binary).read(reinterpret_cast<char*>(bytes.data()), std::ssize(bytes));
  return bytes;
}

void WriteAll(const fs::path& file, const std::vector<uint8_t>& bytes) {
  std::ofstream(file, std::ios::binary).write(reinterpret_cast<const char*>(bytes.data()), std::ssize(bytes));
}

std::string Output(const std::string& command) {
  const auto close = [](FILE* pipe) { pclose(pipe); };
  const std::unique_ptr<FILE, decltype(close)> pipe(popen(command.c_str(), "r"), close);
  std::string text;
  std::array<char, 4096> part;
  for (size_t read; pipe && (read = fread(part.data(), 1, part.size(), pipe.get())) > 0;)
    text.append(part.data(), read);
  return text;
}

std::string VideoCommand(const TestVideo& video) {
  const std::string size = std::to_string(video.width) + "x" + std::to_string(video.height);
  const std::string rate = std::to_string(video.rate);
  const std::string source =
      video.numbered ? "color=black:size=" + size + ":rate=" + rate + ",geq=lum='24+mod(N*5,200)':cb=128:cr=128"
                     : "testsrc2=size=" + size + ":rate=" + rate;
  // ffmpeg uses a single thread, so that its output is the same on every machine.
  return "ffmpeg -nostdin -y -v error -f lavfi -i \"" + source + "\" -frames:v " + std::to_string(video.frames) +
         " -pix_fmt " + (video.codec == "mjpeg" ? "yuvj420p" : "yuv420p") + " -c:v " + video.codec + " -g " +
         std::to_string(video.key_distance) + " -threads 1 " +
         (video.codec == "libx265" ? "-x265-params log-level=0 " : "") + video.more + " ";
}

std::vector<uint8_t> ElementaryStream(const TestVideo& video) {
  const std::string format = video.codec == "libx264"      ? "h264"
                             : video.codec == "libx265"    ? "hevc"
                             : video.codec == "mpeg4"      ? "m4v"
                             : video.codec == "mpeg2video" ? "mpeg2video"
                                                           : "mjpeg";
  return ReadAll(MakeFile(VideoCommand(video) + "-f " + format + " {out}", format));
}

}  // namespace tessel::test
