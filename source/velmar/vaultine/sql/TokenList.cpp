#include "vaultine/sql/TokenList.h"

#include <algorithm>

// Last, since it makes macros of the grammar's words.
#include "VQLSQLParser.h"

namespace VQL {

namespace {

bool IsNumber(Token const& token) noexcept {
  return token.type == UNSIGNED_CONST || token.type == FLOAT_CONST;
}

// Behind the literal that stands there; null when it is none, or only the beginning of a value.
Token const* SkipLiteral(Token const* at, bool takesNull) noexcept {
  bool isLiteral = true;
  switch (at->type) {
    case PLUS:
    case MINUS:
      isLiteral = IsNumber(*++at);
      break;
    case DATE:
    case TIME:
    case TIMESTAMP:
      isLiteral = (++at)->type == STRING_CONST;
      break;
    case NULL_:
      isLiteral = takesNull;
      break;
    default:
      isLiteral = IsNumber(*at) || at->type == STRING_CONST;
  }
  return isLiteral && (at[1].type == COMMA || at[1].type == CPAREN) ? at + 1 : nullptr;
}

// Of what follows the first literal of a list, or the last row of VALUES.
Token const* SkipLiterals(Token const* at) noexcept {
  while (at->type == COMMA) {
    Token const* const end = SkipLiteral(at + 1, false);
    if (!end) break;
    at = end;
  }
  return at;
}
Token const* SkipRows(Token const* at) noexcept {
  while (at[0].type == COMMA && at[1].type == OPAREN) {
    Token const* end = at + 1;
    do {
      end = SkipLiteral(end + 1, true);
    } while (end && end->type == COMMA);
    if (!end) break;
    at = end + 1;
  }
  return at;
}

}  // namespace

TokenList::TokenList(std::vector<Token> tokens) : mTokens(std::move(tokens)), mShownCount(mTokens.size()) {
  bool hasRows = false;
  int depth = 0;
  unsigned former = 0;
  for (Token const* at = mTokens.data(); at->type != ANTLR3_TOKEN_EOF;) {
    unsigned const type = at++->type;
    if (type == VALUES) hasRows = true;
    if (type == OPAREN) {
      ++depth;
      Token const* const first = former == IN_ ? SkipLiteral(at, false) : nullptr;
      if (first) at = Hide(first, SkipLiterals(first));
    }
    if (type == CPAREN && --depth == 0 && hasRows) at = Hide(at, SkipRows(at));
    former = type;
  }
}

Token const* TokenList::Hide(Token const* begin, Token const* end) {
  if (begin == end) return end;
  mHidden.push_back(
      {static_cast<std::size_t>(begin - mTokens.data()), static_cast<std::size_t>(end - mTokens.data())});
  mShownCount -= static_cast<std::size_t>(end - begin);
  return end;
}

std::span<Token const> TokenList::GetHidden(std::size_t begin) const noexcept {
  auto const run = std::lower_bound(mHidden.begin(), mHidden.end(), begin,
                                    [](Run const& other, std::size_t place) { return other.begin < place; });
  if (run == mHidden.end() || run->begin != begin) return {};
  return {mTokens.data() + run->begin, mTokens.data() + run->end};
}

}  // namespace VQL
