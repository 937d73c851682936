#include <algorithm>
#include <cstring>

#include "DBData.h"
#include "HBStreams.h"
#include "support/Scsu.h"
#include "support/Unicode.h"
#include "vaultine/records/DBValueContext.h"

namespace Velmar {

// A stored value is its text, in the locale of the file; an empty value has no node. The text is compressed.
// When that gives one byte for each character, no more than 1000, and there are no styles, the bytes are the
// value of the key. Otherwise they lie in pieces below it, behind a header with the counts of bytes and
// characters and this word:
//   1 has styles of characters, under FF 01 below the key
//   2 has styles of paragraphs, under FF 02
//   4 has one byte for each character
// The value "Total" is 54 6F 74 61 6C. In bold it lies under 0 as 00 00 00 05 · 00 00 00 05 · 00 00 00 05,
// and under 1.
//
// A container is the key of its entry in the table's library, in hexadecimal, and U+E000: entry 0A 01 is
// "0A01" U+E000.

namespace {

constexpr std::uint32_t kMostInNode = 1000;
constexpr std::uint32_t kSingleBytes = 4;
constexpr char16_t kReferenceMark = 0xE000;
constexpr int kNothingStored = 10;

HBKey<255> StylesKey(HBAbstractKey const& key, int which) {
  HBKey<255> styles;
  styles.Concat(key, KEnd, HBKey<2>(which));
  return styles;
}

unistring ReferenceText(HBAbstractKey const& key) {
  unistring text = key.KeyToText();
  text += kReferenceMark;
  return text;
}

bool ReadReference(std::u16string_view text, HBSerialKey<5>& key) {
  return text.size() > 1 && text.back() == kReferenceMark &&
         key.TextToKey(unistring(text.substr(0, text.size() - 1)), 6) && !key.IsEmpty();
}

}  // namespace

DBError DBData::Save(DBFileUser const& fileUser, HBPosition& position, HBAbstractKey const& key,
                     DBDataType type, HBSerialKey<5> const& table, DBCursor const* cursor) {
  if (type == kDataContainer) {
    DBBinaryData& container = GetBinaryData();
    if (container.GetCount() != 0) {
      bool const isStored = container.GetSourceFile() == &fileUser && container.GetSourceTable() == table &&
                            !(container.GetKey() == KUnknown);
      DBError error = isStored ? DBBinaryData::AdjustReferenceCount(fileUser, table, container.GetKey(), 1)
                               : container.LoadAll();
      if (error == 0 && !isStored) error = container.Save(fileUser, table, key, cursor, nullptr);
      if (error != 0) return error;
      GetTextObj().Reset();
      GetTextObj().Set(ReferenceText(container.GetKey()));
      WriteText(position, key);
      GetTextObj().Reset();
      return 0;
    }
  }
  Translate(&fileUser, type, DBValueContext::Get().GetLocale(fileUser));
  GetAsText();
  // A stored text that can't be read to its end must not replace itself.
  if (DBError const error = FullyLoadFromStream(); error != 0) return error;
  if (type == kDataContainer) {
    // Typed text must not pass for a reference to what another record stores.
    std::u16string_view const text = GetTextObj().View();
    std::uint32_t length = static_cast<std::uint32_t>(text.size());
    while (length > 0 && text[length - 1] == kReferenceMark) --length;
    if (length < text.size()) GetTextObj().Delete(length, TextBuffer::kPastEnd);
  }
  if (IsEmpty()) {
    position.Delete(key);
  } else {
    WriteText(position, key);
  }
  return 0;
}

bool DBData::SaveBytes(DBFileUser const& fileUser, DBDataType type, std::string& bytes) {
  if (type == kDataContainer) return false;
  if (IsTyped(type)) {
    if (type == kDataDate) {
      if (mDate.GetBytes(DBValueContext::Get().GetLocale(fileUser), bytes)) return true;
    } else {
      char16_t units[1500];
      std::size_t const length = mNumber.WriteText(DBValueContext::Get().GetLocale(fileUser), units);
      if (length != 0 && length <= kMostInNode) {
        bytes.resize(length);
        for (std::size_t i = 0; i < length; ++i) bytes[i] = static_cast<char>(units[i]);
        return true;
      }
    }
  }
  Translate(&fileUser, type, DBValueContext::Get().GetLocale(fileUser));
  GetAsText();
  Text& text = GetTextObj();
  if (text.GetLength() > kMostInNode || text.HasNonDefaultStyle() != 0) return false;
  bytes.clear();
  if (IsEmpty()) return true;
  std::u16string_view const units = text.View();
  // Most values are ASCII, which the compression leaves as it is.
  bytes.resize(units.size());
  bool isPlain = true;
  for (std::size_t i = 0; i < units.size(); ++i) {
    isPlain &= (units[i] >= 0x20 && units[i] < 0x7F) || units[i] == u'\r';
    bytes[i] = static_cast<char>(units[i]);
  }
  if (isPlain) return true;
  bool longUnits = false;
  bytes = SCSUCompressFromUnistring(units, &longUnits);
  return !longUnits && bytes.size() <= kMostInNode;
}

DBError DBData::LoadBytes(DBFileUser const& fileUser, std::string_view bytes, DBDataType type) {
  SetFileUser(&fileUser);
  mIsFindRequest = false;
  mTextIsCurrent = true;
  mCurrent = kDataText;
  mNative = type;
  mNativeIsCurrent = type == kDataText;
  Text& text = GetTextObj();
  text.Reset();
  if (bytes.empty()) return kNothingStored;
  // A whole number as we write it is one at once.
  if (type == kDataNumber && bytes.size() < 18 && (bytes[0] != '0' || bytes.size() == 1)) {
    std::int64_t number = 0;
    std::size_t i = 0;
    while (i < bytes.size() && bytes[i] >= '0' && bytes[i] <= '9') number = number * 10 + (bytes[i++] - '0');
    if (i == bytes.size()) {
      mNumber = FixPt(static_cast<long long>(number));
      mCurrent = kDataNumber;
      mNativeIsCurrent = true;
      mTextIsCurrent = false;
      return 0;
    }
  }
  text.SetSingleByte(true);
  char16_t units[kMostInNode];
  bool isPlain = bytes.size() <= kMostInNode;
  for (std::size_t i = 0; i < bytes.size() && isPlain; ++i) {
    unsigned char const byte = static_cast<unsigned char>(bytes[i]);
    isPlain = byte >= 0x20 && byte < 0x7F;
    units[i] = byte;
  }
  if (isPlain) {
    text.Set(std::u16string_view(units, bytes.size()));
    return 0;
  }
  if (SCSUExpandToText(bytes, text)) return 0;
  text.Reset();
  return kErrorOutOfMemory;
}

void DBData::WriteText(HBPosition& position, HBAbstractKey const& key) {
  Text& text = GetTextObj();
  std::u16string_view const units = text.View();
  int const styles = text.HasNonDefaultStyle();
  bool longUnits = false;
  std::string const bytes = SCSUCompressFromUnistring(units, &longUnits);
  text.SetSingleByte(!longUnits);
  if (styles == 0 && !longUnits && bytes.size() <= kMostInNode) {
    position.Put(key, bytes.data(), static_cast<std::uint32_t>(bytes.size()));
    return;
  }
  HBCharOStream stream(position, key);
  stream.PutBytes(bytes.data(), bytes.size());
  stream.SetUniSizeAndMetaData(static_cast<std::uint32_t>(units.size()),
                               static_cast<std::uint32_t>(styles) | (longUnits ? 0 : kSingleBytes));
  stream.Flush();
  if (styles & 1) {
    stream.Reposition(position, StylesKey(key, 1));
    text.SaveCharacterStyles(stream);
    stream.Flush();
  }
  if (styles & 2) {
    stream.Reposition(position, StylesKey(key, 2));
    text.SaveParagraphStyles(stream);
    stream.Flush();
  }
}

DBError DBData::Load(DBFileUser const& fileUser, HBPosition const& position, HBAbstractKey const& key,
                     DBDataType type, unsigned parts, HBSerialKey<5> const& table) {
  SetFileUser(&fileUser);
  mIsFindRequest = false;
  mTextIsCurrent = true;
  mCurrent = kDataText;
  mNative = type;
  mNativeIsCurrent = type == kDataText;
  DBError const error = ReadText(position, key, parts);
  if (type != kDataContainer) return error;
  DBValueContext::Get().PurgeTempFile(fileUser);
  EmptyContainer();
  HBSerialKey<5> entry;
  if (ReadReference(GetTextObj().View(), entry)) {
    GetContainer().Reset(&fileUser, table, entry);
    GetTextObj().Reset();
    mTextIsCurrent = false;
    mNativeIsCurrent = true;
    mCurrent = kDataContainer;
  }
  return error;
}

DBError DBData::ReadText(HBPosition const& position, HBAbstractKey const& key, unsigned parts) {
  Text& text = GetTextObj();
  text.Reset();
  HBPosition probe(position);
  char bytes[kMostInNode];
  BlobProxy value(bytes, sizeof bytes);
  HBPosition::NodeState const state = probe.Get(key, value, true);
  if (state == HBPosition::kNoNode) return kNothingStored;
  if (parts == kPresenceOnly) return 0;
  if (state == HBPosition::kLeafNode) {
    text.SetSingleByte(true);
    if (SCSUExpandToText({bytes, value.GetPosition()}, text)) return 0;
    text.Reset();
    return kErrorOutOfMemory;
  }

  // Long texts are read as far as somebody looks at them.
  if (mReader && mReader->GetRefCount() == 1) {
    mReader->Reposition(position, key);
  } else {
    mReader = new HBUnicodeIStream(position, key);
  }
  std::uint32_t const metadata = mReader->GetMetaData();
  text.Reset(RefCountedObjPtr<IUnicodeStreamShim>(mReader));
  text.SetSingleByte((metadata & kSingleBytes) != 0);
  if (metadata & parts & 1) {
    HBCharIStream stream(position, StylesKey(key, 1));
    text.LoadCharacterStyles(stream);
  }
  if (metadata & parts & 2) {
    HBCharIStream stream(position, StylesKey(key, 2));
    text.LoadParagraphStyles(stream);
  }
  return 0;
}

// --- Locales -----------------------------------------------------------------------------------------------

void DBData::Translate(DBFileUser const* fileUser, DBDataType type, Locale const& locale) {
  if (fileUser && fileUser == mSourceFile) {
    TranslateFonts(*fileUser);
    return;
  }
  bool const isPlain = type == kDataText && mNative == kDataText;
  if (mCurrent != kDataContainer && type != kDataContainer && mTextIsCurrent && !isPlain) {
    if (mIsFindRequest) {
      if (!(locale == mLocale)) DBValueContext::Get().TranslateRequest(*this, type, locale);
    } else if (!mLocale.Equivalent(locale)) {
      TranslateToLocale(GetTextObj(), mLocale, locale, type);
      mCurrent = kDataText;
      mNative = type;
      mNativeIsCurrent = false;
    }
  }
  mLocale = locale;
  mSourceFile = fileUser;
  if (fileUser) TranslateFonts(*fileUser);
}

void DBData::Translate(DBFileUser const* fileUser, DBDataType type, Locale::Type language) {
  Translate(fileUser, type, fileUser ? DBValueContext::Get().GetLocale(*fileUser) : Locale(language));
}

void DBData::TranslateFonts(DBFileUser const& fileUser) {
  if (&fileUser == mFontSourceFile) return;
  if (mText && mFontSourceFile && mText->HasNonDefaultStyle() != 0) {
    std::unique_ptr<StyleTranslator> const translator =
        DBValueContext::Get().MakeFontTranslator(*mFontSourceFile, fileUser);
    if (translator) mText->TranslateCharacterStyles(*translator);
  }
  mFontSourceFile = &fileUser;
}

void DBData::TranslateToLocale(Text& text, Locale const& from, Locale const& to, DBDataType type) {
  if (IsNumberType(type)) FixPt::Translate(text, from, to);
  if (IsDateTimeType(type)) DateTime::Translate(text, from, to);
}

bool DBData::ReadTranslatedTextData(HBPosition& position, HBAbstractKey const& key, unistring& text,
                                    Locale const& locale, bool strict, bool allow) {
  if (position.Get(key, text) == HBPosition::kNoNode) return false;
  Locale const fixed(Locale::kGeneral);
  Text styled(text);
  DBDataType const type = GuessDataType(styled, fixed, strict, allow);
  if (type == kDataText) return true;
  TranslateToLocale(styled, fixed, locale, type);
  text = styled.View();
  return true;
}

void DBData::WriteTranslatedTextData(HBPosition& position, HBAbstractKey const& key, unistring const& text,
                                     Locale const& locale, bool strict, bool allow) {
  Text styled(text);
  DBDataType const type = GuessDataType(styled, locale, strict, allow);
  if (type != kDataText) TranslateToLocale(styled, locale, Locale(Locale::kGeneral), type);
  position.Put(key, styled.AsUnistring());
}

}  // namespace Velmar
