#include "DBPlugIn.h"

using namespace Velmar;

static short Twice(short, DBExpressionEnv const&, DBDataVect const& arguments, DBData& result) {
  result.SetAsNumber(arguments.AtAsNumber(0) * FixPt(2));
  return 0;
}

extern "C" VELMAR_EXPORT void QNExternCallProc(DBPlugInCallBlock* call) {
  constexpr int kInit = 0, kGetString = 7, kName = 128, kOptions = 131;
  if (call->code == kGetString) {
    std::u16string_view const text = call->b == kName ? u"Twice" : call->b == kOptions ? u"Twic1nnYnnn" : u"";
    text.copy(reinterpret_cast<char16_t*>(call->result), text.size());
  } else if (call->code == kInit) {
    call->result = DBPlugIn::RegisterFunction(QuadChar("Twic"), 1, Text(u"Twice"), Text(u"Twice ( number )"),
                                              Text(u""), 1, 1, 0, Twice) == 0
                       ? 4
                       : 0;
  }
}
