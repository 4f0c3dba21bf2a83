#include "decoder/analysis/text_list.h"

#include <algorithm>

namespace tessel {
namespace {

constexpr uint32_t kCheckedForm = 0x54455854;  // "TEXT"
constexpr uint32_t kRawForm = 0xFFFFFFFF;

// Reads one line of text. The size of its header depends on the form.
bool ReadItem(ByteReader& unit, uint32_t header_size, KAVRA_TEXT_LINE* item) {
  ByteReader header(unit.Take(header_size));
  item->x = header.L32();
  item->y = header.L32();
  item->length = header.L16() - header_size;  // wraps if the stated size is too small, and is refused below
  item->attribute = header.U8();
  if (item->length > sizeof item->text) return false;
  std::ranges::copy(unit.Take(item->length), item->text);
  return unit.Ok();
}

bool ReadCheckedForm(ByteReader& unit, KAVRA_TEXT* text) {
  constexpr uint32_t kItemHeaderSize = 32, kUnusedBytes = 14;
  uint32_t sum = 0;
  const auto summed = [&sum](uint32_t value) {
    sum += value;
    return value;
  };
  text->form = kCheckedForm;
  summed(unit.L32());
  text->word1 = summed(unit.L16());
  summed(unit.L16());
  text->word2 = summed(unit.L16());
  text->word3 = summed(unit.L16());
  text->count = summed(unit.L16());
  for (const uint8_t byte : unit.Take(kUnusedBytes)) summed(byte);
  text->word5 = summed(unit.L16());
  text->word6 = summed(unit.L16());
  text->x_scale = summed(unit.L32());
  text->y_scale = summed(unit.L32());
  const uint32_t size = summed(unit.L32());
  if (unit.L32() != sum || !unit.Ok() || size < unit.Position() || text->count > std::size(text->items)) return false;

  for (KAVRA_TEXT_LINE& item : text->items) {
    if (unit.Position() >= size) break;
    if (!ReadItem(unit, kItemHeaderSize, &item)) return false;
    item.x = item.x * text->x_scale / 1000;
    item.y = item.y * text->y_scale / 1000;
  }
  return unit.Position() >= size;
}

bool ReadRawForm(ByteReader& unit, KAVRA_TEXT* text) {
  constexpr uint32_t kItemHeaderSize = 16;
  const size_t size = unit.Left();
  text->form = kRawForm;
  text->word2 = unit.L16();
  text->word3 = unit.L16();
  text->count = unit.L16();
  unit.Skip(14);
  text->x_scale = unit.L32();
  text->y_scale = unit.L32();
  if (unit.L32() != size || !unit.Ok() || text->count > std::size(text->items)) return false;
  return std::ranges::all_of(std::span(text->items, text->count),
                             [&](KAVRA_TEXT_LINE& item) { return ReadItem(unit, kItemHeaderSize, &item); });
}

}  // namespace

bool ParseTextList(ByteSpan unit, KAVRA_TEXT* section) {
  *section = {};
  ByteReader reader(unit);
  return ByteReader(unit).U32() == kCheckedForm ? ReadCheckedForm(reader, section) : ReadRawForm(reader, section);
}

}  // namespace tessel
