#pragma once

#include <optional>
#include <vector>

#include "DBData.h"
#include "ODBCConnection.h"

namespace QNODBC {

// Of one row, as the driver gave it.
struct ODBCValue {
  std::int64_t indicator;
  std::vector<unsigned char> bytes;
};

// A column of a result or a parameter of a statement: what is known of it, and the place where the driver puts its value.
class ODBCColumn {
public:
  enum Flags : std::uint32_t {
    kNullable = 0x1,
    kAutoUnique = 0x2,  // the system numbers the rows
    kUnicode = 0x4,
    kSmallDatetime = 0x10,
    kGUID = 0x20,
    kDatetimeOffset = 0x40,
    kDatetime2 = 0x80,
    kFixedWidth = 0x100,   // padded with blanks, which its values don't have
    kEnumeration = 0x200,  // one text of a few
    kRanked = 0x400,       // texts that the system sorts by numbers of its own
  };
  // Digits are a text of ASCII, which drivers needn't convert.
  enum Form : std::uint8_t { kText, kDigits, kBytes, kDate, kTime, kTimeStamp, kTimeOfTimeStamp };

  unistring name;
  short sqlType = 0;
  std::uint32_t width = 0;  // in characters, of which each may take two units
  short scale = 0;
  std::uint32_t flags = 0;
  std::optional<unistring> defaultValue;
  bool isBound = false;  // each row brings its value; else it is asked for

  static Velmar::DBDataType GetDataType(int sqlType, std::uint32_t width, ODBCConnection::DBMSType system);

  // Prepares for values of this type, or for the one that is given.
  void MakeRoom(ODBCConnection::DBMSType system);
  void SetText(unistring const& text);
  void SetValue(std::optional<unistring> const& text,
                ODBCConnection::DBMSType system);  // as GetTextToSend gives it

  // What SQLBindCol, SQLBindParameter and SQLGetData want.
  short GetCType() const noexcept;
  void* GetBuffer() noexcept { return mBuffer.data(); }
  std::int64_t GetBufferLength() const noexcept { return static_cast<std::int64_t>(mBuffer.size()); }
  std::int64_t indicator = -1;  // the length of the value in bytes; -1: there is none

  // A long value comes in pieces. `Next` says where the next one goes, and `Took` whether there is more; `rest` is what the
  // driver still had before the piece, if it knows.
  void BeginPieces() noexcept { mTaken = 0; }
  void* GetNextPiece(std::int64_t& room) noexcept;
  bool TookPiece(std::int64_t rest);
  bool IsCut() const noexcept;  // the value is longer than the room for it

  ODBCValue GetValue() const;
  void SetValue(ODBCValue const& value) noexcept;  // that it had; its place stays, which the driver knows

  bool IsNull() const noexcept { return indicator < 0 && indicator != kTerminated; }
  bool GetText(unistring& text) const;        // false: NULL
  bool GetTextToSend(unistring& text) const;  // the same, but bytes are all there: 0x and their digits
  bool GetData(Velmar::DBData& data) const;

  static constexpr std::int64_t kTerminated = -3;  // an output parameter that tells no length

private:
  bool IsText() const noexcept { return mForm == kText || mForm == kDigits; }
  std::size_t GetUnitSize() const noexcept { return mForm == kDigits ? 1 : sizeof(char16_t); }
  std::size_t GetTextLength() const;
  bool SetBytes(unistring const& digits);  // false: it is the text that older hosts send for them

  Form mForm = kText;
  Velmar::DBDataType mType = Velmar::kDataText;
  ODBCConnection::DBMSType mSystem = ODBCConnection::kDBMS_Other;
  std::vector<unsigned char> mBuffer;
  std::size_t mTaken = 0;
};

}  // namespace QNODBC
