#pragma once

#include <memory>
#include <optional>
#include <string_view>
#include <vector>

#include "vaultine/sql/SqlTree.h"
#include "vaultine/sqlgrammar/GrammarMemory.h"

namespace VQL {

// Cuts statements into tokens and makes trees of them, by the lexer and the parser that are generated from the grammar.
// Their runtime takes its time to start, so one that has read short statements waits for the next.
class SqlParser {
public:
  static std::unique_ptr<SqlParser> Borrow();
  static void GiveBack(std::unique_ptr<SqlParser> parser) noexcept;

  SqlParser();
  ~SqlParser();
  SqlParser(SqlParser const&) = delete;
  SqlParser& operator=(SqlParser const&) = delete;

  // All but blanks and comments, and one for the end. They lie in the text, which must stay.
  DBError ReadTokens(std::u16string_view text, std::vector<Token>& tokens);
  // The tree lives as long as nothing else is read. 7: it is nested too deeply.
  DBError MakeTree(TokenList const& tokens, ANTLR3_BASE_TREE_struct*& root);
  // Of the text or of its tokens, the first one.
  std::optional<VQLError::Place> const& GetError() const noexcept { return mError; }

private:
  struct Runtime;
  GrammarMemory mMemory;
  std::unique_ptr<Runtime> mRuntime;
  std::optional<VQLError::Place> mError;
};

}  // namespace VQL
