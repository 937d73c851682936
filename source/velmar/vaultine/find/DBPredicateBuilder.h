#pragma once

#include <memory>

#include "DBFind.h"
#include "DBFindParser.h"

namespace Velmar {

class DBData;
class DBRequestSet;

// Makes finders of what is looked for in one field.
class DBPredicateBuilder : public DBFindParser {
public:
  // The value must outlive it, and becomes a text.
  DBPredicateBuilder(DBData& value, DBField const& field, DBFieldSpec const& spec);
  // 401: there is nothing that could be found; 500, 501 and 508: a wrong criterion.
  DBError BuildFinders(DBFindRow& request);
  // All requests of a set that have a criterion. 400: none has.
  static DBError ParseRequestSet(DBFind& find, std::shared_ptr<DBRequestSet> const& requests);

protected:
  DBError Process(Text& token, std::uint32_t position, Opcode opcode, bool relaxed, std::uint32_t& next,
                  std::uint32_t& end) override;

private:
  bool IsText() const noexcept { return GetDataType() == kDataText; }
  void AddMatch(DBFinder::FindKind kind, HBAbstractKey const& key, DBFindScope scope = kFindValue);
  bool AddRange(Opcode opcode, Text const& token, std::uint32_t& at);  // false: no value is like that
  void EndRange(Text const& token, std::uint32_t& at);
  void AddPattern(Opcode opcode, bool relaxed, Text const& token, std::uint32_t& at);
  bool GetOperand(DBFindOperand& operand, Text const& token, std::uint32_t& at) const;
  void GetRegExpr(DBFinder& finder, Text const& token, std::uint32_t& at, Opcode opcode) const;
  std::uint32_t GetQuoted(DBFinder& finder, Text const& token, std::uint32_t at) const;
  std::uint32_t ScanForRegExDelimiter(Text& out, Text const& token, std::uint32_t start, bool isWhole) const;
  void CompleteSimplePattern(DBFinder& finder) const;

  DBField const& mField;
  DBFieldSpec const mSpec;
  DBFindRow* mRequest = nullptr;
};

}  // namespace Velmar
