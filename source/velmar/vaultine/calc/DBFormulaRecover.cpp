/*
 * Repairs stored formulas in two stages. First the token stream is copied item by item, with sound
 * values put in the place of broken ones, and written back if anything changed. Then, if the
 * evaluated form is gone, it is built again from the text that those tokens yield. The order
 * matters, because the second stage reads what the first has mended.
 */
#include "DBCalcFormula.h"
#include "DBCalcScan.h"
#include "DBFileUser.h"
#include "DBKeys.h"
#include "DBLogger.h"
#include "HBStreams.h"
#include "vaultine/calc/DBStoredValue.h"

namespace Velmar {

// Formulas that a damaged file has left. How their tokens are stored is in DBCalcTokens.cpp.

namespace {
constexpr unsigned kKeepAsText =
    DBCalcFormula::kQuoteAll | DBCalcFormula::kAnySummary | DBCalcFormula::kAllowSelf;

// Copies the tokens of a formula and puts something sound in the place of what is none: keys become unknown, counts and
// kinds the nearest that there is.
class TokenRepair {
  static constexpr std::uint8_t kEveryPart =
      DBCalc::kBracketedField | DBCalc::kBracketedTable | DBCalc::kWithTable;

public:
  TokenRepair(std::string const& tokens, RecoverInfo& info)
      : mTokens(tokens), mIn(tokens.data(), tokens.size()), mInfo(info) {}

  // False: there was nothing to repair, or the tokens can't be understood, and stay.
  bool Run() {
    while (mIn.Peek() >= 0) {
      std::uint16_t const opcode = DBCalc::ReadOpcode(mIn);
      constexpr std::uint16_t kFirstUnknown = 200;
      constexpr std::uint16_t kLastUnknown = 219;
      // An opcode from 200 to 219 gives up the whole run, as does content that can't be stepped
      // over. What mOut holds by then is not used, and the stored tokens stay.
      if (mIn.HasFailed() || (opcode >= kFirstUnknown && opcode <= kLastUnknown)) return false;
      DBCalc::WriteOpcode(mOut, opcode);
      if (!CopyContent(opcode)) return false;
    }
    return mHasRepaired;
  }
  std::string const& GetTokens() const noexcept { return mOut.GetBytes(); }

private:
  void Repaired(unsigned text, int code) {
    mInfo.Log(text, code);
    mHasRepaired = true;
  }

  // As it stands, what `read` steps over.
  template <class Read>
  bool Copy(Read&& read) {
    // Copies the bytes between two positions of mIn, so mTokens has to be the very string that mIn
    // reads. If `read` moves from 10 to 16, bytes 10 to 15 are copied.
    std::int64_t const from = mIn.Tell();
    if (!read()) return false;
    mOut.PutBytes(mTokens.data() + from, static_cast<std::size_t>(mIn.Tell() - from));
    return true;
  }

  bool CopyContent(std::uint16_t opcode) {
    switch (opcode) {
      case DBCalc::kDBSymbolOp:
        return Copy([&] { return mIn.SkipText() && mIn.Skip(1); });
      case DBCalc::kDBStringData:
      case DBCalc::kDBScopedVarOp:
        return Copy([&] { return mIn.SkipText(); });
      case DBCalc::kDBNumData:
      case DBCalc::kDBBoolData:
        return CopyNumber();
      case DBCalc::kDBKeyData:
        CopyKey(123, 8491);
        return true;
      case DBCalc::kDBPluginOpData:
        return Copy([&] { return mIn.Skip(6); });
      case DBCalc::kDBFieldOp:
      case DBCalc::kDBFieldRefOp:
        CopyField();
        return true;
      case DBCalc::kDBFncCallOp:
        // The byte is consumed whatever it is and the right one written, so the key after it is
        // still read from its place.
        if (mIn.GetByte() != DBCalc::kDBKeyData) Repaired(128, 8494);
        mOut.Put(static_cast<std::uint8_t>(DBCalc::kDBKeyData));
        CopyKey(123, 8491);
        return true;
      case DBCalc::kDBPluginOp: {
        constexpr std::uint16_t kMostArguments = 1000;
        auto count = mIn.Get<std::uint16_t>();
        // 1000 is kept; 1001 becomes 0, not 1000.
        if (count > kMostArguments) {
          Repaired(117, 8485);
          count = 0;
        }
        mOut.Put(count);
        return true;
      }
      case DBCalc::kDBGetParameterOp:
        return Copy([&] { return mIn.Skip(1); });
      default:
        return true;
    }
  }

  bool CopyNumber() {
    FixPt number;
    if (!Copy([&] { return number.ReadAsPolish(mIn); })) return false;
    auto format = mIn.Get<std::uint16_t>();
    if (mIn.HasFailed()) {
      Repaired(113, 8482);
      format = 0;
    }
    mOut.Put(format);
    return true;
  }

  void CopyKey(unsigned text, int code) {
    unsigned char raw[6] = {};
    // The checks run in this order: a key that could not be read in full is not examined further.
    // The replacement is KUnknown, so the item keeps its place in the stream.
    bool const isSound =
        mIn.GetKey(raw, sizeof raw) && HBAbstractKey::IsValid(raw) && HBKey<5>(raw).IsValidSerialKey();
    if (!isSound) Repaired(text, code);
    mOut.PutKey(isSound ? raw : KUnknown.GetKeyString());
  }

  void CopyField() {
    // A field is a format byte, two keys and a repetition of two bytes. A part that is broken is
    // replaced by itself, and reading goes on with the next.
    std::uint8_t format = mIn.GetByte();
    if (mIn.HasFailed() || format > kEveryPart) {
      Repaired(118, 8486);
      format = kEveryPart;
    }
    mOut.Put(format);
    CopyKey(111, 8480);
    CopyKey(112, 8481);
    auto repetition = mIn.Get<std::uint16_t>();
    if (mIn.HasFailed()) {
      // Set directly, since a missing repetition has no log entry of its own but must still cause
      // the tokens to be written back.
      repetition = 1;
      mHasRepaired = true;
    }
    mOut.Put(repetition);
  }

  std::string const& mTokens;
  BufferSwapIStream mIn;
  BufferSwapOStream mOut;
  RecoverInfo& mInfo;
  bool mHasRepaired = false;
};

}  // namespace

bool DBCalcFormula::RecoverTokens(HBPosition const& position, HBAbstractKey const& key, RecoverInfo& info) {
  HBPosition formula;
  std::string tokens;
  // Without tokens there is nothing to repair. The evaluated form is not touched here, so a caller
  // that needs it must look for it afterwards.
  if (!formula.GetAnchor(position, key) || !ReadWhole(formula, KFormula, tokens)) return false;
  TokenRepair repair(tokens, info);
  if (!repair.Run()) return false;
  std::string const& sound = repair.GetTokens();
  formula.Put(KFormula, sound.data(), static_cast<std::uint32_t>(sound.size()));
  return true;
}

bool DBCalcFormula::Recover(DBFileUser const& fileUser, HBPosition const& position, HBAbstractKey const& key,
                            RecoverInfo& info) {
  return Recover(position, key, fileUser.GetTableAliasCatalog(), fileUser.GetLocale(), info);
}

// What is evaluated is made of the text when it is lost. A text that is no formula any more stays as a text.
bool DBCalcFormula::Recover(HBPosition const& position, HBAbstractKey const& key, DBTableAliasCatalog& names,
                            Locale const& locale, RecoverInfo& info) {
  HBPosition formula;
  if (!formula.GetAnchor(position, key)) return false;
  // Comes before Get, which makes the text from these tokens. A formula whose KPolish is still
  // there is finished after this step.
  bool repaired = RecoverTokens(position, key, info);
  if (!formula.NodeExists(KPolish)) {
    Text text;
    HBSerialKey<5> context;
    HBPosition node(position);
    DBError const error = Get(position, key, text, context, &names, locale);
    if (error != 0 && error != kErrorMissing) {
      // A text that was cut short might be another formula.
      text.MakeLiteral(false);
      // The quotes are added after MakeLiteral, so that they remain the delimiters of the literal
      // and are not treated as part of its content.
      text.Insert(0, u"\"");
      text.Append(u"\"");
    }
    static_cast<void>(Set(node, key, text, context, &names, locale, kKeepAsText));
    repaired = true;
  }
  // One entry for the formula as a whole, on top of those that single repairs have logged.
  if (repaired) info.Log(99, 8477);
  return repaired;
}

}  // namespace Velmar
