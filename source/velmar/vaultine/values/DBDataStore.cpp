#include <algorithm>
#include <cstring>
#include <new>
#include <optional>

#include "DBData.h"
#include "HBStreams.h"
#include "support/Scsu.h"
#include "support/Unicode.h"
#include "vaultine/btree/FileLock.h"
#include "vaultine/values/DBRowValues.h"
#include "vaultine/values/DBValueContext.h"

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

constexpr std::uint32_t kMostInNode = DBData::kMostInNode;
constexpr std::uint32_t kSingleBytes = 4;
constexpr char16_t kReferenceMark = 0xE000;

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

bool IsOpening(std::uint32_t opening, DBFileUser const& fileUser) {
  return opening != 0 && opening == DBValueContext::Get().GetOpening(fileUser);
}

bool ReadReference(std::u16string_view text, HBSerialKey<5>& key) {
  return text.size() > 1 && text.back() == kReferenceMark &&
         key.TextToKey(unistring(text.substr(0, text.size() - 1)), 6) && !key.IsEmpty();
}

bool WriteShortTree(HBAbstractKey const& key, std::u16string_view text, std::string& tree);

// A field that was one of timestamps keeps them whole, and means one part of them now.
void TakePart(Text& text, Locale const& locale, DBDataType type) {
  constexpr std::uint32_t kLongestDate = 10;  // "12/31/2024"
  if ((type != kDataDate && type != kDataTime) || text.GetLength() <= kLongestDate) return;
  DateTime value(text.View(), locale);
  bool const isWhole = value.LastParsingResults() == DateTime::kAsTyped && value.HasDate() &&
                       value.GetTimeStyle() != DateTime::kNoTime;
  if (!isWhole) return;
  if (type == kDataDate) {
    value.SetTime(0, 0, 0, 0);
    value.SetTimeStyle(DateTime::kNoTime);
  } else {
    value.SetDate(0, 0, 0);
  }
  value.GetText(locale, text);
}

// The bytes of a text as they lie in the file at one moment.
struct StoredText {
  std::string bytes;
  std::uint32_t byteCount = 0;  // as the value says itself
  std::uint32_t unitCount = 0;  // 0: it does not say
  std::uint32_t metadata = kSingleBytes;

  bool IsWhole() const noexcept { return bytes.size() == byteCount; }
  bool HasAll(Text const& text) const noexcept { return unitCount == 0 || text.GetLength() == unitCount; }

  HBPosition::NodeState Read(HBPosition const& position, HBAbstractKey const& key, bool presenceOnly) {
    HBPosition probe(position);
    char inNode[kMostInNode];
    BlobProxy value(inNode, sizeof inNode);
    HBPosition::NodeState const state = probe.Get(key, value, true);
    if (state == HBPosition::kLeafNode) {
      bytes.assign(inNode, value.GetPosition());
      byteCount = value.GetPosition();
    }
    if (state != HBPosition::kBranchNode || presenceOnly) return state;
    byteCount = 1;  // none of it is there yet
    auto take = [this](HBAbstractKey const& piece, HBPosition::NodeState, std::string_view data) {
      if (piece == KBegin) {
        TakeHeader(data);
      } else if (piece < KEnd) {
        bytes += data;
      }
    };
    if (HBPosition pieces; pieces.GetAnchor(position, key)) pieces.VisitChildren(take);
    return state;
  }

private:
  void TakeHeader(std::string_view data) {
    std::uint32_t words[3] = {};
    std::memcpy(words, data.data(), std::min(data.size(), sizeof words));
    byteCount = __builtin_bswap32(words[0]);
    unitCount = words[1] ? __builtin_bswap32(words[1]) : byteCount;
    metadata = __builtin_bswap32(words[2]);
    bytes.reserve(std::min<std::uint32_t>(byteCount, 1 << 20));
  }
};

}  // namespace

DBError DBData::Save(DBFileUser const& fileUser, HBPosition& position, HBAbstractKey const& key,
                     DBDataType type, HBSerialKey<5> const& table, DBCursor const* cursor) {
  if (type == kDataContainer) {
    // What stands for a number or a date here is its text, which follows the file's locale.
    if (!mTextIsCurrent && mCurrent != kDataContainer) mLocale = DBValueContext::Get().GetLocale(fileUser);
    DBBinaryData& container = GetBinaryData();
    if (container.GetCount() != 0) {
      if (DBError const error = SaveContainer(fileUser, table, key, cursor); error != 0) return error;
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

DBError DBData::SaveContainer(DBFileUser const& fileUser, HBSerialKey<5> const& table,
                              HBAbstractKey const& field, DBCursor const* cursor) {
  return GetBinaryData().Save(fileUser, table, field, cursor, nullptr);
}

bool DBData::ReadContainerKey(Text const& text, HBSerialKey<5>& key) {
  unistring units;
  return text.Get(units) == 0 && ReadReference(units, key);
}

void DBData::SaveReference(HBAbstractKey const& key, std::string& tree) {
  WriteShortTree(key, ReferenceText(GetBinaryData().GetKey()), tree);
}

std::optional<std::size_t> DBData::SaveBytes(DBFileUser const& fileUser, DBDataType type,
                                             char (&room)[kMostInNode]) {
  if (type == kDataContainer) return std::nullopt;
  if (IsTyped(type)) {
    Locale const locale = DBValueContext::Get().GetLocale(fileUser);
    std::size_t const size =
        type == kDataNumber ? mNumber.WriteBytes(locale, room) : mDate.WriteBytes(locale, room);
    if (size != 0) return size;
  }
  Translate(&fileUser, type, DBValueContext::Get().GetLocale(fileUser));
  GetAsText();
  Text& text = GetTextObj();
  // A text that can't be read to its end must not pass for the value; Save then says so.
  if (FullyLoadFromStream() != 0) return std::nullopt;
  if (text.GetLength() > kMostInNode || text.HasNonDefaultStyle() != 0) return std::nullopt;
  if (IsEmpty()) return 0;
  std::u16string_view const units = text.View();
  if (units.front() > 0xFF) return std::nullopt;  // the first of another script takes two bytes
  // Most values are ASCII, which the compression leaves as it is.
  std::uint16_t others = 0;
  std::uint16_t all = 0;
  for (std::size_t i = 0; i < units.size(); ++i) {
    std::uint16_t const unit = units[i];
    bool const isPlain = static_cast<std::uint16_t>(unit - 0x20) < 0x5F;
    others |= isPlain ? std::uint16_t{0} : static_cast<std::uint16_t>(unit ^ u'\r');
    all |= unit;
    room[i] = static_cast<char>(unit);
  }
  if (others == 0) return units.size();
  if (all > 0xFF) return std::nullopt;
  bool longUnits = false;
  std::string const bytes = SCSUCompressFromUnistring(units, &longUnits);
  if (longUnits || bytes.size() > kMostInNode) return std::nullopt;
  return bytes.copy(room, kMostInNode);
}

void DBData::BeginStored(DBFileUser const& fileUser, DBDataType type) {
  SetFileUser(&fileUser);
  mIsFindRequest = false;
  mTextIsCurrent = true;
  mCurrent = kDataText;
  mNative = type;
  mNativeIsCurrent = type == kDataText;
}

bool DBData::ReadWhole(std::string_view bytes, std::int64_t& number) noexcept {
  constexpr std::size_t kMostDigits = 17;
  if (bytes.empty() || bytes.size() > kMostDigits || (bytes[0] == '0' && bytes.size() > 1)) return false;
  number = 0;
  for (char const c : bytes) {
    unsigned const digit = static_cast<unsigned>(c - '0');
    if (digit > 9) return false;
    number = number * 10 + digit;
  }
  return true;
}

DBError DBData::LoadBytes(DBFileUser const& fileUser, std::string_view bytes, DBDataType type) {
  BeginStored(fileUser, type);
  if (std::int64_t number; type == kDataNumber && ReadWhole(bytes, number)) {
    mNumber = FixPt(static_cast<long long>(number));
    mCurrent = kDataNumber;
    mNativeIsCurrent = true;
    mTextIsCurrent = false;
    return 0;
  }
  Text& text = GetTextObj();
  text.Reset();
  if (bytes.empty()) return kErrorMissing;
  char16_t units[kMostInNode];
  std::size_t const size = std::min<std::size_t>(bytes.size(), kMostInNode);
  std::uint8_t others = size < bytes.size();
  for (std::size_t i = 0; i < size; ++i) {
    std::uint8_t const byte = static_cast<std::uint8_t>(bytes[i]);
    others |= static_cast<std::uint8_t>(byte - 0x20) >= 0x5F;
    units[i] = byte;
  }
  if (others == 0 ? text.Set(std::u16string_view(units, size)) == 0 : SCSUExpandToText(bytes, text)) {
    text.SetSingleByte(true);
    TakePart(text, mLocale, type);
    return 0;
  }
  text.Reset();
  return kErrorOutOfMemory;
}

namespace {

constexpr std::uint32_t kMostTextInMemory = 512
                                            << 10;  // units of a text that goes through memory to its record

void BeginBranch(std::string& nodes, HBAbstractKey const& key) {
  std::size_t const begin = nodes.size();
  HNode::AppendTo(nodes, HSubKey(key.GetKeyString() + 1), {});
  nodes[begin] = static_cast<char>(nodes[begin] | HNode::kChildren);
  nodes += static_cast<char>(HNode::kBegin);
}
void EndBranch(std::string& nodes) { nodes += static_cast<char>(HNode::kEnd); }

// Before the pieces.
struct Header {
  Header(std::size_t bytes, std::uint32_t units, std::uint32_t metadata) noexcept
      : words{__builtin_bswap32(static_cast<std::uint32_t>(bytes)), __builtin_bswap32(units),
              __builtin_bswap32(metadata)},
        size(units == 0 || (units == bytes && metadata == 0) ? 4
             : metadata                                      ? 12
                                                             : 8) {}
  std::uint32_t words[3];
  std::uint32_t size;
};

void AppendPieces(std::string& nodes, std::string_view bytes, std::uint32_t units, std::uint32_t metadata) {
  Header const header(bytes.size(), units, metadata);
  HNode::AppendTo(nodes, HSubKey(KBegin.GetKeyString() + 1),
                  {reinterpret_cast<char const*>(header.words), header.size});
  for (HBSerialKey<5> piece(1); !bytes.empty(); piece.IncrementSerialKey(1)) {
    HNode::AppendTo(nodes, HSubKey(piece.GetKeyString() + 1), bytes.substr(0, kMostInNode));
    bytes.remove_prefix(std::min<std::size_t>(bytes.size(), kMostInNode));
  }
}

void AppendStyles(std::string& nodes, int which, std::string const& bytes) {
  HBKey<2> const key(which);
  if (bytes.size() <= kMostInNode) {
    HNode::AppendTo(nodes, HSubKey(key.GetKeyString() + 1), bytes);
    return;
  }
  BeginBranch(nodes, key);
  AppendPieces(nodes, bytes, 0, 0);
  EndBranch(nodes);
}

DBRowValues::Iterator BeginOf(std::string_view nodes) { return {nodes.data(), nodes.data() + nodes.size()}; }
DBRowValues::Iterator EndOf(std::string_view nodes) {
  return {nodes.data() + nodes.size(), nodes.data() + nodes.size()};
}
std::string_view Below(DBRowValues::Value const& value) {
  std::size_t const own = value.GetNode().Size();
  return value.GetKind() == DBRowValues::kBranch
             ? value.GetTree().substr(own + 1, value.GetTree().size() - own - 2)
             : std::string_view();
}

// What AppendPieces or a single node holds. It stays where it is unless there are several pieces, which `joined` takes.
std::string_view GatherPieces(DBRowValues::Value const& value, std::string& joined,
                              std::uint32_t* metadata = nullptr) {
  if (value.GetKind() == DBRowValues::kBytes) return value.GetBytes();
  std::string_view bytes;
  std::string_view const pieces = Below(value);
  for (auto piece = BeginOf(pieces); piece != EndOf(pieces); ++piece) {
    DBRowValues::Value const part = *piece;
    std::string_view const own = part.GetBytes();
    // The header has the key 00, and styles have FF.
    HNode const node = part.GetNode();
    unsigned char const first = node.KeyLength() == 1 ? *node.KeyBytes() : 1;
    if (first == 0xFF) break;
    if (first != 0 && bytes.empty()) {
      bytes = own;
    } else if (first != 0) {
      if (joined.empty()) joined = bytes;
      bytes = joined += own;
    } else if (metadata && own.size() == 12) {
      std::uint32_t word;
      std::memcpy(&word, own.data() + 8, 4);
      *metadata = __builtin_bswap32(word);
    }
  }
  return bytes;
}

constexpr std::size_t kShortText = kMostInNode / 4;  // units: their bytes surely fit one piece

// What SaveTree makes of a short text without styles. Answers whether some unit takes more than one byte.
bool WriteShortTree(HBAbstractKey const& key, std::u16string_view text, std::string& tree) {
  char bytes[kMostInNode];
  SCSUCompress compress;
  std::uint32_t const size = static_cast<std::uint32_t>(compress.Put(text, bytes) - bytes);
  Header const header(size, static_cast<std::uint32_t>(text.size()),
                      compress.HasLongUnits() ? 0 : kSingleBytes);
  unsigned char nodes[kMostInNode + 300];
  unsigned char* to = HNode::Write(nodes, HSubKey(key.GetKeyString() + 1), nullptr, 0);
  nodes[0] |= HNode::kChildren;
  *to++ = HNode::kBegin;
  to = HNode::Write(to, HSubKey(KBegin.GetKeyString() + 1), header.words, header.size);
  to = HNode::Write(to, HSubKey(HBSerialKey<5>(1).GetKeyString() + 1), bytes, size);
  *to++ = HNode::kEnd;
  tree.assign(reinterpret_cast<char const*>(nodes), static_cast<std::size_t>(to - nodes));
  return compress.HasLongUnits();
}

// The bytes of a short text without styles, which is a header and one piece; null for any other.
char const* FindOnlyPiece(std::string_view tree, std::uint32_t& size, std::uint32_t& metadata) noexcept {
  auto const after = [](HNode node) { return HNode(node.Bytes() + node.Size()); };
  HNode const node(reinterpret_cast<unsigned char const*>(tree.data()));
  if (!node.HasChildren() || node.Size() == tree.size()) return nullptr;
  HNode const header = after(after(node));
  if (header.IsMarker() || header.KeyLength() != 1 || *header.KeyBytes() != 0) return nullptr;
  HNode const piece = after(header);
  if (piece.IsMarker() || piece.HasChildren() || !after(piece).IsEnd()) return nullptr;
  metadata = 0;
  if (header.DataLength() == 12) std::memcpy(&metadata, header.Data() + 8, 4);
  metadata = __builtin_bswap32(metadata);
  if (metadata & 3) return nullptr;
  size = piece.DataLength();
  return reinterpret_cast<char const*>(piece.Data());
}

}  // namespace

bool DBData::SaveTree(HBAbstractKey const& key, std::string& tree) {
  Text& text = GetTextObj();
  if (mNative == kDataContainer || text.GetLength() > kMostTextInMemory || FullyLoadFromStream() != 0)
    return false;
  int const styles = text.HasNonDefaultStyle();
  if (styles == 0 && text.GetLength() <= kShortText && !text.IsEmpty()) {
    text.SetSingleByte(!WriteShortTree(key, text.View(), tree));
    return true;
  }
  bool longUnits = false;
  std::string const bytes = SCSUCompressFromUnistring(text.View(), &longUnits);
  text.SetSingleByte(!longUnits);
  tree.clear();
  BeginBranch(tree, key);
  AppendPieces(tree, bytes, text.GetLength(),
               static_cast<std::uint32_t>(styles) | (longUnits ? 0 : kSingleBytes));
  if (styles != 0) {
    BeginBranch(tree, KEnd);
    if (styles & 1) {
      BufferSwapOStream stream;
      text.SaveCharacterStyles(stream);
      AppendStyles(tree, 1, stream.GetBytes());
    }
    if (styles & 2) {
      BufferSwapOStream stream;
      text.SaveParagraphStyles(stream);
      AppendStyles(tree, 2, stream.GetBytes());
    }
    EndBranch(tree);
  }
  EndBranch(tree);
  return true;
}

DBError DBData::LoadTree(DBFileUser const& fileUser, std::string_view tree, DBDataType type, unsigned parts) {
  DBRowValues::Value value;
  std::uint32_t metadata = 0;
  std::uint32_t size = 0;
  std::string joined;
  std::string_view bytes;
  if (char const* const piece = FindOnlyPiece(tree, size, metadata)) {
    bytes = {piece, size};
  } else {
    value = DBRowValues::Value(tree.data(), tree.size());
    bytes = GatherPieces(value, joined, &metadata);
  }
  BeginStored(fileUser, type);
  Text& text = GetTextObj();
  text.Reset();
  if (!SCSUExpandToText(bytes, text)) {
    text.Reset();
    return kErrorOutOfMemory;
  }
  text.SetSingleByte((metadata & kSingleBytes) != 0);
  TakePart(text, mLocale, type);
  if ((metadata & parts & 3) == 0) return 0;
  std::string_view const below = Below(value);
  for (auto node = BeginOf(below); node != EndOf(below); ++node) {
    DBRowValues::Value const styles = *node;
    if (!(styles.GetKey() == KEnd)) continue;
    std::string_view const kinds = Below(styles);
    for (auto kind = BeginOf(kinds); kind != EndOf(kinds); ++kind) {
      int const which = (*kind).GetKey()[2];
      joined.clear();
      std::string_view const stored = GatherPieces(*kind, joined);
      BufferSwapIStream stream(stored.data(), stored.size());
      if (which == 1 && (parts & 1)) text.LoadCharacterStyles(stream);
      if (which == 2 && (parts & 2)) text.LoadParagraphStyles(stream);
    }
  }
  return 0;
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
  BeginStored(fileUser, type);
  DBError const error = ReadText(position, key, parts);
  if (type == kDataContainer) BindContainer(fileUser, table);
  TakePart(GetTextObj(), mLocale, type);
  return error;
}

void DBData::BindContainer(DBFileUser const& fileUser, HBSerialKey<5> const& table) {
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
}

DBError DBData::ReadText(HBPosition const& position, HBAbstractKey const& key, unsigned parts) {
  Text& text = GetTextObj();
  text.Reset();
  try {
    // Others may write the value anew between one search and the next: then it is read again with the file
    // held. Styles lie apart from the characters and always need that.
    for (bool const isHeld : {false, true}) {
      std::optional<FileLock> lock;
      if (isHeld) lock.emplace(position.GetFilePtr());
      StoredText stored;
      HBPosition::NodeState const state = stored.Read(position, key, parts == kPresenceOnly);
      if (state == HBPosition::kNoNode) return kErrorMissing;
      if (parts == kPresenceOnly) return 0;
      std::uint32_t const styles = stored.metadata & parts & 3;
      if (!isHeld && (!stored.IsWhole() || styles != 0)) continue;
      if (!stored.IsWhole() || !SCSUExpandToText(stored.bytes, text) || !stored.HasAll(text)) break;
      text.SetSingleByte((stored.metadata & kSingleBytes) != 0);
      if (styles & 1) {
        HBCharIStream stream(position, StylesKey(key, 1));
        text.LoadCharacterStyles(stream);
      }
      if (styles & 2) {
        HBCharIStream stream(position, StylesKey(key, 2));
        text.LoadParagraphStyles(stream);
      }
      return 0;
    }
  } catch (std::bad_alloc const&) {
  }
  text.Reset();
  return kErrorOutOfMemory;
}

// --- Locales -----------------------------------------------------------------------------------------------

void DBData::Translate(DBFileUser const* fileUser, DBDataType type, Locale const& locale) {
  if (fileUser && IsOpening(mSourceFile, *fileUser)) {
    TranslateFonts(*fileUser);
    return;
  }
  bool const isPlain = type == kDataText && mNative == kDataText;
  if (mCurrent != kDataContainer && type != kDataContainer && mTextIsCurrent && !isPlain) {
    if (mIsFindRequest) {
      if (!(locale == mLocale)) DBValueContext::Get().TranslateRequest(*this, type, locale);
    } else if (!mLocale.Equivalent(locale)) {
      TranslateToLocale(GetTextObj(), mLocale, locale, type == kDataText ? mNative : type);
      mCurrent = kDataText;
      mNative = type;
      mNativeIsCurrent = false;
    }
  }
  mLocale = locale;
  mSourceFile = fileUser ? DBValueContext::Get().GetOpening(*fileUser) : 0;
  if (fileUser) TranslateFonts(*fileUser);
}

void DBData::Translate(DBFileUser const* fileUser, DBDataType type, Locale::Type language) {
  Translate(fileUser, type, fileUser ? DBValueContext::Get().GetLocale(*fileUser) : Locale(language));
}

void DBData::TranslateFonts(DBFileUser const& fileUser) {
  std::uint32_t const opening = DBValueContext::Get().GetOpening(fileUser);
  if (opening != 0 && opening == mFontSourceFile) return;
  if (mText && mFontSourceFile != 0 && mText->HasNonDefaultStyle() != 0) {
    std::unique_ptr<StyleTranslator> const translator =
        DBValueContext::Get().MakeFontTranslator(mFontSourceFile, fileUser);
    if (translator) mText->TranslateCharacterStyles(*translator);
  }
  mFontSourceFile = opening;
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
