// What the indexes of program and transport streams share. The container's class reads packets; here the pictures in
// them are told apart, typed, dated and counted, all by the rules of the splitter.
#pragma once

#include <cstdint>
#include <optional>
#include <vector>

#include "format/frame_probe.h"
#include "format/ts_tables.h"
#include "source/index/index_source.h"

namespace tessel {

class Mpeg2Source : public IIndexSource {
 protected:
  // How a picture begins.
  struct PictureStart {
    uint64_t offset = 0;
    uint32_t map_distance = 0;
    bool behind_map = false;
    std::optional<uint32_t> number{};  // the recorder's
    // Where the stream itself tells it. Otherwise the picture's first bytes are read.
    std::optional<IndexedPicture::Access> access{};
    bool key_if_intra = false;  // a recorder has put a map in front of it
  };

  ResultCode GetFileInfo() override;

  // Reads the packet that begins the bytes and tells how many bytes that was; 0 when more are needed. One picture at
  // most may end there.
  virtual size_t ParsePacket(ByteSpan bytes) = 0;
  virtual void ResetParser() = 0;  // other bytes follow than those expected

  void TakeMap(const StreamMap& map);  // and its chosen stream of pictures, its first of sound
  void TakeUnnamedVideo(uint16_t id, CodecId codec) { video_ = {id, codec, {}}; }
  bool IsVideo(uint16_t id) const { return id != 0 && id == video_.id; }
  bool IsAudio(uint16_t id) const { return id != 0 && id == audio_.id; }
  void NoteAudio() { audio_seen_ = true; }
  CodecId Codec() const { return video_.codec; }
  const DescriptorGlobalInfo& Program() const { return program_; }
  const DescriptorTrackInfo& Track() const { return video_.track; }

  bool BeginsPicture(const PesHeader& header) const;  // of a packet of the video stream
  void BeginPicture(const PictureStart& start, const PesHeader& header);
  void NotePrivate(const PesHeader& header);  // of a packet of private stream 1
  void AppendPayload(ByteSpan payload);
  void MarkSeekPoint();
  void EndPicture();
  void LoseTrack();  // something is missing: the splitter waits for the next key frame

 private:
  struct Stream {
    uint16_t id = 0;
    CodecId codec = kCodecNone;
    DescriptorTrackInfo track;
  };
  struct Picture : PictureStart {
    uint32_t stamp = 0;  // 45 kHz
    _TQ_SYSTEM_TIME_ date{};
  };

  void IndexScan() override;
  bool FindFirstKeyFrame();
  void FindLastFrame();
  void DescribeAudio();
  CKeyFrameList ReadToEnd();  // and notes where the pictures end

  void Restart();
  bool NextPicture(Picture* picture);  // false at the end of the file
  void Assign(const StreamEntry* entry, Stream* stream);
  std::optional<IndexedPicture::Access> ClassifyFrame();
  IndexedPicture::Access ClassifyBehindMap();
  void DropPicture();

  DescriptorGlobalInfo program_;
  Stream video_;
  Stream audio_;
  bool audio_seen_ = false;
  StreamProbe stream_probe_;
  uint32_t reference_frames_ = UINT32_MAX;  // until a parameter set tells
  FrameProbeInfo previous_;                 // the picture before, unless it was a second field

  std::optional<uint32_t> stamp_;  // the last one, unless the track was lost since
  bool odd_stamp_ = false;
  std::optional<uint32_t> private_stamp_;  // of the private packets since the last picture,
  uint64_t private_offset_ = 0;            // and where they begin
  std::optional<Picture> open_;            // under way
  std::vector<uint8_t> beginning_;         // of that picture
  std::optional<Picture> ready_;
  bool lost_ = true;         // pictures don't count before the next intra picture,
  bool counts_all_ = false;  // unless the last one is looked for
  Picture dated_;            // the last one that came with a date

  Picture first_;  // the first key frame
};

}  // namespace tessel
