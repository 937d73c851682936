#pragma once

#include <cstddef>
#include <span>
#include <string_view>
#include <vector>

#include "VQLError.h"

namespace VQL {

// A word or sign as it stands in the statement.
struct Token {
  unsigned type;  // its number in the grammar
  std::u16string_view text;
  VQLError::Place place;
};

// The tokens of a statement. A long list of literals, or of rows that have nothing else, is for the grammar what its first
// one is: the parser is not shown the others, for each of which it would take kilobytes. Who reads its tree takes them
// from here.
class TokenList {
public:
  TokenList() = default;
  explicit TokenList(std::vector<Token> tokens);  // the last one stands for the end
  Token const& operator[](std::size_t index) const noexcept { return mTokens[index]; }

  std::size_t CountShown() const noexcept { return mShownCount; }
  void ForEachShown(auto&& visit) const {
    std::size_t index = 0;
    for (Run const& run : mHidden) {
      while (index < run.begin) visit(index++);
      index = run.end;
    }
    while (index < mTokens.size()) visit(index++);
  }
  // Those that begin here and are not shown: ", 2, 3" or ", (2, 'b'), (3, 'c')".
  std::span<Token const> GetHidden(std::size_t begin) const noexcept;

private:
  struct Run {
    std::size_t begin;
    std::size_t end;
  };
  Token const* Hide(Token const* begin, Token const* end);  // the end

  std::vector<Token> mTokens;
  std::vector<Run> mHidden;
  std::size_t mShownCount = 0;
};

}  // namespace VQL
