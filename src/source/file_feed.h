// Feeds a recorded file to the splitter, from any position. ByteFeed reads the file and passes on its bytes. Mp4Feed
// passes on only the open file and the numbers of frames, because the MP4 splitter reads the file itself.
#pragma once

#include "base/media/source.h"
#include "source/key_frame_list.h"

namespace tessel {

// The caller must hold the pump's turn, unless a function says otherwise.
class FileFeed {
 public:
  virtual ~FileFeed() = default;

  virtual ResultCode ReadData() = 0;  // see ISource
  virtual ResultCode FetchData(SourceFetchRequest* request) = 0;
  virtual void ResetBuffer() {}  // drops what has been read ahead

  // Returns an entry of the list. Details that a seek needs but stored index data lacks are read from the file.
  virtual KeyFrameEntry Complete(const CKeyFrameList& list, size_t index) { return list[index]; }
  virtual void BeginSeek() {}                  // see ISource
  virtual ResultCode MoveTo(float ratio) = 0;  // a ratio of 0 moves to the first picture
  virtual ResultCode MoveTo(const KeyFrameEntry& key_frame) = 0;
  virtual ResultCode Peek(float /*ratio*/) { return TQ_ERR_NOT_SUPPORTED; }  // see ISource

  // Begins a segment, which extends from `key_frame` to `next` and includes the leading pictures of `next`. If `next`
  // is null, it extends to the end of the file.
  virtual ResultCode BeginSegment(const KeyFrameEntry& key_frame, const KeyFrameEntry* next) = 0;
  // Like ReadData, but returns TQ_ERR_END_OF_DATA after the end of the segment.
  virtual ResultCode ReadSegment() = 0;

  // The functions below are thread-safe.
  virtual float Progress() const { return 0; }  // the reading position, from 0 to 1; always 0 for MP4
  virtual void SetBufferSize(uint32_t /*bytes*/) {}
  virtual uint32_t GetBufferSize() const { return 0; }  // 0 if there is no buffer
};

}  // namespace tessel
