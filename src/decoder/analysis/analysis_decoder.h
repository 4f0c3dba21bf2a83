// Puts the private units of one stamp together into an analysis record and hands it to the video renderer at once, in
// seeks too. The record overtakes its picture: the renderer gives it to the queued picture of its stamp, or keeps it
// until that comes.
#pragma once

#include <cstdint>

#include "base/media/decoder.h"
#include "base/media/private_info.h"
#include "base/media/stage_owner.h"

namespace tessel {

// Belongs to the pump's turn. A unit that is refused changes no section.
class CZorIntelDec final : public IDecoder {
 public:
  explicit CZorIntelDec(IStageOwner& owner) : owner_(owner) {}

  ResultCode Decode(const uint8_t* data, uint32_t length, const UnitInfo& info) override;
  ResultCode DecodePacket(const uint8_t* data, uint32_t length, const PrivateFrameInfo& info) override;
  ResultCode EndOfFrame() override;  // Hands on the sections that have gathered.
  ResultCode Reset() override;

 private:
  // Sections that wait for the end of their frame, or for others with another stamp.
  struct Gathered {
    PrivateDelivery delivery;
    uint32_t sections = 0;
    uint32_t stamp_ms = 0;
  };

  ResultCode TakeRecordUnit(ByteSpan unit, const PrivateFrameInfo& info);
  ResultCode TakeFirstGeneration(ByteSpan unit, uint32_t qualifier);
  ResultCode TakeSecondGeneration(ByteSpan unit, uint32_t qualifier);
  ResultCode TakeAdditional(ByteSpan unit, uint32_t qualifier);
  template <class Section>
  ResultCode Parse(bool (*parser)(ByteSpan, Section*), ByteSpan unit, Section* section, PrivateSection bit);
  template <class Section>
  ResultCode Copy(ByteSpan unit, Section* section, PrivateSection bit);

  ResultCode TakeText(ByteSpan unit, const PrivateFrameInfo& info);
  ResultCode TakeGrid(ByteSpan unit, uint32_t stamp_ms);
  ResultCode TakeThermal(ByteSpan unit, uint32_t stamp_ms);
  ResultCode TakeOverlayPicture(ByteSpan unit, uint32_t stamp_ms);

  void MoveOn(Gathered* gathered, uint32_t stamp_ms);
  void HandOn(Gathered* gathered);
  ResultCode DeliverSections(PrivateDelivery delivery, uint32_t sections, uint32_t stamp_ms);
  ResultCode Deliver(PrivateDelivery delivery, ByteSpan bytes, uint32_t stamp_ms);

  IStageOwner& owner_;
  bool connected_ = false;
  Gathered record_{kDeliverRecord};
  Gathered grid_{kDeliverGrid};
  PrivateInfo info_ = {};  // The record that is handed on. Its mask is that of the last delivery.
};

}  // namespace tessel
