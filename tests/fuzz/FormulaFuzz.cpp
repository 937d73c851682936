// Parses texts, reads damaged stored forms, and evaluates whatever comes of them. Build with clang:
//   cmake -B build-fuzz -DCMAKE_CXX_COMPILER=clang++ -DVELMAR_FUZZ=ON -DVELMAR_SANITIZER=address,undefined
//   ninja -C build-fuzz FormulaFuzz
#include <string_view>

#include "Check.h"
#include "DBCalcParse.h"
#include "DBCalcSolver.h"
#include "vaultine/calc/DBProgram.h"
#include "vaultine/calcfunctions/DBCalcFunctions.h"

using namespace Velmar;

namespace {

Locale const kEnglish(Locale::kEnglish);

std::string WritePolish(DBCalc const& tree) {
  BufferSwapOStream stream;
  // Only for trees that must be writable; the bytes then serve to compare two trees.
  Check(tree.WriteAsPolish(stream) == 0);
  return stream.TakeBytes();
}

// Few passes, since loops within loops may go on for hours.
void Solve(DBCalc::Ptr tree) {
  // A formula that sets its own limit or evaluates further text could escape the limit put around
  // it below, so it isn't solved.
  bool const isLimited = tree->ForEach([](DBCalc const& node) {
    return node.GetOpcode() != DBCalc::kSetRecursionOp && node.GetOpcode() != DBCalc::kEvaluateOp;
  });
  if (!isLimited) return;
  auto limit = std::make_unique<DBCalc>(DBCalc::kDBNumData, DBCalc::Number{FixPt(8)});
  // The whole formula becomes the first operand, so the limit of 8 holds for all of it.
  DBProgram program(*DBCalc::Make(DBCalc::kSetRecursionOp, std::move(tree), std::move(limit)));
  DBDataArg value;
  DBCalcSolver::Options options;
  static_cast<void>(DBCalcSolver(nullptr).Solve(program, DBExpressionEnv(), value, options));
  value.GetText(nullptr);
}

void ReadText(std::string_view utf8) {
  unistring const text = unistring::FromUTF8(utf8);
  DBCalcParse parser(kEnglish, nullptr);
  DBCalc::Ptr tree;
  BufferSwapOStream tokens;
  DBError const error = parser.DoParse(tree, Text(text), KUnknown, nullptr, &tokens);
  // There is either an error or a tree, never both and never neither.
  Check((error == 0) == (tree != nullptr));
  if (!tree) {
    // Each error must tell its place within the text; it may be empty and lie at the very end.
    DBScanError const* const place = DBScanError::Retrieve(error);
    Check(place && place->Begin() <= place->End() && place->End() <= text.size());
    return;
  }
  // What is shown is the same formula.
  BufferSwapIStream stream(tokens.GetBytes().data(), tokens.GetBytes().size());
  Text shown;
  DBCalc::Ptr again;
  BufferSwapOStream tokensAgain;
  Check(parser.UnTokenize(shown, stream) == 0);
  Check(parser.DoParse(again, shown, KUnknown, nullptr, &tokensAgain) == 0);
  Check(tokensAgain.GetBytes() == tokens.GetBytes() && WritePolish(*again) == WritePolish(*tree));
  // Solve takes the tree away, so this comes after all comparisons.
  Solve(std::move(tree));
}

void ReadStored(std::string_view bytes) {
  BufferSwapIStream tokens(bytes.data(), bytes.size());
  Text shown;
  static_cast<void>(DBCalcScan(kEnglish, nullptr).UnTokenize(shown, tokens));

  // A second stream, since the first has been read from: the same bytes are tried as tokens and as
  // a stored tree.
  BufferSwapIStream stream(bytes.data(), bytes.size());
  DBCalc::Ptr tree = DBCalc::ReadAsPolish(stream);
  if (!tree) return;
  BufferSwapOStream written;
  // A tree from damaged bytes may refuse to be written, and is still solved. If it is written,
  // reading and writing once more must give the same bytes; the input itself may differ from them.
  if (tree->WriteAsPolish(written) == 0) {
    BufferSwapIStream again(written.GetBytes().data(), written.GetBytes().size());
    DBCalc::Ptr const copy = DBCalc::ReadAsPolish(again);
    Check(copy && WritePolish(*copy) == written.GetBytes());
  }
  Solve(std::move(tree));
}

}  // namespace

extern "C" int LLVMFuzzerTestOneInput(char const* data, std::size_t size) {
  // The functions are installed once, before the first formula is read.
  static bool const started = (InstallCalcFunctions(), true);
  // The first byte only chooses the reader and is dropped: "1+2" is parsed as "+2", and "!abc"
  // reads "abc" as stored.
  if (size == 0 || !started) return 0;
  (data[0] == '!' ? ReadStored : ReadText)({data + 1, size - 1});
  return 0;
}
