#include "support/damage.h"

#include <fcntl.h>
#include <sys/wait.h>
#include <unistd.h>

#include <algorithm>
#include <chrono>
#include <condition_variable>
#include <cstdio>
#include <cstdlib>
#include <fstream>
#include <memory>
#include <mutex>
#include <random>
#include <thread>
#include <vector>

#include "support/media_files.h"

#ifdef TESSEL_FUZZER
extern "C" int LLVMFuzzerRunDriver(int* argc, char*** argv, int (*one_input)(const uint8_t* data, size_t size));
#endif

namespace tessel::test {
namespace {

using Clock = std::chrono::steady_clock;

std::vector<uint8_t> Damage(ByteSpan good, std::mt19937& random) {
  std::vector<uint8_t> bytes(good.begin(), good.end());
  const auto below = [&](size_t limit) { return limit == 0 ? 0 : random() % limit; };
  for (size_t hits = 1 + below(4); hits > 0 && !bytes.empty(); --hits) {
    // Half of the damage is aimed at the first 256 bytes, because errors in headers do the most harm.
    const size_t at = below(below(2) ? bytes.size() : std::min<size_t>(bytes.size(), 256));
    const size_t some = 1 + below(std::min<size_t>(bytes.size() - at, 64));
    const auto here = bytes.begin() + static_cast<ptrdiff_t>(at);
    switch (below(7)) {
      case 0:
        bytes[at] ^= static_cast<uint8_t>(1u << below(8));
        break;
      case 1:
        bytes[at] = static_cast<uint8_t>(random());
        break;
      case 2:
        std::fill_n(here, std::min<size_t>(some, 4), below(2) ? 0xFF : 0x00);
        break;
      case 3:
        std::fill_n(here, some, static_cast<uint8_t>(random()));
        break;
      case 4:
        bytes.erase(here, here + static_cast<ptrdiff_t>(some));
        break;
      case 5: {
        const std::vector<uint8_t> again(here, here + static_cast<ptrdiff_t>(some));
        bytes.insert(here, again.begin(), again.end());
        break;
      }
      default:
        bytes.resize(at + some);
    }
  }
  return bytes;
}

// Keeps the input of the running call in a file, which remains after a crash.
class LastInput {
 public:
  LastInput() : name_(StreamFolder() / ("damaged-" + std::to_string(getpid()))) {
    descriptor_ = open(name_.c_str(), O_WRONLY | O_CREAT | O_TRUNC, 0666);
  }
  ~LastInput() {
    close(descriptor_);
    unlink(name_.c_str());
  }
  void Keep(const std::vector<uint8_t>& bytes) {
    const auto size = static_cast<ssize_t>(bytes.size());
    if (pwrite(descriptor_, bytes.data(), bytes.size(), 0) != size || ftruncate(descriptor_, size) != 0) abort();
  }

 private:
  const std::filesystem::path name_;
  int descriptor_;
};

// Ends the program if a call takes too long.
class Watchdog {
 public:
  explicit Watchdog(double seconds) : limit_(seconds), thread_([this] { Run(); }) {}
  ~Watchdog() {
    {
      std::lock_guard lock(mutex_);
      done_ = true;
    }
    changed_.notify_one();
    thread_.join();
  }
  void Step() {
    std::lock_guard lock(mutex_);
    ++steps_;
  }

 private:
  void Run() {
    std::unique_lock lock(mutex_);
    while (!done_) {
      const size_t seen = steps_;
      if (changed_.wait_for(lock, std::chrono::duration<double>(limit_), [&] { return done_; }) || steps_ != seen)
        continue;
      fprintf(stderr, "a call with damaged input takes more than %.0f s\n", limit_);
      abort();
    }
  }

  const double limit_;
  std::mutex mutex_;
  std::condition_variable changed_;
  size_t steps_ = 0;
  bool done_ = false;
  std::thread thread_;
};

long PeakMemoryMb() {
  std::ifstream status("/proc/self/status");
  for (std::string word; status >> word;) {
    if (long kilobytes; word == "VmHWM:" && status >> kilobytes) return kilobytes / 1024;
  }
  return 0;
}

#ifdef TESSEL_FUZZER
// Lets libFuzzer generate the inputs. libFuzzer ends its process, so each call starts a child process.
std::string Fuzz(const std::filesystem::path& corpus, ByteSpan good, const std::function<void(ByteSpan)>& parse,
                 double seconds, const DamageLimits& limits) {
  static int calls = 0;
  std::filesystem::create_directories(corpus);
  WriteAll(corpus / ("good-" + std::to_string(++calls)), {good.begin(), good.end()});
  fflush(nullptr);
  if (const pid_t child = fork(); child != 0) {
    int status = -1;
    waitpid(child, &status, 0);
    return status == 0 ? "" : "libFuzzer has kept an input beside " + corpus.string();
  }
  constexpr int kSanitizerMb = 2048;
  std::string words[] = {"fuzz",
                         "-max_total_time=" + std::to_string(1 + static_cast<int>(seconds)),
                         "-timeout=" + std::to_string(2 * static_cast<int>(limits.slowest_call)),
                         "-rss_limit_mb=" + std::to_string(kSanitizerMb + limits.memory_mb),
                         "-artifact_prefix=" + corpus.string() + "-",
                         corpus};
  std::vector<char*> arguments;
  for (std::string& word : words) arguments.push_back(word.data());
  int count = static_cast<int>(arguments.size());
  char** list = arguments.data();
  static const auto* const target = &parse;
  // The function is noexcept, so that an exception ends the process.
  LLVMFuzzerRunDriver(&count, &list, [](const uint8_t* data, size_t size) noexcept {
    (*target)({data, size});
    return 0;
  });
  _exit(0);
}
#endif

}  // namespace

std::string TryDamaged(ByteSpan good, const std::function<void(ByteSpan)>& parse, const DamageLimits& limits) {
  const char* more_time = getenv("TESSEL_DAMAGE_SECONDS");
  const double seconds = more_time ? atof(more_time) : limits.seconds;
#ifdef TESSEL_FUZZER
  if (const char* corpus = getenv("TESSEL_FUZZ_CORPUS")) return Fuzz(corpus, good, parse, seconds, limits);
#endif
  const auto end = Clock::now() + std::chrono::duration<double>(seconds);
  std::mt19937 random(limits.seed);
  LastInput last;
  Watchdog watchdog(limits.slowest_call);
  std::ofstream("/proc/self/clear_refs") << "5";  // resets the peak memory use
  const long memory_before = PeakMemoryMb();
  size_t tried = 0;
  for (; Clock::now() < end; ++tried) {
    const std::vector<uint8_t> damaged = Damage(good, random);
    last.Keep(damaged);
    const std::unique_ptr<uint8_t[]> exact(new uint8_t[damaged.size()]);
    std::copy(damaged.begin(), damaged.end(), exact.get());
    parse({exact.get(), damaged.size()});
    watchdog.Step();
  }
  const long memory = PeakMemoryMb() - memory_before;
  if (more_time) printf("%zu damaged inputs, %ld MB\n", tried, memory);
  return memory <= limits.memory_mb ? "" : "needed " + std::to_string(memory) + " MB";
}

}  // namespace tessel::test
