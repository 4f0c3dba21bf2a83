// Makes test streams with ffmpeg, x264 and x265 when they are first needed, and keeps them in the build folder.
#pragma once

#include <cstdint>
#include <filesystem>
#include <string>
#include <vector>

namespace tessel::test {

std::string Quoted(const std::filesystem::path& file);  // quotes a path for use in a shell command

// Runs a shell command that writes a file, and returns that file. {out} in the command is replaced by its path. If the
// file exists from an earlier run, the command is not run again. Throws if the command fails.
std::filesystem::path MakeFile(const std::string& command, const std::string& extension);

std::filesystem::path StreamFolder();  // where MakeFile stores its files; tests may put others there

std::vector<uint8_t> ReadAll(const std::filesystem::path& file);
void WriteAll(const std::filesystem::path& file, const std::vector<uint8_t>& bytes);

// Runs a shell command and returns what it prints.
std::string Output(const std::string& command);

// A moving test picture. If `numbered` is set, the pictures are plain grey instead, and picture n has the luma
// GreyOf(n).
struct TestVideo {
  std::string codec = "libx264";  // or libx265, mpeg2video, mpeg4, mjpeg
  int width = 352;
  int height = 288;
  int frames = 50;
  int rate = 25;
  int key_distance = 25;
  bool numbered = false;
  std::string more = "";  // further ffmpeg options, such as "-bf 2"
};
inline int GreyOf(int frame) { return 24 + frame * 5 % 200; }

// Returns the start of an ffmpeg command for MakeFile. The caller appends the output, such as "-f mpegts {out}".
std::string VideoCommand(const TestVideo& video);
std::vector<uint8_t> ElementaryStream(const TestVideo& video);

}  // namespace tessel::test
