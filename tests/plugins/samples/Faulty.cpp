#include <unistd.h>

#include <cstdlib>
#include <stdexcept>

#include "DBExpressionEnv.h"
#include "DBFileUser.h"
#include "DBPlugIn.h"
#include "DBRecordCursor.h"
#include "DBTable.h"
#include "DBTransaction.h"

using namespace Velmar;

// Fails in the way that its argument names.
static int volatile gZero = 0;
static void (*volatile gFree)(void*) = std::free;
static int Overflow(char volatile* outer) {
  char volatile room[1000];
  room[0] = outer[0];
  return outer[0] != gZero ? 0 : Overflow(room) + room[0];
}

__attribute__((no_sanitize("undefined"))) static void Crash() {
  *reinterpret_cast<int volatile*>(std::uintptr_t{8}) = 1;
}
static DBRecordCursor MakeCursor(DBExpressionEnv const& env) {
  auto& file = const_cast<DBFileUser&>(*env.GetFileUser());
  return DBRecordCursor(file, HBSerialKey<5>(file.GetTableCatalog().GetKeyByName(u"Orders")));
}

__attribute__((no_sanitize("undefined"))) static short Fail(short, DBExpressionEnv const& env,
                                                            DBDataVect const& arguments, DBData& result) {
  switch (arguments.AtAsNumber(0).AsLong()) {
    case 1:
      throw std::runtime_error("on purpose");
    case 2:
      return static_cast<short>(1000 / gZero);
    case 3:
      Crash();
      break;
    case 4:
      std::abort();
    case 5:
      return static_cast<short>(Overflow(reinterpret_cast<char volatile*>(const_cast<int*>(&gZero))));
    case 6:
      while (true) ::pause();
    case 7:
      gFree(reinterpret_cast<void*>(std::uintptr_t{8}));
      break;
    case 8: {
      void* const block = std::malloc(100'000);
      gFree(block);
      gFree(block);
      break;
    }
    case 9: {
      DBRecordCursor const own = MakeCursor(env);
      Crash();
      break;
    }
    case 10: {
      DBTransaction const own;
      Crash();
      break;
    }
    case 11: {
      static auto const lasting = std::make_unique<DBRecordCursor>(MakeCursor(env));
      Crash();
    }
  }
  result.SetAsNumber(FixPt(7));
  return 0;
}

// Calls another plug-in while its own code leaves memory.
static struct Farewell {
  ~Farewell() {
    if (!std::getenv("VELMAR_FAREWELL")) return;
    DBData value;
    static_cast<void>(DBExpressionEnv().Evaluate(Text(u"Twice(4)"), value));
    ::setenv("VELMAR_FAREWELL", value.GetAsText().AsUnistring().ToUTF8().c_str(), 1);
  }
} const gFarewell;

extern "C" VELMAR_EXPORT void QNExternCallProc(DBPlugInCallBlock* call) {
  if (call->code == 7) {
    std::u16string_view const text = call->b == 128 ? u"Faulty" : call->b == 131 ? u"Faul1nnYYYn" : u"";
    text.copy(reinterpret_cast<char16_t*>(call->result), text.size());
  } else if (call->code == 0) {
    DBPlugIn::RegisterFunction(QuadChar("Faul"), 1, Text(u"Fail"), Text(u"Fail ( how )"), Text(u""), 1, 1, 0,
                               Fail);
    call->result = 4;
  } else if (char const* const idles = std::getenv("VELMAR_IDLES"); call->code == 1 && idles) {
    do ::usleep(1'200'000);
    while (*idles == '\0');  // for ever
  } else if (call->code != 4) {
    throw call->code;  // whatever else it is told
  }
}
