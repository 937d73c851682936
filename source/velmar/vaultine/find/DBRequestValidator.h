#pragma once

#include "DBFindParser.h"

namespace Velmar {

class DBData;

// Checks what somebody looks for, and completes dates and times as far as they are known.
class DBRequestValidator : public DBFindParser {
public:
  // Strict: numbers are nothing but numbers, and years have four digits.
  DBRequestValidator(DBData& value, DBDataType type, bool isStrict, bool allowsOthers);
  DBError Validate();

protected:
  DBError Process(Text& token, std::uint32_t position, Opcode opcode, bool relaxed, std::uint32_t& next,
                  std::uint32_t& end) override;

private:
  bool const mIsStrict;
  bool const mAllowsOthers;
};

// Rewrites it for another locale, with its decimal signs and order of dates. What can't be read stays.
class DBRequestTranslator : public DBFindParser {
public:
  DBRequestTranslator(DBData& value, DBDataType type, Locale const& to);
  void Translate();

protected:
  DBError Process(Text& token, std::uint32_t position, Opcode opcode, bool relaxed, std::uint32_t& next,
                  std::uint32_t& end) override;

private:
  Locale const mTo;
};

}  // namespace Velmar
