#include "decoder/analysis/analysis_decoder.h"

#include <gtest/gtest.h>

#include <bit>
#include <functional>
#include <memory>

#include "render/player_stand_in.h"
#include "support/byte_writer.h"
#include "support/private_units.h"

namespace tessel::test {
namespace {

using Record = PrivateInfoRecord;

class AnalysisDecoder : public testing::Test, protected PlayerStandIn {
 protected:
  struct Delivery {
    uint32_t code, stamp_ms, mask;
    bool operator==(const Delivery&) const = default;
  };
  using Deliveries = std::vector<Delivery>;

  ResultCode ConnectPin(uint32_t pin, uint32_t kind) override {
    connected_ = pin == kPinVideo && kind == kRendererVideo;
    return TQ_OK;
  }
  ResultCode Deliver(uint32_t, const uint8_t* data, uint32_t length, const UnitInfo& info) override {
    EXPECT_TRUE(connected_);
    const DecodedFrameRecord& frame = *InfoAs<DecodedFrameRecord>(info);
    if (length == sizeof(Record)) *last_ = *reinterpret_cast<const Record*>(data);
    deliveries_.push_back({frame.delivery, frame.stamp_ms, length == sizeof(Record) ? last_->mask : 0});
    return TQ_OK;
  }

  ResultCode Put(const PrivateUnit& unit, uint32_t stamp_ms = 0) {
    const PrivateFrameInfo info = {unit.sub_type, unit.qualifier, 0, stamp_ms};
    return decoder_->Decode(unit.data.data(), static_cast<uint32_t>(unit.data.size()), &info);
  }
  const Record& Parsed(const PrivateUnit& unit) {
    EXPECT_EQ(TQ_OK, Put(unit));
    decoder_->EndOfFrame();
    return *last_;
  }

  bool connected_ = false;
  Deliveries deliveries_;
  const std::unique_ptr<Record> last_ = std::make_unique<Record>();
  const std::unique_ptr<CZorIntelDec> decoder_ = std::make_unique<CZorIntelDec>(static_cast<PlayerStandIn&>(*this));
};

const std::vector<TestTarget> kTwoTargets = {{5, {0.1, 0.2, 0.3, 0.4}}, {0x1234, {0.5, 0.25, 0.125, 0}, 3}};

PrivateUnit Changed(PrivateUnit unit, size_t at, uint8_t value) {
  unit.data.at(at) = value;
  return unit;
}
PrivateUnit Cut(PrivateUnit unit, size_t bytes) {
  unit.data.erase(unit.data.end() - bytes, unit.data.end());
  return unit;
}

TEST_F(AnalysisDecoder, DeliversEachSectionUnderItsOwnStamp) {
  const PrivateUnit grid = Grid(704, 576, 16, {"#."});
  Put(grid, 0);
  Put(TargetList(kTwoTargets), 0);
  Put(RuleList({}), 0);
  Put(TargetList(kTwoTargets), 40);
  Put(Thermal({}), 80);
  Put(grid, 40);
  Put({2, 0, {1, 2, 3}}, 80);
  Put(RawText(1, 1, {}), 80);
  Put(OverlayPicture(0, 0, 4, 0), 80);
  for (int i = 0; i < 2; ++i) decoder_->EndOfFrame();
  Put(grid, 120);
  Put(Additional(1), 120);
  decoder_->Reset();
  decoder_->EndOfFrame();
  EXPECT_EQ(deliveries_, (Deliveries{{20, 0, 0x5},
                                     {60, 80, 0x2000},
                                     {30, 0, 0x40},
                                     {40, 80, 0},
                                     {50, 80, 0x800},
                                     {70, 80, 0x10000},
                                     {30, 40, 0x40},
                                     {20, 40, 0x1}}));
}

TEST_F(AnalysisDecoder, ReadsTargetsInAllForms) {
  for (const PrivateUnit& unit : {TargetList(kTwoTargets), TargetList(kTwoTargets, 0), TargetList(kTwoTargets, 514),
                                  SecondTargetList(kTwoTargets)}) {
    Parsed(TargetList({{0, {}}, {0, {}}}));
    const KAVRA_TARGETS& list = Parsed(unit).targets;
    ASSERT_EQ(2, list.count);
    const KAVRA_TARGET& last = list.targets[1];
    EXPECT_EQ(std::tuple(last.id, last.type, last.flag), std::tuple(0x1234u, 3, 1));
    EXPECT_NEAR(last.box.x, 0.5, 1e-4);
    EXPECT_NEAR(last.box.width, 0.125, 1e-4);
  }
  EXPECT_EQ(0x7F000009u, Parsed(TargetList({{0x7F000009, {}}})).targets.targets[0].id);
}

TEST_F(AnalysisDecoder, IgnoresListsThatAreTooLong) {
  const std::vector<TestTarget> crowd(31, kTwoTargets[0]);
  EXPECT_EQ(0, Parsed(TargetList(crowd)).targets.count);
  EXPECT_EQ(0, Parsed(SecondTargetList(crowd)).targets.count);
  const TestLine line = {3, {{0, 1}}, 1, 2, 3}, overlong = {2, Outline(11, {0.5, 0.5}), 1, 2, 3};
  EXPECT_EQ(0, Parsed(LabelList(std::vector(9, line))).line_labels.count);
  EXPECT_EQ(0u, Parsed(LineList(std::vector(9, line))).counting_lines.count);
  const KAVRA_COUNTING_LINES& lines = Parsed(LineList({overlong, line})).counting_lines;
  EXPECT_EQ(0u, lines.lines[0].polygon.count);
  EXPECT_EQ(std::tuple(lines.lines[1].id, lines.lines[1].polygon.points[0].y), std::tuple(3, 1.0f));
}

TEST_F(AnalysisDecoder, ReadsBlocksWithAndWithoutAHeader) {
  ByteWriter rules;  // version 514, one rule with the mask 128, three parameters and no points
  rules.U32(0xFFFF0202).U8(1).U8(0).U8(8).U8(3).U16(100).U16(200).U16(300).U8(42);
  const KAVRA_RULE& rule = Parsed({5, 3, rules.bytes}).rule_list.rules[0];
  EXPECT_EQ(std::tuple(rule.id, rule.rule_mask, rule.parameters[1], rule.parameters[2]),
            std::tuple(42, 128u, 200u, 300u));
  EXPECT_EQ(100 * 3.0518509e-5f, std::bit_cast<float>(rule.parameters[0]));

  ByteWriter event;  // version 1025, a rule with the mode 3 and the identifiers of two further rules
  event.U32(0xFFFF0401).U8(0x41).U8(0xEE).U8(0xC1).U8(0).U8(7).U8(2).U8(8).U8(9).U24(0).U8(1).U16(0x8002).Fill(9, 0);
  const KAVRA_RULE_EVENT& block = Parsed({3, 2, event.bytes}).rule_event;
  EXPECT_EQ(std::tuple(block.event_class, block.rule.mode, block.rule.id, block.rule.extension[2], block.id),
            std::tuple(2, 3, 7, 9, 0x01000002u));

  ByteWriter values;  // room for 16 items, of which 0 and 8 are present
  values.U16(0x0101).U16(16).U16(4).U16(0).U8(2).U8(1).U16(0x0101).Fill(6, 0);
  values.U8(5).U32(512).U8(0xEE).U32(11).U32(22).U8(6).U32(0x10000000).U8(0xEE).U8(33);
  const auto& items = Parsed({3, 5, values.bytes}).value_list.items;
  EXPECT_EQ(std::tuple(items[0].values[0], items[0].values[1], items[1].present, items[8].values[0]),
            std::tuple(22u, 11u, 0, 33u));
}

TEST_F(AnalysisDecoder, ARefusedUnitChangesNothing) {
  const PrivateUnit text = CheckedText(704, 576, {{1, 2, "abc"}}), grid = Grid(704, 576, 16, {"#.", ".#"});
  const struct {
    const char* name;
    PrivateUnit unit;
    ResultCode result;
  } cases[] = {
      {"truncated targets", Cut(TargetList({{9, {0.9, 0.9, 0.1, 0.1}}}), 3), TQ_ERR_DECODE},
      {"truncated arrow", Cut(Arrow({0, 0}, {1, 1}), 1), TQ_ERR_DECODE},
      {"rule list as event", {3, 2, RuleList({{1, {}}}).data}, TQ_ERR_DECODE},
      {"unknown qualifier", {4, 4, {1}}, TQ_ERR_NOT_SUPPORTED},
      {"unknown sub-type", {6, 0, {1}}, TQ_ERR_NOT_SUPPORTED},
      {"truncated items", Cut(Items({}, 0, 0), 1), TQ_ERR_PARAM},
      {"truncated additional data", Cut(Additional(1), 1), TQ_ERR_ORDER},
      {"additional data with a wrong length", Changed(Additional(1), 3, 4), TQ_ERR_NOT_SUPPORTED},
      {"grid with a wrong header size", Changed(grid, 0, 15), TQ_ERR_DECODE},
      {"truncated grid", Cut(grid, 1), TQ_ERR_DECODE},
      {"grid that is too wide", Grid(1, 1, 1, {std::string(257, '#')}), TQ_ERR_DECODE},
      {"text with a wrong checksum", Changed(text, 20, 6), TQ_ERR_DECODE},
      {"truncated text header", Cut(CheckedText(1, 1, {}), 1), TQ_ERR_DECODE},
      {"truncated text", Cut(text, 1), TQ_ERR_DECODE},
      {"text that is too long", CheckedText(1, 1, {{0, 0, std::string(45, 'x')}}), TQ_ERR_DECODE},
      {"too many texts", Changed(Changed(CheckedText(1, 1, std::vector<TestText>(33)), 12, 32), 14, 6), TQ_ERR_DECODE},
      {"raw text with a wrong length", Cut(RawText(1, 1, {{0, 0, "a"}}), 1), TQ_ERR_DECODE},
  };
  Put(TargetList(kTwoTargets));
  for (const auto& each : cases) EXPECT_EQ(each.result, Put(each.unit)) << each.name;
  decoder_->EndOfFrame();
  EXPECT_EQ(deliveries_, (Deliveries{{20, 0, KAVRA_SECTION_TARGETS}}));
  EXPECT_EQ(std::tuple(last_->targets.count, last_->targets.targets[0].id), std::tuple(2, 5u));
}

TEST_F(AnalysisDecoder, KeepsNothingOfAnEarlierLongerUnit) {
  Parsed(CheckedText(704, 576, {{0, 0, "a long one"}, {0, 0, "another"}}));
  const KAVRA_TEXT& text = Parsed(CheckedText(704, 576, {{500, 250, "short"}})).text;
  EXPECT_EQ(std::tuple(text.items[0].x, text.items[0].y), std::tuple(352u, 144u));
  EXPECT_EQ(text.items[0].text + std::string(text.items[1].text), "short");

  EXPECT_EQ(7, Parsed({258, 0, std::vector<uint8_t>(9000, 7)}).thermal.samples[639]);
  EXPECT_EQ(0u, last_->bytes_length);  // follows the samples in memory, and must not be overwritten
  EXPECT_EQ(0, Parsed({258, 0, {7}}).thermal.samples[639]);
  EXPECT_EQ(64u, Parsed({2049, 0, std::vector<uint8_t>(100, 7)}).bytes_length);
  Parsed(Grid(1, 1, 1, {"#", "#"}));
  EXPECT_EQ(0, Parsed(Grid(1, 1, 1, {"#"})).grid.bits[1][0]);
}

}  // namespace
}  // namespace tessel::test
