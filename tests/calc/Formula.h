#pragma once

#include <gtest/gtest.h>

#include <string>

#include "DBCalcParse.h"
#include "DBCalcSolver.h"
#include "vaultine/calc/DBProgram.h"

namespace Velmar {

// A formula without a file, as it is parsed, stored and evaluated.
struct Formula {
  explicit Formula(std::string const& text) : Formula(unistring::FromUTF8(text)) {}
  explicit Formula(unistring const& text) {
    DBCalcParse parser(locale, nullptr);
    BufferSwapOStream stream;
    error = parser.DoParse(tree, Text(text), KUnknown, nullptr, &stream);
    if (DBScanError const* const place = DBScanError::Retrieve(error)) {
      begin = place->Begin();
      end = place->End();
    }
    if (!tree) return;
    tokens = stream.GetBytes();
    tree->Optimize();
    BufferSwapOStream bytes;
    EXPECT_EQ(tree->WriteAsPolish(bytes), 0);
    polish = bytes.GetBytes();
  }

  DBDataArg Solve(DBError& result) const {
    BufferSwapIStream stream(polish.data(), polish.size());
    std::shared_ptr<DBProgram> const program = DBProgram::Read(stream);
    DBDataArg value;
    if (!program) {
      ADD_FAILURE() << "its stored form can't be read";
      return value;
    }
    DBCalcSolver solver(nullptr);
    DBCalcSolver::Options options;
    result = solver.Solve(*program, DBExpressionEnv(), value, options);
    return value;
  }
  // With its kind: texts in quotes, dates and times with their name.
  std::string Show(DBError& result) const {
    DBDataArg const value = Solve(result);
    std::string const text = value.GetText(nullptr).AsUnistring().ToUTF8();
    switch (value.GetType()) {
      case kDataNone:
        return "empty";
      case kDataText:
        return '"' + text + '"';
      case kDataNumber:
        return value.IsEmpty() ? "no number" : text;
      case kDataBoolean:
        return value.AsBool() ? "true" : "false";
      case kDataDate:
        return "date " + text;
      case kDataTime:
        return "time " + text;
      case kDataTimeStamp:
        return "timestamp " + text;
      default:
        return "another kind";
    }
  }
  std::string Show() const {
    DBError result;
    return Show(result);
  }
  unistring ShowTokens() const {
    DBCalcScan const scanner(locale, nullptr);
    BufferSwapIStream stream(tokens.data(), tokens.size());
    Text text;
    EXPECT_EQ(scanner.UnTokenize(text, stream), 0);
    return text.AsUnistring();
  }

  Locale const locale{Locale::kEnglish};
  DBCalc::Ptr tree;
  DBError error;
  std::uint32_t begin = 0;
  std::uint32_t end = 0;
  std::string polish;
  std::string tokens;
};

}  // namespace Velmar
