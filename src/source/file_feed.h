// Feeds a recorded file to the splitter, from any place on. ByteFeed reads the file and hands on its bytes; Mp4Feed
// names the frames to a splitter that reads the file itself.
#pragma once

#include "base/media/source.h"
#include "source/key_frame_list.h"

namespace tessel {

// These expect the pump's turn, unless a function says otherwise.
class FileFeed {
 public:
  virtual ~FileFeed() = default;

  virtual ResultCode ReadData() = 0;  // see ISource
  virtual ResultCode FetchData(SourceFetchRequest* request) = 0;
  virtual void ResetBuffer() {}  // drops what was read ahead

  // Gives an entry of the list, completed by what stored index data does not tell and the file does.
  virtual KeyFrameEntry Complete(const CKeyFrameList& list, size_t index) { return list[index]; }
  virtual ResultCode MoveTo(float ratio) = 0;  // 0 is the first picture
  virtual ResultCode MoveTo(const KeyFrameEntry& key_frame) = 0;

  // A segment runs from one key frame to the next (null: to the end of the file), and on to the last of the pictures
  // that lead that one. ReadSegment answers as ReadData does, TQ_ERR_END_OF_DATA after the segment.
  virtual ResultCode BeginSegment(const KeyFrameEntry& key_frame, const KeyFrameEntry* next) = 0;
  virtual ResultCode ReadSegment() = 0;

  // Any thread may call these.
  virtual float Progress() const { return 0; }  // How much of the file's bytes was read, 0 to 1.
  virtual void SetBufferSize(uint32_t /*bytes*/) {}
  virtual uint32_t GetBufferSize() const { return 0; }  // 0: there is no buffer
};

}  // namespace tessel
