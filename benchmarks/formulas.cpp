// Formulas beside the same work in Lua, whose numbers are binary.
#include <lua5.4/lua.hpp>

#include <cstdlib>
#include <filesystem>
#include <string>

#include "Benchmark.h"
#include "DBCalcParse.h"
#include "DBCalcSolver.h"
#include "DBFunction.h"
#include "DBRecordCursor.h"
#include "DBSession.h"
#include "DBTableAlias.h"
#include "DBTableProxy.h"
#include "DBTransaction.h"
#include "Tables.h"
#include "VaultineController.h"
#include "vaultine/calc/DBProgram.h"

using namespace Velmar;

namespace {

// Times the formula engine against Lua on the same tasks: small evaluations, loops, text
// functions, parsing, recursive calls and a formula over 100,000 records. CompareEvaluation and
// CompareParsing work without a file, so main runs them before it starts the engine. Shop then
// creates a file with a table and a custom function for the rest. On our side a text is parsed to
// a tree, the tree becomes a DBProgram, and a DBCalcSolver runs it; on the other side the Lua
// class holds a compiled chunk and runs it repeatedly.
Locale const kEnglish(Locale::kEnglish);

// Doesn't return, so the code after a failed test can rely on success.
[[noreturn]] void Fail(std::string const& what) {
  std::fprintf(stderr, "%s\n", what.c_str());
  std::exit(1);
}

// Owns a Lua state and keeps the loaded chunk on top of its stack. The methods that run it leave
// the stack as they found it, which is what allows them to be called again and again.
class Lua {
public:
  Lua() : mState(luaL_newstate()) { luaL_openlibs(mState); }
  ~Lua() { lua_close(mState); }
  // Compiles the text without running it and leaves the chunk on the stack. Each repeated Load
  // needs a Forget, or the stack grows.
  void Load(std::string const& text) {
    if (luaL_loadstring(mState, text.c_str()) != LUA_OK) Fail(lua_tostring(mState, -1));
  }
  void Forget() { lua_pop(mState, 1); }
  // Runs the text at once, for functions and tables that later chunks find as globals. The text
  // should return nothing, since a result would stay on the stack.
  void Define(std::string const& text) {
    if (luaL_dostring(mState, text.c_str()) != LUA_OK) Fail(lua_tostring(mState, -1));
  }
  // The chunk that was loaded last; its result as a text.
  std::string Run() {
    // A call takes the function off the stack, so a copy is called and the chunk stays for the
    // next run.
    lua_pushvalue(mState, -1);
    if (lua_pcall(mState, 0, 1, 0) != LUA_OK) Fail(lua_tostring(mState, -1));
    std::size_t length = 0;
    // Numbers are turned into text here, so the chunk has to return a number or a string. The text
    // is copied before the pop, because Lua may free it afterwards.
    char const* const text = lua_tolstring(mState, -1, &length);
    std::string const result(text, length);
    lua_pop(mState, 1);
    return result;
  }
  // Like Run but without making a text of the result, so that the clock sees the evaluation alone.
  void RunOnly() {
    lua_pushvalue(mState, -1);
    lua_call(mState, 0, 1);
    lua_pop(mState, 1);
  }

private:
  lua_State* const mState;
};

// There is no catalog and no table here, so the formulas can't name fields.
DBCalc::Ptr Parse(std::string const& text) {
  DBCalcParse parser(kEnglish, nullptr);
  DBCalc::Ptr tree;
  if (parser.DoParse(tree, Text(unistring::FromASCII(text)), KUnknown) != 0) Fail("can't parse " + text);
  return tree;
}

// Both sides must give the same text before they are timed. For "formula_let_if", 12.5 * 7 is
// 87.5, which isn't above 100, so both have to answer 87.5 and not "big".
void CompareEvaluation(char const* row, int operations, std::string const& formula, std::string const& lua) {
  DBProgram program(*Parse(formula));
  DBCalcSolver solver(nullptr);
  DBExpressionEnv const env;
  auto const solve = [&] {
    DBDataArg value;
    DBCalcSolver::Options options;
    if (solver.Solve(program, env, value, options) != 0) Fail(std::string(row) + " fails");
    return value;
  };
  Lua peer;
  peer.Load(lua);
  std::string const result = solve().GetText(nullptr).AsUnistring().ToUTF8();
  if (result != peer.Run()) Fail(std::string(row) + ": " + result + ", not " + peer.Run());
  CompareWithPeer(
      row, "lua", operations, [&] { Consume(solve()); }, [&] { peer.RunOnly(); });
}

// The text of a formula to what is stored and evaluated.
void CompareParsing() {
  std::string const formula =
      "Let([total = 12.5 * 7; rate = If(total > 1000; .9; 1); name = \"Smith\"]; "
      "Case(total = 0; \"nothing\"; total < 100; name & \": \" & Round(total * rate; 2); Upper(name)))";
  // This chunk is compiled but never run. Lua looks up globals such as round when a chunk runs, so
  // the name needs no definition here.
  std::string const lua =
      "local total = 12.5 * 7; local rate = total > 1000 and .9 or 1; local name = \"Smith\"; "
      "if total == 0 then return \"nothing\" elseif total < 100 then return name .. \": \" .. round(total * "
      "rate, 2) else return string.upper(name) end";
  Text const text(unistring::FromASCII(formula));
  DBCalcParse parser(kEnglish, nullptr);
  Lua peer;
  CompareWithPeer(
      "formula_parse", "lua", 1,
      [&] {
        DBCalc::Ptr tree;
        if (parser.DoParse(tree, text, KUnknown) != 0) Fail("can't parse");
        // Lua's load ends with code that can run, so our side goes on from the tree to the program
        // to do comparable work.
        DBProgram const program(*tree);
        Consume(program);
      },
      [&] {
        peer.Load(lua);
        peer.Forget();
      });
}

// The text continues "can't ", so callers pass a phrase such as "create a file".
void Check(DBError const& error, char const* what) {
  if (error != 0) Fail(std::string("can't ") + what);
}

// A function that calls itself, and a formula for each record of a file.
class Shop {
public:
  explicit Shop(std::string const& path) {
    Check(mSession.CreateFileUser(mFile, UniversalPath(unistring::FromUTF8(path))), "create a file");
    DBSchema schema(*mFile);
    Check(schema.Open(), "open the schema");
    mTable = AddTable(schema, u"Orders");
    for (char16_t const* name : {u"Price", u"Quantity"})
      mFields.push_back(AddField(schema, mTable, name, kDataNumber));
    Check(schema.Commit(), "keep the schema");
    DBFunction function(mFile->GetFunctionCatalog(), KUnknown);
    Check(function.Create(), "create a function");
    // The function names itself in its own text: below 2 it returns n, otherwise it adds two calls
    // of itself.
    Check(function.Set(u"Fib", u"n", Text(unistring(u"If(n < 2; n; Fib(n - 1) + Fib(n - 2))"))),
          "define a function");
    Check(function.Commit(), "keep a function");
  }

  // Must run before CompareRecords, which would otherwise find no records to go through.
  void AddRecords() {
    DBTransaction transaction;
    DBRecordCursor cursor(*mFile, mTable);
    for (int i = 0; i < kRecords; ++i) {
      Check(cursor.Create(transaction), "create a record");
      for (int field = 0; field < 2; ++field) {
        DBData value;
        // Prices repeat after 37 records and quantities after 11, as in the rows built for Lua.
        // Record 100 gets 26 and 1.
        value.SetAsNumber(FixPt(i % (field ? 11 : 37)));
        DBField const place(cursor.GetTableProxy().GetFieldCatalog(), mFields[field]);
        Check(cursor.PutData(transaction, value, DBFieldSpec(mTable, mFields[field]), place), "put a value");
      }
      // The commit for the last records happens at i = 99,999, inside the loop, so kRecords has to
      // remain a multiple of 1,000.
      if (i % 1000 == 999) Check(transaction.Commit(), "keep records");
    }
  }

  void CompareCalls() {
    std::unique_ptr<DBProgram> const program = Compile(u"Fib(20)");
    DBCalcSolver solver(mFile.get());
    DBExpressionEnv const env(mFile.get(), mTable);
    Lua peer;
    peer.Define("function fib(n) if n < 2 then return n else return fib(n - 1) + fib(n - 2) end end");
    peer.Load("return fib(20)");
    // The number of calls that Fib(20) makes, counting the first: twice the 21st Fibonacci number
    // less one, 2 * 10,946 - 1. It must change along with the argument, and so must the result
    // 6,765 below.
    constexpr int kCalls = 21891;
    CompareWithPeer(
        "formula_fibonacci", "lua", kCalls,
        [&] {
          DBDataArg value;
          DBCalcSolver::Options options;
          Check(solver.Solve(*program, env, value, options), "call a function");
          if (!(value.GetNumber() == FixPt(6765))) Fail("wrong number");
        },
        [&] { peer.RunOnly(); });
  }

  void CompareRecords() {
    std::unique_ptr<DBProgram> const program = Compile(u"Let(t = Price * Quantity; If(t > 100; \"big\"; t))");
    DBCalcSolver solver(mFile.get());
    Lua peer;
    // Lua counts from 1, so record i is rows[i + 1]. The bound 99999 is kRecords - 1 written out.
    peer.Define("rows = {}; for i = 0, 99999 do rows[i + 1] = {price = i % 37, quantity = i % 11} end");
    peer.Load(
        "local x; for i = 1, #rows do local row = rows[i]; local t = row.price * row.quantity; "
        "if t > 100 then x = \"big\" else x = t end end return x");
    CompareWithPeer(
        "formula_of_records", "lua", kRecords,
        [&] {
          DBRecordCursor cursor(*mFile, mTable);
          DBExpressionEnv env(mFile.get(), mTable);
          // The environment is tied to the cursor once. As the cursor moves, Price and Quantity
          // are read from the record it has reached.
          env.SetCursors(&cursor, nullptr);
          while (cursor.GetNext()) {
            DBDataArg value;
            DBCalcSolver::Options options;
            Check(solver.Solve(*program, env, value, options), "evaluate a formula");
          }
        },
        [&] { peer.RunOnly(); });
  }

private:
  static constexpr int kRecords = 100'000;

  // The table and the catalog of aliases let the parser resolve bare field names such as Price.
  std::unique_ptr<DBProgram> Compile(char16_t const* formula) {
    DBCalcParse parser(mFile->GetLocale(), &mFile->GetTableAliasCatalog());
    DBCalc::Ptr tree;
    Check(parser.DoParse(tree, Text(unistring(formula)), mTable), "parse a formula");
    return std::make_unique<DBProgram>(*tree, mFile.get());
  }

  DBSession mSession;
  std::shared_ptr<DBFileUser> mFile;
  HBSerialKey<5> mTable;
  std::vector<HBSerialKey<5>> mFields;
};

}  // namespace

int main() {
  CompareEvaluation(
      "formula_let_if", 1, "Let(t = 12.5 * 7; If(t > 100; \"big\"; t))",
      "local price, quantity = 12.5, 7; local t = price * quantity; if t > 100 then return \"big\" else "
      "return t end");
  // The remainder keeps both terms below 1,000,007, so the numbers stay small over the 10,000
  // passes, and the result is exact in Lua too.
  CompareEvaluation(
      "formula_arithmetic", 10000,
      "While([i = 0; a = 0; b = 1]; i < 10000; [c = b; b = Mod(a + b; 1000007); a = c; i = i + 1]; a)",
      "local i, a, b = 0, 0, 1; while i < 10000 do local c = b; b = (a + b) % 1000007; a = c; "
      "i = i + 1 end return a");
  // Returns the length in place of the text: 7 fixed characters in each pass and 2,890 digits in
  // all make 9,890.
  CompareEvaluation(
      "formula_build_text", 1000,
      "While([i = 0; s = \"\"]; i < 1000; [s = s & \"Item \" & i & \", \"; i = i + 1]; Length(s))",
      "local i, s = 0, \"\"; while i < 1000 do s = s .. \"Item \" .. i .. \", \"; i = i + 1 end "
      "return #s");
  // Each pass adds 16: "quick" has 5 characters and "brown" begins at position 11.
  CompareEvaluation(
      "formula_text_functions", 1000,
      "While([i = 0; s = \"The quick brown fox\"; n = 0]; i < 1000; "
      "[n = n + Length(Upper(Middle(s; 5; 5))) + Position(s; \"brown\"; 1; 1); i = i + 1]; n)",
      "local i, s, n = 0, \"The quick brown fox\", 0; while i < 1000 do "
      "n = n + #string.upper(string.sub(s, 5, 9)) + string.find(s, \"brown\", 1, true); i = i + 1 end "
      "return n");
  CompareParsing();

  std::string folder = std::filesystem::temp_directory_path() / "velmar-formulas-XXXXXX";
  if (!mkdtemp(folder.data())) Fail("can't make a folder");
  {
    VaultineController controller;
    controller.Start(true, 64 << 10, nullptr, false, false);
    Shop shop(folder + "/Shop.jkd12");
    shop.CompareCalls();
    shop.AddRecords();
    shop.CompareRecords();
  }
  std::filesystem::remove_all(folder);
}
