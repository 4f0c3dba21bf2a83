// What the indexes of program and transport streams share. The container's class reads packets; here the pictures in
// them are told apart, typed by their first bytes and counted, all by the rules of the splitter.
#pragma once

#include <cstdint>
#include <optional>
#include <vector>

#include "core/media/ts_tables.h"
#include "source/index/index_source.h"

namespace tessel {

class Mpeg2Source : public IIndexSource {
 protected:
  // Reads the packet that begins the bytes, or a part of it, and tells how many bytes that was; 0 when more are needed.
  // One picture at most may end there.
  virtual size_t ReadPacket(ByteSpan bytes) = 0;
  virtual void Reset() {}  // other bytes follow than those expected

  void TakeMap(const StreamMap& map);  // and its first video stream
  bool IsVideo(uint16_t id) const { return id != 0 && id == video_id_; }
  CodecId Codec() const { return codec_; }
  bool IsMaker() const { return program_.maker; }
  void SetNumber(uint32_t number) { next_number_ = number; }  // the recorder's, of the next picture

  // A packet of the video stream, which lies at `offset` in the file. It goes on with the picture under way when it has
  // that one's stamp or none.
  void BeginPacket(const PesHeader& header, uint64_t offset);
  void Append(ByteSpan payload);
  void EndPicture();
  void LoseTrack();  // something is missing: the splitter waits for the next key frame

  ResultCode Describe() override;

 private:
  struct Picture {
    uint64_t offset = 0;
    uint32_t stamp = 0;              // 45 kHz
    std::optional<uint32_t> number;  // the recorder's
    _TQ_SYSTEM_TIME_ time;
    bool scrambled = false;
    bool behind_map = false;
    // Known when it has ended:
    FrameType type = kFrameP;
    bool entry = false;  // decoding can begin here; for other types than I: with the key frame before it
  };

  void ListKeyFrames() override;
  void DropPicture();
  void StartAt(const Picture& picture);
  bool NextPicture(Picture* picture);  // false at the end of the file
  bool SetType(Picture* picture);
  uint64_t Count(const Picture& picture);
  bool IsKeyFrame(const Picture& picture);

  uint16_t video_id_ = 0;
  CodecId codec_ = kCodecNone;
  DescriptorGlobalInfo program_;
  DescriptorTrackInfo track_;
  std::optional<uint32_t> next_number_;
  bool behind_map_ = false;

  bool open_ = false;  // a picture is under way
  Picture picture_;
  std::vector<uint8_t> beginning_;  // of that picture
  std::optional<Picture> ready_;
  bool lost_ = true;
  Picture last_key_;

  Picture first_;      // the first key frame
  int64_t ticks_ = 0;  // the last stamp; stamps begin anew after 26 hours, this doesn't
  bool trusted_ = false;
  bool guessed_ = false;  // there are key frames that the encoder did not mark
};

}  // namespace tessel
