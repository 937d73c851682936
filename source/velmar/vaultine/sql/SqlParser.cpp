#include "vaultine/sql/SqlParser.h"

#include <limits>
#include <mutex>

#include "support/Locks.h"
#include "vaultine/sql/Messages.h"
#include "vaultine/sql/Sql.h"

// Last, since they make macros of the grammar's words.
#include "VQLSQLLexer.h"
#include "VQLSQLParser.h"

namespace VQL {

namespace {

// Those that wait for the next statement.
class IdleParsers {
public:
  std::unique_ptr<SqlParser> Take() {
    std::lock_guard const guard(mMutex);
    if (mParsers.empty()) return nullptr;
    std::unique_ptr<SqlParser> parser = std::move(mParsers.back());
    mParsers.pop_back();
    return parser;
  }
  void Add(std::unique_ptr<SqlParser>& parser) {
    std::lock_guard const guard(mMutex);
    if (mParsers.size() < mParsers.capacity()) mParsers.push_back(std::move(parser));
  }

  IdleParsers() { mParsers.reserve(8); }

private:
  MutexWord mMutex;
  std::vector<std::unique_ptr<SqlParser>> mParsers;
};
IdleParsers& GetIdleParsers() {
  static auto& parsers = *new IdleParsers;  // statements may outlive static objects
  return parsers;
}

}  // namespace

// --- The runtime -------------------------------------------------------------------------------------------

struct SqlParser::Runtime {
  explicit Runtime(SqlParser& owner);
  ~Runtime() { parser->trials.~Trials(); }  // all else lies in the memory of the grammar
  void SetText(std::u16string_view text) const;
  void SetTokens(TokenList const& tokens);

  // Only the first error counts, and it ends the parse. The runtime would go on behind it, in a time that grows with
  // the square of the nesting: each rule leaves the error to the one that called it.
  static void CaptureError(ANTLR3_BASE_RECOGNIZER* recognizer, pANTLR3_UINT8*) {
    auto& first = static_cast<SqlParser*>(recognizer->state->userp)->mError;
    ANTLR3_EXCEPTION const& error = *recognizer->state->exception;
    if (!first) first = {static_cast<int>(error.line), static_cast<int>(error.charPositionInLine) + 1};
  }
  static void EndAtError(ANTLR3_BASE_RECOGNIZER*) {}
  static void* FailAtMismatch(ANTLR3_BASE_RECOGNIZER* recognizer, ANTLR3_UINT32, ANTLR3_BITSET_LIST*) {
    recognizer->exConstruct(recognizer);
    return nullptr;
  }

  // What the parser reads: a stream of tokens in one piece. The runtime's own one keeps a pointer and an object for
  // each blank, too.
  static Runtime& Get(ANTLR3_TOKEN_STREAM* stream) noexcept {
    return *static_cast<Runtime*>(static_cast<ANTLR3_COMMON_TOKEN_STREAM*>(stream->super)->super);
  }
  static Runtime& Get(ANTLR3_INT_STREAM* stream) noexcept {
    return Get(static_cast<ANTLR3_TOKEN_STREAM*>(stream->super));
  }
  ANTLR3_COMMON_TOKEN* GetToken(ANTLR3_INT32 distance) noexcept {
    if (distance < 0)
      return at < static_cast<std::size_t>(-distance) ? nullptr
                                                      : &tokens[at - static_cast<std::size_t>(-distance)];
    return &tokens[std::min(at + static_cast<std::size_t>(distance) - 1, tokens.size() - 1)];
  }
  void MakeStream();

  ANTLR3_INPUT_STREAM* input;
  VQLSQLLexer* lexer;
  ANTLR3_COMMON_TOKEN_STREAM common{};
  ANTLR3_TOKEN_STREAM stream{};
  ANTLR3_INT_STREAM types{};
  std::vector<ANTLR3_COMMON_TOKEN> tokens;
  std::size_t at = 0;
  VQLSQLParser* parser;
};

SqlParser::Runtime::Runtime(SqlParser& owner) {
  static char16_t nothing[] = u" ";
  static char name[] = "VQLInputStream";
  input = antlr3StringStreamNew(reinterpret_cast<pANTLR3_UINT8>(nothing), ANTLR3_ENC_UTF16, sizeof(char16_t),
                                reinterpret_cast<pANTLR3_UINT8>(name));
  lexer = VQLSQLLexerNewSSD(input, nullptr);
  MakeStream();
  parser = VQLSQLParserNewSSD(&common, nullptr);
  for (ANTLR3_BASE_RECOGNIZER* const recognizer : {lexer->pLexer->rec, parser->pParser->rec}) {
    recognizer->displayRecognitionError = CaptureError;
    recognizer->state->userp = &owner;
  }
  parser->pParser->rec->recover = EndAtError;
  parser->pParser->rec->recoverFromMismatchedToken = FailAtMismatch;
}

void SqlParser::Runtime::MakeStream() {
  common.tstream = &stream;
  common.super = this;
  stream.super = &common;
  stream.istream = &types;
  stream.tokenSource = lexer->pLexer->rec->state->tokSource;
  stream._LT = [](ANTLR3_TOKEN_STREAM* self, ANTLR3_INT32 distance) { return Get(self).GetToken(distance); };
  types.type = ANTLR3_TOKENSTREAM;
  types.super = &stream;
  types._LA = [](ANTLR3_INT_STREAM* self, ANTLR3_INT32 distance) {
    return Get(self).GetToken(distance)->type;
  };
  types.consume = [](ANTLR3_INT_STREAM* self) {
    Runtime& runtime = Get(self);
    if (runtime.at + 1 < runtime.tokens.size()) ++runtime.at;
  };
  types.index = [](ANTLR3_INT_STREAM* self) { return static_cast<ANTLR3_MARKER>(Get(self).at); };
  types.mark = [](ANTLR3_INT_STREAM* self) { return self->lastMarker = self->index(self); };
  types.seek = [](ANTLR3_INT_STREAM* self, ANTLR3_MARKER place) {
    Get(self).at = static_cast<std::size_t>(place);
  };
  types.rewind = types.seek;
  types.rewindLast = [](ANTLR3_INT_STREAM* self) { self->seek(self, self->lastMarker); };
  types.release = [](ANTLR3_INT_STREAM*, ANTLR3_MARKER) {};
}

void SqlParser::Runtime::SetText(std::u16string_view text) const {
  constexpr char16_t kByteOrderMark = 0xFEFF;
  if (text.starts_with(kByteOrderMark)) text.remove_prefix(1);
  input->data = const_cast<char16_t*>(text.data());
  input->sizeBuf = static_cast<ANTLR3_UINT32>(text.size() * sizeof(char16_t));
  input->reset(input);
  input->setCharPositionInLine(input, 0);  // the runtime begins the first line one before it
}

void SqlParser::Runtime::SetTokens(TokenList const& list) {
  ANTLR3_COMMON_TOKEN token{};
  antlr3SetTokenAPI(&token);
  token.factoryMade = ANTLR3_TRUE;
  token.input = input;
  token.strFactory = input->strFactory;
  tokens.clear();
  tokens.reserve(list.CountShown());
  list.ForEachShown([&](std::size_t index) {
    Token const& shown = list[index];
    token.type = shown.type;
    token.line = static_cast<ANTLR3_UINT32>(shown.place.line);
    token.charPosition = shown.place.column - 1;
    token.index = static_cast<ANTLR3_MARKER>(index);
    token.start = reinterpret_cast<ANTLR3_MARKER>(shown.text.data());
    token.stop = token.start + static_cast<ANTLR3_MARKER>(shown.text.size() * sizeof(char16_t)) - 1;
    tokens.push_back(token);
  });
  at = 0;
}

// --- Parsers -----------------------------------------------------------------------------------------------

SqlParser::SqlParser() : mMemory(GetMostMemory()) {
  GrammarMemory::Use const use(mMemory);
  mRuntime = std::make_unique<Runtime>(*this);
}
SqlParser::~SqlParser() = default;

std::unique_ptr<SqlParser> SqlParser::Borrow() {
  std::unique_ptr<SqlParser> parser = GetIdleParsers().Take();
  return parser ? std::move(parser) : std::make_unique<SqlParser>();
}

// After an error the runtime is not what it was. It also gives no memory back, and so goes when its first is used up.
void SqlParser::GiveBack(std::unique_ptr<SqlParser> parser) noexcept {
  if (!parser->mError && parser->mMemory.GetSize() < GrammarMemory::kAtStart) GetIdleParsers().Add(parser);
}

DBError SqlParser::ReadTokens(std::u16string_view text, std::vector<Token>& tokens) {
  if (text.size() > std::numeric_limits<std::int32_t>::max() / sizeof(char16_t)) return kErrorOutOfMemory;
  tokens.reserve(text.size() / 3 + 16);  // mostly enough
  GrammarMemory::Use const use(mMemory);
  mRuntime->SetText(text);
  ANTLR3_RECOGNIZER_SHARED_STATE& state = *mRuntime->lexer->pLexer->rec->state;
  ANTLR3_INPUT_STREAM const& input = *mRuntime->input;
  for (;;) {
    ANTLR3_COMMON_TOKEN const& token = *state.tokSource->nextToken(state.tokSource);
    if (token.type == ANTLR3_TOKEN_EOF) break;
    // The runtime counts bytes from the beginning of the memory, up to the last one of a token.
    if (token.channel != HIDDEN) {
      if (tokens.size() > GetMostMemory() / sizeof(Token)) return kErrorOutOfMemory;
      auto const size = static_cast<std::size_t>(token.stop + 1 - token.start) / sizeof(char16_t);
      tokens.push_back({token.type,
                        {reinterpret_cast<char16_t const*>(token.start), size},
                        {static_cast<int>(token.line), token.charPosition + 1}});
    }
    state.tokFactory->reset(state.tokFactory);
  }
  tokens.push_back({ANTLR3_TOKEN_EOF,
                    text.substr(text.size()),
                    {static_cast<int>(input.line), input.charPositionInLine + 1}});
  return 0;
}

DBError SqlParser::MakeTree(TokenList const& tokens, ANTLR3_BASE_TREE_struct*& root) {
  constexpr std::size_t kForToken = 1 << 10;  // mostly more
  if (tokens.CountShown() > GetMostMemory() / kForToken) return kErrorOutOfMemory;
  GrammarMemory::Use const use(mMemory);
  mRuntime->SetTokens(tokens);
  VQLSQLParser& parser = *mRuntime->parser;
  parser.trials.Reset(tokens.CountShown());
  root = parser.sql_statement(&parser).tree;
  if (!parser.isTooDeep) return 0;
  mError.emplace();
  return kErrorTooDeep;
}

}  // namespace VQL
