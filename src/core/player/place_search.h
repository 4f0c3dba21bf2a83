// Finds where to begin reading a recording that has no index, so that a time or a frame follows soon.
//
// A place is a share of the file's bytes, from 0 to 1. It says little about the time, because quiet scenes take fewer
// bytes. So the search reads the values of a few pictures, which are their times or their numbers. In a whole
// recording, they ascend. If they don't, recordings were joined, and the values start over. The same value may then
// occur several times, and the search gives up.
#pragma once

#include <cstdint>
#include <optional>
#include <vector>

namespace tessel {

struct KnownPlace {
  double place = 0;
  double value = 0;  // that of the next picture, or the time of the sound before it
};

// Reads the recording for a search.
class IPlaceReader {
 public:
  virtual ~IPlaceReader() = default;
  // Moves to a place between two known ones, and returns the value of the next picture. If none begins before `next`,
  // that is the value there, and needn't be read again. If there is only sound for a while, its time may be returned.
  // Returns nothing if the place can't be read, or reading takes too long.
  virtual std::optional<double> ReadValueAt(double place, const KnownPlace& previous, const KnownPlace& next) = 0;
  // Reads on from there until a key frame comes, a picture beyond `limit`, or the end of the recording. kPause means
  // that there is no picture until after `limit`, only sound.
  enum Found : uint8_t { kKeyFrame, kBeyondLimit, kPause, kEnd };
  virtual Found ReadOn(double limit) = 0;
  // Reads on to the picture after the pause. Returns its value if it is a key frame.
  virtual std::optional<double> ReadPastPause() = 0;
  // Whether the player gets to this value if it begins at the next key frame after a place. It doesn't if it counts on
  // as before although the values leap or start over on the way.
  virtual bool ReachesFrom(double place, double value) = 0;
};

class PlaceSearch {
 public:
  // What is known about the values of the recording.
  struct Range {
    double last = 0;         // the last value; the first one is 0, and later ones may have been added since
    double usual_group = 0;  // most groups of pictures are no longer than this
    bool ascends = false;    // whether it is certain that the values don't start over
  };

  PlaceSearch(IPlaceReader& reader, const Range& range);

  // Returns a place after which the next key frame is the one before the target, or a slightly earlier one. That was
  // then the last key frame that the reader has reached. Returns nothing if the search fails. The search begins at
  // `nearby`, if that is known.
  std::optional<double> Find(double target, std::optional<KnownPlace> nearby = {});

 private:
  std::optional<double> FindAfterPause(double target);
  std::optional<KnownPlace> Approach(double aim, double tolerance);
  bool LeadsTo(double target, const KnownPlace& start);
  bool FitsEarlierOnes(const KnownPlace& start);
  std::optional<double> ReadAt(double place);

  IPlaceReader& reader_;
  const Range range_;
  std::vector<KnownPlace> known_;  // what is known about the recording, in the order of places
  std::optional<KnownPlace> nearby_;
  bool has_leap_ = false;  // whether the values seem to leap ahead near the target
  int reads_ = 0;
};

}  // namespace tessel
