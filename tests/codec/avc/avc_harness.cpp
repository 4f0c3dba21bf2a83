#include "codec/avc/avc_harness.h"

#include <algorithm>
#include <condition_variable>
#include <cstdio>
#include <cstring>
#include <memory>
#include <mutex>

#include "codec/avc/core/avc_slice_header.h"
#include "support/media_files.h"

namespace tessel::test {
namespace {

// The first SPS of a stream.
bool FindSps(const std::vector<std::vector<uint8_t>>& units, AvcSpsInfo& info) {
  for (const std::vector<uint8_t>& unit : units) {
    for (size_t at = 0; at < unit.size();) {
      const AvcNalUnit nal = AVCDEC_FindStartCode(unit.data(), unit.size(), at);
      if (nal.nal_unit_type == 7) return AVCDEC_GetSpsInfo(unit.data() + nal.offset, nal.size, &info) == CODEC_OK;
    }
  }
  return false;
}

struct AlignedDelete {
  void operator()(uint8_t* block) const { ::operator delete[](block, std::align_val_t{64}); }
};

// A decoder with its memory and the units that it has in work.
class Player {
 public:
  Player(const AvcSpsInfo& info, const AvcRunOptions& options, AvcRun& run) : run_(run) {
    params_.width = info.width;
    params_.height = info.height;
    params_.ref_count = static_cast<int32_t>(info.max_num_ref_frames);
    params_.threads = options.threads;
    params_.tolerate_errors = options.tolerate_errors;
    run.create_result = AVCDEC_GetMemSize(&params_);
    for (int i = 0; i < kAvcMemBlocks && params_.mem_sizes[i] != 0; ++i) {
      blocks_[i].reset(new (std::align_val_t{64}) uint8_t[params_.mem_sizes[i]]);
      std::memset(blocks_[i].get(), 0xC9, params_.mem_sizes[i]);
      params_.mem_blocks[i] = blocks_[i].get();
    }
    if (run.create_result == CODEC_OK) run.create_result = AVCDEC_Create(&params_, &decoder_);
    if (decoder_ == nullptr) return;
    AVCDEC_SetOutputCallback(decoder_, &Player::Deliver, this);
    AVCDEC_SetBSliceDeblocking(decoder_, options.bslice_deblocking);
    jobs_.resize(2 * options.threads);
  }
  ~Player() {
    if (decoder_ != nullptr) AVCDEC_Destroy(decoder_);
  }

  // False: the decoder has stopped.
  bool Decode(const std::vector<uint8_t>& unit) {
    if (decoder_ == nullptr) return false;
    Job* job = nullptr;
    {
      std::unique_lock guard(lock_);
      returned_.wait(guard, [&] {
        for (Job& each : jobs_) {
          if (!each.busy) job = &each;
        }
        return job != nullptr || stopped_;
      });
      if (stopped_) return false;
      job->busy = true;
    }
    job->input = std::vector<uint8_t>(unit);  // of exactly its size: a sanitizer sees every byte read behind it
    job->samples.resize(size_t(params_.width) * params_.height * 3 / 2);
    uint8_t* const y = job->samples.data();
    const size_t luma = size_t(params_.width) * params_.height;
    job->io = {};
    job->io.planes[0] = {y, y + luma, y + luma * 5 / 4};
    job->io.input = job->input.data();
    job->io.input_length = static_cast<uint32_t>(job->input.size());
    job->io.frame_record = &job->report;
    while (AVCDEC_Decode(decoder_, &job->io) != CODEC_OK) {  // the decoder counts a job until its callback has returned
      const std::lock_guard guard(lock_);
      if (stopped_) return false;
    }
    return true;
  }

  void Flush() {
    if (decoder_ != nullptr) AVCDEC_Flush(decoder_);
  }

 private:
  struct Job {
    VideoDecIo io;
    AvcPictureReport report;
    std::vector<uint8_t> input;
    std::vector<uint8_t> samples;
    bool busy = false;
  };

  static void Deliver(CodecResult result, VideoDecIo* io, AvcDecoder*, int32_t, void* user) {
    Player& player = *static_cast<Player*>(user);
    const std::lock_guard guard(player.lock_);
    Job& job = *std::find_if(player.jobs_.begin(), player.jobs_.end(), [io](Job& each) { return &each.io == io; });
    if (result == CODEC_OK || result == CODEC_ERR_BITSTREAM) {
      AvcFrame frame{std::move(job.samples), io->picture_order, job.report.order_restart, result};
      if (job.report.field_picture) player.Weave(frame.samples);
      player.run_.frames.push_back(std::move(frame));
    } else if (result == kAvcNoPicture) {
      ++player.run_.no_picture;
    } else {
      player.stopped_ = player.run_.stopped = true;
    }
    job.busy = false;
    player.returned_.notify_all();
  }

  void Weave(std::vector<uint8_t>& samples) const {
    std::vector<uint8_t> woven(samples.size());
    size_t plane = 0;
    for (int i = 0; i < 3; ++i) {
      const size_t width = params_.width / (i == 0 ? 1 : 2);
      const size_t rows = params_.height / (i == 0 ? 1 : 2);
      for (size_t row = 0; row < rows; ++row) {
        std::memcpy(&woven[plane + row * width], &samples[plane + (row % 2 * (rows / 2) + row / 2) * width], width);
      }
      plane += width * rows;
    }
    samples = std::move(woven);
  }

  AvcRun& run_;
  AvcDecParams params_;
  std::unique_ptr<uint8_t[], AlignedDelete> blocks_[kAvcMemBlocks];
  AvcDecoder* decoder_ = nullptr;
  std::mutex lock_;
  std::condition_variable returned_;
  std::vector<Job> jobs_;
  bool stopped_ = false;
};

bool IsKey(const std::vector<uint8_t>& unit) {
  AvcFrameType type;
  return AVCDEC_GetFrameType(unit.data(), unit.size(), &type) == CODEC_OK && type == AvcFrameType::kI;
}

}  // namespace

std::vector<std::vector<uint8_t>> CutAvcUnits(ByteSpan stream) {
  std::vector<std::vector<uint8_t>> units;
  const auto sets = std::make_unique<AvcParamSets>();
  AvcSliceHeader last;
  bool has_slice = false;
  int fields = 0;
  size_t begin = 0;
  size_t pending = 0;  // where the units that stand before the next slice begin
  for (size_t at = 0; at < stream.size();) {
    const AvcNalUnit nal = AVCDEC_FindStartCode(stream.data(), stream.size(), at);
    if (nal.size == 0) break;
    const size_t start = nal.offset - 3;
    std::vector<uint8_t> copy(stream.begin() + nal.offset, stream.begin() + nal.offset + nal.size);
    AvcBitReader bits(copy.data() + 1, AVCDEC_RemoveEmulationBytes(copy.data(), copy.size()) - 1);
    if (nal.nal_unit_type == 7) AVCDEC_update_handle_sps(bits, *sets);
    if (nal.nal_unit_type == 8) AVCDEC_update_handle_pps(bits, *sets);
    if (nal.nal_unit_type != 1 && nal.nal_unit_type != 5) {
      if (pending == 0) pending = start;
      continue;
    }
    AvcSliceHeader header;
    const bool readable =
        AVCDEC_read_slice_header(bits, *sets, nal.nal_unit_type == 5, nal.nal_ref_idc, header) == CODEC_OK;
    if (!readable) header.frame_num = 0;
    const bool new_picture =
        has_slice && (header.first_mb_in_slice == 0 || header.frame_num != last.frame_num ||
                      header.bottom_field != last.bottom_field || header.pic_order_cnt_lsb != last.pic_order_cnt_lsb);
    const bool second_field = new_picture && header.field_picture && last.field_picture && fields == 1 &&
                              header.bottom_field != last.bottom_field && header.frame_num == last.frame_num;
    if (new_picture && !second_field && header.redundant_pic_cnt == 0) {
      const size_t end = pending != 0 ? pending : start;
      units.emplace_back(stream.begin() + begin, stream.begin() + end);
      begin = end;
      fields = 0;
    }
    if (second_field || fields == 0) ++fields;
    has_slice = true;
    pending = 0;
    last = header;
  }
  units.emplace_back(stream.begin() + begin, stream.end());
  return units;
}

AvcRun DecodeAvc(const std::vector<std::vector<uint8_t>>& units, const AvcRunOptions& options) {
  AvcRun run;
  AvcSpsInfo info;
  if (!FindSps(units, info)) return run;
  auto player = std::make_unique<Player>(info, options, run);
  for (const std::vector<uint8_t>& unit : units) {
    if (player == nullptr) {
      if (!IsKey(unit)) continue;
      player = std::make_unique<Player>(info, options, run);
    }
    if (player->Decode(unit)) continue;
    player.reset();
    if (!options.restart) return run;
  }
  if (player != nullptr) player->Flush();
  return run;
}

std::vector<AvcFrame> InDisplayOrder(std::vector<AvcFrame> frames) {
  for (auto begin = frames.begin(); begin != frames.end();) {
    const auto end = std::find_if(begin + 1, frames.end(), [](const AvcFrame& frame) { return frame.order_restart; });
    std::stable_sort(begin, end, [](const AvcFrame& a, const AvcFrame& b) { return a.order < b.order; });
    begin = end;
  }
  return frames;
}

std::vector<std::vector<uint8_t>> ReferenceFrames(const std::filesystem::path& file, size_t frame_size) {
  const auto close = [](FILE* pipe) { pclose(pipe); };
  const std::string command = "ffmpeg -v quiet -threads 1 -apply_cropping 0 -i '" + file.string() +
                              "' -vsync passthrough -pix_fmt yuv420p -f rawvideo -";
  const std::unique_ptr<FILE, decltype(close)> pipe(popen(command.c_str(), "r"), close);
  std::vector<std::vector<uint8_t>> frames;
  for (;;) {
    std::vector<uint8_t> frame(frame_size);
    if (fread(frame.data(), 1, frame_size, pipe.get()) != frame_size) return frames;
    frames.push_back(std::move(frame));
  }
}

std::string CompareWithReference(const std::filesystem::path& file, const AvcRunOptions& options) {
  const AvcRun run = DecodeAvc(CutAvcUnits(ReadAll(file)), options);
  if (run.stopped) return "stopped after " + std::to_string(run.frames.size()) + " frames";
  if (run.frames.empty()) return "no frames";
  const std::vector<AvcFrame> frames = InDisplayOrder(run.frames);
  const auto reference = ReferenceFrames(file, frames[0].samples.size());
  if (frames.size() != reference.size()) {
    return std::to_string(frames.size()) + " frames, the reference has " + std::to_string(reference.size());
  }
  int differing = 0;
  std::string first;
  for (size_t i = 0; i < frames.size(); ++i) {
    const auto& samples = frames[i].samples;
    const auto at = std::mismatch(samples.begin(), samples.end(), reference[i].begin()).first;
    if (at == samples.end()) continue;
    if (differing++ == 0) {
      first = "frame " + std::to_string(i) + " differs from byte " + std::to_string(at - samples.begin());
    }
  }
  return differing == 0 ? "" : first + ", " + std::to_string(differing) + " of " + std::to_string(frames.size()) + " differ";
}

}  // namespace tessel::test
