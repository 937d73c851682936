#include "vaultine/valuelists/CopiedValues.h"

#include <set>
#include <string_view>
#include <vector>

#include "DBData.h"
#include "HBStreams.h"
#include "support/TextIterator.h"

namespace Velmar {

namespace {

// A language, and the values as they were when they left it: others may have been typed since.
using Copies = std::vector<std::pair<Locale, unistring>>;

Copies ReadCopies(HBPosition const& list) {
  Copies copies;
  HBCharIStream stream(list, KCopiedValues);
  Locale language;
  for (unistring values; language.Read(stream) == 0 && stream.InternalSCSUExpand(values);)
    copies.emplace_back(language, values);
  return copies;
}

void WriteCopies(HBPosition& list, Copies const& copies) {
  if (copies.empty()) {
    list.Delete(KCopiedValues);
    return;
  }
  HBCharOStream stream(list, KCopiedValues);
  for (auto const& [language, values] : copies) {
    language.Write(stream);
    stream.InternalSCSUCompress(values);
  }
}

}  // namespace

CopiedValues::CopiedValues(HBPosition const& list) {
  for (auto const& [language, values] : ReadCopies(list)) {
    for (TextIterator line(values, language); line.GetNextValue();)
      mLanguages.emplace(line.GetValue(), language);
  }
}

Locale const& CopiedValues::GetLanguage(unistring const& value, Locale const& own) const {
  auto const found = mLanguages.find(value);
  return found != mLanguages.end() ? found->second : own;
}

void CopiedValues::Note(HBPosition& list, Locale const& language) {
  Text text;
  DBData typed(nullptr, &text, kDataText);
  if (typed.ReadText(list, KTypedValues, DBData::kAllParts) != 0) return;
  Copies copies = ReadCopies(list);
  copies.emplace_back(language, text.AsUnistring());
  WriteCopies(list, copies);
}

void CopiedValues::KeepOnly(HBPosition& list, Text const& typed) {
  Copies copies = ReadCopies(list);
  if (copies.empty()) return;
  std::set<std::u16string_view> left;
  for (TextIterator line(typed.View(), Locale()); line.GetNextValue();) left.insert(line.GetValueView());
  for (auto& [language, values] : copies) {
    unistring kept;
    for (TextIterator line(values, language); line.GetNextValue();)
      if (left.contains(line.GetValueView())) kept += line.GetValue() + u"\r";
    values = kept;
  }
  std::erase_if(copies, [](auto const& copy) { return copy.second.empty(); });
  WriteCopies(list, copies);
}

}  // namespace Velmar
