#include <gtest/gtest.h>

#include <fstream>

// Last, since they make macros of the grammar's words.
#include "../support/Places.h"
#include "VQLSQLLexer.h"
#include "VQLSQLParser.h"

extern pANTLR3_UINT8 VQLSQLParserTokenNames[];

namespace {

void CaptureError(pANTLR3_BASE_RECOGNIZER recognizer, pANTLR3_UINT8*) {
  auto& first = *static_cast<std::string*>(recognizer->state->userp);
  ANTLR3_EXCEPTION const& error = *recognizer->state->exception;
  if (first.empty()) first = std::to_string(error.line) + ":" + std::to_string(error.charPositionInLine + 1);
}

std::string ShowTree(pANTLR3_BASE_TREE tree) {
  unsigned const type = tree->getType(tree);
  bool const isAsWritten = type == IDENTIFIER || type == UNSIGNED_CONST || type == FLOAT_CONST ||
                           type == STRING_CONST || type == HEX_CONST || type == BIT_CONST;
  std::string shown = reinterpret_cast<char const*>(VQLSQLParserTokenNames[type]);
  if (isAsWritten) {
    pANTLR3_STRING const text = tree->getText(tree);
    auto const* const units = reinterpret_cast<char16_t const*>(text->chars);
    shown.assign(units, units + text->len);
  }
  for (ANTLR3_UINT32 i = 0; i < tree->getChildCount(tree); ++i)
    shown += (i == 0 ? "(" : ", ") + ShowTree(static_cast<pANTLR3_BASE_TREE>(tree->getChild(tree, i)));
  return tree->getChildCount(tree) == 0 ? shown : shown + ")";
}

std::string Parse(std::string const& sql) {
  std::u16string text(sql.begin(), sql.end());
  char name[] = "test";
  pANTLR3_INPUT_STREAM const input = antlr3StringStreamNew(
      reinterpret_cast<pANTLR3_UINT8>(text.data()), ANTLR3_ENC_UTF16,
      static_cast<ANTLR3_UINT32>(text.size() * sizeof(char16_t)), reinterpret_cast<pANTLR3_UINT8>(name));
  input->setCharPositionInLine(input, 0);
  pVQLSQLLexer const lexer = VQLSQLLexerNew(input);
  pANTLR3_COMMON_TOKEN_STREAM const tokens =
      antlr3CommonTokenStreamSourceNew(ANTLR3_SIZE_HINT, lexer->pLexer->rec->state->tokSource);
  pVQLSQLParser const parser = VQLSQLParserNew(tokens);
  std::string error;
  for (pANTLR3_BASE_RECOGNIZER const recognizer : {lexer->pLexer->rec, parser->pParser->rec}) {
    recognizer->displayRecognitionError = CaptureError;
    recognizer->state->userp = &error;
  }
  pANTLR3_BASE_TREE const tree = parser->sql_statement(parser).tree;
  std::string const result = error.empty() ? "= " + ShowTree(tree) : "! " + error;
  parser->free(parser);
  tokens->free(tokens);
  lexer->free(lexer);
  input->close(input);
  return result;
}

}  // namespace

TEST(VQLSQLTest, StatementsHaveTheirTrees) {
  std::ifstream cases(std::string(kTestData) + "/sql_trees.txt");
  std::string statement;
  int count = 0;
  for (std::string line; std::getline(cases, line);) {
    if (line.empty() || line[0] == '#') continue;
    if (line[0] != '=' && line[0] != '!') {
      statement = line;
      continue;
    }
    EXPECT_EQ(Parse(statement), line) << statement;
    ++count;
  }
  EXPECT_GT(count, 30);
}

// The numbers are told to whoever reads tokens and trees.
TEST(VQLSQLTest, TokensKeepTheirNumbers) {
  EXPECT_EQ(ABSOLUTE_FRONT, 4);
  EXPECT_EQ(OPAREN, 81);
  EXPECT_EQ(SELECT, 305);
  EXPECT_EQ(IDENTIFIER, 376);
  EXPECT_EQ(T__379, 379);
  EXPECT_STREQ(reinterpret_cast<char const*>(VQLSQLParserTokenNames[379]), "'?'");
}
