// Keeps track of an encoder's reference pictures (H.264 8.2.4, 8.2.5), and generates random but valid list and marking
// commands.
#pragma once

#include <array>
#include <list>
#include <set>

#include "codec/avc/writer/dice.h"
#include "codec/avc/writer/headers.h"

namespace tessel::test::avc {

struct Frame {
  int id = 0;  // the number of the frame in the stream
  int frame_num = 0;
  bool exists = true;
  int marked = 0;  // a Structure with the fields that are references
  std::optional<int> long_term = {};
  int order[2] = {INT32_MAX, INT32_MAX};  // of the top and of the bottom field
  // The Reference::Id of all pictures to which the frame or top field refers, and of those to which the bottom field
  // does.
  std::array<std::set<int>, 2> uses = {};

  int Order() const { return std::min(order[0], order[1]); }
};

struct Reference {
  const Frame* frame;
  Structure structure;

  int Id() const { return 4 * frame->id + structure; }
  bool operator==(const Reference&) const = default;
};
using List = std::vector<Reference>;

class References {
 public:
  // With `at_once`, a picture's own marking may make it a long-term reference. ffmpeg loses first fields that are
  // marked like this.
  References(const Sps& sps, Dice& dice, bool at_once) : sps_(sps), dice_(dice), at_once_(at_once) {}

  // Returns all references in the order of the initial list. For B slices after gaps, it is only correct with order
  // type 0.
  List InitialList(const Slice& slice, int list, int order) const;
  // Writes the commands that put `front` at the start of a list, and returns the list.
  List Modify(Slice& slice, int list, const List& initial, const List& front) const;

  // Whether the sliding window can add a frame with this frame_num.
  bool CanSlide(int frame_num) const;
  void AddMissing(int frame_num);
  // Chooses the marking of a reference frame or field and applies it. With `restart`, it uses memory management
  // operation 5.
  void Mark(Slice& slice, const Frame& current, bool commands, bool restart);

 private:
  int Age(const Frame& frame, int frame_num) const;
  int Number(const Slice& slice, Reference reference) const;
  void Command(Slice& slice, int operation, Reference reference);
  void Unmark(Slice& slice, Frame& frame, int fields);
  void RandomCommand(Slice& slice, int current_id);
  void TakeIndex(Frame& frame, int index);
  void Slide();

  const Sps& sps_;
  Dice& dice_;
  bool at_once_;
  std::list<Frame> frames_;  // in decoding order
  int long_term_indices_ = 0;
};

}  // namespace tessel::test::avc
