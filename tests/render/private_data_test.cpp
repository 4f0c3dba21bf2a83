#include <gtest/gtest.h>

#include <memory>

#include "render/stand.h"
#include "render/video_display.h"

namespace tessel {
namespace {

using test::Picture;
using test::RecordOf;
using test::Stand;

class PrivateData : public testing::Test {
 protected:
  struct Seen {
    uint32_t stamp, mask, targets, rules;
    bool operator==(const Seen&) const = default;
  };

  PrivateData() {
    stand_.callbacks.display_inner[0].Set(
        [](PlayerHandle, const _TQ_FRAME_INFO_* info, const uint8_t* data, uint32_t size, void* user, int32_t,
           int32_t) {
          const auto* const record = reinterpret_cast<const PrivateInfoRecord*>(data);
          auto& seen = *static_cast<std::vector<Seen>*>(user);
          if (size == 0) {
            seen.push_back({info->stamp_ms, 0, 0, 0});
          } else {
            ASSERT_EQ(sizeof(PrivateInfoRecord), size);
            seen.push_back({info->stamp_ms, record->mask, record->targets.count, record->rule_list.Count()});
          }
        },
        &seen_);
  }

  void PutPicture(uint32_t number) {
    const DecodedFrameRecord record = RecordOf(64, 48, number);
    ASSERT_EQ(TQ_OK, display_.InputData(picture_.bytes.data(), picture_.Size(), &record));
  }
  ResultCode PutData(uint32_t stamp_ms, uint32_t mask, uint8_t targets = 0, uint32_t rules = 0,
                     PrivateDelivery delivery = kPrivateRecord, uint32_t size = sizeof(PrivateInfoRecord)) {
    info_->record.mask = mask;
    info_->record.targets.count = targets;
    info_->record.rule_list.count_word = rules;
    DecodedFrameRecord record;
    record.kind = kKindPrivate;
    record.delivery = delivery;
    record.stamp_ms = stamp_ms;
    return display_.InputPrivateData(reinterpret_cast<const uint8_t*>(info_.get()), size, record);
  }
  std::vector<Seen> ShowAll() {
    while (display_.HasFrame()) display_.DisplayFrame(0);
    return seen_;
  }

  Stand stand_;
  CVideoDisplay display_{stand_, 0};
  std::vector<Seen> seen_;
  const Picture picture_{64, 48};
  const std::unique_ptr<PrivateInfo> info_ = std::make_unique<PrivateInfo>();
};

TEST_F(PrivateData, FindsItsPicture) {
  PutData(0, kSectionTargets, 1);  // waits for the first picture
  for (uint32_t i = 0; i < 4; ++i) PutPicture(i);
  PutData(80, kSectionTargets | kSectionRaw | kSectionOverlayPicture, 3);
  PutData(80, kSectionRuleList, 0, 0x55000002);
  EXPECT_EQ(
      (std::vector<Seen>{
          {0, kSectionTargets, 1, 0}, {40, 0, 0, 0}, {80, kSectionTargets | kSectionRuleList, 3, 2}, {120, 0, 0, 0}}),
      ShowAll());
}

TEST_F(PrivateData, OfASeekKeepsNothingThatWasOnlyLent) {
  info_->record.mask = kSectionTargets | kPassingSections;
  EXPECT_EQ(TQ_OK,
            display_.PutFrame(picture_.bytes.data(), picture_.Size(), reinterpret_cast<const uint8_t*>(info_.get()),
                              sizeof(PrivateInfoRecord), RecordOf(64, 48, 1)));
  EXPECT_EQ((std::vector<Seen>{{40, kSectionTargets, 0, 0}}), ShowAll());
}

TEST_F(PrivateData, CannotBeDrawnIntoSnapshots) {
  EXPECT_EQ(TQ_ERR_NOT_SUPPORTED, display_.SetOverlayPriInfoFlag(kOverlayThermal, true));
  EXPECT_EQ(TQ_OK, display_.SetOverlayPriInfoFlag(kOverlayThermal, false));
  EXPECT_EQ(TQ_ERR_NOT_SUPPORTED, display_.SetOverlayPriInfoFlag(47, false));
}

TEST_F(PrivateData, AnEmptyListOfRulesTakesBackThoseThatWait) {
  PutData(4000, kSectionRuleList, 0, 5);
  PutData(8000, kSectionRuleList, 0, 0);
  PutPicture(100);
  EXPECT_EQ((std::vector<Seen>{{4000, kSectionRuleList, 0, 0}}), ShowAll());
}

TEST_F(PrivateData, TheNewestRecordsWaitWhenNoPictureComes) {
  for (uint32_t i = 0; i < 100; ++i) EXPECT_EQ(TQ_OK, PutData(40 * i, kSectionTargets, static_cast<uint8_t>(i % 30)));
  PutPicture(99);
  EXPECT_EQ((std::vector<Seen>{{3960, kSectionTargets, 9, 0}}), ShowAll());
}

TEST_F(PrivateData, ShortRecordsAreRefused) {
  for (const PrivateDelivery delivery : {kPrivateRecord, kPrivateGrid, kPrivateText, kPrivateBlock}) {
    EXPECT_EQ(TQ_ERR_PARAM, PutData(0, 0xFFFFFFFF, 0, 0, delivery, sizeof(PrivateInfoRecord) - 1));
  }
  EXPECT_EQ(TQ_ERR_PARAM, PutData(0, 0, 0, 0, kPrivateRaw, 0));
}

TEST_F(PrivateData, AdditionalInformationStaysWithThePicturesAfterIt) {
  PutPicture(0);
  info_->record.additional[0] = 42;
  PutData(0, kSectionAdditional);
  PutPicture(1);
  uint8_t bytes[24];
  uint32_t length = 24;
  EXPECT_EQ(TQ_ERR_ORDER, display_.GetStreamAdditionalInfo(1, bytes, &length));
  for (const uint8_t expected : {0, 42}) {
    display_.DisplayFrame(0);
    EXPECT_EQ(TQ_OK, display_.GetStreamAdditionalInfo(1, bytes, &length));
    EXPECT_EQ(expected, bytes[0]);
  }
  length = 23;
  EXPECT_EQ(TQ_ERR_PARAM, display_.GetStreamAdditionalInfo(1, bytes, &length));
  EXPECT_EQ(24u, length);
  EXPECT_EQ(TQ_ERR_NOT_SUPPORTED, display_.GetStreamAdditionalInfo(2, bytes, &length));
}

}  // namespace
}  // namespace tessel
